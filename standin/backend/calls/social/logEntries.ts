// Log entries that sailors show to others, with photos and the boat they were aboard.
import { isTextList, parseJson } from "../../../../src/json.ts";
import { SHARING, SOCIAL_LIMITS } from "../../../../src/social/sharingRules.ts";
import { latitude, list, longitude, number, optional, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { countOne } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import { ENTRIES_SEEN, isAboard, isOwnPhoto, lonsApart, nameKnownTo, signedIn } from "../../rights.ts";
import type { SqlValues } from "../../store/database.ts";
import { call, once, type Subject } from "../../subject.ts";
import { vessel } from "../boats/seats.ts";
import { likesOf } from "../likes.ts";

const SHOWN_MAX = 200;
const M_PER_NM = 1852;
/**
 * Turns metres into degrees of latitude for `log_near`: 10 nautical miles are 18,520 m, a reach of
 * about 0.167 degrees. The query first narrows by latitude and then compares squared distances in
 * degrees. Longitudes are scaled by the cosine of the latitude, so at 60 degrees north a degree of
 * longitude counts half.
 */
const M_PER_DEGREE = 111_200;

/**
 * Shared by adding and editing, so an edit brings the whole entry and not only what changed: a
 * title given as null is removed.
 */
const ENTRY = {
  ...{ p_id: uuid, p_aboard: optional(vessel), p_title: optional(text(SOCIAL_LIMITS.titleLength, 0)) },
  ...{ p_body: optional(text(SOCIAL_LIMITS.wordsLength, 0)), p_lon: optional(longitude), p_lat: optional(latitude) },
  p_photos: list(uuid, SOCIAL_LIMITS.logPhotos),
};

/**
 * Names only the columns that the mapping below works on; the others pass through in `...row`
 * unseen by the type. `photos` is JSON text and `hidden` is 0 or 1.
 */
interface EntryRow {
  readonly id: string;
  readonly author: string;
  readonly posted_at: number;
  readonly spot_at: number | null;
  readonly photos: string;
  readonly lon: number | null;
  readonly lat: number | null;
  readonly hidden: number;
}

/** `where`: a condition, with an order and a limit. Others see the spot a day later. */
export function entryRows(asked: Asked, where: string, values: SqlValues = {}): object[] {
  // The one way in which entries are read here, so the rule on who sees them holds in each list.
  // `where` becomes part of the SQL and has to come from the code, with input passed in `values`.
  // It follows an AND, so a condition with OR needs its own brackets. `me` is spread last, and a
  // caller's value cannot replace it.
  const { db, me, nowMs } = asked;
  return db
    .all<EntryRow>(
      `SELECT log_entries.id, log_entries.author, display_name AS author_name, log_entries.vessel,
        ${nameKnownTo("log_entries.author", "log_entries.vessel")} AS boat,
        title, body, photos, posted_at, edited_at, lon, lat, spot_at,
        (SELECT count(*) FROM messages WHERE thread = 'p:' || log_entries.id) AS comments,
        EXISTS (SELECT 1 FROM hidden WHERE hidden.kind = 'log' AND hidden.id = log_entries.id) AS hidden
      FROM log_entries JOIN profiles ON profiles.id = log_entries.author WHERE ${ENTRIES_SEEN} AND ${where}`,
      { ...values, me },
    )
    .map(({ lon, lat, spot_at, hidden, ...row }) => {
      const mine = row.author === me;
      // The wait runs from the last change of the spot, or from posting if it never changed. With
      // a wait of one day, an entry posted on Monday at 10:00 and moved on Tuesday at 09:00 shows
      // its spot to others on Wednesday at 09:00.
      const spotFrom = (spot_at ?? row.posted_at) + SHARING.spotAfterMs;
      const isShown = mine || spotFrom <= nowMs;
      // While the spot is held back, others get null for both coordinates, yet `spot_from` tells
      // them when it will appear. It is null only for an entry that has no spot. The parsed photos
      // must come after `...row`, or the raw text would win.
      return {
        ...row,
        ...likesOf(asked, "log", row.id),
        ...{ lon: isShown ? lon : null, lat: isShown ? lat : null, mine, deletable: mine, hidden: hidden === 1 },
        photos: parseJson(row.photos),
        spot_from: lon === null ? null : spotFrom,
      };
    });
}

/** Words or a photo make an entry. */
function checkEntry(asked: Asked, title: string | null, body: string | null, photos: readonly string[]): void {
  // Blanks alone are no words, hence the trimming.
  if (!title?.trim() && !body?.trim() && photos.length === 0) throw refused("fields");
  // An empty list passes, so an entry of words only needs no photo check.
  if (!photos.every((photo) => isOwnPhoto(photo, asked))) throw refused("not_yours");
}

export const logEntries: Subject = {
  schema: [
    `CREATE TABLE log_entries (id TEXT PRIMARY KEY, author TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      vessel TEXT, title TEXT, body TEXT, lon REAL, lat REAL, photos TEXT NOT NULL, posted_at INTEGER NOT NULL,
      edited_at INTEGER) STRICT;
    CREATE INDEX log_entries_by_author ON log_entries (author, posted_at);
    CREATE INDEX log_entries_by_vessel ON log_entries (vessel, posted_at);
    CREATE INDEX log_entries_by_place ON log_entries (lat, lon)`,
    // When the author gave the entry another spot.
    "ALTER TABLE log_entries ADD COLUMN spot_at INTEGER",
  ],
  calls: {
    log_entry_add: once(
      call(
        ENTRY,
        ({ p_aboard }, asked) => p_aboard === null || isAboard(p_aboard, asked),
        ({ p_id, p_aboard, p_title, p_body, p_lon, p_lat, p_photos }, asked) => {
          // Checked before it is counted, so a refused entry does not use up one of the day's.
          checkEntry(asked, p_title, p_body, p_photos);
          countOne(asked, "log entry", { perDay: SOCIAL_LIMITS.entriesADay });
          const { db, me, nowMs } = asked;
          const photos = JSON.stringify(p_photos);
          // The values go in by position. The two nulls at the end are `edited_at` and `spot_at`,
          // the latter being last because its column was added later.
          db.run(
            `INSERT INTO log_entries VALUES (:p_id, :me, :p_aboard, :p_title, :p_body, :p_lon, :p_lat, :photos, :nowMs,
              NULL, NULL)`,
            { p_id, me, p_aboard, p_title, p_body, p_lon, p_lat, photos, nowMs },
          );
        },
      ),
    ),
    log_entry_edit: call(ENTRY, signedIn, ({ p_id, p_aboard, p_title, p_body, p_lon, p_lat, p_photos }, asked) => {
      const { db, me, nowMs } = asked;
      // The old boat and photos are read before the update, which overwrites them; both are needed
      // further down.
      const held = db.get<{ author: string; vessel: string | null; photos: string }>(
        "SELECT author, vessel, photos FROM log_entries WHERE id = :p_id",
        { p_id },
      );
      if (!held) throw refused("gone");
      if (held.author !== me) throw refused("not_yours");
      // Who has left the boat may still mend what they wrote aboard.
      if (p_aboard !== null && p_aboard !== held.vessel && !isAboard(p_aboard, asked)) throw refused("not_yours");
      checkEntry(asked, p_title, p_body, p_photos);
      const next = { p_id, p_aboard, p_title, p_body, p_lon, p_lat, photos: JSON.stringify(p_photos) };
      // The right-hand sides see the row as it was, so the comparison is between the old spot and
      // the new one. `IS` treats null as equal to null, so an entry that stays without a spot
      // counts as unchanged. Correcting the words keeps `spot_at`, while moving the spot starts
      // the wait again.
      db.run(
        `UPDATE log_entries SET vessel = :p_aboard, title = :p_title, body = :p_body, lon = :p_lon, lat = :p_lat,
          photos = :photos, edited_at = :nowMs,
          spot_at = iif(lon IS :p_lon AND lat IS :p_lat, spot_at, :nowMs) WHERE id = :p_id`,
        { ...next, nowMs },
      );
      const before = parseJson(held.photos);
      // Photos that the edit dropped are deleted. If the entry had a, b and c and now has a and c,
      // then b goes. The author is part of the condition, so nobody else's photo can be hit.
      for (const id of isTextList(before) ? before : []) {
        if (!p_photos.includes(id)) db.run("DELETE FROM photos WHERE id = :id AND author = :me", { id, me });
      }
    }),
    log_entries: call({ p_vessel: optional(vessel), p_user: optional(uuid) }, signedIn, ({ p_vessel, p_user }, asked) =>
      entryRows(
        asked,
        `(log_entries.vessel = :p_vessel OR log_entries.author = :p_user) ORDER BY posted_at DESC LIMIT ${SHOWN_MAX}`,
        { p_vessel, p_user },
      ),
    ),
    log_entry: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      // Null stands both for an entry that does not exist and for one the caller may not see.
      return entryRows(asked, "log_entries.id = :p_id", { p_id })[0] ?? null;
    }),
    log_entry_delete: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db, me } = asked;
      const held = db.get<{ author: string; photos: string }>(
        "SELECT author, photos FROM log_entries WHERE id = :p_id",
        {
          p_id,
        },
      );
      // Deleting what is already gone succeeds quietly, so a repeated call is no error.
      if (!held) return;
      if (held.author !== me) throw refused("not_yours");
      // The stored list is unfolded by SQLite itself, and again only the caller's own photos are
      // touched.
      db.run("DELETE FROM photos WHERE author = :me AND id IN (SELECT value FROM json_each(:photos))", {
        me,
        photos: held.photos,
      });
      // The comments hang on the entry only through the text of their thread, the same one that
      // `entryRows` counts by, so they are deleted explicitly.
      db.run("DELETE FROM messages WHERE thread = 'p:' || :p_id", { p_id });
      db.run("DELETE FROM log_entries WHERE id = :p_id", { p_id });
    }),
    /** Those whose spot is shown. */
    log_near: call(
      { p_lon: longitude, p_lat: latitude, p_nm: number(0, 500) },
      signedIn,
      ({ p_lon, p_lat, p_nm }, asked) =>
        entryRows(
          asked,
          `lat BETWEEN :p_lat - :reach AND :p_lat + :reach AND coalesce(spot_at, posted_at) <= :clock - ${SHARING.spotAfterMs}
            AND pow(lat - :p_lat, 2) + pow(${lonsApart("lon", ":p_lon")} * cos(radians(:p_lat)), 2) <= pow(:reach, 2)
          ORDER BY posted_at DESC LIMIT ${SHOWN_MAX}`,
          { p_lon, p_lat, reach: (p_nm * M_PER_NM) / M_PER_DEGREE },
        ),
    ),
  },
};
