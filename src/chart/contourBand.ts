// Thickens the contour lines that are drawn from a depth mosaic.
import { usedInt32 } from "./depth/spareArrays.ts";
import { FREE_E0, FREE_LAND } from "./depthCodes.ts";

/** Marks a cell without data in a tile of contour bands. */
export const BAND_UNKNOWN = 2 ** 24 - 1;

/**
 * Gives each depth cell the highest elevation of the nine cells about it, within the grid. Codes keep their place and lend
 * it to no neighbour. `out` may be the grid itself.
 */
export function lineDilate(src: Int32Array, w: number, h: number, out: Int32Array = usedInt32(w * h)): Int32Array {
  // Three rows that follow each other, with a cell more on either side.
  let above = new Int32Array(w + 2).fill(CODE);
  let here = new Int32Array(w + 2).fill(CODE);
  let below = new Int32Array(w + 2).fill(CODE);
  elevationsOf(src, w, 0, h, here);
  for (let j = 0; j < h; j += 1) {
    elevationsOf(src, w, j + 1, h, below);
    dilateRow(above, here, below, w, src, out, j * w);
    [above, here, below] = [here, below, above];
  }
  return out;
}

function dilateRow(
  above: Int32Array,
  here: Int32Array,
  below: Int32Array,
  w: number,
  src: Int32Array,
  out: Int32Array,
  start: number,
): void {
  let west = CODE;
  let own = higher(higher(above[1] as number, here[1] as number), below[1] as number);
  for (let i = 0; i < w; i += 1) {
    const east = higher(higher(above[i + 2] as number, here[i + 2] as number), below[i + 2] as number);
    out[start + i] = here[i + 1] === CODE ? (src[start + i] as number) : higher(higher(west, own), east);
    west = own;
    own = east;
  }
}

/** Stands for any code: lower than each elevation, and near enough that their difference fits 32 bits. */
const CODE = FREE_E0;

/** Without a branch, for which of two neighbours is higher cannot be foretold: that takes half as long. */
function higher(a: number, b: number): number {
  const above = a - b;
  return a - (above & (above >> 31));
}

function elevationsOf(src: Int32Array, w: number, row: number, h: number, out: Int32Array): void {
  if (row >= h) {
    out.fill(CODE);
    return;
  }
  const start = row * w;
  for (let i = 0; i < w; i += 1) {
    const value = src[start + i] as number;
    out[i + 1] = value > FREE_E0 && value < FREE_LAND ? value : CODE;
  }
}
