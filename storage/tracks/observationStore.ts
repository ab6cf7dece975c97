// Instrument observations along the track: chunks of ten minutes, each with its summary by the minute.
import type { IDBPTransaction } from "idb";
import { isPositiveNumber } from "../../src/numbers.ts";
import { readObservationChunk, writeObservationChunk } from "../../src/track/observationChunk.ts";
import {
  emptyObservations,
  mergeObservations,
  type ObservationSeries,
  type ObservationSpan,
} from "../../src/track/observationSeries.ts";
import { type ObservationSummary, summariseObservations } from "../../src/track/observationSummary.ts";
import { tenMinuteSlotStart } from "../../src/track/trackFix.ts";
import { inTransaction, type Opener, STRICT_DURABILITY } from "../database.ts";
import {
  type ChunkRecord,
  type ChunkRecords,
  chunkBytes,
  chunkToReplace,
  decodeChunk,
  type SummaryRecord,
  type TrackSchema,
} from "./trackDatabase.ts";

/**
 * At ten minutes a chunk, this is 32 hours of track.
 */
const MAX_DECODED = 192;
/**
 * Chunks and summaries are written in one transaction over both stores, so neither changes without
 * the other.
 */
const STORES = ["observationChunks", "observationSummaries"] as const;

/**
 * The bytes stay beside what was read from them, to tell whether the stored chunk is still the
 * same.
 */
interface Decoded {
  readonly bytes: Uint8Array;
  readonly span: ObservationSpan;
}

const isSame = (a: Uint8Array, b: Uint8Array): boolean => a.length === b.length && a.every((byte, i) => byte === b[i]);

type Timed = { readonly t: number };
const byTime = (a: Timed, b: Timed): number => a.t - b.t;

/**
 * Incoming observations are split by slot, joined with the stored chunk and written back with a
 * new summary. Reads go the other way: find the slots that may matter, decode them, then cut to
 * the exact time. Decoded chunks are remembered, but checked against the stored bytes at each use,
 * so writers need not clear them.
 */
export class ObservationStore {
  protected readonly open: Opener<TrackSchema>;
  /** By their start, the newest last. */
  private readonly decoded = new Map<number, Decoded>();
  /** How many summaries were made so far. */
  summariesBuilt = 0;

  constructor(open: Opener<TrackSchema>) {
    this.open = open;
  }

  async putObservations(batch: ObservationSeries): Promise<void> {
    const groups = groupBySlot(batch);
    // Also the case when no item had a usable time: the database is not even opened.
    if (groups.size === 0) return;
    const transaction = (await this.open()).transaction(STORES, "readwrite", STRICT_DURABILITY);
    const stores = storesOf(transaction);
    const write = async () => {
      for (const [start, series] of groups) {
        // Read in the transaction that writes it, so that no other write can come in between and
        // be lost.
        const before = await chunkToReplace(stores.chunks, "observationChunks", start, readObservationChunk);
        const added = { start, end: start, ...series };
        // Joined with nothing, it is still brought in order, each time once.
        const merged = mergeObservations(before ?? { start, end: start, ...emptyObservations() }, added);
        await this.replace(stores, start, merged);
      }
    };
    await inTransaction(transaction, write);
  }

  /** Writes a chunk with its summary; one that holds nothing any more goes. */
  private async replace({ chunks, summaries }: Stores, start: number, series: ObservationSeries): Promise<void> {
    // Nothing comes back for a series without content, and then both records are deleted.
    const written = writeObservationChunk(start, series);
    if (written) {
      await chunks.put({ ...written, version: 1 });
      // Made from the very series just written, so it agrees with its chunk.
      await summaries.put({ start, ...this.summarise(series) });
    } else {
      await chunks.delete(start);
      await summaries.delete(start);
    }
  }

  private summarise(series: ObservationSeries): ObservationSummary {
    this.summariesBuilt += 1;
    return summariseObservations(series);
  }

  /**
   * Undefined for a record that cannot be decoded; callers skip it. The span may be shared with
   * later callers, so they must build new lists from it and not change it.
   */
  private decode(record: ChunkRecord): ObservationSpan | undefined {
    const known = this.decoded.get(record.start);
    return decodeChunk("observationChunks", record, (bytes) => {
      // A chunk that was rewritten keeps its start but not its bytes, and is then read anew.
      if (known && isSame(known.bytes, bytes)) return known.span;
      const span = readObservationChunk(bytes);
      // Setting a key that a `Map` already has leaves it in its old place. Deleting it first moves
      // it to the end, as the newest.
      this.decoded.delete(record.start);
      this.decoded.set(record.start, { bytes, span });
      const [oldest] = this.decoded.keys();
      // Each call adds one entry at most, so dropping one is enough to get from 193 back to 192.
      if (this.decoded.size > MAX_DECODED && oldest !== undefined) this.decoded.delete(oldest);
      return span;
    });
  }

  /**
   * Both ends are included. Chunks at the edges reach beyond them, so every list is filtered item
   * by item.
   */
  async observationsBetween(from: number, to: number): Promise<ObservationSeries> {
    const database = await this.open();
    const records = await database.getAll("observationChunks", slotsBetween(from, to));
    const spans = records.flatMap((record) => this.decode(record) ?? []);
    const isWithin = ({ t }: Timed) => t >= from && t <= to;
    const joined = <Item extends Timed>(listOf: (span: ObservationSpan) => readonly Item[]): Item[] =>
      spans.flatMap((span) => listOf(span).filter(isWithin)).sort(byTime);
    return {
      frames: joined(({ frames }) => frames),
      depths: joined(({ depths }) => depths),
      events: joined(({ events }) => events),
    };
  }

  // Summaries

  /** Minute by minute. Summaries that earlier builds did not write are made on the way. */
  async observationSummariesBetween(from: number, to: number): Promise<ObservationSummary> {
    const database = await this.open();
    const range = slotsBetween(from, to);
    // Of the chunks only the keys are fetched: their bytes are needed just where a summary is
    // missing.
    const [keys, held] = await Promise.all([
      database.getAllKeys("observationChunks", range),
      database.getAll("observationSummaries", range),
    ]);
    const known = new Set(held.map(({ start }) => start));
    const made = await this.buildSummaries(keys.filter((start) => !known.has(start)));
    // Made summaries stand after the held ones, whatever their time. With 12:00 and 12:20 held and
    // 12:10 made, only the sorting below puts them in order.
    const all = [...held, ...made];
    const isWithin = ({ t }: Timed) => t >= from && t <= to;
    return {
      frames: all.flatMap(({ frames }) => frames.filter(isWithin)).sort(byTime),
      depths: all.flatMap(({ depths }) => depths.filter(isWithin)).sort(byTime),
    };
  }

  private async buildSummaries(starts: readonly number[]): Promise<SummaryRecord[]> {
    if (starts.length === 0) return [];
    // Without strict durability: a summary that gets lost can be made from its chunk again.
    const transaction = (await this.open()).transaction(STORES, "readwrite");
    const build = async () => {
      const built: SummaryRecord[] = [];
      for (const start of starts) {
        // Looked up again by key, as the chunk may have changed or gone since the keys were
        // listed.
        const record = await transaction.objectStore("observationChunks").get(start);
        const span = record && this.decode(record);
        // No summary is stored for an unreadable chunk, so the next call tries it once more.
        if (!span) continue;
        const summary = { start, ...this.summarise(span) };
        await transaction.objectStore("observationSummaries").put(summary);
        built.push(summary);
      }
      return built;
    };
    return inTransaction(transaction, build);
  }

  // Chunks as they are

  /** Up to so many, the oldest first. */
  async observationChunksFrom(
    from: number,
    count: number,
  ): Promise<{ start: number; bytes: Uint8Array<ArrayBuffer> }[]> {
    const database = await this.open();
    // `from` is compared with the start of a chunk and not rounded down: a chunk that starts just
    // before it is left out, even if it reaches past it. To go on after a page, ask from just
    // above its last start.
    const records = await database.getAll("observationChunks", IDBKeyRange.lowerBound(from), count);
    return records.map((record) => ({ start: record.start, bytes: chunkBytes(record) }));
  }

  /**
   * Takes out the events from `from` to `to`, both included, for which `isGone` says so. Frames
   * and depths stay.
   */
  async removeObservationEvents(
    from: number,
    to: number,
    isGone: (event: ObservationSeries["events"][number]) => boolean,
  ): Promise<void> {
    const transaction = (await this.open()).transaction(STORES, "readwrite", STRICT_DURABILITY);
    const stores = storesOf(transaction);
    const remove = async () => {
      for (const record of await transaction.objectStore("observationChunks").getAll(slotsBetween(from, to))) {
        const span = this.decode(record);
        // An event outside the time stays without `isGone` being asked, though its chunk reaches
        // into the time.
        const events = span?.events.filter((event) => event.t < from || event.t > to || !isGone(event));
        // An unreadable chunk is left as it is, and one that lost no event is not written again.
        if (!span || events?.length === span.events.length) continue;
        await this.replace(stores, record.start, { ...span, events: events ?? [] });
      }
    };
    await inTransaction(transaction, remove);
  }
}

interface Stores {
  readonly chunks: ChunkRecords;
  readonly summaries: { put(summary: SummaryRecord): Promise<unknown>; delete(start: number): Promise<unknown> };
}

/**
 * Usable only as long as the transaction is active.
 */
const storesOf = (transaction: IDBPTransaction<TrackSchema, typeof STORES, "readwrite">): Stores => ({
  chunks: transaction.objectStore("observationChunks"),
  summaries: transaction.objectStore("observationSummaries"),
});

/** The keys of chunks that may reach into a time. */
export function slotsBetween(from: number, to: number): IDBKeyRange {
  // Rounded down, because an observation at 12:07 stands in the chunk that starts at 12:00. An
  // infinite `from` becomes 0, which misses nothing, as times must be positive to be stored.
  const first = Number.isFinite(from) ? tenMinuteSlotStart(from) : 0;
  // `bound` throws if the lower end is above the upper. When `from` lies after `to`, the range
  // shrinks to `to` alone.
  return IDBKeyRange.bound(Math.min(first, to), to);
}

/**
 * Keyed by the start of the slot. A group always has all three lists, even if only one of them
 * gets items.
 */
function groupBySlot({ frames, depths, events }: ObservationSeries): Map<number, Mutable> {
  const groups = new Map<number, Mutable>();
  const add = <Item extends Timed>(items: readonly Item[], listOf: (group: Mutable) => Item[]) => {
    for (const item of items) {
      // An item whose time is zero, negative or no number belongs to no slot and is dropped.
      if (!isPositiveNumber(item.t)) continue;
      const start = tenMinuteSlotStart(item.t);
      const group = groups.get(start) ?? { frames: [], depths: [], events: [] };
      groups.set(start, group);
      listOf(group).push(item);
    }
  };
  add(frames, (group) => group.frames);
  add(depths, (group) => group.depths);
  add(events, (group) => group.events);
  return groups;
}

/**
 * The same lists as in a series, but as arrays that can be pushed to.
 */
type Mutable = { [List in keyof ObservationSeries]: ObservationSeries[List][number][] };
