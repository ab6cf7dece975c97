// What sailors say about places they visited, with stars.
import { parseJson } from "../../../../src/json.ts";
import { PLACE_LIMITS, REVIEW_TOPICS, REVIEWS_A_PAGE } from "../../../../src/places/placeLimits.ts";
import { list, matching, oneOf, optional, type Reader, uuid, whole } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import { mayReview, PLACES_SEEN, REVIEWS_SEEN, signedIn } from "../../rights.ts";
import type { SqlValues } from "../../store/database.ts";
import { call, type Subject } from "../../subject.ts";
import { likesOf } from "../likes.ts";
import { addNotice } from "../people/notices.ts";
import { photosWhere } from "../photos.ts";
import { countWrite, placeNamed, placeRow, placeWords } from "./placeFields.ts";
import { placeChanged } from "./publishedPlaces.ts";

const REVIEWS_PER_DAY = 20;
const topic = oneOf(...REVIEW_TOPICS);

/** The month, or a day in it. */
const visited: Reader<string | null> = (given, name) =>
  given === "" ? null : optional(matching(/^\d{4}-(?:0[1-9]|1[0-2])(?:-\d\d)?$/))(given, name);

/**
 * Names just the columns that the mapping below reads; the others pass through to the answer as
 * the query gives them.
 */
interface ReviewRow {
  readonly id: string;
  readonly author_id: string;
  readonly topics: string;
  readonly edited: number;
  readonly hidden: number;
}

/** `where`: a condition on their columns, which may end with an order. */
export function reviewRows(where: string, values: SqlValues, asked: Asked): object[] {
  // `where` is glued to "AND place_reviews.", so it has to begin with a column of that table, and
  // an OR in it needs brackets, or it would get round the conditions on what may be seen. Likes
  // and photos are asked for again for each row, so callers should keep the number of rows small.
  return asked.db
    .all<ReviewRow>(
      `SELECT place_reviews.id, place AS place_id, places.name AS place_name,
        places.lat AS place_lat, places.lon AS place_lon, place_reviews.author AS author_id,
        display_name AS name, rating, visited, edited, topics, body, place_reviews.at,
        EXISTS (SELECT 1 FROM hidden WHERE hidden.kind = 'review' AND hidden.id = place_reviews.id) AS hidden
      FROM place_reviews JOIN places ON places.id = place JOIN profiles ON profiles.id = place_reviews.author
      WHERE ${REVIEWS_SEEN} AND ${PLACES_SEEN} AND place_reviews.${where}`,
      { ...values, me: asked.me },
    )
    .map((row) => ({
      ...row,
      ...likesOf(asked, "review", row.id),
      mine: row.author_id === asked.me,
      edited: row.edited === 1,
      hidden: row.hidden === 1,
      topics: parseJson(row.topics),
      photos: photosWhere("review = :review", { review: row.id }, asked),
    }));
}

/**
 * The second schema entry marks the cells before it clears `photos.place`, because that column is
 * how it finds them. A photo of kind 'boat' then keeps its vessel and loses the rest. Pages of
 * `place_reviews` go by time and id together, so that two reviews of the same moment are neither
 * skipped nor repeated. If the review in `p_before` is gone, the comparison gives NULL and the
 * page is empty.
 */
export const reviews: Subject = {
  schema: [
    `CREATE TABLE place_reviews (id TEXT PRIMARY KEY, place TEXT NOT NULL REFERENCES places ON DELETE CASCADE,
      author TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, rating INTEGER NOT NULL, body TEXT NOT NULL,
      visited TEXT, topics TEXT NOT NULL, edited INTEGER NOT NULL DEFAULT FALSE, at INTEGER NOT NULL,
      UNIQUE (place, author)) STRICT;
    CREATE INDEX place_reviews_by_author ON place_reviews (author)`,
    // A photo belongs to one thing.
    `UPDATE place_cells SET is_stale = TRUE WHERE cell IN (SELECT cell FROM places
      WHERE id IN (SELECT place FROM photos WHERE kind <> 'place'));
    UPDATE photos SET vessel = iif(kind = 'boat', vessel, NULL), mmsi = iif(kind = 'ais', mmsi, NULL),
      place = iif(kind = 'place', place, NULL), review = iif(kind = 'place', review, NULL)`,
  ],
  calls: {
    /** `p_before`: the last review of the page before. */
    place_reviews: call({ p_id: uuid, p_before: optional(uuid) }, signedIn, ({ p_id, p_before }, asked) =>
      reviewRows(
        `place = :p_id AND (:p_before IS NULL OR (place_reviews.at, place_reviews.id) <
          (SELECT at, id FROM place_reviews WHERE id = :p_before))
        ORDER BY place_reviews.at DESC, place_reviews.id DESC LIMIT ${REVIEWS_A_PAGE}`,
        { p_id, p_before },
        asked,
      ),
    ),
    /** One for each sailor and place: a second one takes the place of the first, whatever its id. */
    review_put: call(
      {
        ...{
          p_id: uuid,
          p_place: uuid,
          p_rating: whole(1, 5),
          p_body: optional(placeWords(PLACE_LIMITS.reviewLength)),
        },
        ...{ p_visited: visited, p_topics: optional(list(topic, REVIEW_TOPICS.length)) },
      },
      mayReview,
      ({ p_id, p_place, p_rating, p_body, p_visited, p_topics }, asked) => {
        const { db, me, nowMs } = asked;
        // Looks by place and author, not by `p_id`: a device that lost the first id still reaches
        // its own review, and UNIQUE (place, author) is not violated.
        const held = db.get<{ id: string }>("SELECT id FROM place_reviews WHERE place = :p_place AND author = :me", {
          ...{ p_place, me },
        });
        // `body` and `topics` may not be NULL in the table, so a missing text becomes an empty one
        // and missing topics become "[]". A missing month stays NULL.
        const values = { p_rating, body: p_body ?? "", p_visited, topics: JSON.stringify(p_topics ?? []) };
        // Stands before the split into change and new review, so a change counts towards the day's
        // number too, even one that alters nothing.
        countWrite(asked, "review", REVIEWS_PER_DAY);
        // May come before the write, because this only marks the cell; its file is made later,
        // when somebody asks for the index.
        placeChanged(asked, p_place);
        if (held) {
          const next = "(:p_rating, :body, :p_visited, :topics)";
          // IS NOT compares NULL like a value. With `<>`, a month that is NULL on both sides would
          // make the comparison unknown, and a change could be missed. The same four values sent
          // again match no row, so `edited` stays as it was. Going from 4 to 5 stars sets it. `at`
          // is left alone, so a changed review keeps its position in the list.
          db.run(
            `UPDATE place_reviews SET edited = TRUE, (rating, body, visited, topics) = ${next}
            WHERE id = :id AND (rating, body, visited, topics) IS NOT ${next}`,
            { ...values, id: held.id },
          );
          // Leaves before the notice below: the place's author hears of a new review, not of each
          // change to it.
          return;
        }
        // Reached when this sailor has no review of the place yet. An id that another review
        // already uses breaks the primary key, and the insert fails.
        db.run(
          `INSERT INTO place_reviews (id, place, author, rating, body, visited, topics, at)
          VALUES (:p_id, :p_place, :me, :p_rating, :body, :p_visited, :topics, :nowMs)`,
          { ...values, p_id, p_place, me, nowMs },
        );
        const place = placeRow(asked, p_place);
        const subject = { place: placeNamed(place), rating: p_rating };
        // A place without an author has nobody to tell.
        if (place.author !== null) addNotice(asked, place.author, { kind: "place_review", subject });
      },
    ),
    review_delete: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db, me } = asked;
      // The place is read along with the author, because after the DELETE nothing would tell which
      // cell has to be written anew.
      const review = db.get<{ place: string; author: string }>(
        "SELECT place, author FROM place_reviews WHERE id = :p_id",
        { p_id },
      );
      // A review that is already gone counts as deleted, so sending the call again does no harm.
      if (!review) return;
      if (review.author !== me) throw refused("not_yours");
      placeChanged(asked, review.place);
      db.run("DELETE FROM place_reviews WHERE id = :p_id", { p_id });
    }),
  },
};
