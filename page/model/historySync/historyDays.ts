// What chunks of positions a device has, and the same told by days.

import { utf8 } from "../../../src/bytes.ts";
import { crc32 } from "../../../src/crc32.ts";
import type { ChunkDigest } from "../../../src/track/sourceHistory.ts";
import { CHUNK_MS } from "../../../src/track/trackFix.ts";
import type { ChunkRow, DayRow, HistoryPart } from "./historyFrames.ts";

const DAY_MS = 86_400_000;
/** A chunk that still fills differs on every device. */
const SETTLED_MS = 120_000;

export const dayOf = (timeMs: number): number => Math.floor(timeMs / DAY_MS);

const compareRows = ([a, from]: ChunkRow, [b, start]: ChunkRow): number => (a < b ? -1 : a > b ? 1 : from - start);

export const sortRows = (rows: readonly ChunkRow[]): ChunkRow[] => rows.toSorted(compareRows);

/** Those that are whole, ordered by source and time. */
export function chunkRows(
  digests: readonly ChunkDigest[],
  isShared: (source: string) => boolean,
  now: number,
): ChunkRow[] {
  const whole = digests.filter(({ src, start }) => isShared(src) && start + CHUNK_MS + SETTLED_MS < now);
  return sortRows(whole.map(({ src, start, n, h }) => [src, start, n, h]));
}

export const dayKey = (source: string, day: number): string => `${source} ${day}`;

/** Takes them ordered as `chunkRows` gives them. */
export function dayRows(chunks: readonly ChunkRow[]): DayRow[] {
  const days = new Map<string, ChunkRow[]>();
  for (const chunk of chunks) {
    const key = dayKey(chunk[0], dayOf(chunk[1]));
    const day = days.get(key);
    if (day) day.push(chunk);
    else days.set(key, [chunk]);
  }
  return [...days.values()].flatMap((rows): DayRow[] => {
    const [first] = rows;
    if (!first) return [];
    const fixes = rows.reduce((sum, [, , n]) => sum + n, 0);
    return [[first[0], dayOf(first[1]), fixes, crc32(utf8(JSON.stringify(rows)))]];
  });
}

export const isInPart = ([source, start]: ChunkRow, [of, day, from = 0, to = Number.POSITIVE_INFINITY]: HistoryPart) =>
  source === of && dayOf(start) === day && start >= from && start < to;
