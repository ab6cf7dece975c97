// Posts on the chart: warnings, questions and events. The comments to one are its thread, "p:" and its id.
import { metresPerDegLat, metresPerDegLon } from "../../../../src/geo.ts";
import { POST_KINDS, SOCIAL_LIMITS } from "../../../../src/social/sharingRules.ts";
import { latitude, longitude, matching, number, oneOf, optional, time, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { countOne } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import { faceOf, isOwnPhoto, POSTS_REMEMBERED, POSTS_SEEN, seesPost, signedIn } from "../../rights.ts";
import type { SqlValues } from "../../store/database.ts";
import { call, once, type Subject } from "../../subject.ts";
import { likesOf } from "../likes.ts";
import { trimmedWords } from "../places/placeFields.ts";
import { postEnd } from "./postLife.ts";

const SHOWN_MAX = 100;
/**
 * In characters of the body. The whole text comes with map_post.
 */
const EXCERPT = 120;
/** The watch core takes no answer of more than 64 kB, and cannot ask for less. */
const ANSWER_MAX_BYTES = 60_000;
const OWN_MAX = 200;

/**
 * A bare day with no time, as postEnd appends midnight UTC to it.
 */
const day = matching(/^\d{4}-\d\d-\d\d$/);

/**
 * Names the columns that postRows reshapes. The others, such as title and place, pass through
 * untouched.
 */
interface PostRow {
  readonly id: string;
  readonly author_id: string;
  readonly author_name: string;
  readonly author_photo: string | null;
  readonly expires_at: number;
  readonly closed: number;
  readonly seen: number;
  readonly told: number;
}

/** `where`: a condition, with an order and a limit. */
export function postRows(asked: Asked, where: string, values: SqlValues = {}): object[] {
  // `where` becomes part of the SQL as it stands, so it must be text from the code, with whatever
  // a caller sends bound through `values`. `me` is spread last, so no value can replace who is
  // asking.
  const { db, me, nowMs } = asked;
  // POSTS_SEEN is built in here, so each list of posts keeps to what the asker may see. A post is
  // live while it is not closed and its end lies ahead: at the very millisecond of expires_at it
  // no longer is. Authors count as having seen their own posts, without a mark.
  return db
    .all<PostRow>(
      `SELECT map_posts.id, map_posts.kind, title, body, map_posts.lon, map_posts.lat, event_on, created_at, expires_at,
        closed, photo, map_posts.author AS author_id, display_name AS author_name, ${faceOf("map_posts.author")} AS author_photo,
        EXISTS (SELECT 1 FROM post_marks WHERE post = map_posts.id AND account = :me AND mark = 'seen') AS seen,
        EXISTS (SELECT 1 FROM post_marks WHERE post = map_posts.id AND account = :me AND mark = 'told') AS told,
        (SELECT count(*) FROM messages WHERE thread = 'p:' || map_posts.id) AS comments
      FROM map_posts JOIN profiles ON profiles.id = map_posts.author WHERE ${POSTS_SEEN} AND ${where}`,
      { ...values, me },
    )
    .map(({ author_id, author_name, author_photo, closed, seen, told, ...row }) => ({
      ...row,
      ...likesOf(asked, "post", row.id),
      author: { id: author_id, name: author_name, photo: author_photo },
      mine: author_id === me,
      live: closed === 0 && row.expires_at > nowMs,
      closed: closed === 1,
      seen: seen === 1 || author_id === me,
      told: told === 1,
    }));
}

const mark = ({ db, me }: Asked, post: string, what: "seen" | "told"): void => {
  // Selecting from map_posts makes an unknown id insert nothing, where plain values would break
  // the foreign key. A mark set twice is ignored. "seen" and "told" are separate rows, so neither
  // implies the other.
  db.run("INSERT OR IGNORE INTO post_marks SELECT id, :me, :what FROM map_posts WHERE id = :post", { me, post, what });
};

/**
 * A post outlives its photo, whose column is then set to null, but not its author's account. Its
 * marks go with it.
 */
export const posts: Subject = {
  schema: [
    `CREATE TABLE map_posts (id TEXT PRIMARY KEY, author TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      kind TEXT NOT NULL, title TEXT NOT NULL, body TEXT NOT NULL, lon REAL NOT NULL, lat REAL NOT NULL,
      event_on TEXT, photo TEXT REFERENCES photos ON DELETE SET NULL, created_at INTEGER NOT NULL,
      expires_at INTEGER NOT NULL, closed INTEGER NOT NULL DEFAULT FALSE) STRICT;
    CREATE INDEX map_posts_by_place ON map_posts (lat, lon);
    CREATE INDEX map_posts_by_author ON map_posts (author)`,
    `CREATE TABLE post_marks (post TEXT NOT NULL REFERENCES map_posts ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, mark TEXT NOT NULL,
      PRIMARY KEY (post, account, mark)) STRICT`,
  ],
  calls: {
    /** The nearest to the middle of the box, with short bodies. West may lie beyond east. */
    map_posts: call(
      { p_w: number(-360, 360), p_s: latitude, p_e: number(-360, 360), p_n: latitude },
      signedIn,
      ({ p_w, p_s, p_e, p_n }, asked) => {
        const lat = (p_s + p_n) / 2;
        // A box across 180 degrees has its west above its east. From 175 to -179 the plain mean
        // would be -2, on the other side of the world. With 360 added it is (175 - 179 + 360) / 2
        // = 178.
        const lon = p_w <= p_e ? (p_w + p_e) / 2 : (p_w + p_e + 360) / 2;
        // A degree of longitude shrinks towards the poles. At 60 degrees north it is about half a
        // degree of latitude, so without this the order would put posts to the east and west too
        // far off.
        const scale = metresPerDegLon(lat) / metresPerDegLat(lat);
        const rows = postRows(
          asked,
          `${POSTS_REMEMBERED} AND lat BETWEEN :p_s AND :p_n
            AND (CASE WHEN :p_w <= :p_e THEN lon BETWEEN :p_w AND :p_e ELSE lon >= :p_w OR lon <= :p_e END)
          ORDER BY pow(lat - :lat, 2) + pow((lon - :lon) * :scale, 2) LIMIT ${SHOWN_MAX}`,
          { p_w, p_s, p_e, p_n, lat, lon, scale },
        );
        // Counts down over the rows, which come nearest first, so what gets cut is what lies
        // farthest out.
        let left = ANSWER_MAX_BYTES;
        return rows
          .map((row) => ({ ...row, body: String((row as { body: string }).body).slice(0, EXCERPT) }))
          .filter((row) => {
            // Counted in bytes, as the limit is, with one more for the comma. A row that does not
            // fit is still subtracted, so `left` stays below zero and the later ones fall out too:
            // with 300 left, a row of 350 ends the list even if the next needs 100.
            left -= Buffer.byteLength(JSON.stringify(row)) + 1;
            return left >= 0;
          });
      },
    ),
    map_post: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      // Marked before reading, so the answer already says `seen`.
      mark(asked, p_id, "seen");
      return seesPost(p_id, asked) ? (postRows(asked, "map_posts.id = :p_id", { p_id })[0] ?? null) : null;
    }),
    map_post_told: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => mark(asked, p_id, "told")),
    map_post_add: once(
      call(
        {
          ...{ p_id: uuid, p_kind: oneOf(...POST_KINDS), p_lon: longitude, p_lat: latitude },
          ...{
            p_title: trimmedWords(SOCIAL_LIMITS.titleLength, 1),
            p_body: optional(trimmedWords(SOCIAL_LIMITS.wordsLength)),
          },
          ...{ p_event_on: optional(day), p_event_at: optional(time), p_photo_id: optional(uuid) },
        },
        ({ p_photo_id }, asked) => p_photo_id === null || isOwnPhoto(p_photo_id, asked),
        ({ p_id, p_kind, p_lon, p_lat, p_title, p_body, p_event_on, p_event_at, p_photo_id }, asked) => {
          const { db, me, nowMs } = asked;
          // A given day goes before the day in the time, of which the first ten characters are
          // kept: "2026-05-01T18:00:00Z" gives "2026-05-01".
          const eventOn = p_event_on ?? p_event_at?.slice(0, 10) ?? null;
          // Checked ahead of countOne, so an event without a day costs nothing of the day's
          // allowance.
          if (p_kind === "event" && eventOn === null) throw refused("fields");
          countOne(asked, "post", { perDay: SOCIAL_LIMITS.postsADay });
          const row = { p_id, me, p_kind, p_title, body: p_body ?? "", p_lon, p_lat, eventOn, p_photo_id, nowMs };
          // The values follow the order of the table's columns, so a new column has to be added
          // here as well. An event on 2026-05-01 gets its end at 2026-05-03, midnight UTC.
          db.run(
            `INSERT INTO map_posts VALUES (:p_id, :me, :p_kind, :p_title, :body, :p_lon, :p_lat, :eventOn, :p_photo_id,
              :nowMs, :end, FALSE)`,
            { ...row, end: postEnd(nowMs, eventOn) },
          );
        },
      ),
    ),
    map_post_close: call({ p_id: uuid }, signedIn, ({ p_id }, { db, me }) => {
      // The author is part of the condition, so an unknown post and one of somebody else's both
      // change no row and get the same refusal. Closing one's own post twice passes.
      const closed = db.run("UPDATE map_posts SET closed = TRUE WHERE id = :p_id AND author = :me", { p_id, me });
      if (closed === 0) throw refused("not_yours");
    }),
    my_posts: call({}, signedIn, (_, asked) =>
      postRows(asked, `map_posts.author = :me ORDER BY created_at DESC LIMIT ${OWN_MAX}`),
    ),
  },
};
