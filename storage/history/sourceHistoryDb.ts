// The database of position histories: new fixes in a journal, older ones in chunks of ten minutes for each source.
import { isRecord } from "../../src/json.ts";
import { chunksOfDay, dayOfTime, type HistoryDay, isSameDay } from "../../src/track/historyDay.ts";
import {
  type ChunkDigest,
  type HistoryChunk,
  type HistoryFix,
  historyFixes,
  mergeFixes,
  type SourceRef,
} from "../../src/track/sourceHistory.ts";
import { CHUNK_MS, validFix } from "../../src/track/trackFix.ts";
import { inTransaction, openKvStore, openVersionedDb, STRICT_DURABILITY } from "../database.ts";
import { Listeners } from "../listeners.ts";
import {
  type ChunkKey,
  historyDayKey,
  type IndexSchema,
  indexNextDay,
  isSourceDay,
  noteChunks,
} from "./historyIndex.ts";

const HISTORY = "quillomarn-source-history";
const INVENTORIES = "quillomarn-history-inventories";
const MAX_INVENTORIES = 32;
/** Chunks that are read at once: a day of one source. */
const BATCH = 144;

/** Fixes as they were appended, until they are folded into chunks. */
export interface HistoryJournalRow extends SourceRef {
  readonly src: string;
  readonly fixes: readonly HistoryFix[];
}

export interface JournalEntry {
  readonly key: number;
  readonly row: HistoryJournalRow;
}

/** The state in which a chunk was read: a fold into any other state is given up. */
export type ExpectedChunk = Pick<ChunkDigest, "n" | "h"> | "absent";

export interface ChunkFold {
  readonly chunk: HistoryChunk;
  readonly expected: ExpectedChunk;
}

interface HistorySchema extends IndexSchema {
  journal: { key: number; value: HistoryJournalRow };
}

export interface SourceFixes {
  readonly ref: SourceRef;
  readonly fixes: readonly HistoryFix[];
}

export class SourceHistoryDb {
  private readonly open;
  private readonly inventories;
  private readonly channelName: string;
  private folds: BroadcastChannel | undefined;
  /** Counts folds here and elsewhere: an index read across one does not count. */
  private foldCount = 0;
  /** Another context changed chunks. */
  readonly folded = new Listeners<void>();
  /** What the index said last. */
  private readonly known = new Map<string, HistoryDay>();
  private isKnown = false;

  constructor(name = HISTORY, inventories = INVENTORIES) {
    this.open = openVersionedDb<HistorySchema>(
      name,
      2,
      (database) => {
        const { objectStoreNames: there } = database;
        if (!there.contains("journal")) database.createObjectStore("journal", { autoIncrement: true });
        if (!there.contains("chunks")) database.createObjectStore("chunks", { keyPath: ["src", "start"] });
        if (!there.contains("days")) database.createObjectStore("days", { keyPath: ["src", "day"] });
      },
      {
        failed: "source history database could not open",
        blocked: "source history database upgrade is blocked",
      },
    );
    this.inventories = openKvStore(inventories, globalThis.indexedDB, "strict");
    this.channelName = `${name}-fold`;
  }

  close(): void {
    this.folds?.close();
    this.folds = undefined;
  }

  async appendJournal(row: HistoryJournalRow): Promise<void> {
    const transaction = (await this.open()).transaction("journal", "readwrite", STRICT_DURABILITY);
    await inTransaction(transaction, () => transaction.store.add(row));
  }

  /** Without rows that cannot be read, which must not hold up all others. */
  async journal(): Promise<JournalEntry[]> {
    const { store } = (await this.open()).transaction("journal");
    const [keys, rows] = await Promise.all([store.getAllKeys(), store.getAll()]);
    return rows.flatMap((row, i) => (isJournalRow(row) ? [{ key: keys[i] ?? 0, row }] : []));
  }

  async chunk(src: string, start: number): Promise<HistoryChunk | undefined> {
    return (await this.open()).get("chunks", [src, start]);
  }

  /**
   * Chunks that overlap the times, of all sources or of one. Its older ones are jumped over unread. Whoever writes has its
   * turn after each batch.
   */
  async chunks(from: number, to = Number.POSITIVE_INFINITY, src?: string): Promise<HistoryChunk[]> {
    const database = await this.open();
    const lower = from - CHUNK_MS;
    const found: HistoryChunk[] = [];
    let next: ChunkKey | null = [src ?? "", lower];
    while (next) {
      const { store } = database.transaction("chunks");
      for (let room = BATCH; next && room > 0; ) {
        const first: ChunkKey | undefined = await store.getKey(IDBKeyRange.lowerBound(next));
        if (!first || (src !== undefined && first[0] !== src)) return found;
        const [source, start] = first;
        if (start < lower) {
          next = [source, lower];
          continue;
        }
        const batch = start > to ? [] : await store.getAll(IDBKeyRange.bound(first, [source, to]), room);
        for (const chunk of batch) if (chunk.start + CHUNK_MS > from) found.push(chunk);
        const last = batch.length < room ? undefined : batch.at(-1);
        next = last ? [source, last.start + 1] : [`${source}\0`, lower];
        room -= batch.length;
      }
    }
    return found;
  }

  /** No position of any source is older; null without any. */
  async firstTime(): Promise<number | null> {
    let first = Number.POSITIVE_INFINITY;
    for (const { row } of await this.journal()) for (const { t } of row.fixes) first = Math.min(first, t);
    let cursor = await (await this.open()).transaction("chunks").store.openKeyCursor();
    while (cursor) {
      const [src, start]: [string, number] = cursor.key;
      first = Math.min(first, start);
      cursor = await cursor.continue([`${src}\0`, Number.NEGATIVE_INFINITY]);
    }
    return Number.isFinite(first) ? first : null;
  }

  /** Writes the chunks and lets the journal entries go. Answers false when another context changed a chunk first. */
  async fold(folds: readonly ChunkFold[], journalKeys: readonly number[]): Promise<boolean> {
    const transaction = (await this.open()).transaction(["journal", "chunks", "days"], "readwrite", STRICT_DURABILITY);
    const journal = transaction.objectStore("journal");
    const stores = { chunks: transaction.objectStore("chunks"), days: transaction.objectStore("days") };
    let isLost = false;
    let changed: readonly HistoryDay[] = [];
    try {
      await inTransaction(transaction, async () => {
        for (const { chunk, expected } of folds) {
          const held = await stores.chunks.get([chunk.src, chunk.start]);
          const isAsRead = expected === "absent" ? !held : held?.n === expected.n && held.h === expected.h;
          if (isAsRead) continue;
          isLost = true;
          throw new Error("another context folded first");
        }
        await Promise.all([
          ...folds.map(async ({ chunk }) => stores.chunks.put(chunk)),
          ...journalKeys.map((key) => journal.delete(key)),
        ]);
        changed = await noteChunks(
          stores,
          folds.map(({ chunk: { src, start, n, h } }) => ({ src, start, n, h })),
        );
      });
    } catch (error) {
      if (isLost) return false;
      throw error;
    }
    this.foldCount += 1;
    for (const day of changed) this.known.set(historyDayKey(day), day);
    if (folds.length > 0) this.foldChannel()?.postMessage(0);
    return true;
  }

  /** What each source has of each day from a time on. A day that stays as it is stays the same object. */
  async days(from: number): Promise<HistoryDay[]> {
    this.foldChannel();
    const days = this.isKnown ? [...this.known.values()] : await this.readDays();
    return days.filter(({ day }) => day >= dayOfTime(from - CHUNK_MS));
  }

  /** Of all chunks that reach past a time. */
  async digests(from: number): Promise<ChunkDigest[]> {
    return (await this.days(from)).flatMap(chunksOfDay).filter(({ start }) => start + CHUNK_MS > from);
  }

  private async readDays(): Promise<HistoryDay[]> {
    const { foldCount } = this;
    const database = await this.open();
    for (let next: ChunkKey | null = ["", 0]; next; ) {
      const from: ChunkKey = next;
      const transaction = database.transaction(["chunks", "days"], "readwrite");
      const stores = { chunks: transaction.objectStore("chunks"), days: transaction.objectStore("days") };
      next = await inTransaction(transaction, () => indexNextDay(stores, from));
    }
    const days = (await database.getAll("days")).filter(isSourceDay).map((day) => {
      const before = this.known.get(historyDayKey(day));
      return before && isSameDay(before, day) ? before : day;
    });
    if (foldCount !== this.foldCount) return days;
    for (const day of days) this.known.set(historyDayKey(day), day);
    this.isKnown = true;
    return days;
  }

  /** Opened by whoever first needs to know. */
  followFolds(): void {
    this.foldChannel();
  }

  private foldChannel(): BroadcastChannel | undefined {
    if (this.folds || typeof BroadcastChannel === "undefined") return this.folds;
    this.folds = new BroadcastChannel(this.channelName);
    this.folds.onmessage = () => {
      this.foldCount += 1;
      this.isKnown = false;
      this.folded.tell();
    };
    return this.folds;
  }

  // What each peer of the history exchange was last known to have

  async inventory(peer: string): Promise<unknown> {
    return (await this.inventories.get(peer)) ?? null;
  }

  async putInventory(peer: string, record: unknown): Promise<void> {
    if (!(await this.inventories.put(peer, record))) throw new Error("history inventory write failed");
    const keys = await this.inventories.keys();
    const others = keys.filter((key) => key !== peer).slice(0, Math.max(0, keys.length - MAX_INVENTORIES));
    if (others.length > 0 && !(await this.inventories.delete(...others))) {
      throw new Error("history inventory eviction failed");
    }
  }
}

function isJournalRow(row: unknown): row is HistoryJournalRow {
  if (!isRecord(row)) return false;
  const { src, kind, id, name, fixes } = row;
  return (
    [src, kind, id, name].every((text) => typeof text === "string") && Array.isArray(fixes) && fixes.every(validFix)
  );
}

/** The fixes of each source, or of one, between two times, both included: folded ones and those still in the journal. */
export async function readHistoryBetween(
  database: Pick<SourceHistoryDb, "chunks" | "journal">,
  from: number,
  to: number,
  only?: string,
): Promise<SourceFixes[]> {
  // The journal first: what another context folds meanwhile is then read twice, and not passed over.
  const [journal, chunks] = await Promise.all([database.journal(), database.chunks(from, to, only)]);
  const sources = new Map<string, { ref: SourceRef; fixes: HistoryFix[] }>();
  const gather = (src: string, { kind, id, name }: SourceRef, fixes: readonly HistoryFix[]) => {
    const source = sources.get(src) ?? { ref: { kind, id, name }, fixes: [] };
    if (name !== "") source.ref = { kind, id, name };
    for (const fix of fixes) if (fix.t >= from && fix.t <= to) source.fixes.push(fix);
    sources.set(src, source);
  };
  for (const chunk of chunks) gather(chunk.src, chunk, fixesOf(chunk));
  for (const { row } of journal) if (only === undefined || row.src === only) gather(row.src, row, row.fixes);
  return [...sources.values()]
    .map(({ ref, fixes }) => ({ ref, fixes: mergeFixes(fixes, []) }))
    .filter(({ fixes }) => fixes.length > 0)
    .sort((a, b) => labelOf(a.ref).localeCompare(labelOf(b.ref)));
}

const labelOf = ({ name, kind, id }: SourceRef): string => `${name} ${kind}:${id}`;

/** One damaged chunk must not hide all others. */
function fixesOf(chunk: HistoryChunk): HistoryFix[] {
  try {
    return historyFixes(chunk);
  } catch (error) {
    console.warn("source history: unreadable chunk skipped", chunk.src, chunk.start, error);
    return [];
  }
}
