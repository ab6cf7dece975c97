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

const NO_ROW: CornerRow = { y: Number.NEGATIVE_INFINITY, highest: new Int32Array() };

/** A corner without an elevation counts as the texel's own. */
const between = (from: number, to: number, part: number, own: number): number =>
  (from === NONE ? own : from) * (1 - part) + (to === NONE ? own : to) * part;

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
    const row = j * w;
    let i = 0;
    // The level, rows and eastern corners of the last cell, whose neighbour has mostly the same.
    let known = 0;
    let [size, down, x1] = [1, 0, 0];
    let [above, below] = [NO_ROW, NO_ROW];
    let [ne, se] = [NONE, NONE];
    while (i < w) {
      const level = levels[row + i] as number;
      if (level === 0) {
        i += 1;
        continue;
      }
      const isNext = level === known && i === x1;
      if (level !== known) {
        known = level;
        size = 1 << level;
        const y0 = j - ((gy0 + j) & (size - 1));
        down = (j - y0 + 0.5) / size;
        above = cornerRow(level, y0);
        below = cornerRow(level, y0 + size);
      }
      const x0 = i - ((gx0 + i) & (size - 1));
      x1 = x0 + size;
      const nw = isNext ? ne : cornerAt(above, x0);
      const sw = isNext ? se : cornerAt(below, x0);
      ne = cornerAt(above, x1);
      se = cornerAt(below, x1);
      const end = Math.min(w, x1);
      let own = NONE;
      let smooth = 0;
      let step = 0;
      for (; i < end && levels[row + i] === level; i += 1) {
        const value = before[row + i] as number;
        if (value !== own) {
          // Where a corner has no elevation it counts as the texel's own.
          own = value;
          const west = between(nw, sw, down, own);
          step = (between(ne, se, down, own) - west) / size;
          smooth = west + step * (i - x0 + 0.5) + 0.5;
        }
        if (smooth >= own + 1 && own > FREE_E0 && own < FREE_LAND) out[row + i] = Math.floor(smooth);
        smooth += step;
      }
    }
  }
  letArraysGo([before]);
}
