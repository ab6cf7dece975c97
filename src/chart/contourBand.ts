// Thickens the contour lines that are drawn from a depth mosaic.
import { FREE_E0, FREE_LAND, UNKNOWN } from "./depthCodes.ts";

/** Marks a cell without data in a tile of contour bands. */
export const BAND_UNKNOWN = 2 ** 24 - 1;

/** An elevation, not a code: codes keep their place and lend it to no neighbour. */
const depthOr = (value: number): number => (value > FREE_E0 && value < FREE_LAND ? value : UNKNOWN);

/** Gives each depth cell the highest elevation of the nine cells about it, within the grid. */
export function lineDilate(src: Int32Array, w: number, h: number): Int32Array {
  const across = new Int32Array(w * h);
  for (let row = 0; row < w * h; row += w) {
    let here = depthOr(src[row] as number);
    let left = UNKNOWN;
    for (let i = row; i < row + w; i += 1) {
      const right = i + 1 < row + w ? depthOr(src[i + 1] as number) : UNKNOWN;
      across[i] = Math.max(left, here, right);
      left = here;
      here = right;
    }
  }
  const out = new Int32Array(w * h);
  for (let i = 0; i < w * h; i += 1) {
    const value = src[i] as number;
    if (depthOr(value) === UNKNOWN) {
      out[i] = value;
      continue;
    }
    const above = i >= w ? (across[i - w] as number) : UNKNOWN;
    const below = i + w < w * h ? (across[i + w] as number) : UNKNOWN;
    out[i] = Math.max(above, across[i] as number, below);
  }
  return out;
}
