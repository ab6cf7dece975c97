// What reading tiles costs in downloads, and whether pieces of them cost less than whole ones.
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import type { BlockClient } from "../blocks/blockClient.ts";
import { blockOf, findBlock, indexFilesOf } from "../blocks/blockReads.ts";
import { type Cover, listTiles, type RangeAt } from "./productCover.ts";

/** What one more download costs besides its bytes. */
const REQUEST_BYTES = 16 * 1024;
const INDEX_ROUNDS = 4;

export interface CostRead {
  readonly client: BlockClient;
  readonly cls: ReadClass;
  readonly signal?: AbortSignal | undefined;
}

/** Of the blocks that are not on the device yet. `strict`: nothing when some tile has no block. */
async function blockBytes(
  keys: readonly TileKey[],
  strict: boolean,
  { client, cls, signal }: CostRead,
): Promise<number | undefined> {
  for (let round = 0; ; round += 1) {
    const unread = new Map<string, TileKey>();
    for (const key of keys) if (blockOf(key, client) === "not yet") unread.set(indexFilesOf(key, client).join(), key);
    if (unread.size === 0) break;
    if (round === INDEX_ROUNDS) {
      throw new FetchFailed("invalid", "block index: a tile's block not found in its area's files");
    }
    await Promise.all([...unread.values()].map((key) => findBlock(key, cls, signal, client)));
  }
  const bytes = new Map<string, number>();
  for (const key of keys) {
    const entry = blockOf(key, client);
    if (typeof entry === "object") {
      if (!client.hasOrWants(entry.id)) bytes.set(entry.id, entry.bytes + REQUEST_BYTES);
    } else if (strict) return undefined;
  }
  return [...bytes.values()].reduce((sum, one) => sum + one, 0);
}

/** The layers to read in pieces for somebody who looks at that zoom. */
export async function cheaperCuts<Layer extends string>(
  cover: Cover<Layer>,
  rangeAt: RangeAt,
  zoom: number | undefined,
  read: CostRead,
): Promise<Set<Layer>> {
  const { manifest, layers } = cover;
  const cheaper = await Promise.all(
    layers.map(async (layer) => {
      const cut = manifest.cuts[layer];
      if (zoom === undefined || cut === undefined || zoom < manifest.zooms[layer]) return false;
      if (zoom >= cut) return true;
      const bytesOf = (cuts: ReadonlySet<Layer>, strict: boolean) => {
        const items = listTiles({ ...cover, layers: [layer] }, rangeAt, cuts) ?? [];
        return blockBytes(
          items.map(({ tile }) => tile),
          strict,
          read,
        );
      };
      try {
        const [whole, pieces] = await Promise.all([bytesOf(new Set(), true), bytesOf(new Set([layer]), false)]);
        return whole !== undefined && pieces !== undefined && pieces <= whole;
      } catch {
        read.signal?.throwIfAborted();
        return false;
      }
    }),
  );
  return new Set(layers.filter((_, i) => cheaper[i]));
}
