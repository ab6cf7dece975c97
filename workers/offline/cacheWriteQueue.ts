// Writes kept answers while the page is quiet: a cache's disk work would hold up the chart.
import { noteProblem } from "./problems.ts";

export interface CacheEntry {
  /** A bare address. */
  readonly key: string;
  readonly bytes: number;
  /** A fresh response over bytes in memory. */
  readonly make: () => Response;
}

export interface CacheStore {
  readonly name: string;
  write(entries: readonly CacheEntry[]): Promise<void>;
}

export interface WriteTimes {
  readonly writeQuietMs: number;
  readonly writeHoldMs: number;
  readonly writeMaxBytes: number;
}

interface Queued extends CacheEntry {
  readonly store: CacheStore;
  readonly atMs: number;
  readonly written: () => void;
}

const AT_ONCE = 8;
const BREATH_MS = 250;

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export class CacheWriteQueue {
  private readonly times: WriteTimes;
  /** Until they are written; a newer entry takes an older one's place. */
  private readonly entries = new Map<string, Queued>();
  private queue: Queued[] = [];
  private bytes = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private flushed: Promise<void> = Promise.resolve();
  private askedMs = 0;
  private isLeaving = false;

  constructor(times: WriteTimes) {
    this.times = times;
  }

  /** The page asked for something. */
  asked(): void {
    this.askedMs = performance.now();
  }

  /** A newer worker waits until this one has nothing left to do. */
  leave(): void {
    this.isLeaving = true;
    if (this.queue.length > 0) this.schedule();
  }

  /** An answer that is not written yet. */
  held(key: string): Response | undefined {
    return this.entries.get(key)?.make();
  }

  /** Resolves when it is written, replaced, or could not be written. */
  put(store: CacheStore, entry: CacheEntry): Promise<void> {
    return new Promise((written) => {
      const queued: Queued = { ...entry, store, atMs: performance.now(), written };
      const older = this.entries.get(entry.key);
      const place = older === undefined ? -1 : this.queue.indexOf(older);
      if (older !== undefined && place >= 0) {
        this.queue.splice(place, 1);
        this.bytes -= older.bytes;
        older.written();
      }
      this.entries.set(entry.key, queued);
      this.queue.push(queued);
      this.bytes += entry.bytes;
      this.schedule();
    });
  }

  private schedule(): void {
    const { writeQuietMs, writeHoldMs, writeMaxBytes } = this.times;
    clearTimeout(this.timer);
    const oldest = this.queue[0]?.atMs ?? performance.now();
    const leftMs = Math.max(0, oldest + writeHoldMs - performance.now());
    const waitMs = this.isLeaving || this.bytes >= writeMaxBytes ? 0 : Math.min(writeQuietMs, leftMs);
    this.timer = setTimeout(() => {
      this.flushed = this.flushed.then(() => this.flush());
    }, waitMs);
  }

  private async flush(): Promise<void> {
    const { queue } = this;
    this.queue = [];
    this.bytes = 0;
    for (const store of new Set(queue.map((entry) => entry.store))) {
      const entries = queue.filter((entry) => entry.store === store);
      for (let i = 0; i < entries.length; i += AT_ONCE) {
        const group = entries.slice(i, i + AT_ONCE);
        await this.quiet(group[0]?.atMs ?? 0);
        await store.write(group).catch((error) => noteProblem(`cache write (${store.name})`, error));
        for (const entry of group) {
          if (this.entries.get(entry.key) === entry) this.entries.delete(entry.key);
          entry.written();
        }
      }
    }
  }

  /** Waits until the page has asked for nothing for a while, or an entry has waited long enough. */
  private async quiet(sinceMs: number): Promise<void> {
    const { writeQuietMs, writeHoldMs } = this.times;
    const breathMs = Math.min(BREATH_MS, writeQuietMs);
    while (!this.isLeaving) {
      const nowMs = performance.now();
      const waitMs = Math.min(this.askedMs + breathMs, sinceMs + writeHoldMs) - nowMs;
      if (waitMs <= 0) return;
      await sleep(waitMs);
    }
  }
}

/** Writes into one cache. */
export const plainStore = (name: string): CacheStore => ({
  name,
  async write(entries) {
    const cache = await caches.open(name);
    await Promise.all(entries.map(({ key, make }) => cache.put(key, make())));
  },
});
