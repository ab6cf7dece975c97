/*
 * Checks the even-odd point test and the box tests on small squares whose answers can be worked
 * out by hand. The ragged ring has no such answers, so there the shortcut through runs is held
 * against the plain walk over the same edges.
 */
import { describe, expect, test } from "vitest";
import {
  type Point,
  pointInRing,
  polygonsMeetBbox,
  polysCoverBox,
  polysHold,
  preparePolys,
  type Ring,
} from "./rings.ts";

const square = (w: number, s: number, size: number): Ring => [
  [w, s],
  [w + size, s],
  [w + size, s + size],
  [w, s + size],
];

describe("a point in a ring", () => {
  // West and south sides count as inside, east and north ones do not. At [0, 0] the ray east meets
  // only the side x = 10, one crossing, so inside; at [10, 10] no corner lies above y, so nothing
  // is crossed.
  test.each<[Point, boolean]>([
    [[0, 0], true],
    [[5, 0], true],
    [[0, 5], true],
    [[10, 10], false],
    [[0, 10], false],
    [[10, 0], false],
    [[5, 10], false],
  ])("%j on the square's edge: %s, closed or not, either way round", ([x, y], inside) => {
    const open = square(0, 0, 10);
    const closed = [...open, open[0] as Point];
    expect([open, closed, [...open].reverse()].map((ring) => pointInRing(x, y, ring))).toEqual([
      inside,
      inside,
      inside,
    ]);
  });

  test("runs change no answer on a ragged ring of a thousand points", () => {
    const ring: Ring = Array.from({ length: 1000 }, (_, i) => {
      const a = (i / 1000) * 2 * Math.PI;
      const r = 10 + 3 * Math.sin(i * 7.3);
      return [r * Math.cos(a), r * Math.sin(a)] as const;
    });
    const [polygon] = preparePolys([[ring]]);
    for (let i = 0; i < 2000; i++) {
      const [x, y] = [14 * Math.sin(i * 1.7), 14 * Math.cos(i * 2.9)];
      expect(pointInRing(x, y, ring, polygon?.runs[0])).toBe(pointInRing(x, y, ring));
    }
  });
});

test("a hole is outside, an island in it is inside", () => {
  // [5, 5] lies in the first polygon's hole and is held by the second polygon; an empty ring has
  // no extent, so its polygon is dropped.
  const set = [[square(0, 0, 10), square(2, 2, 6)], [square(4, 4, 2)]];
  expect([polysHold(set, 1, 1), polysHold(set, 3, 3), polysHold(set, 5, 5), polysHold([[[]]], 0, 0)]).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

test("boxes: meeting across the antimeridian, and covered by one polygon alone", () => {
  // Spans -180.5 to -179.5: the box from 179 to 181 meets it only when shifted by -360, to -181 to
  // -179.
  const beyond = preparePolys([[square(-180.5, 0, 1)]]);
  expect(polygonsMeetBbox(beyond, [179, 0, 181, 1])).toBe(true);
  expect(polygonsMeetBbox(beyond, [170, 0, 175, 1])).toBe(false);
  const two = [[square(0, 0, 10)], [square(10, 0, 10)]];
  expect(polygonsMeetBbox(preparePolys(two), [8, 2, 12, 4])).toBe(true);
  expect(polysCoverBox(two, [8, 2, 12, 4])).toBe(false);
  expect(polysCoverBox(two, [1, 2, 9, 4])).toBe(true);
  // All four corners are held, yet the hole's edges run through the box.
  expect(polysCoverBox([[square(0, 0, 10), square(4, 4, 1)]], [1, 1, 9, 9])).toBe(false);
});
