// Which pixels of a frame have chart data under them, whatever they are painted with.
import { UNKNOWN } from "../depthCodes.ts";
import { inCore } from "../depthSample.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { type MosaicEntry, mosaicEntries } from "../field/painterScratch.ts";
import { sampleBox, samplePos } from "../frame/frameGeometry.ts";
import { frameTileAt, TILE_BITS, texelBefore } from "../frame/framePlaces.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { work } from "../work.ts";
import { servingMosaic, texelBoxOf } from "./texelBoxes.ts";

/** Pixels a side of the blocks that are told at once. */
const BLOCK = 32;

/** Entry (x + 1, y + 1) counts the texels without data in columns 0 to x and rows 0 to y. */
function knownPrefixSums({ texels, w, h }: Pick<MosaicEntry, "texels" | "w" | "h">): Uint32Array {
  // One row and one column more than the mosaic has. They stay 0, so that a box at the first row
  // or column needs no case of its own.
  const sums = new Uint32Array((w + 1) * (h + 1));
  for (let y = 0; y < h; y += 1) {
    let row = 0;
    for (let x = 0; x < w; x += 1) {
      if (texels[y * w + x] === UNKNOWN) row += 1;
      // `row` counts this row up to x, and the entry above adds the rows before it.
      sums[(y + 1) * (w + 1) + x + 1] = (sums[y * (w + 1) + x + 1] as number) + row;
    }
  }
  return sums;
}

/** Whether the four texels about a place have data. */
export function cellKnown({ texels, x0, y0, w, h, dz }: MosaicEntry, x: number, y: number): boolean {
  const i = texelBefore(x, dz) - x0;
  const j = texelBefore(y, dz) - y0;
  // The cell reaches one texel further right and down, so a place at the last column or row has
  // none. Without this check `at + 1` would run on into the next row.
  if (i < 0 || j < 0 || i + 1 >= w || j + 1 >= h) return false;
  const at = j * w + i;
  return (
    texels[at] !== UNKNOWN && texels[at + 1] !== UNKNOWN && texels[at + w] !== UNKNOWN && texels[at + w + 1] !== UNKNOWN
  );
}

/** 1 for each pixel with data. `complete` tells for each mosaic whether every texel has some. */
export function knownRows(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  complete: readonly boolean[] = [],
): Uint8Array<ArrayBuffer> {
  const { geo, data } = frame;
  const { width, height } = geo;
  work.knownPixels += width * height;
  const known = new Uint8Array(width * height);
  const entries = mosaicEntries(frame, texels);
  // Filled when a block first needs a mosaic's sums, then shared by the later blocks: building
  // them visits each texel of the mosaic.
  const sums = new Map<number, Uint32Array>();

  // True only where the whole block is proved to have data. False proves nothing: the block's
  // pixels are then asked one by one.
  const isWholeBlock = (px0: number, px1: number, py0: number, py1: number): boolean => {
    const range = sampleBox(geo, px0, px1, py0, py1);
    const isOneTile =
      range[0] >> TILE_BITS === range[1] >> TILE_BITS && range[2] >> TILE_BITS === range[3] >> TILE_BITS;
    const k = isOneTile ? servingMosaic(data, range) : undefined;
    const mosaic = k === undefined ? undefined : entries[k];
    const box = mosaic && texelBoxOf(mosaic, range);
    if (k === undefined || !mosaic || !box) return false;
    if (complete[k]) return true;
    let sum = sums.get(k);
    if (!sum) {
      sum = knownPrefixSums(mosaic);
      sums.set(k, sum);
    }
    // The box includes its last row and column, hence the + 1. With w = 10, columns 2 to 4 and
    // rows 1 to 3, top is 11, bottom 44, left 2 and right 5: sums 49 less 46 are compared with 16
    // less 13. Equal differences mean that no texel in the box lacks data.
    const [top, bottom] = [box.j0 * (mosaic.w + 1), (box.j1 + 1) * (mosaic.w + 1)];
    const [left, right] = [box.i0, box.i1 + 1];
    const at = (index: number) => sum[index] ?? 0;
    return at(bottom + right) - at(bottom + left) === at(top + right) - at(top + left);
  };

  const isKnown = (x: number, y: number): boolean => {
    if (y < data.worldY[0] || y >= data.worldY[1]) return false;
    // Where no mosaic is found for the tile, -1 gives no entry, and the base mosaic is asked
    // instead.
    const own = entries[data.tileMosaic[frameTileAt(data, x, y)] ?? -1];
    if (own && cellKnown(own, x, y)) return true;
    const base = entries[data.base];
    // Inside a core the base mosaic may not fill a hole of the tile's own.
    return base !== undefined && !inCore(data, x, y) && cellKnown(base, x, y);
  };

  // Blocks at the right and bottom edges may be smaller: a width of 150 leaves 22 columns for the
  // fifth.
  for (let top = 0; top < height; top += BLOCK) {
    const bottom = Math.min(height, top + BLOCK);
    for (let left = 0; left < width; left += BLOCK) {
      const right = Math.min(width, left + BLOCK);
      const isWhole = isWholeBlock(left, right - 1, top, bottom - 1);
      for (let py = top; py < bottom; py += 1) {
        if (isWhole) {
          known.fill(1, py * width + left, py * width + right);
          continue;
        }
        for (let px = left; px < right; px += 1) if (isKnown(...samplePos(geo, px, py))) known[py * width + px] = 1;
      }
    }
  }
  return known;
}
