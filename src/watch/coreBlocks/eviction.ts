// Lets go of blocks that a newer one replaced, and of those longest unwanted once a use holds too much.
import type { BlockIndex } from "../../data/blocks/blockIndex.ts";
import { isUnder } from "./blockReads.ts";
import type { HeldEntry } from "./blockUse.ts";
import type { HeldBlocks } from "./heldBlocks.ts";

/** Assumed for a block that does not say its size. */
const KEEP_GUESS = 8_192;

export interface Spared {
  /** What saved areas need. It counts for nothing. */
  readonly pinned: ReadonlySet<string>;
  /** What the reader reads now. It counts, but stays: it would only be fetched again at once. */
  readonly inUse: ReadonlySet<string>;
}

export function tidy(held: HeldBlocks, index: BlockIndex | undefined, keepBytes: number, spared: Spared): void {
  const loose = [...held.entries].filter(([id]) => !spared.pinned.has(id));
  const rest = loose.filter(([id, entry]) => {
    const isOver = index !== undefined && isReplaced(id, entry, index, held.entries);
    if (isOver) held.drop(id);
    return !isOver;
  });
  const use = (id: string) => Number(spared.inUse.has(id));
  rest.sort(([a, x], [b, y]) => use(b) - use(a) || y.w - x.w || y.at - x.at);
  let size = 0;
  for (const [id, { n = KEEP_GUESS }] of rest) {
    size += n;
    if (size > keepBytes && !spared.inUse.has(id)) held.drop(id);
  }
}

/** Whether the release's own block for the place is held, reaches as far and has the same zooms. */
function isReplaced(
  id: string,
  { t, b, s }: HeldEntry,
  index: BlockIndex,
  held: ReadonlyMap<string, HeldEntry>,
): boolean {
  const [extent, x, y] = t;
  const [source] = s;
  if (source === undefined) return false;
  const z = Math.max(b[0], extent);
  const side = 2 ** (z - extent);
  const now = index.blockFor({ source, z, x: x * side, y: y * side });
  if (typeof now !== "object" || now.id === id || !held.has(now.id)) return false;
  return now.band[0] === b[0] && now.band[1] === b[1] && isUnder(t, now.tile);
}
