/*
 * Checks the polygon geometry against answers worked by hand on a 2 by 2 square, and the sums of
 * random polygons against a brute-force answer. Point lists become hulls or regions first, and the
 * segment, inside and width checks then query those.
 */
import { describe, expect, it, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { convexHull, convexSum, enterFrac, halfWidth, insideRegion, type Points, region } from "./convexRegion.ts";
import { ringPoints } from "./vesselHull.ts";

const points = (...flat: number[]): Points => Float64Array.from(flat);
const SQUARE = points(0, 0, 2, 0, 2, 2, 0, 2);

test.each([
  ["drops points within and on an edge", [2, 2, 0, 0, 1, 1, 2, 0, 1, 0, 0, 2, 0, 0], [0, 0, 2, 0, 2, 2, 0, 2]],
  ["keeps the ends of a line", [1, 1, 0, 0, 3, 3, 2, 2], [0, 0, 3, 3]],
  ["sorts two points", [3, 1, 3, 0], [3, 0, 3, 1]],
])("a hull %s", (_, given, hull) => {
  expect([...convexHull(points(...given))]).toEqual(hull);
});

it("adds two polygons like all their points, for any two", () => {
  const random = new SeededRandom(1);
  const polygon = () => convexHull(Float64Array.from({ length: 24 }, () => random.between(-100, 100)));
  for (let run = 0; run < 50; run += 1) {
    const [a, b] = [polygon(), polygon()];
    const all: number[] = [];
    for (let i = 0; i < a.length; i += 2)
      for (let j = 0; j < b.length; j += 2) {
        all.push((a[i] ?? 0) + (b[j] ?? 0), (a[i + 1] ?? 0) + (b[j + 1] ?? 0));
      }
    // The brute-force answer is the hull of each corner of one plus each corner of the other. The
    // sum starts at its lowest point and a hull at its leftmost, so both go through convexHull to
    // be compared index by index.
    const expected = convexHull(points(...all));
    const sum = convexHull(convexSum(a, b));
    expect(sum.length).toBe(expected.length);
    for (const [i, value] of expected.entries()) expect(sum[i]).toBeCloseTo(value, 9);
  }
});

it("makes one edge of two parallel ones, whatever their rounding", () => {
  for (const radius of [3, 47.3, 600, 2811]) {
    const sum = convexSum(ringPoints(24, radius, 12.7, -3.1), ringPoints(8, 6));
    // The small ring's 8 edges are parallel to edges of the large one. A pair that failed to merge
    // would give a 25th corner and pull the mean of the vertices off the centre.
    expect(sum.length / 2).toBe(24);
    expect(region(sum)).toMatchObject({ cx: expect.closeTo(12.7, 6), cy: expect.closeTo(-3.1, 6) });
  }
});

describe("a segment enters", () => {
  test.each([
    ["from outside", [-2, 1, 2, 1], 0.5],
    ["where it starts inside", [1, 1, 5, 1], 0],
    ["where it starts on the boundary", [2, 1, 5, 1], 0],
    ["not when it ends short", [-3, 1, -1, 1], -1],
    ["not when it passes by", [-1, 3, 3, 2.5], -1],
    ["not along an edge outside", [-1, 2.1, 3, 2.1], -1],
    ["not when it has no length and lies outside", [5, 5, 5, 5], -1],
  ] as const)("%s", (_, [ax, ay, bx, by], fraction) => {
    expect(enterFrac(region(SQUARE), ax, ay, bx, by)).toBe(fraction);
  });

  it("earlier the further the region is grown", () => {
    // Grown by 1, the left edge stands at x = -1, which is 1 of the 4 units along; ungrown it is 2
    // of 4.
    expect(enterFrac(region(SQUARE), -2, 1, 2, 1, 1)).toBe(0.25);
  });
});

it("knows what is inside, and how wide it is", () => {
  const square = region(SQUARE);
  expect([insideRegion(square, 2, 2), insideRegion(square, 2.001, 2)]).toEqual([true, false]);
  expect(halfWidth(SQUARE, 1, 0)).toBe(1);
  expect(halfWidth(SQUARE, Math.SQRT1_2, Math.SQRT1_2)).toBeCloseTo(Math.SQRT2);
  expect(square).toMatchObject({ cx: 1, cy: 1, radius: Math.SQRT2 });
});
