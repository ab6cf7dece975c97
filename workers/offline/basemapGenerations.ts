// Imagery and land relief kept within a budget: caches that fill one after another, the oldest of which goes whole.
import { INTERNAL_KEYS } from "./cacheContract.ts";
import type { CacheEntry, CacheStore } from "./cacheWriteQueue.ts";

export interface GenerationLimits {
  /** The beginning of the caches' names; a number follows. */
  readonly runtimeBasemap: string;
  readonly generations: number;
  readonly runtimeBasemapBytes: number;
}

/** The fill is kept as often as it grew by this part of a cache's share. */
const NOTED_PARTS = 16;

export class BasemapGenerations implements CacheStore {
  readonly name: string;
  private readonly limits: GenerationLimits;
  private readonly shareBytes: number;
  /** Rising; the last one is written to. */
  private numbers: number[] | undefined;
  private fill = 0;

  constructor(limits: GenerationLimits) {
    this.limits = limits;
    this.name = limits.runtimeBasemap;
    this.shareBytes = limits.runtimeBasemapBytes / limits.generations;
  }

  /** Batches come one after another. */
  async write(entries: readonly CacheEntry[]): Promise<void> {
    const numbers = await this.opened();
    const [newest, before] = [numbers.at(-1), this.fill];
    for (const { key, bytes, make } of entries) {
      if (this.fill >= this.shareBytes) await this.begin(numbers);
      const cache = await caches.open(this.cacheName(numbers.at(-1)));
      try {
        await cache.put(key, make());
      } catch (error) {
        if (!(error instanceof DOMException) || error.name !== "QuotaExceededError") throw error;
        // The rest would not fit either. There is room for the next batch.
        if (numbers.length > 1) await this.drop(numbers);
        return;
      }
      this.fill += bytes;
    }
    const part = (bytes: number) => Math.floor((bytes * NOTED_PARTS) / this.shareBytes);
    if (newest === numbers.at(-1) && part(before) !== part(this.fill)) await this.noteFill(numbers);
  }

  private cacheName(number: number | undefined): string {
    return `${this.limits.runtimeBasemap}${number}`;
  }

  private async opened(): Promise<number[]> {
    if (this.numbers !== undefined) return this.numbers;
    const { runtimeBasemap } = this.limits;
    const names = (await caches.keys()).filter((name) => name.startsWith(runtimeBasemap));
    const numbers = names
      .map((name) => Number(name.slice(runtimeBasemap.length)))
      .filter((number) => Number.isSafeInteger(number) && number > 0)
      .sort((a, b) => a - b);
    if (numbers.length === 0) numbers.push(1);
    else {
      const cache = await caches.open(this.cacheName(numbers.at(-1)));
      const fill = Number(await (await cache.match(INTERNAL_KEYS.basemapFill))?.text());
      this.fill = Number.isFinite(fill) ? fill : 0;
    }
    this.numbers = numbers;
    return numbers;
  }

  private async begin(numbers: number[]): Promise<void> {
    numbers.push((numbers.at(-1) ?? 0) + 1);
    this.fill = 0;
    while (numbers.length > this.limits.generations) await this.drop(numbers);
  }

  private async drop(numbers: number[]): Promise<void> {
    await caches.delete(this.cacheName(numbers.shift()));
  }

  private async noteFill(numbers: readonly number[]): Promise<void> {
    const cache = await caches.open(this.cacheName(numbers.at(-1)));
    await cache.put(INTERNAL_KEYS.basemapFill, new Response(String(this.fill)));
  }
}
