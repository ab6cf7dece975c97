// Fits coarse depths to the land map's shore: a block of a coarse tile may be half land and half bay.
import type { CoarseLevels } from "../../src/chart/depth/coarseCells.ts";
import { letArraysGo } from "../../src/chart/depth/spareArrays.ts";
import { FREE_LAND_ELEV, UNKNOWN } from "../../src/chart/depthCodes.ts";
import type { PlannedFrame } from "../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";
import { squaredDistance } from "../../src/compute/squaredDistance.ts";
import { NONE } from "./coastClasses.ts";
import { coastClassTiles, type SquareGrid, squaresOver, type WorkedLand } from "./coastTileMemo.ts";
import { frameScale } from "./freeWater.ts";
import { fieldReach } from "./freeWaterField.ts";
import { LAND_CLASS } from "./landRaster.ts";
import { LAND_GATE_Z } from "./landTiles.ts";
import { grown, mosaicBox, type TexelBox, texelM } from "./texelBox.ts";

export function coarseCoast(
  land: WorkedLand,
  d: PlannedFrame,
  mosaics: readonly Mosaic[],
  lines: readonly Mosaic[] | null,
  k: number,
  levels: CoarseLevels,
  wet: ((texel: number) => number) | null,
): void {
  const [m, values, line] = [d.mosaics[k], mosaics[k], lines?.[k]];
  if (!m || !values || d.z < LAND_GATE_Z) return;
  const box = mosaicBox(d, m);
  const reach = fieldReach(frameScale(d, m));
  const around = grown(box, reach);
  const { classes, errors, held } = coastClassTiles(land, d.z, around, coarseSquares(box, around, levels));
  /** The last centimetre under water, in the datum that the depths are counted from. */
  const wettest = -Math.round((d.encFrame?.z0 ?? 0) * 100) - 1;
  let toLand: Float64Array | undefined;

  for (let j = 0; j < box.h; j += 1) {
    const size = texelM(box.zs, box.y0 + j + 0.5);
    for (let i = 0; i < box.w; i += 1) {
      const at = j * box.w + i;
      const level = levels[at] as number;
      const near = (j + reach) * around.w + i + reach;
      if (level === 0 || held[near] !== 1 || size * (1 << level) <= 2 * (errors[near] as number)) continue;
      const value = values[at] as number;
      const lineValue = line?.[at] ?? UNKNOWN;
      if (classes[near] === LAND_CLASS) {
        if (value !== UNKNOWN && value <= wettest) values[at] = FREE_LAND_ELEV;
        if (line && lineValue !== UNKNOWN && lineValue <= wettest) line[at] = FREE_LAND_ELEV;
        continue;
      }
      const open = wet?.(at) ?? UNKNOWN;
      if (line && lineValue !== UNKNOWN && (lineValue > wettest || open > wettest)) line[at] = UNKNOWN;
      if (value === UNKNOWN) continue;
      if (open === UNKNOWN) {
        if (value > wettest) values[at] = wettest;
      } else if (open > wettest) {
        values[at] = open;
      } else {
        // From the shore down to the open water's depth within one coarse block.
        toLand ??= squaredDistance(classes, around.w, around.h, LAND_CLASS, NONE);
        const part = Math.min(1, Math.max(0, Math.sqrt(toLand[near] as number) - 0.5) / 2 ** level);
        values[at] = wettest - Math.round(part * (wettest - open));
      }
    }
  }
  letArraysGo([classes, errors, held]);
}

/** The squares about coarse texels, as far as their blocks reach. */
function coarseSquares(box: TexelBox, around: TexelBox, levels: CoarseLevels): Uint8Array {
  const grid = squaresOver(around);
  const marked = new Uint8Array(grid.columns * grid.rows);
  let deepest = 0;
  for (let j = 0; j < box.h; j += 1) {
    const row = (Math.floor((box.y0 + j) / grid.side) - grid.row0) * grid.columns - grid.column0;
    for (let i = 0; i < box.w; i += 1) {
      const level = levels[j * box.w + i] as number;
      if (level === 0) continue;
      if (level > deepest) deepest = level;
      marked[row + Math.floor((box.x0 + i) / grid.side)] = 1;
    }
  }
  return widened(marked, grid, Math.ceil((2 ** deepest + 1) / grid.side));
}

function widened(marked: Uint8Array, { columns, rows }: SquareGrid, by: number): Uint8Array {
  const wide = new Uint8Array(marked.length);
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      if (marked[row * columns + column] !== 1) continue;
      for (let y = Math.max(0, row - by); y <= Math.min(rows - 1, row + by); y += 1) {
        wide.fill(1, y * columns + Math.max(0, column - by), y * columns + Math.min(columns, column + by + 1));
      }
    }
  }
  return wide;
}
