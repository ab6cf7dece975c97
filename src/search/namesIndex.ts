// The index of place names all over the world, and the files that it names.
import { validLatLon } from "../geo.ts";
import { isRecord, isTextList } from "../json.ts";

export interface NamesIndex {
  readonly built: string;
  /** Words that many names have, such as "bay". */
  readonly generic: ReadonlySet<string>;
  /** The hash of each key's file, in the index's order. */
  readonly keys: ReadonlyMap<string, string>;
  /** Beginnings whose names stand in the files of longer keys. */
  readonly stems: ReadonlySet<string>;
}

export interface NamesRow {
  readonly name: string;
  readonly cls: string;
  /** The lower, the more important. */
  readonly rank: number;
  readonly lon: number;
  readonly lat: number;
  /** The country's code, or empty. */
  readonly cc: string;
}

/** "$" ends the key of a whole word. */
const KEY = /^[\p{Ll}\p{Lo}\p{Lm}\p{Nd}]{2,}\$?$/u;
const HASH = /^[0-9a-f]{12}$/;
const FIELDS = 6;
/** Two letters may begin the names of many files. */
const MAX_FILES = 8;

/** Undefined: it is not a names index. */
export function parseNamesIndex(json: unknown): NamesIndex | undefined {
  if (!isRecord(json) || json.v !== 1 || typeof json.built !== "string") return undefined;
  const { built, generic, keys: files } = json;
  if (!isTextList(generic) || !isRecord(files)) return undefined;
  const keys = new Map<string, string>();
  const stems = new Set<string>();
  for (const [key, hash] of Object.entries(files)) {
    if (!KEY.test(key) || typeof hash !== "string" || !HASH.test(hash)) return undefined;
    keys.set(key, hash);
    if (key.endsWith("$")) continue;
    for (let length = 2; length < key.length; length++) stems.add(key.slice(0, length));
  }
  return { built, generic: new Set(generic), keys, stems };
}

/** Undefined: a row is malformed, and none is taken. */
export function parseNamesRows(text: string): readonly NamesRow[] | undefined {
  const rows: NamesRow[] = [];
  for (const line of text.split("\n")) {
    if (line === "") continue;
    const fields = line.split("\t");
    const [name = "", cls = "", rankText = "", lonText = "", latText = "", cc = ""] = fields;
    const [rank, lon, lat] = [rankText, lonText, latText].map((field) =>
      field.trim() === "" ? Number.NaN : Number(field),
    );
    const isRow =
      fields.length === FIELDS && name !== "" && cls !== "" && Number.isInteger(rank) && validLatLon(lat, lon);
    if (!isRow || rank === undefined || lon === undefined || lat === undefined) return undefined;
    rows.push({ name, cls, rank, lon, lat, cc });
  }
  return rows;
}

/** The files that hold the names with that word; with a word that begins so, unless it is complete. */
export function namesFilesFor({ keys, stems }: NamesIndex, word: string, isComplete: boolean): readonly string[] {
  const found = new Set<string>();
  for (let length = word.length; length >= 2 && found.size === 0; length--) {
    const start = word.slice(0, length);
    if (keys.has(start)) found.add(start);
  }
  if (keys.has(`${word}$`)) found.add(`${word}$`);
  if (!isComplete && stems.has(word)) {
    for (const key of keys.keys()) {
      if (found.size >= MAX_FILES) break;
      if (key.startsWith(word)) found.add(key);
    }
  }
  return [...found].map((key) => `${key}-${keys.get(key)}`);
}

/** Those that hold the names when a blank is missing among the typed words, or one too many: "capetown", "l'orient". */
export function joinedNamesFilesFor(index: NamesIndex, words: readonly string[]): readonly string[] {
  const pairs = words.slice(1).flatMap((word, i) => namesFilesFor(index, `${words[i]}${word}`, false));
  const parts = words.flatMap((word) =>
    Array.from({ length: Math.max(0, word.length - 2) }, (_, i) => word.slice(0, word.length - i)).flatMap((part) =>
      namesFilesFor(index, part, true),
    ),
  );
  return [...new Set([...pairs, ...parts])].slice(0, MAX_FILES);
}
