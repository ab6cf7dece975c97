// A place on the chart as the published set and the backend tell of it, with every field checked.
import type { LatLon } from "../geo.ts";
import { isRecord, isTextList, type JsonRecord, listOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { PLACE_SOURCES, type PlaceSource } from "./placeCells.ts";
import { type PlaceKind, placeKindOf } from "./placeKinds.ts";

/**
 * `parsePlaceFacts` does not hold services against this list: any list of texts passes, so code
 * that shows them may meet a name that is not here.
 */
export const PLACE_SERVICES = [
  "fuel",
  "water",
  "electricity",
  "showers",
  "toilets",
  "laundry",
  "wifi",
  "pumpOut",
  "rubbish",
  "provisions",
  "chandlery",
  "repairs",
  "haulOut",
  "crane",
  "dinghyDock",
  "ice",
  "gas",
] as const;

/**
 * Any other state makes `faultOf` refuse the whole place.
 */
const FLAG_STATES = ["maybe_closed", "maybe_moved"] as const;
const FLAG_FACTS = ["port_of_entry", "closed"] as const;
const TEXT_FACTS = ["order", "access", "open", "phone", "website"] as const;

/**
 * Each fact is optional, and one left out means not known, which is not the same as `false`.
 */
export interface PlaceFacts {
  readonly services?: readonly string[];
  readonly port_of_entry?: boolean;
  readonly closed?: boolean;
  readonly order?: string;
  readonly access?: string;
  readonly open?: string;
  readonly phone?: string;
  readonly website?: string;
}

/** A published photo has an artist and a licence, one of a sailor the sailor's name. */
export interface PlacePhoto {
  /**
   * Must match `PLACE_ID`, as the id of a place must.
   */
  readonly id: string;
  readonly author_id: string | null;
  readonly name: string | null;
  readonly artist: string | null;
  readonly licence: string | null;
  /** Unknown to the published files, which count none. */
  readonly likes: number;
  /** By whoever asked. */
  readonly liked: boolean;
}

/** The beginning of a review, to be read without a network. */
export interface PlaceExcerpt {
  readonly author_id: string | null;
  readonly name: string | null;
  /**
   * From 1 to 5, fractions allowed.
   */
  readonly rating: number;
  readonly body: string;
  /** "2026-07" */
  readonly visited: string | null;
}

export interface PlaceRecord extends LatLon {
  readonly id: string;
  readonly kind: PlaceKind;
  readonly name: string;
  readonly source: PlaceSource;
  readonly area: string | null;
  readonly description: string | null;
  readonly tip: string | null;
  readonly clearance: string | null;
  readonly author_id: string | null;
  readonly partner: string | null;
  readonly attribution: string | null;
  readonly facts: PlaceFacts;
  readonly sailor_left: boolean;
  /** When it was last told of, in wall-clock milliseconds; 0: not known. */
  readonly at: number;
  /**
   * Null where no average is given; otherwise from 1 to 5, never 0.
   */
  readonly rating_avg: number | null;
  readonly review_n: number;
  readonly flag_state: (typeof FLAG_STATES)[number] | null;
  readonly photos: readonly PlacePhoto[];
  readonly excerpts: readonly PlaceExcerpt[];
}

/**
 * One to 64 letters, digits, underscores or hyphens, anchored at both ends so that no slash, dot
 * or space gets through.
 */
const PLACE_ID = /^[\w-]{1,64}$/;
const TEXTS = ["area", "description", "tip", "clearance", "author_id", "partner", "attribution"] as const;

/**
 * Null and a missing field count as the same throughout, so a row may use either for "not told".
 */
const isAbsent = (value: unknown): value is undefined | null => value === undefined || value === null;
/**
 * 0 and 3 pass; -1, 2.5 and "3" do not.
 */
const isCount = (value: unknown): value is number => isFiniteNumber(value) && Number.isInteger(value) && value >= 0;
/**
 * The limit itself is allowed on both sides: with 90, both -90 and 90 pass and 90.1 does not.
 */
const isWithin = (value: unknown, limit: number): value is number => isFiniteNumber(value) && Math.abs(value) <= limit;
/**
 * Empty text becomes null too, so readers have a single form of "nothing" to test for.
 */
const textOrNull = (value: unknown): string | null => (typeof value === "string" && value !== "" ? value : null);

/**
 * Null only for something that is no record or has no proper id; other odd fields fall back.
 * Callers decide what null means: `parsePlaceRecord` throws, while the parsers of details and
 * reviews skip the photo.
 */
export function parsePlacePhoto(value: unknown): PlacePhoto | null {
  if (!isRecord(value) || typeof value.id !== "string" || !PLACE_ID.test(value.id)) return null;
  const { id, author_id, name, artist, licence, likes, liked } = value;
  return {
    id,
    author_id: textOrNull(author_id),
    name: textOrNull(name),
    artist: textOrNull(artist),
    licence: textOrNull(licence),
    likes: isCount(likes) ? likes : 0,
    liked: liked === true,
  };
}

function parseExcerpt(value: unknown): PlaceExcerpt | null {
  // `isWithin` alone would let -5 to 5 through; the second test cuts that to 1 to 5.
  if (!isRecord(value) || !isWithin(value.rating, 5) || value.rating < 1) return null;
  const { author_id, name, rating, body, visited } = value;
  const author = { author_id: textOrNull(author_id), name: textOrNull(name) };
  return { ...author, rating, body: textOrNull(body) ?? "", visited: textOrNull(visited) };
}

/**
 * Checks the types of known facts and throws at the first wrong one. Absent facts give an empty
 * object. Otherwise the given object itself is returned, not a copy, so keys unknown here stay in
 * it.
 */
export function parsePlaceFacts(value: unknown, context: string): PlaceFacts {
  if (isAbsent(value)) return {};
  // Only builds the error. The `throw` stands at each call, which lets TypeScript narrow `value`
  // after the check.
  const refuse = (why: string) => new Error(`${context}: ${why}`);
  if (!isRecord(value)) throw refuse("facts are not an object");
  if (!isAbsent(value.services) && !isTextList(value.services)) throw refuse("services are not a list");
  for (const key of FLAG_FACTS) {
    if (!isAbsent(value[key]) && typeof value[key] !== "boolean") throw refuse(`${key} is not true/false`);
  }
  for (const key of TEXT_FACTS) {
    if (!isAbsent(value[key]) && typeof value[key] !== "string") throw refuse(`${key} is not text`);
  }
  return value;
}

/** Throws what is wrong with it, after the context. */
export function parsePlaceRecord(value: unknown, context: string): PlaceRecord {
  if (!isRecord(value)) throw new Error(`${context}: not an object`);
  const { id } = value;
  // The id is checked before all else, so that every later message can name the place it is about.
  if (typeof id !== "string" || !PLACE_ID.test(id)) throw new Error(`${context}: no id`);
  const where = `${context} (${id})`;
  // Must run before the cast below, which makes TypeScript believe what only `faultOf` has
  // checked: name, lat, lon, source and kind. Dropping one of those checks there would go
  // unnoticed by the compiler.
  const wrong = faultOf(value);
  if (wrong !== null) throw new Error(`${where}: ${wrong}`);
  const row = value as JsonRecord & Pick<PlaceRecord, "name" | "lat" | "lon" | "source" | "kind">;
  // One entry that cannot be read refuses the whole place, rather than publishing it with a photo
  // or excerpt silently gone.
  const parsed = <Entry>(field: "photos" | "excerpts", parse: (entry: unknown) => Entry | null): readonly Entry[] =>
    listOf(row[field]).map((entry) => {
      const held = parse(entry);
      if (held === null) throw new Error(`${where}: bad entry in ${field}`);
      return held;
    });
  // Fields are named one by one, so unknown keys of the row do not get into the record. The
  // fallbacks for `at`, `rating_avg`, `review_n` and `flag_state` serve absent values only,
  // because `faultOf` has already refused wrong ones. Facts are checked only here and throw their
  // own error.
  return {
    ...{ id, kind: row.kind, name: row.name, lat: row.lat, lon: row.lon, source: row.source },
    area: textOrNull(row.area),
    description: textOrNull(row.description),
    tip: textOrNull(row.tip),
    clearance: textOrNull(row.clearance),
    author_id: textOrNull(row.author_id),
    partner: textOrNull(row.partner),
    attribution: textOrNull(row.attribution),
    facts: parsePlaceFacts(row.facts, where),
    sailor_left: row.sailor_left === true,
    at: isCount(row.at) ? row.at : 0,
    rating_avg: isFiniteNumber(row.rating_avg) ? row.rating_avg : null,
    review_n: isCount(row.review_n) ? row.review_n : 0,
    flag_state: FLAG_STATES.find((state) => state === row.flag_state) ?? null,
    photos: parsed("photos", parsePlacePhoto),
    excerpts: parsed("excerpts", parseExcerpt),
  };
}

/** The first field that is not as it must be, in words. */
function faultOf(row: JsonRecord): string | null {
  // The order of the checks settles which fault is told when a row has several. `JSON.stringify`
  // shows the value with its type, so "1" and 1 can be told apart in the message.
  if (!placeKindOf(row.kind)) return `unknown kind ${JSON.stringify(row.kind)}`;
  if (typeof row.name !== "string" || row.name === "") return "no name";
  if (!isWithin(row.lat, 90)) return "lat out of range";
  if (!isWithin(row.lon, 180)) return "lon out of range";
  if (!PLACE_SOURCES.some((source) => source === row.source)) return `unknown source ${JSON.stringify(row.source)}`;
  for (const field of TEXTS) {
    if (!isAbsent(row[field]) && typeof row[field] !== "string") return `${field} is not text`;
  }
  const { types, sailor_left, at, rating_avg, flag_state } = row;
  if (!isAbsent(types) && !isTextList(types)) return "types are not a list";
  if (!isAbsent(sailor_left) && typeof sailor_left !== "boolean") return "sailor_left is not true/false";
  for (const field of ["rating_n", "review_n"]) {
    if (!isAbsent(row[field]) && !isCount(row[field])) return `${field} is not a count`;
  }
  if (!isAbsent(at) && !isCount(at)) return "at is not a time";
  // A place without ratings must leave this out or send null; 0 is refused.
  if (!isAbsent(rating_avg) && !(isWithin(rating_avg, 5) && rating_avg >= 1)) return "bad rating";
  if (!isAbsent(flag_state) && !FLAG_STATES.some((state) => state === flag_state)) return "bad flag state";
  // Only the list itself is checked here; its entries are parsed later, in `parsePlaceRecord`.
  for (const field of ["photos", "excerpts"]) {
    if (!isAbsent(row[field]) && !Array.isArray(row[field])) return `${field} are not a list`;
  }
  return null;
}
