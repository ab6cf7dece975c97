// Places on the chart that sailors told of: reading them, adding, changing and removing one's own.

import { distanceM, metresPerDegLat } from "../../../../src/geo.ts";
import { placeCellAt } from "../../../../src/places/placeCells.ts";
import { nearMiss, searchWords } from "../../../../src/search/searchWords.ts";
import { flag, latitude, longitude, optional, uuid, whole } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import { mayEditPlace, notBlocked, PLACES_SEEN, REVIEWS_SEEN, signedIn } from "../../rights.ts";
import { call, once, type Subject } from "../../subject.ts";
import { photosWhere } from "../photos.ts";
import { toDesk } from "./deskMatters.ts";
import {
  addVersion,
  applyFields,
  changesOf,
  countWrite,
  type PlaceFields,
  type PlaceRow,
  placeDescription,
  placeFields,
  placeKind,
  placeName,
  placeRow,
  storedFields,
} from "./placeFields.ts";
import { placesIndex } from "./publishedPlaces.ts";
import { reviewRows } from "./reviews.ts";

/**
 * Used twice in alike: as a band of latitude for the query and as the true distance afterwards.
 */
const ALIKE_WITHIN_M = 300;
const PLACES_PER_DAY = 10;
/**
 * Edits and put-backs draw on this one allowance, since both count as "place change".
 */
const CHANGES_PER_DAY = 30;
/** The author's own words count at once; these wait for the desk. */
const CHECKED = ["kind", "name", "lon", "lat"];

const ADDED = { p_id: uuid, p_kind: placeKind, p_name: placeName, p_lon: longitude, p_lat: latitude };

/** One of the same kind close by, with much the same name. */
function alike({ kind, name, lon, lat }: PlaceFields, { db, me }: Asked): object | undefined {
  // Turns metres into degrees of latitude: 300 m is about 0.0027 degrees. The query can then use
  // the index on kind and lat.
  const reach = ALIKE_WITHIN_M / metresPerDegLat(lat);
  const near = db.all<PlaceRow>(
    `SELECT id, name, lon, lat FROM places
    WHERE kind = :kind AND lat BETWEEN :south AND :north AND ${PLACES_SEEN}`,
    { kind, me, south: lat - reach, north: lat + reach },
  );
  // The query does not bound the longitude, so the distance is measured here. The first match is
  // answered, which need not be the nearest.
  const found = near.find((place) => distanceM(place, { lat, lon }) <= ALIKE_WITHIN_M && isSameName(place.name, name));
  return found && { id: found.id, name: found.name };
}

/**
 * Every word of the shorter name must have an equal or nearly equal word in the longer one. Order
 * and extra words do not count, so "Oter Cove" matches "Otter Cove". A name without search words
 * matches nothing; without the length check, every would be true for it.
 */
function isSameName(a: string, b: string): boolean {
  const [wordsA, wordsB] = [searchWords(a), searchWords(b)];
  const [few, many] = wordsA.length < wordsB.length ? [wordsA, wordsB] : [wordsB, wordsA];
  return few.length > 0 && few.every((word) => many.some((other) => other === word || nearMiss(word, other)));
}

/**
 * mayEditPlace looks for p_id, but place_put_back calls the same id p_place.
 */
const mayPutBack = ({ p_place }: { readonly p_place: string }, asked: Asked) => mayEditPlace({ p_id: p_place }, asked);

/**
 * The row must go in first: place_versions refers to it, and placeRow reads it back for
 * addVersion. It starts with rev 0 from the schema, and its first version becomes revision 1.
 */
function addPlace(asked: Asked, id: string, fields: PlaceFields): void {
  const { db, me, nowMs } = asked;
  db.run(
    `INSERT INTO places (id, kind, name, lon, lat, cell, description, source, author, status, at)
    VALUES (:id, :kind, :name, :lon, :lat, :cell, :description, 'sailor', :me, 'pending', :nowMs)`,
    { ...fields, id, me, nowMs, cell: placeCellAt(fields.lon, fields.lat) },
  );
  addVersion(asked, placeRow(asked, id), fields, { status: "pending" });
  toDesk(asked, "place", id);
}

/** Answers the place's new revision. */
function editPlace(asked: Asked, place: PlaceRow, fields: Partial<PlaceFields>): number {
  const changes = changesOf(place, fields);
  if (Object.keys(changes).length === 0) throw refused("unchanged");
  const { db } = asked;
  // Stands after the check for changes, so an edit that is refused as unchanged leaves why as it
  // was.
  db.run("UPDATE places SET why = NULL WHERE id = :id", { id: place.id });
  // Nobody has approved anything yet, so the waiting version is rewritten where it stands. The
  // revision stays the same, and the desk gets no second matter.
  if (place.status === "pending") {
    const next = applyFields(asked, place, changes);
    db.run("UPDATE place_versions SET fields = :fields WHERE place = :id", {
      id: place.id,
      fields: JSON.stringify(next),
    });
    return place.rev;
  }
  // Splits the changes by CHECKED. With a new name and description on revision 1, the description
  // goes live as revision 2, the name waits as revision 3, and 3 is answered.
  const [now, later] = [false, true].map((isChecked) =>
    Object.fromEntries(Object.entries(changes).filter(([name]) => CHECKED.includes(name) === isChecked)),
  );
  let { rev } = place;
  if (now && Object.keys(now).length > 0)
    rev = addVersion(asked, place, applyFields(asked, place, now), { status: "live" });
  // Returns before the waiting version is touched, so an edit of words alone leaves it in place.
  if (!later || Object.keys(later).length === 0) return rev;
  // One that waits already takes the new change in.
  const waiting = db.get<{ fields: string }>(
    "SELECT fields FROM place_versions WHERE place = :id AND status = 'pending'",
    { id: place.id },
  );
  // Removed once its fields have been read, so that at most one version waits. A waiting name and
  // a new kind end up together in the new version, and for the same field the later value wins.
  // The place itself keeps its old values, as applyFields is not called here.
  db.run("DELETE FROM place_versions WHERE place = :id AND status = 'pending'", { id: place.id });
  const all = { ...(waiting && storedFields(waiting.fields)), ...later };
  rev = addVersion(asked, place, all, { status: "pending" });
  toDesk(asked, "change", place.id);
  return rev;
}

interface DetailRow {
  readonly author: string | null;
  readonly name: string | null;
  /**
   * 1 for the author or keeper. Otherwise SQL gives NULL rather than 0 as soon as one of the two
   * columns is NULL, hence the test for exactly 1 in can_edit.
   */
  readonly own: number | null;
  readonly rev: number;
  readonly rating_avg: number | null;
  readonly review_n: number;
  readonly flag: string | null;
}

/** Those that the caller can read: a blocked person's are neither listed nor counted. */
const REVIEWS_LISTED = `place_reviews WHERE place = places.id AND ${REVIEWS_SEEN}`;

/**
 * The block is checked in the join and not in the WHERE clause, so a block that hides the author
 * takes only the name away and the place is still found. Without readable reviews avg gives null
 * and count gives 0.
 */
function detailOf(id: string, asked: Asked): object | null {
  const { db, me } = asked;
  const place = db.get<DetailRow>(
    `SELECT author, display_name AS name, :me IN (author, keeper) AS own, rev,
      (SELECT avg(rating) FROM ${REVIEWS_LISTED}) AS rating_avg, (SELECT count(*) FROM ${REVIEWS_LISTED}) AS review_n,
      (SELECT reason FROM place_flags WHERE place = places.id AND account = :me) AS flag
    FROM places LEFT JOIN profiles ON profiles.id = author AND ${notBlocked("places.author")}
    WHERE places.id = :id AND ${PLACES_SEEN}`,
    { id, me },
  );
  if (!place) return null;
  const { author, name, own, rev, rating_avg, review_n, flag: reason } = place;
  return {
    ...{ rev, rating_avg, review_n, can_edit: own === 1 },
    credit: author === null || name === null ? null : { id: author, name },
    my_flag: reason === null ? null : { reason },
    photos: photosWhere("place = :id AND review IS NULL", { id }, asked),
    my_review: reviewRows("author = :me AND place = :id", { id }, asked)[0] ?? null,
  };
}

/**
 * The trigger must run before the account is deleted: afterwards the foreign keys have set author
 * to NULL, and its statements would no longer find the rows. It marks the cells stale first, while
 * the places, reviews and photos that lead to them are still there.
 */
export const places: Subject = {
  schema: [
    `CREATE TABLE places (id TEXT PRIMARY KEY, kind TEXT NOT NULL, name TEXT NOT NULL, lon REAL NOT NULL,
      lat REAL NOT NULL, cell TEXT NOT NULL, description TEXT NOT NULL, area TEXT, tip TEXT, clearance TEXT,
      facts TEXT NOT NULL DEFAULT '{}', source TEXT NOT NULL, author TEXT REFERENCES accounts ON DELETE SET NULL,
      keeper TEXT REFERENCES accounts ON DELETE SET NULL, partner TEXT, attribution TEXT,
      sailor_left INTEGER NOT NULL DEFAULT FALSE, status TEXT NOT NULL, why TEXT, flag_state TEXT,
      at INTEGER NOT NULL, rev INTEGER NOT NULL DEFAULT 0) STRICT;
    CREATE INDEX places_by_kind ON places (kind, lat);
    CREATE INDEX places_by_cell ON places (cell);
    CREATE INDEX places_by_author ON places (author);
    CREATE TABLE place_versions (place TEXT NOT NULL REFERENCES places ON DELETE CASCADE, rev INTEGER NOT NULL,
      at INTEGER NOT NULL, settled_at INTEGER NOT NULL, status TEXT NOT NULL,
      author TEXT REFERENCES accounts ON DELETE SET NULL, fields TEXT NOT NULL, reverted_to INTEGER,
      suggestion_by TEXT REFERENCES accounts ON DELETE SET NULL, PRIMARY KEY (place, rev)) STRICT;
    CREATE TABLE place_cells (cell TEXT PRIMARY KEY, file TEXT NOT NULL DEFAULT '', places INTEGER NOT NULL DEFAULT 0,
      is_stale INTEGER NOT NULL) STRICT`,
    // Approved places stay when their sailor leaves.
    `CREATE TRIGGER places_of_who_leaves BEFORE DELETE ON accounts BEGIN
      UPDATE place_cells SET is_stale = TRUE WHERE cell IN (SELECT cell FROM places WHERE author = OLD.id
        OR id IN (SELECT place FROM place_reviews WHERE author = OLD.id)
        OR id IN (SELECT place FROM photos WHERE author = OLD.id));
      DELETE FROM places WHERE author = OLD.id AND status <> 'live';
      UPDATE places SET sailor_left = TRUE WHERE author = OLD.id;
    END`,
  ],
  buckets: {
    // The backend alone writes them.
    places: { maxBytes: 0, typeOf: () => null, mayPut: () => false, maySee: () => true },
  },
  calls: {
    places_index: call({}, signedIn, (_, asked) => placesIndex(asked)),
    place_detail: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => detailOf(p_id, asked)),
    place_add: once(
      call(
        { ...ADDED, p_description: optional(placeDescription), p_different: optional(flag) },
        signedIn,
        ({ p_id, p_kind, p_name, p_lon, p_lat, p_description, p_different }, asked) => {
          const { db, me } = asked;
          const fields = { kind: p_kind, name: p_name, lon: p_lon, lat: p_lat, description: p_description ?? "" };
          // The first answer was lost, and the sailor wrote on.
          if (db.get("SELECT 1 FROM places WHERE id = :p_id AND author = :me AND status = 'pending'", { p_id, me })) {
            // Returns early, so the repeat neither meets its own place in alike nor counts against
            // the day nor reaches the desk twice.
            applyFields(asked, placeRow(asked, p_id), fields);
            return;
          }
          const match = p_different ? undefined : alike(fields, asked);
          // Refused before countWrite, so being shown a likely copy costs none of the day's
          // places.
          if (match) throw refused("may_exist", match);
          countWrite(asked, "place", PLACES_PER_DAY);
          addPlace(asked, p_id, fields);
        },
      ),
    ),
    /** Answers the new revision, for changes that still wait on the device. */
    place_edit: once(
      call(
        { p_id: uuid, p_rev: optional(whole(0, 1e9)), p_fields: placeFields },
        mayEditPlace,
        ({ p_id, p_rev, p_fields }, asked) => {
          const place = placeRow(asked, p_id);
          // A missing p_rev or 0 skips this check, and so does a place that is not live. Otherwise
          // an edit based on revision 1 is refused once the place is at 3, and the refusal carries
          // the 3.
          if (place.status === "live" && p_rev && p_rev !== place.rev) throw refused("stale", { rev: place.rev });
          countWrite(asked, "place change", CHANGES_PER_DAY);
          return editPlace(asked, place, p_fields);
        },
      ),
    ),
    /** Takes back what nobody has checked yet. */
    place_remove: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db, me } = asked;
      const place = db.get<{ status: string; author: string | null }>(
        "SELECT status, author FROM places WHERE id = :p_id",
        { p_id },
      );
      // A place that is gone already counts as removed, so the call can be repeated.
      if (!place) return;
      if (place.author !== me) throw refused("not_yours");
      // Anything not live may go, a declined place too. Its versions go with it through the
      // foreign key.
      if (place.status === "live") throw refused("not_available");
      db.run("DELETE FROM places WHERE id = :p_id", { p_id });
    }),
    place_put_back: call({ p_place: uuid, p_rev: whole(1, 1e9) }, mayPutBack, ({ p_place, p_rev }, asked) => {
      const place = placeRow(asked, p_place);
      // Only a version with status 'live' can be chosen, so its name and position may count at
      // once without the desk.
      const old = asked.db.get<{ fields: string }>(
        "SELECT fields FROM place_versions WHERE place = :p_place AND rev = :p_rev AND status = 'live'",
        { p_place, p_rev },
      );
      if (!old) throw refused("gone");
      const changes = changesOf(place, storedFields(old.fields));
      if (Object.keys(changes).length === 0) {
        // Sent again because the answer was lost.
        const last = { p_place, rev: place.rev, p_rev, me: asked.me };
        // The repeat is recognised only while the put-back is still the newest revision and the
        // caller made it.
        const same = "place = :p_place AND rev = :rev AND reverted_to = :p_rev AND author = :me";
        if (asked.db.get(`SELECT 1 FROM place_versions WHERE ${same}`, last)) return place.rev;
        throw refused("unchanged");
      }
      // Counted after the checks, so a repeat or a refusal costs nothing.
      countWrite(asked, "place change", CHANGES_PER_DAY);
      return addVersion(asked, place, applyFields(asked, place, changes), { status: "live", revertedTo: p_rev });
    }),
  },
};
