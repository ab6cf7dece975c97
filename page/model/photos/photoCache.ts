// Photos kept on the device within a byte budget: those go first that nobody has looked at for the longest.
import { isRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { KvStore } from "../../../storage/database.ts";

/**
 * 104,857,600 bytes, counted by the sizes in the index.
 */
const BUDGET_BYTES = 100 * 1024 * 1024;
const INDEX = "cache-index";
const SAVE_MS = 2000;

interface Kept {
  readonly bytes: number;
  usedAt: number;
}

export interface PhotoCacheParts {
  readonly kv: Pick<KvStore, "get" | "put" | "delete">;
  /** Null where the browser keeps none. */
  readonly open: () => Promise<Pick<Cache, "put" | "match" | "delete"> | null>;
  readonly wipe: () => Promise<unknown>;
  readonly budgetBytes?: number;
}

export class PhotoCache {
  private readonly parts: PhotoCacheParts;
  /**
   * The index alone decides what counts as kept: a photo in the cache without an entry here is
   * never read.
   */
  private index = new Map<string, Kept>();
  private saving: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: PhotoCacheParts) {
    this.parts = parts;
  }

  /**
   * Replaces the whole index, so it belongs before the first put. A failed read gives an empty
   * index, and a malformed entry is left out without harm to the others.
   */
  async restore(): Promise<void> {
    const value = await this.parts.kv.get(INDEX).catch(() => null);
    const entries = isRecord(value) ? Object.entries(value) : [];
    this.index = new Map(
      entries.flatMap(([key, kept]) =>
        isRecord(kept) && isFiniteNumber(kept.bytes) && isFiniteNumber(kept.usedAt)
          ? [[key, { bytes: kept.bytes, usedAt: kept.usedAt }]]
          : [],
      ),
    );
  }

  has(key: string): boolean {
    return this.index.has(key);
  }

  touch(key: string): void {
    const kept = this.index.get(key);
    if (!kept) return;
    kept.usedAt = Date.now();
    this.saveSoon();
  }

  async read(key: string): Promise<Blob | null> {
    if (!this.index.has(key)) return null;
    const found = await this.use((cache) => cache.match(addressOf(key)));
    const photo = found ? await found.blob().catch(() => null) : null;
    if (photo) this.touch(key);
    else this.forget(key);
    return photo;
  }

  /** Where there is no room it is looked at without being kept. */
  async put(key: string, photo: Blob): Promise<void> {
    const answer = new Response(photo, { headers: { "content-type": "image/jpeg" } });
    const isKept = await this.use(async (cache) => {
      await cache.put(addressOf(key), answer);
      return true;
    });
    if (!isKept) return;
    this.index.set(key, { bytes: photo.size, usedAt: Date.now() });
    await this.makeRoom(key);
    // At once: a photo that no index knows takes room, and is fetched again.
    await this.save();
  }

  async delete(key: string): Promise<void> {
    this.forget(key);
    await this.use((cache) => cache.delete(addressOf(key)));
  }

  /**
   * The timer is stopped first, since a save still waiting would write the index back after it was
   * deleted.
   */
  async empty(): Promise<void> {
    clearTimeout(this.saving);
    this.index.clear();
    await this.parts.wipe().catch(() => false);
    await this.parts.kv.delete(INDEX);
  }

  /**
   * Drops the longest unused until the sum fits. With a budget of 100 and photos of 60, 30 and a
   * new 40, the sum is 130; dropping the 60 leaves 70, and the 30 stays.
   */
  private async makeRoom(added: string): Promise<void> {
    let bytes = 0;
    for (const kept of this.index.values()) bytes += kept.bytes;
    const oldest = [...this.index].sort(([, a], [, b]) => a.usedAt - b.usedAt);
    for (const [key, kept] of oldest) {
      if (bytes <= (this.parts.budgetBytes ?? BUDGET_BYTES)) return;
      // The new photo stays even if it is larger than the whole budget by itself.
      if (key === added) continue;
      bytes -= kept.bytes;
      await this.delete(key);
    }
  }

  private forget(key: string): void {
    if (this.index.delete(key)) this.saveSoon();
  }

  /**
   * Each call starts the two seconds again, so a run of touches ends in a single write.
   */
  private saveSoon(): void {
    clearTimeout(this.saving);
    this.saving = setTimeout(() => void this.save(), SAVE_MS);
  }

  private save(): Promise<boolean> {
    clearTimeout(this.saving);
    return this.parts.kv.put(INDEX, Object.fromEntries(this.index));
  }

  /**
   * Null stands both for a browser without a cache and for a step that threw, such as a put for
   * which there was no room.
   */
  private async use<Answer>(run: (cache: Pick<Cache, "put" | "match" | "delete">) => Promise<Answer>) {
    try {
      const cache = await this.parts.open();
      return cache ? await run(cache) : null;
    } catch {
      return null;
    }
  }
}

const addressOf = (key: string): string => `/photos/${key}.jpg`;
