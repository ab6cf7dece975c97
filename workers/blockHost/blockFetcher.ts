// Downloads blocks: the most urgent first, each checked before it counts as held, and nobody waits on a dead network.

import { backoffMs } from "../../src/backoff.ts";
import { classRank, type ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { FileRef } from "../../src/data/blocks/releaseManifest.ts";
import { type FetchDeadlines, fetchWithDeadlines } from "../../storage/blocks/fetchWithDeadlines.ts";
import { isFile } from "../../storage/blocks/fileCheck.ts";
import { type BlockStore, NoRoom } from "./blockStore.ts";

/** A file of a release, its address whole. */
export interface BlockDownload extends FileRef {
  readonly id: string;
  /** The release that lists it. */
  readonly rel: string;
}

const MAX_BUSY = 6;
/** Saved areas and read-ahead leave room for whatever a screen asks next. */
const MAX_BACKGROUND = 2;
const BACKGROUND_RANK = classRank("save");
const DEADLINES: FetchDeadlines = { firstByteMs: 15_000, idleMs: 15_000, totalMs: 120_000 };
const PROBE_MS = { first: 2000, cap: 60_000 };

interface Job {
  readonly file: BlockDownload;
  cls: ReadClass;
  readonly waiting: Set<Waiting>;
  busy?: AbortController;
}

interface Waiting {
  readonly resolve: () => void;
  readonly reject: (error: unknown) => void;
}

export interface BlockFetcherOptions {
  readonly store: Pick<BlockStore, "has" | "write" | "saveFits">;
  /** Sees each file's bytes before it counts as held, and may refuse them by throwing. */
  readonly fetched?: (file: BlockDownload, bytes: Uint8Array<ArrayBuffer>) => void;
  /** The network is there again for these. */
  readonly linkUp?: (ids: readonly string[]) => void;
  /** Nothing urgent is left to do. */
  readonly idle?: () => void;
}

export class BlockFetcher {
  private readonly options: BlockFetcherOptions;
  private readonly jobs = new Map<string, Job>();
  private readonly turns = new Set<{ readonly rank: number; readonly give: () => void }>();
  /** Files that the network failed. */
  private readonly lost = new Map<string, BlockDownload>();
  private dead = false;
  private probes = 0;
  private probe: ReturnType<typeof setTimeout> | undefined;
  private lastWorkedMs = Number.NEGATIVE_INFINITY;
  private stopped = false;

  constructor(options: BlockFetcherOptions) {
    this.options = options;
  }

  get stats(): { readonly queued: number; readonly busy: number; readonly lost: number } {
    return { queued: this.jobs.size, busy: this.busy.length, lost: this.lost.size };
  }

  /** Resolves when the block is held. Several may ask for one file: it comes in the most urgent class of them. */
  async fetch(file: BlockDownload, cls: ReadClass, signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (this.stopped) throw new FetchFailed("network", "the block host stopped");
    if (this.options.store.has(file.id)) return undefined;
    // While the network is known to be dead its probe alone finds out more.
    if (this.dead) {
      this.lost.set(file.id, file);
      throw new FetchFailed("network", "network error");
    }
    const job = this.jobs.get(file.id) ?? { file, cls, waiting: new Set() };
    this.jobs.set(file.id, job);
    if (classRank(cls) < classRank(job.cls)) job.cls = cls;
    return new Promise((resolve, reject) => {
      const settle = () => signal?.removeEventListener("abort", cancel);
      const waiting: Waiting = {
        resolve: () => {
          settle();
          resolve();
        },
        reject: (error) => {
          settle();
          reject(error);
        },
      };
      const cancel = () => {
        job.waiting.delete(waiting);
        reject(signal?.reason);
        if (job.waiting.size === 0) this.giveUp(job);
      };
      signal?.addEventListener("abort", cancel, { once: true });
      job.waiting.add(waiting);
      this.pump();
    });
  }

  /** Resolves once no more urgent download is under way or waiting. */
  turn(cls: ReadClass): Promise<void> {
    return new Promise((give) => {
      this.turns.add({ rank: classRank(cls), give });
      this.giveTurns();
    });
  }

  /** Tries the network at once, whatever was known of it. */
  online(): void {
    if (this.probe === undefined) return;
    this.probes = 0;
    void this.tryLink();
  }

  stop(): void {
    this.stopped = true;
    clearTimeout(this.probe);
    this.probe = undefined;
    for (const job of this.jobs.values()) job.busy?.abort();
    for (const { waiting } of this.jobs.values()) {
      for (const { reject } of waiting) reject(new FetchFailed("network", "the block host stopped"));
    }
    this.jobs.clear();
    for (const { give } of this.turns) give();
    this.turns.clear();
  }

  private get busy(): Job[] {
    return [...this.jobs.values()].filter((job) => job.busy);
  }

  private giveUp(job: Job): void {
    job.busy?.abort();
    this.end(job);
  }

  private end(job: Job): void {
    if (this.jobs.get(job.file.id) === job) this.jobs.delete(job.file.id);
    this.pump();
    this.giveTurns();
  }

  private giveTurns(): void {
    const urgent = Math.min(...[...this.jobs.values()].map(({ cls }) => classRank(cls)));
    for (const turn of this.turns) {
      if (turn.rank > urgent) continue;
      this.turns.delete(turn);
      turn.give();
    }
  }

  /** Starts what may start. */
  private pump(): void {
    if (this.stopped) return;
    const ranked = [...this.jobs.values()].sort((a, b) => classRank(a.cls) - classRank(b.cls));
    let busy = this.busy.length;
    let background = this.busy.filter(({ cls }) => classRank(cls) >= BACKGROUND_RANK).length;
    const isUrgent = ranked.some(({ cls }) => classRank(cls) < BACKGROUND_RANK);
    for (const job of ranked) {
      if (busy >= MAX_BUSY) break;
      if (job.busy) continue;
      if (classRank(job.cls) >= BACKGROUND_RANK) {
        if (isUrgent || background >= MAX_BACKGROUND) break;
        background += 1;
      }
      busy += 1;
      void this.run(job);
    }
    if (!isUrgent && busy < MAX_BACKGROUND) this.options.idle?.();
  }

  private async run(job: Job): Promise<void> {
    const stop = new AbortController();
    job.busy = stop;
    const startedMs = performance.now();
    let outcome: (waiting: Waiting) => void;
    try {
      await this.download(job.file, job.cls, stop.signal);
      outcome = ({ resolve }) => resolve();
    } catch (error) {
      if (stop.signal.aborted) return;
      if (isLinkFailure(error)) this.linkFailed(job.file, startedMs);
      outcome = ({ reject }) => reject(error);
    }
    const all = [...job.waiting];
    job.waiting.clear();
    for (const waiting of all) outcome(waiting);
    this.end(job);
  }

  private async download(file: BlockDownload, cls: ReadClass, signal: AbortSignal): Promise<void> {
    const { store, fetched } = this.options;
    if (cls === "save" && !store.saveFits(file.bytes)) {
      throw new NoRoom(`no room for block ${file.id} (${file.bytes} bytes) of a saved area`);
    }
    const bytes = await this.read(file, signal);
    fetched?.(file, bytes);
    signal.throwIfAborted();
    await store.write(file.id, bytes, file.rel);
  }

  /** A damaged answer may come from a cache on the way: it is read once more past all of them. */
  private async read(file: BlockDownload, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
    for (const cache of ["default", "reload"] as const) {
      const { status, ok, bytes } = await fetchWithDeadlines(file.url, signal, DEADLINES, {
        maxBytes: file.size,
        cache,
      });
      this.lastWorkedMs = performance.now();
      if (!ok || !bytes) throw new FetchFailed("http", `${file.url}: HTTP ${status}`);
      if (await isFile(bytes, file)) return bytes;
      if (cache === "default") continue;
      if (bytes.length < file.size)
        throw new FetchFailed("truncated", `${file.url}: ${bytes.length} of ${file.size} bytes`);
    }
    throw new FetchFailed("corrupt", `${file.url}: not the file that the release lists`);
  }

  // The network

  private linkFailed(file: BlockDownload, startedMs: number): void {
    this.lost.set(file.id, file);
    if (this.stopped) return;
    this.probe ??= this.probeLater();
    // If others got through meanwhile, this one alone was unlucky.
    if (this.lastWorkedMs > startedMs || this.dead) return;
    this.dead = true;
    for (const job of [...this.jobs.values()]) {
      if (job.busy) continue;
      this.lost.set(job.file.id, job.file);
      this.jobs.delete(job.file.id);
      for (const { reject } of job.waiting) reject(new FetchFailed("network", "network error"));
    }
  }

  private probeLater(): ReturnType<typeof setTimeout> {
    this.probes += 1;
    return setTimeout(() => void this.tryLink(), backoffMs(this.probes, PROBE_MS.first, PROBE_MS.cap));
  }

  /** The file that failed last tells for all: a network that brings it is there again. */
  private async tryLink(): Promise<void> {
    clearTimeout(this.probe);
    const [file] = [...this.lost.values()].slice(-1);
    const isDead = await (file ? this.download(file, "view", new AbortController().signal) : Promise.resolve()).then(
      () => false,
      isLinkFailure,
    );
    this.probe = undefined;
    if (this.stopped) return;
    if (isDead) {
      this.probe = this.probeLater();
      return;
    }
    this.dead = false;
    this.probes = 0;
    const ids = [...this.lost.keys()];
    this.lost.clear();
    this.options.linkUp?.(ids);
    this.pump();
  }
}

const isLinkFailure = (error: unknown): boolean =>
  error instanceof FetchFailed && (error.reason === "network" || error.reason === "timeout");
