// Rounds off the steps that coarse tiles leave in a finer mosaic. It only ever raises the ground: no shoal is smoothed away.
import { FREE_E0, FREE_LAND, UNKNOWN } from "../depthCodes.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { Mosaic, MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";
import { letArraysGo, usedInt32 } from "./spareArrays.ts";

/** For each texel by how many zooms its source is coarser; 0 where it is native. */
export type CoarseLevels = Uint8Array;

/** No texel about a corner has an elevation. */
const NONE = UNKNOWN;
/** Not looked up yet. */
const OPEN = UNKNOWN + 1;

export function coarsest(levels: CoarseLevels): number {
  let most = 0;
  for (let at = 0; at < levels.length; at += 1) if ((levels[at] as number) > most) most = levels[at] as number;
  return most;
}

/** The corners along one row, by column: each is looked up once, for the cells on either side of it. */
interface CornerRow {
  y: number;
  readonly highest: Int32Array;
}

export function smoothCoarseCells(frame: SampledFrame, mosaic: MosaicLayout, out: Mosaic, levels: CoarseLevels): void {
  const deepest = coarsest(levels);
  if (deepest === 0) return;
  const { w, h } = mosaic;
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  const before = usedInt32(out.length);
  before.set(out);

  /** The highest of the texels about a corner, at most four. */
  const lookUp = (i: number, j: number): number => {
    let highest = NONE;
    for (let y = Math.max(0, j - 1); y <= Math.min(h - 1, j); y += 1) {
      for (let x = Math.max(0, i - 1); x <= Math.min(w - 1, i); x += 1) {
        const value = before[y * w + x] as number;
        if (value > highest && value > FREE_E0 && value < FREE_LAND) highest = value;
      }
    }
    return highest;
  };
  // Cells of each level have a row of corners above them and one below, which the next cells have above them.
  const rows: [above: CornerRow, below: CornerRow][] = [];
  const reach = 2 ** deepest;
  const cornerRow = (level: number, y: number): CornerRow => {
    rows[level] ??= [freshRow(), freshRow()];
    const [above, below] = rows[level];
    if (above.y === y) return above;
    if (below.y === y) return below;
    const next = above.y < below.y ? above : below;
    next.y = y;
    next.highest.fill(OPEN);
    return next;
  };
  // Cells at the edge begin and end outside the mosaic.
  const freshRow = (): CornerRow => ({ y: Number.NEGATIVE_INFINITY, highest: new Int32Array(w + 2 * reach + 1) });
  const cornerAt = (row: CornerRow, i: number): number => {
    const known = row.highest[i + reach] as number;
    if (known !== OPEN) return known;
    const found = lookUp(i, row.y);
    row.highest[i + reach] = found;
    return found;
  };

  for (let j = 0; j < h; j += 1) {
    // Texels of one cell follow each other in a row.
    let [cellSize, cellX] = [0, 0];
    let [nw, ne, sw, se] = [NONE, NONE, NONE, NONE];
    for (let i = 0; i < w; i += 1) {
      const at = j * w + i;
      const level = levels[at] as number;
      if (level === 0) continue;
      const own = before[at] as number;
      if (own <= FREE_E0 || own >= FREE_LAND) continue;
      const size = 1 << level;
      const ox = (gx0 + i) & (size - 1);
      const oy = (gy0 + j) & (size - 1);
      if (size !== cellSize || i - ox !== cellX) {
        cellSize = size;
        cellX = i - ox;
        const above = cornerRow(level, j - oy);
        const below = cornerRow(level, j - oy + size);
        nw = cornerAt(above, cellX);
        ne = cornerAt(above, cellX + size);
        sw = cornerAt(below, cellX);
        se = cornerAt(below, cellX + size);
      }
      const fx = (2 * ox + 1) / (2 * size);
      const fy = (2 * oy + 1) / (2 * size);
      const top = (nw === NONE ? own : nw) * (1 - fx) + (ne === NONE ? own : ne) * fx;
      const bottom = (sw === NONE ? own : sw) * (1 - fx) + (se === NONE ? own : se) * fx;
      const smooth = Math.floor(top * (1 - fy) + bottom * fy + 0.5);
      if (smooth > own) out[at] = smooth;
    }
  }
  letArraysGo([before]);
}
