// What took long to make of the hills, kept in the browser's database for the next visit.
import type { DBSchema } from "idb";
import { type Opener, openVersionedDb, type Upgrade } from "../../storage/database.ts";

interface Kept<Tile> {
  readonly tile: Tile;
  /** Wall-clock milliseconds of writing. */
  readonly at: number;
  readonly bytes: number;
}

interface Schema<Tile> extends DBSchema {
  tiles: { key: string; value: Kept<Tile>; indexes: { at: number; bytes: number } };
}

export interface CacheOptions<Tile> {
  readonly name: string;
  readonly bytesOf: (tile: Tile) => number;
  /** Above the first, the oldest go until the second is reached. */
  readonly highBytes: number;
  readonly lowBytes: number;
}

const VERSION = 2;

export class ReliefTileCache<Tile> {
  private readonly options: CacheOptions<Tile>;
  private readonly open: Opener<Schema<Tile>>;
  /** Null: it cannot be opened. Whoever asked again would wait behind the first who did. */
  private readonly keys: Promise<Set<string> | null>;
  /** Undefined until it was counted. */
  private total: number | undefined;
  private isEvicting = false;

  /** Nothing where the platform has no database. */
  static create<Tile>(options: CacheOptions<Tile>): ReliefTileCache<Tile> | undefined {
    return typeof indexedDB === "undefined" ? undefined : new ReliefTileCache(options);
  }

  private constructor(options: CacheOptions<Tile>) {
    this.options = options;
    const upgrade: Upgrade<Schema<Tile>> = (database) => {
      for (const store of database.objectStoreNames) database.deleteObjectStore(store);
      const tiles = database.createObjectStore("tiles");
      tiles.createIndex("at", "at");
      tiles.createIndex("bytes", "bytes");
    };
    // A page that the browser has put to sleep does not let go of it: hills are made anew rather than waited for.
    const blocked = "another page holds an older version";
    this.open = openVersionedDb(options.name, VERSION, upgrade, { blocked });
    this.keys = this.open()
      .then((database) => database.getAllKeys("tiles"))
      .then(
        (keys) => new Set(keys),
        (error: unknown) => {
          console.warn("relief store:", error);
          return null;
        },
      );
    void this.keys.then((keys) => keys && this.evict());
  }

  /** Those of them that are kept. Whatever fails counts as not kept. */
  async get(keys: readonly string[]): Promise<Map<string, Tile>> {
    const found = new Map<string, Tile>();
    const known = await this.keys;
    const asked = keys.filter((key) => known?.has(key));
    if (asked.length === 0) return found;
    try {
      const store = (await this.open()).transaction("tiles").store;
      await Promise.all(
        asked.map(async (key) => {
          const kept = await store.get(key);
          if (kept) found.set(key, kept.tile);
        }),
      );
    } catch {
      // They are made again.
    }
    return found;
  }

  /** Nobody waits for it. */
  async put(key: string, tile: Tile): Promise<void> {
    try {
      const keys = await this.keys;
      if (!keys) return;
      keys.add(key);
      const bytes = this.options.bytesOf(tile);
      await (await this.open()).put("tiles", { tile, at: Date.now(), bytes }, key);
      if (this.total === undefined) return;
      this.total += bytes;
      if (this.total > this.options.highBytes) await this.evict();
    } catch {
      // It is made again.
    }
  }

  private async evict(): Promise<void> {
    if (this.isEvicting) return;
    this.isEvicting = true;
    try {
      const database = await this.open();
      this.total ??= await this.count().catch(() => 0);
      if (this.total <= this.options.highBytes) return;
      const transaction = database.transaction("tiles", "readwrite");
      let left = this.total;
      const gone: string[] = [];
      let cursor = await transaction.store.index("at").openCursor();
      while (cursor && left > this.options.lowBytes) {
        left -= cursor.value.bytes;
        gone.push(cursor.primaryKey);
        await cursor.delete();
        cursor = await cursor.continue();
      }
      await transaction.done;
      this.total = left;
      const keys = await this.keys;
      for (const key of gone) keys?.delete(key);
    } catch {
      // The next write tries again.
    } finally {
      this.isEvicting = false;
    }
  }

  /** Without reading what is kept. */
  private async count(): Promise<number> {
    let total = 0;
    let cursor = await (await this.open()).transaction("tiles").store.index("bytes").openKeyCursor();
    while (cursor) {
      total += cursor.key;
      cursor = await cursor.continue();
    }
    return total;
  }
}
