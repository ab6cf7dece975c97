// A release as a reader of blocks knows it: its manifest, and an index that grows as index files are read.

import { BlockIndex } from "../../src/data/blocks/blockIndex.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type IndexContent, parseBlockIndexFile } from "../../src/data/blocks/indexFile.ts";
import type { BlockManifest, IndexFile } from "../../src/data/blocks/releaseManifest.ts";

export interface HeldRelease {
  readonly manifest: BlockManifest;
  readonly index: BlockIndex;
}

export const heldRelease = (manifest: BlockManifest): HeldRelease => ({ manifest, index: new BlockIndex(manifest) });

/** One digit changed on the way makes a manifest that still reads, and names files that nobody has. */
export const isSameManifest = (a: BlockManifest, b: BlockManifest): boolean =>
  a.version === b.version && JSON.stringify(a) === JSON.stringify(b);

export function parseJsonBytes(bytes: Uint8Array, what: string): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    throw new FetchFailed("corrupt", `${what}: not JSON`);
  }
}

export function readIndexBytes(bytes: Uint8Array, { index }: BlockManifest, file: IndexFile): IndexContent {
  const { cadence, tile } = file;
  return parseBlockIndexFile(
    parseJsonBytes(bytes, `block index ${cadence} ${tile.join("/")}`),
    index.tiers,
    tile,
    cadence,
  );
}
