// Thickens the contour lines that are drawn from a depth mosaic.
import { usedInt32 } from "./depth/spareArrays.ts";
import { FREE_E0, FREE_LAND, UNKNOWN } from "./depthCodes.ts";

/** Marks a cell without data in a tile of contour bands. */
export const BAND_UNKNOWN = 2 ** 24 - 1;

/**
 * Gives each depth cell the highest elevation of the nine cells about it, within the grid. Codes keep their place and lend
 * it to no neighbour. `out` may be the grid itself.
 */
export function lineDilate(src: Int32Array, w: number, h: number, out: Int32Array = usedInt32(w * h)): Int32Array {
  // The highest of three cells side by side, in three rows that follow each other.
  let above = new Int32Array(w).fill(UNKNOWN);
  let here = new Int32Array(w);
  let below = new Int32Array(w);
  highestAcross(src, w, 0, h, here);
  for (let j = 0; j < h; j += 1) {
    highestAcross(src, w, j + 1, h, below);
    const row = j * w;
    for (let i = 0; i < w; i += 1) {
      const value = src[row + i] as number;
      let highest = value;
      if (value > FREE_E0 && value < FREE_LAND) {
        highest = here[i] as number;
        if ((above[i] as number) > highest) highest = above[i] as number;
        if ((below[i] as number) > highest) highest = below[i] as number;
      }
      out[row + i] = highest;
    }
    [above, here, below] = [here, below, above];
  }
  return out;
}

function highestAcross(src: Int32Array, w: number, row: number, h: number, out: Int32Array): void {
  if (row >= h) {
    out.fill(UNKNOWN);
    return;
  }
  const at = row * w;
  let left = UNKNOWN;
  let here = depthOr(src[at] as number);
  for (let i = 0; i < w; i += 1) {
    const right = i + 1 < w ? depthOr(src[at + i + 1] as number) : UNKNOWN;
    let highest = here;
    if (left > highest) highest = left;
    if (right > highest) highest = right;
    out[i] = highest;
    left = here;
    here = right;
  }
}

/** An elevation, not a code. */
const depthOr = (value: number): number => (value > FREE_E0 && value < FREE_LAND ? value : UNKNOWN);
