// Plates that were traced once, kept in the browser's database for the next visit.
import type { DBSchema } from "idb";
import { type Plate, plateBytes } from "../../src/chart/hachure/plate.ts";
import { type Opener, openVersionedDb } from "../../storage/database.ts";

interface KeptPlate {
  readonly tile: Plate;
  /** Wall-clock milliseconds of writing. */
  readonly at: number;
  readonly bytes?: number;
}

interface Schema extends DBSchema {
  plates: { key: string; value: KeptPlate; indexes: { at: number } };
}

interface CacheOptions {
  readonly name?: string;
  /** Above the first, the oldest go until the second is reached. */
  readonly highBytes?: number;
  readonly lowBytes?: number;
}

const MIB = 2 ** 20;
const VERSION = 1;

export class ReliefTileCache {
  private readonly open: Opener<Schema>;
  private readonly highBytes: number;
  private readonly lowBytes: number;
  private readonly keys: Promise<Set<string>>;
  /** Undefined until it was counted. */
  private total: number | undefined;
  private isEvicting = false;

  /** Nothing where the platform has no database. */
  static create(options: CacheOptions = {}): ReliefTileCache | undefined {
    return typeof indexedDB === "undefined" ? undefined : new ReliefTileCache(options);
  }

  private constructor({ name = "quillomarn-relief", highBytes = 64 * MIB, lowBytes = 48 * MIB }: CacheOptions) {
    this.highBytes = highBytes;
    this.lowBytes = lowBytes;
    this.open = openVersionedDb<Schema>(name, VERSION, (database) => {
      if (database.objectStoreNames.contains("plates")) database.deleteObjectStore("plates");
      database.createObjectStore("plates").createIndex("at", "at");
    });
    this.keys = this.open()
      .then((database) => database.getAllKeys("plates"))
      .then(
        (keys) => new Set(keys),
        (error: unknown) => {
          console.warn("relief store:", error);
          return new Set<string>();
        },
      );
    void this.keys.then(() => this.evict());
  }

  /** Those of the plates that are kept. Whatever fails counts as not kept. */
  async get(keys: readonly string[]): Promise<Map<string, Plate>> {
    const found = new Map<string, Plate>();
    const known = await this.keys;
    const asked = keys.filter((key) => known.has(key));
    if (asked.length === 0) return found;
    try {
      const store = (await this.open()).transaction("plates").store;
      await Promise.all(
        asked.map(async (key) => {
          const kept = await store.get(key);
          if (kept) found.set(key, kept.tile);
        }),
      );
    } catch {
      // They are traced again.
    }
    return found;
  }

  /** Nobody waits for it. */
  async put(key: string, tile: Plate): Promise<void> {
    try {
      (await this.keys).add(key);
      const bytes = plateBytes(tile);
      await (await this.open()).put("plates", { tile, at: Date.now(), bytes }, key);
      if (this.total === undefined) return;
      this.total += bytes;
      if (this.total > this.highBytes) await this.evict();
    } catch {
      // It is traced again.
    }
  }

  private async evict(): Promise<void> {
    if (this.isEvicting) return;
    this.isEvicting = true;
    try {
      const database = await this.open();
      this.total ??= await this.count().catch(() => 0);
      if (this.total <= this.highBytes) return;
      const transaction = database.transaction("plates", "readwrite");
      let left = this.total;
      const gone: string[] = [];
      let cursor = await transaction.store.index("at").openCursor();
      while (cursor && left > this.lowBytes) {
        left -= sizeOf(cursor.value);
        gone.push(cursor.primaryKey);
        await cursor.delete();
        cursor = await cursor.continue();
      }
      await transaction.done;
      this.total = left;
      const keys = await this.keys;
      for (const key of gone) keys.delete(key);
    } catch {
      // The next write tries again.
    } finally {
      this.isEvicting = false;
    }
  }

  private async count(): Promise<number> {
    let total = 0;
    let cursor = await (await this.open()).transaction("plates").store.openCursor();
    while (cursor) {
      total += sizeOf(cursor.value);
      cursor = await cursor.continue();
    }
    return total;
  }
}

const sizeOf = ({ bytes, tile }: KeptPlate): number => bytes ?? plateBytes(tile);
