// Rounds off the steps that coarse tiles leave in a finer mosaic. It only ever raises the ground: no shoal is smoothed away.
import { FREE_E0, FREE_LAND } from "../depthCodes.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { Mosaic, MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";

/** For each texel by how many zooms its source is coarser; 0 where it is native. */
export type CoarseLevels = Uint8Array;

const isElevation = (value: number): boolean => value > FREE_E0 && value < FREE_LAND;
const NONE = Number.NEGATIVE_INFINITY;

export function smoothCoarseCells(frame: SampledFrame, mosaic: MosaicLayout, out: Mosaic, levels: CoarseLevels): void {
  if (!levels.some((level) => level > 0)) return;
  const { w, h } = mosaic;
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  const before = out.slice();

  /** The highest of the texels about a corner, at most four. */
  const cornerAt = (i: number, j: number): number => {
    let highest = NONE;
    for (let y = Math.max(0, j - 1); y <= Math.min(h - 1, j); y += 1) {
      for (let x = Math.max(0, i - 1); x <= Math.min(w - 1, i); x += 1) {
        const value = before[y * w + x] as number;
        if (isElevation(value) && value > highest) highest = value;
      }
    }
    return highest;
  };

  // Texels of one cell follow each other in a row: its corners are looked up once.
  let [cellSize, cellX, cellY] = [0, 0, 0];
  let [nw, ne, sw, se] = [NONE, NONE, NONE, NONE];
  for (let j = 0; j < h; j += 1) {
    for (let i = 0; i < w; i += 1) {
      const at = j * w + i;
      const level = levels[at] as number;
      const own = before[at] as number;
      if (level === 0 || !isElevation(own)) continue;
      const size = 2 ** level;
      const ox = (gx0 + i) & (size - 1);
      const oy = (gy0 + j) & (size - 1);
      if (size !== cellSize || i - ox !== cellX || j - oy !== cellY) {
        [cellSize, cellX, cellY] = [size, i - ox, j - oy];
        nw = cornerAt(cellX, cellY);
        ne = cornerAt(cellX + size, cellY);
        sw = cornerAt(cellX, cellY + size);
        se = cornerAt(cellX + size, cellY + size);
      }
      const fx = (2 * ox + 1) / (2 * size);
      const fy = (2 * oy + 1) / (2 * size);
      const top = (nw === NONE ? own : nw) * (1 - fx) + (ne === NONE ? own : ne) * fx;
      const bottom = (sw === NONE ? own : sw) * (1 - fx) + (se === NONE ? own : se) * fx;
      out[at] = Math.max(own, Math.round(top * (1 - fy) + bottom * fy));
    }
  }
}
