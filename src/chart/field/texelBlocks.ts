// The least and the greatest texel of every four by four: they tell of whole boxes of a mosaic that all is alike there.
import { usedInt32 } from "../depth/spareArrays.ts";

export const BLOCK_BITS = 2;
const BLOCK = 1 << BLOCK_BITS;

/** The least and the greatest texel of each block, row by row. */
export interface TexelBlocks {
  readonly across: number;
  readonly down: number;
  readonly low: Int32Array;
  readonly high: Int32Array;
}

export const NO_BLOCKS: TexelBlocks = { across: 0, down: 0, low: new Int32Array(), high: new Int32Array() };

export function texelBlocks(texels: Int32Array, w: number, h: number): TexelBlocks {
  const across = Math.ceil(w / BLOCK);
  const down = Math.ceil(h / BLOCK);
  const low = usedInt32(across * down);
  const high = usedInt32(across * down);
  for (let j = 0; j < h; j += 1) {
    const end = (j + 1) * w;
    const isFirst = j % BLOCK === 0;
    let block = (j >> BLOCK_BITS) * across;
    for (let at = j * w; at < end; block += 1) {
      let least = (isFirst ? texels[at] : low[block]) as number;
      let greatest = (isFirst ? least : high[block]) as number;
      for (const last = Math.min(end, at + BLOCK); at < last; at += 1) {
        const texel = texels[at] as number;
        if (texel < least) least = texel;
        if (texel > greatest) greatest = texel;
      }
      low[block] = least;
      high[block] = greatest;
    }
  }
  return { across, down, low, high };
}

/** Whether every texel of some blocks is at least `from` and less than `to`. The last column and row count. */
export function allWithin(
  { across, down, low, high }: TexelBlocks,
  column0: number,
  column1: number,
  row0: number,
  row1: number,
  from: number,
  to: number,
): boolean {
  const last = Math.min(across - 1, column1);
  for (let row = Math.max(0, row0); row <= Math.min(down - 1, row1); row += 1) {
    for (let at = row * across + Math.max(0, column0); at <= row * across + last; at += 1) {
      if ((low[at] as number) < from || (high[at] as number) >= to) return false;
    }
  }
  return true;
}
