// Thickens the contour lines that are drawn from a depth mosaic.
import { usedInt32 } from "./depth/spareArrays.ts";
import { FREE_E0, FREE_LAND, UNKNOWN } from "./depthCodes.ts";

/** Marks a cell without data in a tile of contour bands. */
export const BAND_UNKNOWN = 2 ** 24 - 1;

/** Columns i0 to i1 and rows j0 to j1 of a grid, the ends left out. */
export interface GridPart {
  readonly i0: number;
  readonly i1: number;
  readonly j0: number;
  readonly j1: number;
}

/**
 * Gives each depth cell the highest elevation of the nine cells about it, within the grid. Codes keep their place and lend
 * it to no neighbour. With `parts` only the cells within them are given, the
 * others may hold anything.
 */
export function lineDilate(
  src: Int32Array,
  w: number,
  h: number,
  parts: readonly GridPart[] = [{ i0: 0, i1: w, j0: 0, j1: h }],
): Int32Array {
  const out = usedInt32(w * h);
  // The highest of three cells side by side, in three rows that follow each other.
  let above = new Int32Array(w);
  let here = new Int32Array(w);
  let below = new Int32Array(w);
  for (const { i0, i1, j0, j1 } of parts) {
    highestAcross(src, w, j0 - 1, h, i0, i1, above);
    highestAcross(src, w, j0, h, i0, i1, here);
    for (let j = j0; j < j1; j += 1) {
      highestAcross(src, w, j + 1, h, i0, i1, below);
      const row = j * w;
      for (let i = i0; i < i1; i += 1) {
        const value = src[row + i] as number;
        if (value <= FREE_E0 || value >= FREE_LAND) {
          out[row + i] = value;
          continue;
        }
        let highest = here[i] as number;
        if ((above[i] as number) > highest) highest = above[i] as number;
        if ((below[i] as number) > highest) highest = below[i] as number;
        out[row + i] = highest;
      }
      [above, here, below] = [here, below, above];
    }
  }
  return out;
}

function highestAcross(
  src: Int32Array,
  w: number,
  row: number,
  h: number,
  i0: number,
  i1: number,
  out: Int32Array,
): void {
  if (row < 0 || row >= h) {
    out.fill(UNKNOWN, i0, i1);
    return;
  }
  const at = row * w;
  let left = i0 > 0 ? depthOr(src[at + i0 - 1] as number) : UNKNOWN;
  let here = depthOr(src[at + i0] as number);
  for (let i = i0; i < i1; i += 1) {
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
