// The position history as the page uses it: cheap appends, folded into chunks when somebody compares or sends them.
import type { HistoryDay } from "../../src/track/historyDay.ts";
import {
  type ChunkDigest,
  type HistoryChunk,
  type HistoryFix,
  historyChunk,
  historyFixes,
  mergeFixes,
  type SourceRef,
  sourceKey,
} from "../../src/track/sourceHistory.ts";
import { quantizeFix, type RawFix, tenMinuteSlotStart, validFix } from "../../src/track/trackFix.ts";
import { AT_ONCE, type WorkRunner } from "../../src/workRunner.ts";
import { type ChunkFold, readHistoryBetween, type SourceFixes, SourceHistoryDb } from "./sourceHistoryDb.ts";

interface FoldGroup {
  ref: SourceRef;
  readonly src: string;
  readonly start: number;
  readonly fixes: HistoryFix[];
}

export interface SourceHistoryOptions {
  /** Is told of chunks that are about to change. */
  readonly folding?: (chunks: readonly Pick<ChunkDigest, "src" | "start">[]) => void | Promise<void>;
  /** Leaves the thread to others between the steps of a compaction. */
  readonly runner?: WorkRunner;
}

export class SourceHistoryStore {
  private readonly database: SourceHistoryDb;
  private readonly options: SourceHistoryOptions;
  /** Compactions run one after the other, and take in what was appended before them. */
  private queue: Promise<unknown> = Promise.resolve();
  /** New positions wait for nobody. */
  private readonly appending = new Set<Promise<void>>();

  constructor(database = new SourceHistoryDb(), options: SourceHistoryOptions = {}) {
    this.database = database;
    this.options = options;
  }

  private inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const run = this.queue.then(work);
    this.queue = run.catch(() => undefined);
    return run;
  }

  async append(ref: SourceRef, fixes: readonly RawFix[]): Promise<void> {
    const valid = fixes.filter(validFix).map(quantizeFix);
    if (valid.length === 0) return;
    const { kind, id, name } = ref;
    const append = this.database.appendJournal({ src: sourceKey(ref), kind, id, name, fixes: valid });
    this.appending.add(append);
    await append.finally(() => this.appending.delete(append));
  }

  /** Folds the journal into chunks. What another context folded first is taken up the next time. */
  compact(): Promise<void> {
    const { runner = AT_ONCE, folding } = this.options;
    const appended = Promise.allSettled(this.appending);
    return this.inTurn(async () => {
      await appended;
      await runner.yield();
      const journal = await this.database.journal();
      if (journal.length === 0) return;
      const groups = new Map<string, FoldGroup>();
      for (const { row } of journal) {
        for (const fix of row.fixes) addTo(groups, row, fix);
      }
      const folds: ChunkFold[] = [];
      for (const group of groups.values()) {
        folds.push(...(await runner.work("history-compaction", group.fixes.length, () => this.foldGroup(group))));
      }
      await folding?.(folds.map(({ chunk: { src, start } }) => ({ src, start })));
      await this.database.fold(
        folds,
        journal.map(({ key }) => key),
      );
    });
  }

  private async foldGroup({ ref, src, start, fixes }: FoldGroup): Promise<ChunkFold[]> {
    const stored = await this.database.chunk(src, start);
    const named = { ...ref, name: ref.name || (stored?.name ?? "") };
    const expected = stored ? { n: stored.n, h: stored.h } : "absent";
    let before: readonly HistoryFix[] = [];
    const folds: ChunkFold[] = [];
    try {
      if (stored) before = historyFixes(stored);
    } catch (error) {
      // Perhaps a newer build's, after a return to this one: it is kept beside, for when it can be read again.
      console.warn("source history: unreadable chunk put aside", src, start, error);
      let free = start + 1;
      while (await this.database.chunk(src, free)) free += 1;
      if (stored) folds.push({ chunk: { ...stored, start: free }, expected: "absent" });
    }
    return [...folds, { chunk: historyChunk(named, start, mergeFixes(before, fixes)), expected }];
  }

  /** What a source recorded of itself stands for what others heard of it in those ten minutes. */
  async replace(ref: SourceRef, start: number, fixes: readonly RawFix[]): Promise<void> {
    await this.compact();
    await this.inTurn(async () => {
      const stored = await this.database.chunk(sourceKey(ref), start);
      const expected = stored ? { n: stored.n, h: stored.h } : "absent";
      await this.database.fold([{ chunk: historyChunk(ref, start, mergeFixes([], fixes)), expected }], []);
    });
  }

  /** What each source has of each day from a time on. A day that stays as it is stays the same object. */
  async days(from: number): Promise<HistoryDay[]> {
    await this.compact();
    return this.database.days(from);
  }

  async digests(from = 0): Promise<ChunkDigest[]> {
    await this.compact();
    return this.database.digests(from);
  }

  async chunk(src: string, start: number): Promise<SourceFixes | null> {
    const stored = await this.stored(src, start);
    if (!stored) return null;
    const { kind, id, name } = stored;
    return { ref: { kind, id, name }, fixes: historyFixes(stored) };
  }

  async stored(src: string, start: number): Promise<HistoryChunk | null> {
    await this.compact();
    return (await this.database.chunk(src, start)) ?? null;
  }

  /** Of all sources, or of one. */
  between(from: number, to: number, src?: string): Promise<SourceFixes[]> {
    return readHistoryBetween(this.database, from, to, src);
  }

  inventory(peer: string): Promise<unknown> {
    return this.database.inventory(peer);
  }

  putInventory(peer: string, record: unknown): Promise<void> {
    return this.database.putInventory(peer, record);
  }
}

function addTo(groups: Map<string, FoldGroup>, row: SourceRef & { readonly src: string }, fix: HistoryFix): void {
  const start = tenMinuteSlotStart(fix.t);
  const key = `${row.src}@${start}`;
  const { kind, id, name, src } = row;
  const group = groups.get(key) ?? { ref: { kind, id, name }, src, start, fixes: [] };
  if (name !== "") group.ref = { kind, id, name };
  group.fixes.push(fix);
  groups.set(key, group);
}
