// The messages by which the position histories of two devices become the same. Their keys stand in this order, or the
// crew link sends them as long texts instead of bits.
import { hex, utf8 } from "../../../src/bytes.ts";
import { sha256 } from "../../../src/crypto.ts";
import { isRecord, listOf, parseJson } from "../../../src/json.ts";
import { historyTextFits } from "../../../src/watch/crew/history/historyRelay.ts";

/** Source, number of the day, how many fixes, their digest. */
export type DayRow = readonly [source: string, day: number, count: number, hash: number];
/** Source, wall ms at which the chunk begins, how many fixes, their digest. */
export type ChunkRow = readonly [source: string, start: number, count: number, hash: number];
/** A day of a source, or its chunks that begin from one time on and before another. */
export type HistoryPart = readonly [source: string, day: number, from?: number, to?: number];

export type HistoryFrame =
  /** A part of a summary: `i` of `n`, with the days from `w` on. */
  | {
      readonly t: "S";
      readonly r: string;
      readonly i: number;
      readonly n: number;
      readonly w: number;
      readonly d: readonly DayRow[];
    }
  /** What chunks there are. `b`: of an inventory that the other one holds; then only what is new since. */
  | {
      readonly t: "C";
      readonly b: string;
      readonly r: string;
      readonly p: readonly HistoryPart[];
      readonly c: readonly ChunkRow[];
    }
  /** The inventory was taken, or not. */
  | { readonly t: "A" | "N"; readonly r: string }
  /** These chunks are wanted, the newest first. */
  | { readonly t: "R"; readonly w: readonly (readonly [source: string, start: number])[] }
  /** A chunk: its source, the source's name, when it begins, and its fixes, deflated, as base64url. */
  | { readonly t: "D"; readonly s: string; readonly nm: string; readonly c: number; readonly x: string };

export const frameFits = (frame: HistoryFrame): boolean => historyTextFits(JSON.stringify(frame));

const PARTS_MAX = 64;
const DIGEST = /^[0-9a-f]{32}$/;

const isText = (value: unknown): value is string => typeof value === "string";
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
export const isDigest = (value: unknown): value is string => isText(value) && DIGEST.test(value);

export const isRow = (row: unknown): row is DayRow & ChunkRow =>
  Array.isArray(row) && row.length === 4 && isText(row[0]) && row.slice(1).every(isCount);

export const isPart = (part: unknown): part is HistoryPart =>
  Array.isArray(part) && (part.length === 2 || part.length === 4) && isText(part[0]) && part.slice(1).every(isCount);

const isWant = (want: unknown): want is readonly [string, number] =>
  Array.isArray(want) && want.length === 2 && isText(want[0]) && isCount(want[1]);

export const allRows = <Row>(value: unknown, is: (row: unknown) => row is Row): value is readonly Row[] =>
  Array.isArray(value) && listOf(value).every(is);

/** Null for anything else than a whole frame. */
export function readFrame(text: string): HistoryFrame | null {
  const frame = parseJson(text);
  if (!isRecord(frame)) return null;
  const { t, r, i, n, w, d, b, p, c, s, nm, x } = frame;
  if (t === "S" && isDigest(r) && isCount(i) && isCount(n) && isCount(w) && allRows(d, isRow)) {
    return n >= 1 && n <= PARTS_MAX && i < n ? { t, r, i, n, w, d } : null;
  }
  if (t === "C" && (b === "" || isDigest(b)) && isDigest(r) && allRows(p, isPart) && allRows(c, isRow))
    return { t, b, r, p, c };
  if ((t === "A" || t === "N") && isDigest(r)) return { t, r };
  if (t === "R" && allRows(w, isWant)) return { t, w };
  if (t === "D" && isText(s) && isText(nm) && isCount(c) && isText(x)) return { t, s, nm, c, x };
  return null;
}

/** The same on every device, as long as it covers exactly what travels. */
export const historyDigest = (value: unknown): string => hex(sha256(utf8(JSON.stringify(value)))).slice(0, 32);

/** As few pieces as the frames that they go in can hold, give or take half. */
export function splitToFit<Row>(
  rows: readonly Row[],
  frameOf: (rows: readonly Row[]) => HistoryFrame,
): readonly (readonly Row[])[] {
  if (rows.length < 2 || frameFits(frameOf(rows))) return [rows];
  const half = rows.length >> 1;
  return [...splitToFit(rows.slice(0, half), frameOf), ...splitToFit(rows.slice(half), frameOf)];
}
