// One value that a crew shares: the latest write wins, on every device the same.
import { stableStringify } from "../../../canonicalText.ts";
import { isRecord } from "../../../json.ts";
import { compareHlc, type Hlc, isCount, parseHlc } from "./hlc.ts";

export interface DocCell<T> {
  readonly v: T;
  readonly at: Hlc;
  /** The member id of the writer. */
  readonly by: string;
  /** Since when it is so, wall ms, where the stamp does not tell: it was given for the order alone. */
  readonly since?: number;
}

export const sinceOf = ({ since, at }: Pick<DocCell<unknown>, "since" | "at">): number => since ?? at.wall;

/** The last change taken from one writer. */
export interface SeenEntry {
  readonly seq: number;
  readonly at: Hlc;
}

export const cell = <T>(v: T, at: Hlc, by: string = at.actor): DocCell<T> => ({ v, at, by });

/** The cell with its value as `read` keeps it; null when either is malformed. */
export function parseCell<T>(value: unknown, read: (v: unknown) => T | undefined): DocCell<T> | null {
  if (!isRecord(value) || typeof value.by !== "string") return null;
  const at = parseHlc(value.at);
  const v = at ? read(value.v) : undefined;
  const { by, since } = value;
  return at && v !== undefined ? { v, at, by, ...(isCount(since) && { since }) } : null;
}

/** Equal stamps are told apart by writer, then by value: every device must choose the same. */
export function newerCell<T>(a: DocCell<T>, b: DocCell<T>): DocCell<T> {
  const order = compareHlc(a.at, b.at);
  if (order !== 0) return order > 0 ? a : b;
  if (a.by !== b.by) return a.by > b.by ? a : b;
  if (a.v === b.v) return sinceOf(a) <= sinceOf(b) ? a : b;
  return stableStringify(b.v) > stableStringify(a.v) ? b : a;
}

export const newerOptionalCell = <T>(a: DocCell<T> | undefined, b: DocCell<T> | undefined): DocCell<T> | undefined =>
  a && b ? newerCell(a, b) : (a ?? b);

export function mergeSeenEntry(a: SeenEntry | undefined, b: SeenEntry): SeenEntry {
  if (!a) return b;
  if (a.seq !== b.seq) return a.seq > b.seq ? a : b;
  return compareHlc(b.at, a.at) > 0 ? b : a;
}
