// What sailors write about a place, read and judged, and how it enters the place and its history.
import { parseJson } from "../../../../src/json.ts";
import { placeCellAt } from "../../../../src/places/placeCells.ts";
import { PLACE_KINDS } from "../../../../src/places/placeKinds.ts";
import { PLACE_LIMITS } from "../../../../src/places/placeLimits.ts";
import { breaksTextRule } from "../../../../src/places/textRule.ts";
import { latitude, longitude, oneOf, optional, type Reader, record, text } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { countOne } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import { placeChanged } from "./publishedPlaces.ts";

/**
 * Checks what sailors give for a place and writes it to the place and its history. The readers
 * trim and judge the input, and placeFields keeps only what was given, so that a partial set can
 * be laid over the stored place. addVersion records a step without touching the shown fields, and
 * applyFields changes the shown fields without recording a step; a caller that wants both has to
 * call both.
 */
const WRITES_PER_MINUTE = 30;

export interface PlaceFields {
  readonly kind: string;
  readonly name: string;
  readonly lon: number;
  readonly lat: number;
  readonly description: string;
}

/**
 * A copy from the moment of reading. After a write it is out of date, and whoever needs the new
 * name or revision has to call placeRow again.
 */
export interface PlaceRow extends PlaceFields {
  readonly id: string;
  readonly status: string;
  readonly author: string | null;
  readonly keeper: string | null;
  readonly rev: number;
}

/**
 * Trims before the length is judged, so three spaces fail a minimum of 1. What is not a string
 * goes on unchanged for `text` to judge.
 */
export const trimmedWords =
  (max: number, min = 0): Reader<string> =>
  (given, name) =>
    text(max, min)(typeof given === "string" ? given.trim() : given, name);

/** Words that other sailors will read about a place. */
export const placeWords =
  (max: number): Reader<string> =>
  (given, name) => {
    // The rule is applied to the trimmed words, as they will be stored. Names are read by
    // trimmedWords alone and don't pass through it.
    const words = trimmedWords(max)(given, name);
    if (breaksTextRule(words)) throw refused("text_rule");
    return words;
  };

export const placeKind = oneOf(...PLACE_KINDS);
export const placeName = trimmedWords(PLACE_LIMITS.nameLength, 1);
export const placeDescription = placeWords(PLACE_LIMITS.wordsLength);

/**
 * Whatever is missing is read as null here; placeFields then drops it, so null never overwrites a
 * stored value.
 */
const readFields = record({
  kind: optional(placeKind),
  name: optional(placeName),
  lon: optional(longitude),
  lat: optional(latitude),
  description: optional(placeDescription),
});

/** Only those that were given. */
export const placeFields: Reader<Partial<PlaceFields>> = (given, name) =>
  Object.fromEntries(Object.entries(readFields(given, name)).filter(([, value]) => value !== null));

/** Any write about places. */
export function countWrite(asked: Asked, what: string, perDay: number): void {
  // Two counters: all writes that come through here share the 30 per minute, while the daily limit
  // is kept separately for each `what`.
  countOne(asked, "place write", { perMinute: WRITES_PER_MINUTE });
  countOne(asked, what, { perDay });
}

/**
 * Finds a place of any status and does not ask whether the caller may see it; that has to be
 * settled before.
 */
export function placeRow({ db }: Asked<string | null>, id: string): PlaceRow {
  const place = db.get<PlaceRow>(
    "SELECT id, kind, name, lon, lat, description, status, author, keeper, rev FROM places WHERE id = :id",
    { id },
  );
  if (!place) throw refused("gone");
  return place;
}

/** What would be new. */
export const changesOf = (place: PlaceFields, fields: Partial<PlaceFields>): Partial<PlaceFields> =>
  Object.fromEntries(Object.entries(fields).filter(([name, value]) => place[name as keyof PlaceFields] !== value));

export interface Version {
  readonly status: "live" | "pending";
  readonly revertedTo?: number;
  /** Whose suggestion it is. */
  readonly suggestionBy?: string | null;
}

/** One more step of the place's history. Answers its revision. */
export function addVersion(asked: Asked<string | null>, place: PlaceRow, fields: object, version: Version): number {
  const { db, me, nowMs } = asked;
  // Taken from the table and not from `place`, which may be older. Two steps written with the same
  // `place` at revision 4 become 5 and 6, where place.rev + 1 would give 5 twice. A pending step
  // raises the number too, so it is the latest step and not necessarily the one shown.
  const rev = placeRow(asked, place.id).rev + 1;
  const { status, revertedTo = null, suggestionBy = null } = version;
  db.run("UPDATE places SET rev = :rev WHERE id = :id", { rev, id: place.id });
  db.run(
    `INSERT INTO place_versions (place, rev, at, settled_at, status, author, fields, reverted_to, suggestion_by)
    VALUES (:id, :rev, :nowMs, :nowMs, :status, :me, :fields, :revertedTo, :suggestionBy)`,
    { ...{ id: place.id, rev, nowMs, status, me, revertedTo, suggestionBy }, fields: JSON.stringify(fields) },
  );
  return rev;
}

/** The place shows them from now on. Answers all its fields. */
export function applyFields(asked: Asked<string | null>, place: PlaceRow, fields: Partial<PlaceFields>): PlaceFields {
  // Given fields win over those of the place. Picking the five by name keeps id, status and the
  // like out of the answer, which the desk stores as the version's fields.
  const { kind, name, lon, lat, description } = { ...place, ...fields };
  const next = { kind, name, lon, lat, description };
  // A place that moved leaves its old cell, too.
  placeChanged(asked, place.id);
  // The cell follows from the position and is written in the same statement, so the two can't
  // drift apart.
  asked.db.run(
    `UPDATE places SET kind = :kind, name = :name, lon = :lon, lat = :lat, description = :description, cell = :cell
    WHERE id = :id`,
    { id: place.id, ...next, cell: placeCellAt(lon, lat) },
  );
  // This second call is for the cell that the place is in now.
  placeChanged(asked, place.id);
  return next;
}

/**
 * Stored text passes through the same reader as new input, so fields that break a rule throw here
 * and don't reach the place.
 */
export const storedFields = (text: string): Partial<PlaceFields> => placeFields(parseJson(text), "fields");

/** A place as news and refusals name it. */
export const placeNamed = ({ id, name, kind, lon, lat }: PlaceRow): object => ({ id, name, kind, lon, lat });
