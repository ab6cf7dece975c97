/*
 * Checks the world map's outlines and bounds with rings small enough to reckon by hand. Edges are
 * counted by the letters in the SVG path, so the step length and the tolerance are pinned here
 * too.
 */
import { expect, test } from "vitest";
import { boxToBounds, tileRingsPath, WORLD_MAP, worldMapPoint } from "./worldMap.ts";

const count = (path: string, letter: string) => path.split(letter).length - 1;

test("where a tile was cut there is land, and no coast", () => {
  const whole = tileRingsPath(1, 0, 0, [Float64Array.of(0, 0, 0.5, 0, 0.5, 0.5, 0, 0.5)]);
  expect(whole.coast).toBe("");
  expect(count(whole.fill, "M") + count(whole.fill, "Z")).toBe(2);
  // Land in the tile's west, whose east side is a coast.
  const half = tileRingsPath(1, 0, 0, [Float64Array.of(0, 0, 0.25, 0, 0.25, 0.5, 0, 0.5)]);
  expect(count(half.coast, "M")).toBe(1);
  // An edge of 0.5 in steps of 1/180 makes 90 lines.
  expect(count(half.coast, "L")).toBe(90);
});

test("long edges bend with the map; what is too small to be seen is left out", () => {
  const { fill, coast } = tileRingsPath(0, 0, 0, [Float64Array.of(0.25, 0.5, 0.5, 0.5, 0.5, 0.5004)]);
  // Each long edge of 0.25 takes 45 steps, the short one a single step.
  expect(count(fill, "L")).toBe(45 + 1 + 45);
  expect(coast).toBe(fill.slice(0, -1));
  // 0.00005 is within the tolerance of 1/8192, so only two corners remain and the ring is skipped.
  expect(tileRingsPath(0, 0, 0, [Float64Array.of(0.25, 0.5, 0.5, 0.5, 0.5, 0.50005)]).fill).toBe("");
});

test("a part of the drawing tells which waters it shows", () => {
  // The box reaches past the drawing on every side, so the limits answer.
  expect(boxToBounds({ x: -500, y: -500, w: 3000, h: 3000 }, 0)).toEqual([-180, -85, 180, 85]);
  const [x, y] = worldMapPoint(-30, 50);
  const [right, bottom] = worldMapPoint(10, 20);
  const bounds = boxToBounds({ x, y, w: right - x, h: bottom - y }, 0);
  [-30, 20, 10, 50].forEach((degrees, i) => void expect(bounds[i]).toBeCloseTo(degrees));
  expect(worldMapPoint(0, 0)).toEqual([WORLD_MAP.width / 2, WORLD_MAP.height / 2]);
});
