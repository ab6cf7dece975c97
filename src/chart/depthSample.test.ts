/*
 * Checks the reading of elevations from small made mosaics, whose values can be worked out by
 * hand. The first group samples one mosaic directly; the second goes through `elevationAt`, where
 * the base mosaic, the rectangles and the areas decide what replaces a missing depth. The last
 * test starts from grid positions and ends in metres. Most expectations differ from the base's
 * 700, so that a wrong fallback shows.
 */
import { describe, expect, test } from "vitest";
import { FREE_CLEAR_Q, FREE_E0, FREE_LAND, isClearFree, OUTSIDE, Q, UNKNOWN } from "./depthCodes.ts";
import {
  elevationAt,
  gridPointCoordinates,
  gridPointElevationAt,
  inRects,
  NATIVE_TEXEL_HOLD,
  sample,
} from "./depthSample.ts";
import type { SampledFrame } from "./frame/plannedFrame.ts";

const NONE = new Int32Array(0);
const SQUARE = [
  [
    [0, 0],
    [0, 4 * Q],
    [4 * Q, 4 * Q],
    [4 * Q, 0],
  ],
] as const;

/** A frame of 4 × 4 texels with a base mosaic at half its zoom that reads 700 cm everywhere. */
function frameOf(fields: Partial<SampledFrame> = {}): SampledFrame {
  return {
    z: 5,
    vx: 0,
    vy: 0,
    worldY: [0, 2 ** 30],
    ftx0: 0,
    fty0: 0,
    ftw: 1,
    fth: 1,
    tileMosaic: new Int32Array([0]),
    mosaics: [
      { zs: 5, x0: 0, y0: 0, w: 4, h: 4 },
      { zs: 4, x0: -1, y0: -1, w: 5, h: 5 },
    ],
    base: 1,
    cores: NONE,
    official: [],
    clears: [],
    ...fields,
  };
}

/** The middle four texels, with a border of the same value about them. */
function mosaics(nw: number, ne: number, sw: number, se: number, border = 0) {
  // Any border value above the peak of the middle four stops that peak from being held, as
  // `highPoint` looks at all eight neighbours.
  const row = (a: number, b: number) => [border, a, b, border];
  const edge = [border, border, border, border];
  return [new Int32Array([...edge, ...row(nw, ne), ...row(sw, se), ...edge]), new Int32Array(25).fill(700)];
}

/** Between the centres of the middle four. */
const MIDDLE = 2 * Q;
/**
 * The centre of the north-west one of the middle four: half a texel back gives exactly Q, so its
 * offset in the cell is 0.
 */
const NORTH_WEST = 1.5 * Q;
const read = (
  corners: readonly [number, number, number, number],
  { at = MIDDLE, hold = 0, border = 0, freeKnown = false } = {},
) => sample(frameOf(), hold, mosaics(...corners, border), 0, at, at, freeKnown);

describe("one mosaic", () => {
  const rising = [100, 200, 300, 400] as const;
  const free = FREE_E0 - 500;
  // A hold of 4095 at a texel's centre falls one quantum short of the next texel, so 100 stays. In
  // the middle each corner is 2048 away on both axes, within the hold of 2898: 400 wins, unless
  // the border's 401 makes it no high point. Land enters the mean as 2000, hence 500, but its code
  // differs from that peak, so it is not held.
  test.each([
    ["between four texels", read(rising), 250],
    ["on a texel that is not the highest", read(rising, { at: NORTH_WEST, hold: 4095 }), 100],
    ["near the top of a shoal", read(rising, { hold: NATIVE_TEXEL_HOLD }), 400],
    ["near a top with a higher texel beside it", read(rising, { hold: NATIVE_TEXEL_HOLD, border: 401 }), 250],
    ["halves go up, below the water too", read([-100, -101, -100, -101]), -100],
    ["land counts as 20 m and is never held", read([0, 0, 0, FREE_LAND], { hold: NATIVE_TEXEL_HOLD }), 500],
    ["one unknown corner", read([100, 100, UNKNOWN, 100], { freeKnown: true }), UNKNOWN],
    ["free water, for a judge of depths", read([100, free, 100, 100]), UNKNOWN],
    ["free water, for who asks", read([100, free, 100, 100], { freeKnown: true }), FREE_E0],
    ["cleared free water", read([100, free, free - FREE_CLEAR_Q, 100], { freeKnown: true }), UNKNOWN],
    ["the last texel of a mosaic", read(rising, { at: 3.5 * Q }), UNKNOWN],
  ])("%s", (_, value, expected) => expect(value).toBe(expected));

  test("cleared free water begins where its codes do", () => {
    expect([isClearFree(-1_064_960), isClearFree(-1_064_961)]).toEqual([false, true]);
  });
});

describe("a frame", () => {
  const everywhere = new Int32Array([0, 4 * Q, 0, 4 * Q]);
  const unknown = mosaics(UNKNOWN, UNKNOWN, UNKNOWN, UNKNOWN);
  // With neither mosaic knowing a depth, the reading gets as far as the cleared areas.
  const noBase = [...unknown.slice(0, 1), new Int32Array(25).fill(UNKNOWN)];
  const free = mosaics(FREE_E0, FREE_E0, FREE_E0, FREE_E0);
  const at = (fields: Partial<SampledFrame>, values: readonly Int32Array[], y = MIDDLE) =>
    elevationAt(frameOf(fields), 0, values, MIDDLE, y, null, true);

  // Free water is an answer of its own here, as `freeKnown` is set, so the base's 700 does not
  // replace it. The world's north limit is inside and its south limit outside.
  test.each([
    ["falls back to the base mosaic", at({}, unknown), 700],
    ["but not where the served data is complete", at({ cores: everywhere }, unknown), UNKNOWN],
    ["nor in an official chart's area", at({ official: [[[SQUARE[0]]]] }, unknown), UNKNOWN],
    ["tells free water", at({}, free), FREE_E0],
    ["but not where reads failed", at({ failed: everywhere }, free), UNKNOWN],
    ["leaves cleared areas to the official chart", at({ clears: [[[SQUARE[0]]]] }, noBase), OUTSIDE],
    ["unless tiles are on their way", at({ clears: [[[SQUARE[0]]]], loading: everywhere }, noBase), UNKNOWN],
    ["ends at the north edge of the world", at({ worldY: [MIDDLE + 1, 2 ** 30] }, free), OUTSIDE],
    ["which is still inside", at({ worldY: [MIDDLE, 2 ** 30] }, free), FREE_E0],
    ["ends at the south edge", at({ worldY: [0, MIDDLE] }, free), OUTSIDE],
  ])("%s", (_, value, expected) => expect(value).toBe(expected));

  // The reef's centre lies at 2.5 Q. From the middle it is 2048 quanta off on each axis, within
  // 2898; in the second case it is no longer one of the four texels about the point.
  test.each([
    ["keeps the only texel known of a reef", 900, MIDDLE, 900],
    ["as far as a reading holds it", 900, MIDDLE - NATIVE_TEXEL_HOLD, 700],
    ["but not one deeper than the base layer says", 500, MIDDLE, 700],
    ["nor land without a height of its own", FREE_LAND, MIDDLE, 700],
  ])("where the base mosaic fills in it %s", (_, reef, at, expected) => {
    const values = mosaics(UNKNOWN, UNKNOWN, UNKNOWN, reef, UNKNOWN);
    expect(elevationAt(frameOf(), NATIVE_TEXEL_HOLD, values, at, at, null)).toBe(expected);
  });

  test("says when the base mosaic filled in", () => {
    const fill = { base: false };
    elevationAt(frameOf(), 0, mosaics(1, 1, 1, 1), MIDDLE, MIDDLE, fill);
    expect(fill.base).toBe(false);
    // `elevationAt` only ever sets the flag and does not clear it, so the native reading has to be
    // checked first.
    elevationAt(frameOf(), 0, unknown, MIDDLE, MIDDLE, fill);
    expect(fill.base).toBe(true);
  });

  test("a rectangle holds its west and south edges only", () => {
    const rect = new Int32Array([0, 10, 0, 10]);
    // y grows southwards, so y = 10 is the south edge and belongs to the rectangle, while y = 0
    // and x = 10 do not.
    expect([inRects(rect, 0, 10), inRects(rect, 10, 5), inRects(rect, 5, 0)]).toEqual([true, false, false]);
    expect(inRects(undefined, 5, 5)).toBe(false);
  });
});

test("a grid's positions are read as metres", () => {
  const geo = { width: 2, height: 2, cx: MIDDLE, cy: MIDDLE, a: Q, b: 0, c: 0, d: Q, hold: 0, z: 5 };
  // The core covers the whole frame: without it the unknown corner below would be filled from the
  // base mosaic and read as 7 m.
  const grid = { geo, data: frameOf({ cores: new Int32Array([0, 4 * Q, 0, 4 * Q]) }) };
  expect(gridPointCoordinates(grid, 0, 2)).toEqual([Q, 3 * Q]);
  // Cell centre 0.5 lies at 2 Q - Q / 2 = 1.5 Q, on the north-west texel: -150 cm is -1.5 m.
  expect(gridPointElevationAt(grid, mosaics(-150, -900, -900, -900, -900), 0.5, 0.5)).toBe(-1.5);
  expect(gridPointElevationAt(grid, mosaics(UNKNOWN, 1, 1, 1), 0.5, 0.5)).toBeNaN();
});
