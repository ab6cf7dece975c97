// What a source's history has of one day: few bytes for each chunk, so that a year of them is looked through at once.
import type { ChunkDigest } from "./sourceHistory.ts";

export const DAY_MS = 86_400_000;
/** Sums of digests are kept to as many bits as a digest has. */
export const DIGESTS = 2 ** 32;
const FIELDS = 3;

export interface HistoryDay {
  readonly src: string;
  readonly day: number;
  /** By time, for each chunk its start, how many fixes it has, and its digest. */
  readonly chunks: Float64Array<ArrayBuffer>;
}

type DaySum = Pick<ChunkDigest, "n" | "h">;
/** Reckoned once for as long as a day stays as it is. */
const wholeSums = new WeakMap<HistoryDay, DaySum>();

export const dayOfTime = (timeMs: number): number => Math.floor(timeMs / DAY_MS);

export function historyDay(src: string, day: number, digests: Iterable<ChunkDigest>): HistoryDay {
  const ordered = [...digests].sort((a, b) => a.start - b.start);
  return { src, day, chunks: Float64Array.from(ordered.flatMap(({ start, n, h }) => [start, n, h])) };
}

export const isSameDay = ({ chunks: a }: HistoryDay, { chunks: b }: HistoryDay): boolean =>
  a.length === b.length && a.every((value, i) => value === b[i]);

export function chunksOfDay({ src, chunks }: HistoryDay): ChunkDigest[] {
  return Array.from({ length: chunks.length / FIELDS }, (_, i) => {
    const [start = 0, n = 0, h = 0] = chunks.subarray(i * FIELDS, (i + 1) * FIELDS);
    return { src, start, n, h };
  });
}

/** Of the chunks that start between two times, both included: how many fixes, and the sum of the digests. */
export function sumOfDay(of: HistoryDay, first: number, last: number): DaySum {
  const { day, chunks } = of;
  const isWhole = first <= day * DAY_MS && last >= (chunks.at(-FIELDS) ?? 0);
  const known = isWhole && wholeSums.get(of);
  if (known) return known;
  let [n, h] = [0, 0];
  for (let i = 0; i < chunks.length; i += FIELDS) {
    const [start = 0, count = 0, digest = 0] = [chunks[i], chunks[i + 1], chunks[i + 2]];
    if (start < first || start > last) continue;
    n += count;
    h = (h + digest) % DIGESTS;
  }
  if (isWhole) wholeSums.set(of, { n, h });
  return { n, h };
}
