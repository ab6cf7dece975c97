// What a sailor contributed to the places on the chart, and what became of it.
import { parseJson } from "../../../../src/json.ts";
import { oneOf, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { notBlocked, PHOTOS_PUBLIC, PLACES_SEEN, signedIn } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { placeRecords } from "./publishedPlaces.ts";
import { reviewRows } from "./reviews.ts";

/**
 * Answers what the caller contributed, and the history of a single place. The asked kind picks one
 * function from CONTRIBUTIONS; suggestions made and suggestions received share one query and
 * differ in their condition and in whose name is shown. Fields are kept as JSON text and parsed on
 * the way out. Each answer is cut at this many rows, the newest first.
 */
const SHOWN_MAX = 500;
/**
 * Refers to places.id of the query around it, so it fits only where the table is there under its
 * own name. A live place with such a row is told to its author as "hidden"; other statuses stay as
 * they are.
 */
const HIDDEN = "EXISTS (SELECT 1 FROM hidden WHERE hidden.kind = 'place' AND hidden.id = places.id)";

interface SuggestionRow {
  readonly fields: string;
}

/** `whose`: a condition. The name is that of the other side. */
const suggestionRows = (whose: string, other: string, { db, me }: Asked): object[] =>
  db
    .all<SuggestionRow>(
      `SELECT place_suggestions.id, place AS place_id, places.name AS place_name,
        places.lat AS place_lat, places.lon AS place_lon, fields, note, place_suggestions.why,
        place_suggestions.status, place_suggestions.at, display_name AS by
      FROM place_suggestions JOIN places ON places.id = place LEFT JOIN profiles ON profiles.id = ${other} AND ${notBlocked(other)}
      WHERE ${whose} AND ${PLACES_SEEN} ORDER BY place_suggestions.at DESC LIMIT ${SHOWN_MAX}`,
      { me },
    )
    .map((row) => ({ ...row, fields: parseJson(row.fields) }));

const KINDS = ["places", "suggestions", "received", "reviews", "claims"] as const;

/**
 * The type asks for one entry per kind, so a new name in KINDS does not compile until it has its
 * query here.
 */
const CONTRIBUTIONS: Readonly<Record<(typeof KINDS)[number], (asked: Asked) => object[]>> = {
  places: ({ db, me }) =>
    placeRecords(
      db,
      `author = :me ORDER BY at DESC LIMIT ${SHOWN_MAX}`,
      { me },
      {
        more: `, CASE WHEN status = 'live' AND ${HIDDEN} THEN 'hidden' ELSE status END AS status, why,
          EXISTS (SELECT 1 FROM place_versions WHERE place = places.id AND place_versions.status = 'pending') AS pending`,
        photosSeen: `${PHOTOS_PUBLIC} AND ${notBlocked("photos.author")}`,
      },
    ).map((place) => {
      // SQLite answers EXISTS with 0 or 1, which becomes a boolean. A reason can also stand on a
      // live place, because the desk writes it there when it refuses a change: such a row has
      // status "live", pending false and the reason in `declined`.
      const { why, pending, ...row } = place as { why: string | null; pending: number };
      return { ...row, pending: pending === 1, declined: why === null ? null : { why } };
    }),
  // The name is that of the place's author. The block is part of the LEFT JOIN's condition, so a
  // blocked author costs the row only its name.
  suggestions: (asked) => suggestionRows("place_suggestions.author = :me", "places.author", asked),
  // Author and keeper both receive what is suggested for a place. Here the block stands in the
  // condition itself, so suggestions of blocked people are left out entirely. A place without a
  // keeper puts a null into the IN list, which matches nobody.
  received: (asked) =>
    suggestionRows(
      `:me IN (places.author, places.keeper) AND ${notBlocked("place_suggestions.author")}`,
      "place_suggestions.author",
      asked,
    ),
  reviews: (asked) => reviewRows(`author = :me ORDER BY place_reviews.at DESC LIMIT ${SHOWN_MAX}`, {}, asked),
  claims: ({ db, me }) =>
    db.all(
      `SELECT place AS id, place AS place_id, places.name AS place_name, places.lat AS place_lat,
        places.lon AS place_lon, place_claims.why, place_claims.status, place_claims.at
      FROM place_claims JOIN places ON places.id = place
      WHERE account = :me AND ${PLACES_SEEN} ORDER BY place_claims.at DESC LIMIT ${SHOWN_MAX}`,
      { me },
    ),
};

/**
 * `settled_at` is there for the order alone and is taken off before the answer. `mine` is null
 * when the version has no author, and then becomes false.
 */
interface VersionRow {
  readonly settled_at: number;
  readonly fields: string;
  readonly mine: number | null;
}

/**
 * The history joins two sources: versions, and declined suggestions, which never became a version
 * and so carry revision 0. ORDER BY after UNION ALL can use only columns of the result, so
 * settled_at has to be selected although nobody gets it. The columns of the second SELECT must
 * stay in the order of the first, which names them.
 */
export const contributions: Subject = {
  calls: {
    my_contributions: call({ p_kind: oneOf(...KINDS) }, signedIn, ({ p_kind }, asked) => CONTRIBUTIONS[p_kind](asked)),
    /**
     * The one that the chart shows comes first; what waits or was refused only its author sees, and of a suggestion also
     * who looks after the place.
     */
    place_history: call({ p_id: uuid }, signedIn, ({ p_id }, { db, me }) =>
      db
        .all<VersionRow>(
          `SELECT place_versions.rev AS rev, place_versions.at, place_versions.status, who.display_name AS by,
            place_versions.author = :me AS mine, reverted_to, other.display_name AS suggestion_by, fields, settled_at
          FROM place_versions JOIN places ON places.id = place
          LEFT JOIN profiles AS who ON who.id = place_versions.author AND ${notBlocked("place_versions.author")}
          LEFT JOIN profiles AS other ON other.id = suggestion_by AND ${notBlocked("place_versions.suggestion_by")}
          WHERE place = :p_id AND ${PLACES_SEEN} AND (place_versions.status = 'live' OR place_versions.author = :me)
          UNION ALL SELECT 0, place_suggestions.at, 'declined', display_name, place_suggestions.author = :me, NULL, NULL,
            fields, place_suggestions.at
          FROM place_suggestions JOIN places ON places.id = place
          LEFT JOIN profiles ON profiles.id = place_suggestions.author AND ${notBlocked("place_suggestions.author")}
          WHERE place = :p_id AND ${PLACES_SEEN} AND place_suggestions.status = 'declined'
            AND :me IN (place_suggestions.author, places.author, places.keeper)
          ORDER BY settled_at DESC, rev DESC LIMIT ${SHOWN_MAX}`,
          { p_id, me },
        )
        .map(({ settled_at: _, ...row }) => ({ ...row, mine: row.mine === 1, fields: parseJson(row.fields) })),
    ),
  },
};
