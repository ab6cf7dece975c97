// Tiles of the archives that a release is cut from: the tile itself, or the nearest one above that stands for it.
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type TileKey, tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { blockClient } from "./blockClient.ts";
import { type BlockTile, findBlock, heldTile, readTile } from "./blockReads.ts";

/** No ancestor coarser than this stands for a tile. */
const COARSEST_ZOOM = 9;

/** A tile read `k` zooms further up: `of` names it, `x` and `y` are the place of the one it stands for. */
export interface WalkedUp {
  readonly of: string;
  readonly k: number;
  readonly x: number;
  readonly y: number;
}

/** A tile out of a block as the chart's workers pass it on: an image, or coded pixels. */
export type BlockBody = { readonly block: string; readonly up?: WalkedUp } & (
  | { readonly png: Uint8Array<ArrayBuffer> }
  | { readonly coded: string; readonly bytes: Uint8Array<ArrayBuffer> }
);

export function bodyOf({ codec, bytes, block }: BlockTile, up?: WalkedUp): BlockBody {
  const from = { block, ...(up && { up }) };
  return codec === "bytes" ? { png: bytes, ...from } : { coded: codec, bytes, ...from };
}

const isArchiveUrl = (url: string): boolean => url.includes(".pmtiles/");

/** The tile of an archive's address and those above it, down to zoom 9; none for any other address. */
export function archiveChain(url: string, root = API_ROOT): TileKey[] {
  const key = isArchiveUrl(url) ? tileKeyOf(url, root) : undefined;
  if (!key) return [];
  const levels = Math.max(0, key.z - COARSEST_ZOOM) + 1;
  return Array.from({ length: levels }, (_, k) => ({ ...key, z: key.z - k, x: key.x >> k, y: key.y >> k }));
}

type ReadOne = (key: TileKey) => Promise<BlockTile | "absent" | "missing" | undefined>;

/** Null where the whole chain is empty; nothing when `read` could not tell. */
async function walkUp(url: string, root: string | undefined, read: ReadOne): Promise<BlockBody | null | undefined> {
  const chain = archiveChain(url, root);
  const [wanted] = chain;
  if (!wanted) throw new FetchFailed("invalid", `not an archive tile: ${url}`);
  for (const [k, key] of chain.entries()) {
    const tile = await read(key);
    if (tile === undefined || tile === "missing") return undefined;
    if (tile === "absent") continue;
    const of = `${key.source}/${key.z}/${key.x}/${key.y}`;
    return bodyOf(tile, k > 0 ? { of, k, x: wanted.x, y: wanted.y } : undefined);
  }
  return null;
}

export async function readArchiveTile(
  url: string,
  signal: AbortSignal | undefined,
  cls: ReadClass,
  client = blockClient(),
  root?: string,
): Promise<BlockBody | null> {
  return (await walkUp(url, root, (key) => readTile(key, cls, signal, client))) ?? null;
}

/** Never fetches. Nothing when some block of the chain is not on the device. */
export function heldArchiveTile(
  url: string,
  client = blockClient(),
  root?: string,
): Promise<BlockBody | null | undefined> {
  return walkUp(url, root, (key) => heldTile(key, client));
}

export async function fetchChain(
  chain: readonly TileKey[],
  cls: ReadClass,
  signal?: AbortSignal,
  client = blockClient(),
): Promise<void> {
  await Promise.all(
    chain.map(async (key) => {
      const entry = await findBlock(key, cls, signal, client);
      if (typeof entry === "object") await client.want(entry.id, cls, signal);
    }),
  );
}
