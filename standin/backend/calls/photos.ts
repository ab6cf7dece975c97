// Photos of people, boats, ships and places: each in two sizes, which are uploaded between "begin" and "done".
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import { list, oneOf, optional, text, uuid, whole } from "../arguments.ts";
import type { Asked } from "../asked.ts";
import { countOne } from "../limits.ts";
import { refused } from "../refusal.ts";
import {
  isOwnPhoto,
  mayAddPhoto,
  mayArrangePhoto,
  mayRemovePhoto,
  PHOTOS_OF_CREWS,
  PHOTOS_SEEN,
  seesPhoto,
  signedIn,
} from "../rights.ts";
import type { SqlValues } from "../store/database.ts";
import { jpegType } from "../store/files.ts";
import { call, type Subject } from "../subject.ts";
import { likesOf } from "./likes.ts";
import { placeChanged } from "./places/publishedPlaces.ts";

/**
 * Keeps the records of photos and ties them to their two files. photo_begin writes a row that is
 * not done yet, the bucket's rules look up that row by the id in the file's path, and photo_done
 * marks it once both files are there. Lists show only photos that are done. Deleting a row removes
 * its files through the trigger, and changes to photos of a place are passed on to the published
 * places.
 */
const PHOTO_MAX_BYTES = 2 * 1024 * 1024;
const PER_DAY = 200;
/**
 * Captures the photo's id, 36 characters, in front of the size. The sizes f and t are also written
 * out in the trigger and in photo_done, so another size has to be added in all three.
 */
const PATH = /^([0-9a-f-]{36})\/[ft]\.jpg$/;
const KINDS = ["person", "boat", "ais", "place", "log", "map_post"] as const;

const photoOf = (path: string): string => PATH.exec(path)?.[1] ?? "";

/** Those that the caller sees, in their order. */
export const photosWhere = (where: string, values: SqlValues, asked: Asked): object[] =>
  asked.db
    .all<{ id: string; author_id: string }>(
      `SELECT photos.id, author AS author_id, display_name AS name FROM photos JOIN profiles ON profiles.id = author
      WHERE photos.${where} AND is_done AND ${PHOTOS_SEEN} ORDER BY position, at`,
      { ...values, me: asked.me },
    )
    .map((row) => ({ ...row, mine: row.author_id === asked.me, ...likesOf(asked, "photo", row.id) }));

export const photos: Subject = {
  schema: [
    `CREATE TABLE photos (id TEXT PRIMARY KEY, kind TEXT NOT NULL,
      author TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, vessel TEXT, mmsi INTEGER,
      place TEXT REFERENCES places ON DELETE CASCADE, review TEXT REFERENCES place_reviews ON DELETE CASCADE,
      position INTEGER NOT NULL DEFAULT 1000, is_done INTEGER NOT NULL DEFAULT FALSE, at INTEGER NOT NULL) STRICT;
    CREATE INDEX photos_by_author ON photos (author);
    CREATE INDEX photos_by_place ON photos (place);
    CREATE INDEX photos_by_review ON photos (review);
    CREATE INDEX photos_by_vessel ON photos (vessel);
    CREATE INDEX photos_by_mmsi ON photos (mmsi);
    CREATE TRIGGER files_of_photos AFTER DELETE ON photos BEGIN
      DELETE FROM files WHERE bucket = 'social' AND path IN (OLD.id || '/f.jpg', OLD.id || '/t.jpg');
    END`,
  ],
  buckets: {
    social: {
      maxBytes: PHOTO_MAX_BYTES,
      typeOf: jpegType,
      mayPut: (path, asked) => isOwnPhoto(photoOf(path), asked),
      maySee: (path, asked) => seesPhoto(photoOf(path), asked),
    },
  },
  calls: {
    photo_begin: call(
      {
        ...{
          p_id: uuid,
          p_kind: oneOf(...KINDS),
          p_vessel: optional(text(64)),
          p_mmsi: optional(whole(1, 999_999_999)),
        },
        ...{ p_place: optional(uuid), p_review: optional(uuid) },
      },
      mayAddPhoto,
      ({ p_id, p_kind, p_vessel, p_mmsi, p_place, p_review }, asked) => {
        const { db, me, nowMs } = asked;
        // A device may send the same begin twice. The second ends here, before it could count
        // towards the limits or collide with the primary key.
        if (isOwnPhoto(p_id, asked)) return;
        // A sailor has one review of a place, whatever id the device gave to a later one.
        const review =
          p_review &&
          db.get<{ id: string }>("SELECT id FROM place_reviews WHERE place = :p_place AND author = :me", {
            p_place,
            me,
          });
        // The given review id only says that the photo belongs to a review; the id that is stored
        // comes from the query by place and author. Without a place that query finds nothing, and
        // the photo is refused, too.
        if (p_review && !review) throw refused("gone");
        const row = { p_id, p_kind, me, p_vessel, p_mmsi, p_place, review: review ? review.id : null, nowMs };
        // Counts what already hangs on the same thing. For a place the photos of all sailors
        // count, for a boat also those that PHOTOS_OF_CREWS admits, otherwise only the caller's
        // own. IS is needed because the columns that don't apply are null, and "= NULL" would
        // match no row, so the limit would never be reached. Photos that are not done count as
        // well; those of a log or a map post don't.
        const { n } = db.get<{ n: number }>(
          `SELECT count(*) AS n FROM photos
          WHERE (author = :me OR kind = 'place' OR (kind = 'boat' AND ${PHOTOS_OF_CREWS})) AND kind = :p_kind AND vessel IS :p_vessel
            AND mmsi IS :p_mmsi AND place IS :p_place AND review IS :review AND kind NOT IN ('log', 'map_post')`,
          { me, p_kind, p_vessel, p_mmsi, p_place, review: row.review },
        ) ?? { n: 0 };
        if (n >= PLACE_LIMITS.photos) throw refused("photo_full");
        // Comes after the refusals above, so a photo that finds no room does not use up one of the
        // day's 200.
        countOne(asked, "photo", { perDay: PER_DAY });
        db.run(
          `INSERT INTO photos (id, kind, author, vessel, mmsi, place, review, at)
          VALUES (:p_id, :p_kind, :me, :p_vessel, :p_mmsi, :p_place, :review, :nowMs)`,
          row,
        );
      },
    ),
    photo_done: call(
      { p_id: uuid },
      ({ p_id }, asked) => isOwnPhoto(p_id, asked) && mayArrangePhoto(p_id, asked),
      ({ p_id }, asked) => {
        const { db, files } = asked;
        // Both files must have arrived before anybody gets the photo in a list; otherwise one of
        // the sizes would be missing there.
        if (!["f", "t"].every((size) => files.has("social", `${p_id}/${size}.jpg`))) throw refused("not_uploaded");
        db.run("UPDATE photos SET is_done = TRUE WHERE id = :p_id", { p_id });
        photoChanged(asked, p_id);
      },
    ),
    photo_delete: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db } = asked;
      // A photo that is already gone is no error, so a deletion can be repeated.
      if (!db.get("SELECT 1 FROM photos WHERE id = :p_id", { p_id })) return;
      if (!mayRemovePhoto(p_id, asked)) throw refused("not_yours");
      // Has to come before the DELETE: photoChanged reads the place from the photo's row and would
      // find nothing afterwards.
      photoChanged(asked, p_id);
      db.run("DELETE FROM photos WHERE id = :p_id", { p_id });
    }),
    photo_order: call(
      { p_ids: list(uuid, 100) },
      ({ p_ids }, asked) => p_ids.every((id) => mayArrangePhoto(id, asked)),
      ({ p_ids }, asked) => {
        // The index in the list becomes the position, so 100 photos take 0 to 99. A new photo has
        // the default 1000 and therefore stands behind the arranged ones, until it is arranged
        // itself.
        for (const [position, id] of p_ids.entries()) {
          asked.db.run("UPDATE photos SET position = :position WHERE id = :id", { position, id });
        }
        // One message for the whole list, by the place of its first photo. An empty list changes
        // nothing and tells nothing.
        if (p_ids[0] !== undefined) photoChanged(asked, p_ids[0]);
      },
    ),
    ais_photos: call({ p_mmsis: list(whole(1, 999_999_999), 500) }, signedIn, ({ p_mmsis }, { db, me }) =>
      db
        .all<{ mine: number }>(
          `SELECT mmsi, id AS photo_id, author = :me AS mine FROM photos
          WHERE kind = 'ais' AND is_done AND mmsi IN (SELECT value FROM json_each(:mmsis)) AND ${PHOTOS_SEEN}
          ORDER BY mmsi, position, at`,
          { me, mmsis: JSON.stringify(p_mmsis) },
        )
        .map((row) => ({ ...row, mine: row.mine === 1 })),
    ),
  },
};

/**
 * Needs the photo's row to exist. Photos that hang on no place, such as those of people or boats,
 * have null there and end without a message.
 */
function photoChanged(asked: Asked, id: string): void {
  const photo = asked.db.get<{ place: string | null }>("SELECT place FROM photos WHERE id = :id", { id });
  if (photo?.place) placeChanged(asked, photo.place);
}
