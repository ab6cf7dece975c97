/*
 * Holds the whole-number line arithmetic to exact results, from level crossings to blended ink.
 * Cases are small enough to work out by hand, save the roots, which are compared with a second
 * method written here.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { crossingPoints, isqrt, lineCoverage, packed, segmentDistance2, strokeOver } from "./strokes.ts";

// Corners go clockwise from the top left. On the coast the top edge is crossed at 6 * 256 / 8 =
// 192; the bottom edge is measured from the right, so 256 - 2 * 256 / 8 = 192 again.
test.each([
  ["the coast, three quarters of the way to water", [-5, 3, 3, -5], 1, [192, 0, 192, 256]],
  ["a level that the second corner just reaches", [0, 1, 1, 0], 1, [256, 0, 256, 256]],
  ["a saddle, as two lines", [0, 10, 0, 10], 5, [128, 0, 256, 128, 128, 256, 0, 128]],
  [
    "depths beyond 20 km, cut before they are compared",
    [-(2 ** 27), 2 ** 27, 2 ** 27, -(2 ** 27)],
    0,
    [128, 0, 128, 256],
  ],
  ["no crossing", [6, 9, 8, 5], 5, []],
])("%s", (_, [tl = 0, tr = 0, br = 0, bl = 0], level, expected) => {
  const points = new Int32Array(8);
  const count = crossingPoints(tl, tr, br, bl, level, points);
  expect([...points.subarray(0, 2 * count)]).toEqual(expected);
});

/** Digit by digit, as a processor without roots works it out. */
function digitRoot(n: number): number {
  // The largest power of four below 2 ** 31. Rounding down takes it from 1 to 0, which ends the
  // first loop when n is 0.
  let bit = 2 ** 30;
  while (bit > n) bit = Math.floor(bit / 4);
  let rest = n;
  let root = 0;
  for (; bit !== 0; bit = Math.floor(bit / 4)) {
    if (rest >= root + bit) {
      rest -= root + bit;
      root = Math.floor(root / 2) + bit;
    } else {
      root = Math.floor(root / 2);
    }
  }
  return root;
}

test("roots are whole and never too large", () => {
  const random = new SeededRandom(1);
  const squares = Array.from({ length: 500 }, () => random.whole(1, 46_340) ** 2);
  // The root must step up exactly at a square: 8 gives 2, 9 gives 3.
  for (const n of [0, 1, 2, 2 ** 31 - 1, ...squares.flatMap((square) => [square - 1, square])]) {
    expect(isqrt(n)).toBe(digitRoot(n));
  }
});

test("a pixel's distance is that to the nearest point of the line", () => {
  const distance2 = (px: number, py: number, dx: number, dy: number) =>
    segmentDistance2(px, py, dx, dy, dx * dx + dy * dy, Math.abs(dx), Math.abs(dy));
  expect(distance2(-100, 30, 200, 0)).toBe(900);
  // The origin lies behind the start, so the start itself is nearest: 40² + 30². In the next case
  // it is the end, at -40, 30.
  expect(distance2(40, 30, 200, 0)).toBe(2500);
  expect(distance2(-240, 30, 200, 0)).toBe(2500);
  expect(distance2(-3, -4, 0, 0)).toBe(25);
  // Along -100, 100 the nearest point lies 75/200 on; its steps are cut, not rounded.
  expect(distance2(75, 0, -100, 100)).toBe((75 - 37) ** 2 + 37 ** 2);
});

test("a line is full to half a pixel within its edge and gone half a pixel beyond", () => {
  expect([-1, 0, 128, 129, 256, 384, 385].map((distance) => lineCoverage(distance, 256))).toEqual([
    0, 256, 256, 255, 128, 0, 0,
  ]);
});

// Over the veil, ink alpha is 128 and the veil adds 128 * 127 / 255, cut to 64: 192 in all.
test.each([
  ["nothing", [9, 9, 9, 255], 0, [1, 2, 3, 255], [1, 2, 3, 255]],
  ["ink over an opaque colour", [0, 100, 255, 255], 128, [255, 100, 0, 255], [127, 100, 128, 255]],
  ["ink over nothing", [10, 20, 30, 204], 128, [0, 0, 0, 0], [10, 20, 30, 102]],
  ["ink over a veil", [255, 0, 0, 255], 128, [0, 0, 255, 128], [170, 0, 85, 192]],
])("%s", (_, ink, coverage, base, expected) => {
  expect(strokeOver(packed(ink), coverage, packed(base))).toBe(packed(expected));
});
