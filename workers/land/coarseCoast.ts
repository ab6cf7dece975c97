// Fits coarse depths to the land map's shore: a block of a coarse tile may be half land and half bay.
import type { CoarseLevels } from "../../src/chart/depth/coarseCells.ts";
import { letArraysGo } from "../../src/chart/depth/spareArrays.ts";
import { FREE_LAND_ELEV, UNKNOWN } from "../../src/chart/depthCodes.ts";
import type { PlannedFrame } from "../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";
import { squaredDistance } from "../../src/compute/squaredDistance.ts";
import { NONE } from "./coastClasses.ts";
import { coastClassTiles, eachCoastSquare, type SquareGrid, squaresOver, type WorkedLand } from "./coastTileMemo.ts";
import { frameScale } from "./freeWater.ts";
import { fieldReach } from "./freeWaterField.ts";
import { LAND_CLASS } from "./landRaster.ts";
import { LAND_GATE_Z } from "./landTiles.ts";
import { grown, mosaicBox, type TexelBox, texelM } from "./texelBox.ts";

/**
 * Changes the depths of mosaic `k`, and its line values if there are any, in place. Without `wet`
 * it puts right the texels that contradict the shore: dry at sea or wet on land. With `wet`, which
 * gives the open water's depth for a texel, water texels also get a bottom that slopes down from
 * the shore.
 */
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
  // Only the slope to open water looks further than the coarse texels.
  const around = wet ? grown(box, reach) : box;
  // Counted over `around`, and the same box must go to eachCoastSquare and distancesOver, or the
  // marks would belong to other squares.
  const wanted = coarseSquares(box, around, levels, wet !== null);
  /** The last centimetre under water, in the datum that the depths are counted from. */
  const wettest = -Math.round((d.encFrame?.z0 ?? 0) * 100) - 1;

  // Worked out at the first slope and then shared by the rest, as many calls need no distance at
  // all.
  let toLand: Float64Array | undefined;
  /** From the shore down to the open water's depth within one coarse block. */
  const slope = (i: number, j: number, level: number, open: number): number => {
    toLand ??= distancesOver(land, d, around, wanted);
    // `i` and `j` count from `box`, while the distances begin `reach` texels further up and left.
    // Half a texel goes off because the shore is the edge of the land texel, not its middle.
    const distance = Math.sqrt(toLand[(j + reach) * around.w + i + reach] as number) - 0.5;
    // At level 2 a block is 4 texels wide. With `wettest` -1, open water at -401 and 2 texels to
    // the land, half of the 400 is taken: -201. From 4 texels on it is the full -401.
    return wettest - Math.round(Math.min(1, Math.max(0, distance) / 2 ** level) * (wettest - open));
  };

  // The size of a texel changes with its row, so it is worked out once for each.
  const sizes = Float64Array.from({ length: box.h }, (_, j) => texelM(box.zs, box.y0 + j + 0.5));
  eachCoastSquare(land, d.z, around, wanted, (coast, square) => {
    const texels = square.w * square.h;
    // A square holds its planes one after the other: classes, errors and, unless it is whole,
    // where the land map answered itself.
    const isWhole = coast.length === 2 * texels;
    const [left, top] = [square.x0 - box.x0, square.y0 - box.y0];
    const end = Math.min(box.w, left + square.w);
    for (let j = Math.max(0, top); j < Math.min(box.h, top + square.h); j += 1) {
      const size = sizes[j] as number;
      // Set so that `row + i` finds the texel in the square while `i` is a column of the box.
      const row = (j - top) * square.w - left;
      const start = j * box.w;
      for (let i = Math.max(0, left); i < end; i += 1) {
        // Without `wet`, texels that agree with the shore need no change and are leapt over. With
        // it none may be, since a wet depth at sea is still to be sloped.
        if (!wet) i = nextMisfit(values, line ?? values, start, coast, row, i, end, wettest);
        if (i === end) break;
        const at = start + i;
        const level = levels.texels[at] as number;
        // The block must be more than twice as wide as the shore's error. Texels of 10 metres at
        // level 3 make 80 metres: an error of 39 goes on, one of 40 is left alone.
        if (level === 0 || size * (1 << level) <= 2 * (coast[texels + row + i] as number)) continue;
        if (!isWhole && coast[2 * texels + row + i] !== 1) continue;
        const value = values[at] as number;
        const lineValue = line ? (line[at] as number) : UNKNOWN;
        if (coast[row + i] === LAND_CLASS) {
          // Land that is dry already keeps its height, and an unknown depth stays unknown.
          if (value !== UNKNOWN && value <= wettest) values[at] = FREE_LAND_ELEV;
          if (line && lineValue !== UNKNOWN && lineValue <= wettest) line[at] = FREE_LAND_ELEV;
          continue;
        }
        const open = wet ? wet(at) : UNKNOWN;
        // At sea a dry line value is blanked, not lowered like the depth below.
        if (line && lineValue !== UNKNOWN && (lineValue > wettest || open > wettest)) line[at] = UNKNOWN;
        if (value === UNKNOWN) continue;
        // Open water that itself falls dry is taken as it is, for a slope can only lead down from
        // `wettest`. Where it is unknown, a dry depth is just pressed under water.
        if (open !== UNKNOWN) values[at] = open > wettest ? open : slope(i, j, level, open);
        else if (value > wettest) values[at] = wettest;
      }
    }
  });
}

/** The first column from `i` on where the depth is dry at sea, or wet on land. Most texels agree with the shore. */
function nextMisfit(
  values: Mosaic,
  line: Mosaic,
  start: number,
  coast: Uint8Array,
  row: number,
  i: number,
  end: number,
  wettest: number,
): number {
  for (let column = i; column < end; column += 1) {
    const isLand = coast[row + column] === LAND_CLASS;
    const at = start + column;
    // Dry and land should go together. One of the two mosaics at odds is enough, and the caller
    // then looks at each by itself.
    if ((values[at] as number) > wettest !== isLand || (line[at] as number) > wettest !== isLand) return column;
  }
  return end;
}

function distancesOver(land: WorkedLand, { z }: PlannedFrame, around: TexelBox, wanted: Uint8Array): Float64Array {
  const { classes, errors, held } = coastClassTiles(land, z, around, wanted);
  const toLand = squaredDistance(classes, around.w, around.h, LAND_CLASS, NONE);
  // The distances are an array of their own, so the three planes can be given back for reuse here.
  letArraysGo([classes, errors, held]);
  return toLand;
}

/** The squares with coarse texels, and on request those about them, as far as their blocks reach. */
function coarseSquares(box: TexelBox, around: TexelBox, { parts }: CoarseLevels, reaches: boolean): Uint8Array {
  const grid = squaresOver(around);
  const marked = new Uint8Array(grid.columns * grid.rows);
  let deepest = 0;
  for (const { i0, i1, j0, j1, level } of parts) {
    deepest = Math.max(deepest, level);
    const part = squaresOver({ zs: box.zs, x0: box.x0 + i0, y0: box.y0 + j0, w: i1 - i0, h: j1 - j0 });
    for (let row = 0; row < part.rows; row += 1) {
      // Rows and columns of squares are numbered across the whole map, so the grid's own first
      // ones are taken off to find the byte.
      const start = (part.row0 + row - grid.row0) * grid.columns + part.column0 - grid.column0;
      marked.fill(1, start, start + part.columns);
    }
  }
  // Land a whole block away still shapes the slope. If a square had 64 texels a side, a deepest
  // level of 6 would ask for 65 texels and so 2 squares each way.
  return reaches ? widened(marked, grid, Math.ceil((2 ** deepest + 1) / grid.side)) : marked;
}

/**
 * Reads the old marks and writes to a new array; in place, fresh marks would spread again and fill
 * far too much.
 */
function widened(marked: Uint8Array, { columns, rows }: SquareGrid, by: number): Uint8Array {
  const wide = new Uint8Array(marked.length);
  for (let row = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1) {
      if (marked[row * columns + column] !== 1) continue;
      for (let y = Math.max(0, row - by); y <= Math.min(rows - 1, row + by); y += 1) {
        // The end of a fill is left out, hence the 1 more and the limit at `columns`.
        wide.fill(1, y * columns + Math.max(0, column - by), y * columns + Math.min(columns, column + by + 1));
      }
    }
  }
  return wide;
}
