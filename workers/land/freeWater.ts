// Writes free water and land into depth mosaics where no depth is known.

import type { FreeGateWant, TexelMask } from "../../src/chart/depth/depthPorts.ts";
import {
  FREE_CLEAR_Q,
  FREE_E0,
  FREE_LAND,
  FREE_LAND_ELEV,
  FREE_OCEAN_Q,
  FREE_Q_MAX,
  UNKNOWN,
} from "../../src/chart/depthCodes.ts";
import type { PlannedFrame } from "../../src/chart/frame/framePlan.ts";
import type { Mosaic, MosaicLayout } from "../../src/chart/frame/plannedFrame.ts";
import {
  type CoastValues,
  eachCoastSquare,
  markedSquares,
  type SquareRect,
  sharedRows,
  squareBox,
  squaresOver,
  type WorkedLand,
} from "./coastTileMemo.ts";
import { DROPPED_LAND, eachFreeWater } from "./freeWaterField.ts";
import { failedCoastMask, missingLandMask } from "./landQueries.ts";
import { LAND_CLASS, WATER_CLASS } from "./landRaster.ts";
import { LAND_GATE_Z } from "./landTiles.ts";
import { mosaicBox, type TexelBox } from "./texelBox.ts";

/** Water this deep is open ocean. */
const OCEAN_CM = -20_000;
/**
 * Up to this zoom the farthest water with a deep enough value gets a code of its own. Beyond it
 * depth makes no difference.
 */
const OCEAN_Z = 10;
/** Squares to a side of the groups that are worked out ahead. */
const GROUP = 4;

/** Frame pixels to a texel. */
export const frameScale = ({ z }: Pick<PlannedFrame, "z">, { zs }: Pick<MosaicLayout, "zs">): number =>
  2 ** Math.max(0, z - zs);

/**
 * Says which squares of mosaic `k` want distances ahead of time, for `runFreeGates`. The answer is
 * null when there is no such mosaic, when nothing is marked, or when `gate` is false below
 * LAND_GATE_Z, where `freeLand` writes nothing either.
 */
export function freeGateWant(d: PlannedFrame, k: number, mask: TexelMask, gate: boolean): FreeGateWant | null {
  const m = d.mosaics[k];
  if (!m || (!gate && d.z < LAND_GATE_Z)) return null;
  const want = markedSquares(mosaicBox(d, m), mask);
  return want ? { d, m, want, gate } : null;
}

/** What is worked out of a part of a mosaic. */
interface Square {
  readonly at: TexelBox;
  readonly coast: CoastValues;
}

/** The distances to land of those squares, in their order. */
function distancesOf(
  land: WorkedLand,
  d: PlannedFrame,
  m: MosaicLayout,
  squares: readonly Square[],
  gate: boolean,
): Uint16Array[] {
  const box = mosaicBox(d, m);
  const { side, column0, row0, columns, rows } = squaresOver(box);
  // The index of a square in the grid, row by row. Corners must be multiples of `side`, or the
  // index is a fraction. With 5 columns, the square one row down and two columns across has index
  // 7.
  const placeOf = ({ x0, y0 }: TexelBox) => (y0 / side - row0) * columns + x0 / side - column0;
  const wanted = new Uint8Array(columns * rows);
  for (const { at } of squares) wanted[placeOf(at)] = 1;
  const fields: Uint16Array[] = [];
  eachFreeWater(land, d.z, box, wanted, frameScale(d, m), gate, (field, square) => {
    fields[placeOf(square)] = field;
  });
  // Each field is found by its place, whatever order they came in. The callers pair both lists by
  // index.
  return squares.map(({ at }) => fields[placeOf(at)] as Uint16Array);
}

/** Turns marked texels into free water or land. What is not known of the land stays unknown. */
export function freeGate(
  land: WorkedLand,
  d: PlannedFrame,
  mosaics: readonly Mosaic[],
  k: number,
  marks: TexelMask,
): void {
  const [m, values] = [d.mosaics[k], mosaics[k]];
  if (!m || !values) return;
  const box = mosaicBox(d, m);
  const wanted = markedSquares(box, marks);
  if (!wanted) return;
  const squares: Square[] = [];
  let isWater = false;
  // The first pass only gathers classes and looks for marked water. Without any, no distances are
  // worked out and marked land gets FREE_LAND.
  eachCoastSquare(land, d.z, box, wanted, (coast, at) => {
    squares.push({ at, coast });
    sharedRows(at, box, (start, to, length) => {
      const row = coast.subarray(start, start + length);
      isWater ||= row.some((code, i) => code === WATER_CLASS && marks[to + i] === 1);
    });
  });
  const fields = isWater ? distancesOf(land, d, m, squares, true) : [];
  for (const [n, { at: square, coast }] of squares.entries()) {
    const field = fields[n];
    sharedRows(square, box, (start, to, length) => {
      for (let i = 0; i < length; i += 1) {
        const at = to + i;
        if (marks[at] !== 1) continue;
        const coded = field?.[start + i] ?? 0;
        const value = values[at] as number;
        if (coast[start + i] === LAND_CLASS) {
          // Land of a patch that was smoothed away keeps its value if that is above
          // FREE_LAND_ELEV, and is raised to it otherwise.
          values[at] = coded >= DROPPED_LAND ? Math.max(value, FREE_LAND_ELEV) : FREE_LAND;
          continue;
        }
        // Takes off the mark: 32768 + 640 gives 640. Every class but LAND_CLASS gets here.
        const distance = coded % DROPPED_LAND;
        // Free water codes lie at or below FREE_E0, so a texel that already holds one does not
        // pass for deep water.
        const isOcean = d.z <= OCEAN_Z && distance === FREE_Q_MAX && value > FREE_E0 && value <= OCEAN_CM;
        values[at] = FREE_E0 - distance - (isOcean ? FREE_OCEAN_Q : 0);
      }
    });
  }
  // The masks come last, because the loop above writes a code to marked texels whether or not
  // their land is known. Unmarked texels keep their values.
  const missing = [d.z >= LAND_GATE_Z ? missingLandMask(land.tiles, box) : undefined, failedCoastMask(land, d, box)];
  for (const mask of missing) {
    if (!mask) continue;
    for (let at = 0; at < marks.length; at += 1) if (mask[at] === 1 && marks[at] === 1) values[at] = UNKNOWN;
  }
}

/** Fills marked texels without a depth where the land map answers. */
export function freeLand(
  land: WorkedLand,
  d: PlannedFrame,
  mosaics: readonly Mosaic[],
  k: number,
  noDepth: TexelMask,
): void {
  const [m, values] = [d.mosaics[k], mosaics[k]];
  if (!m || !values || d.z < LAND_GATE_Z) return;
  const box = mosaicBox(d, m);
  const wanted = markedSquares(box, noDepth, (at) => values[at] === UNKNOWN);
  if (!wanted) return;
  /** Water waits for its distances to land. Answers whether there is any. */
  const fill = ({ at: square, coast }: Square, field?: Uint16Array): boolean => {
    const size = square.w * square.h;
    // Flags for the texels that are known form a third block, after two of `size` values. Without
    // that block all texels count as known. In a square of 128 by 128 the flag of texel 5 is at
    // 32,773.
    const isWhole = coast.length === 2 * size;
    let isWet = false;
    sharedRows(square, box, (start, to, length) => {
      for (let i = 0; i < length; i += 1) {
        const of = start + i;
        const at = to + i;
        // The test for UNKNOWN lets `fill` run twice over a square: land written by the first run
        // is passed over by the second.
        if (noDepth[at] !== 1 || values[at] !== UNKNOWN || !(isWhole || coast[2 * size + of] === 1)) continue;
        if (coast[of] === LAND_CLASS) values[at] = FREE_LAND;
        else if (field) values[at] = FREE_E0 - FREE_CLEAR_Q - (field[of] as number);
        else isWet = true;
      }
    });
    return isWet;
  };
  const wet: Square[] = [];
  eachCoastSquare(land, d.z, box, wanted, (coast, at) => {
    if (fill({ at, coast })) wet.push({ at, coast });
  });
  if (wet.length === 0) return;
  const fields = distancesOf(land, d, m, wet, false);
  for (const [n, square] of wet.entries()) fill(square, fields[n]);
}

/** Works out distances that a build is about to need, the middle first. It ends when `goOn` answers false. */
export async function runFreeGates(
  land: WorkedLand,
  wants: readonly FreeGateWant[],
  goOn: () => boolean | Promise<boolean>,
): Promise<void> {
  for (const { d, m, want, gate } of wants) {
    const grid = squaresOver(mosaicBox(d, m));
    // How far a group's middle is from the grid's, in squares. Along a side of 12 the middles are
    // at 2, 6 and 10, and the one at 6 is nearest.
    const far = ({ column, row, columns, rows }: SquareRect) =>
      Math.hypot(column + columns / 2 - grid.columns / 2, row + rows / 2 - grid.rows / 2);
    const groups: SquareRect[] = [];
    for (let row = 0; row < grid.rows; row += GROUP) {
      for (let column = 0; column < grid.columns; column += GROUP) {
        const [columns, rows] = [Math.min(GROUP, grid.columns - column), Math.min(GROUP, grid.rows - row)];
        groups.push({ column, row, columns, rows });
      }
    }
    for (const group of groups.sort((a, b) => far(a) - far(b))) {
      const own = new Uint8Array(group.columns * group.rows);
      for (let row = 0; row < group.rows; row += 1) {
        // Cuts the group's flags out of the grid's. For a group at row 4, column 4 of a grid 10
        // wide, its second row starts at 54.
        const start = (group.row + row) * grid.columns + group.column;
        own.set(want.subarray(start, start + group.columns), row * group.columns);
      }
      if (!own.includes(1)) continue;
      // The fields go unused here. They pass through the memo of `land`, where `freeGate` and
      // `freeLand` can find them if zoom, scale and `gate` are the same.
      eachFreeWater(land, d.z, squareBox(m.zs, grid, group), own, frameScale(d, m), gate, () => undefined);
      // Ends the whole run, later wants included. Groups with nothing wanted are skipped without
      // asking.
      if (!(await goOn())) return;
    }
  }
}
