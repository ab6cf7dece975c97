// The index of a position history: which chunks each source has of each day, so that nobody reads a year to know it.
import type { DBSchema } from "idb";
import { chunksOfDay, DAY_MS, dayOfTime, type HistoryDay, historyDay } from "../../src/track/historyDay.ts";
import type { ChunkDigest, HistoryChunk } from "../../src/track/sourceHistory.ts";
import { tenMinuteSlotStart } from "../../src/track/trackFix.ts";

export type ChunkKey = [src: string, start: number];
type DayKey = [src: string, day: number];

export interface IndexSchema extends DBSchema {
  chunks: { key: ChunkKey; value: HistoryChunk };
  days: { key: DayKey; value: HistoryDay };
}

/** Of a transaction that writes the days. */
export interface IndexStores {
  readonly chunks: {
    getAll(range: IDBKeyRange): Promise<HistoryChunk[]>;
    openKeyCursor(range: IDBKeyRange): Promise<{ readonly key: ChunkKey } | null>;
  };
  readonly days: {
    get(key: DayKey): Promise<HistoryDay | undefined>;
    getKey(key: DayKey): Promise<DayKey | undefined>;
    put(day: HistoryDay): Promise<unknown>;
  };
}

export const historyDayKey = ({ src, day }: Pick<HistoryDay, "src" | "day">): string => `${src}@${day}`;

/** No source has this name: the row says that all older chunks are in the index too. */
const WHOLE: HistoryDay = { src: "", day: 0, chunks: new Float64Array() };
export const isSourceDay = ({ src }: HistoryDay): boolean => src !== WHOLE.src;

/** Chunks put aside stand between the slots, and are no news to anybody. */
const isInSlot = ({ start }: ChunkDigest): boolean => start === tenMinuteSlotStart(start);

async function readDay({ chunks }: Pick<IndexStores, "chunks">, src: string, day: number): Promise<HistoryDay> {
  const range = IDBKeyRange.bound([src, day * DAY_MS], [src, (day + 1) * DAY_MS], false, true);
  return historyDay(src, day, (await chunks.getAll(range)).filter(isInSlot));
}

/** Notes chunks that were just written, and answers the days that changed. */
export async function noteChunks(stores: IndexStores, written: readonly ChunkDigest[]): Promise<readonly HistoryDay[]> {
  const { days } = stores;
  const changed = new Map<string, ChunkDigest[]>();
  for (const chunk of written.filter(isInSlot)) {
    const key = historyDayKey({ src: chunk.src, day: dayOfTime(chunk.start) });
    changed.set(key, [...(changed.get(key) ?? []), chunk]);
  }
  return Promise.all(
    [...changed.values()].map(async (chunks) => {
      const [{ src, start } = { src: "", start: 0 }] = chunks;
      const day = dayOfTime(start);
      const held = await days.get([src, day]);
      const now = new Map([...(held ? chunksOfDay(held) : []), ...chunks].map((chunk) => [chunk.start, chunk]));
      const noted = held ? historyDay(src, day, now.values()) : await readDay(stores, src, day);
      await days.put(noted);
      return noted;
    }),
  );
}

/**
 * Indexes the next day of chunks that an older build kept without an index. Answers where to go on, or null when all are
 * in it. A day at a time, so that positions are stored meanwhile.
 */
export async function indexNextDay(stores: IndexStores, from: ChunkKey): Promise<ChunkKey | null> {
  const { chunks, days } = stores;
  if (await days.getKey([WHOLE.src, WHOLE.day])) return null;
  const next = await chunks.openKeyCursor(IDBKeyRange.lowerBound(from));
  if (!next) {
    await days.put(WHOLE);
    return null;
  }
  const [src, start] = next.key;
  const day = dayOfTime(start);
  if (!(await days.getKey([src, day]))) await days.put(await readDay(stores, src, day));
  return [src, (day + 1) * DAY_MS];
}
