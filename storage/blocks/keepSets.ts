// Named sets of tiles whose blocks the device keeps: a boat's surroundings, or what a screen needs again.
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import { type BlockClient, blockClient } from "./blockClient.ts";

const nameOf = ({ source, z, x, y }: TileKey): string => `${source} ${z}/${x}/${y}`;

class KeepSet {
  private readonly name: string;
  private readonly client: BlockClient;
  private keys = new Map<string, TileKey>();
  private told = "";
  private readonly ends: readonly (() => void)[];

  constructor(name: string, client: BlockClient) {
    this.name = name;
    this.client = client;
    // Which blocks hold the tiles may be known only once an index file came, and another release has other blocks.
    this.ends = [client.gained.add(() => this.tell()), client.adopted.add(() => this.tell())];
  }

  add(keys: Iterable<TileKey>): void {
    for (const key of keys) this.keys.set(nameOf(key), key);
    this.tell();
  }

  replace(keys: Iterable<TileKey>): void {
    this.keys = new Map();
    this.add(keys);
  }

  /** Lets the blocks go. */
  close(): void {
    for (const end of this.ends) end();
    this.client.boat(this.name, null);
  }

  private tell(): void {
    const index = this.client.known[0]?.index;
    if (!index) return;
    const ids = new Set<string>();
    for (const key of this.keys.values()) {
      const entry = index.blockFor(key);
      if (typeof entry === "object") ids.add(entry.id);
    }
    const list = [...ids].sort();
    const told = list.join();
    if (told === this.told) return;
    this.told = told;
    this.client.boat(this.name, list);
  }
}

const sets = new WeakMap<BlockClient, Map<string, KeepSet>>();

/** The set of a name, the same one for all who ask. */
export function keepSet(name: string, client = blockClient()): KeepSet {
  const named = sets.get(client) ?? new Map<string, KeepSet>();
  sets.set(client, named);
  const set = named.get(name) ?? new KeepSet(name, client);
  named.set(name, set);
  return set;
}

/** The tiles that a boat needs from now on ("boat:" and its id); null forgets them. */
export function boatTiles(who: string, keys: Iterable<TileKey> | null, client = blockClient()): void {
  if (keys) {
    keepSet(who, client).replace(keys);
    return;
  }
  sets.get(client)?.get(who)?.close();
  sets.get(client)?.delete(who);
}
