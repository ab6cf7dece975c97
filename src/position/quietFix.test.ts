/*
 * Pins how long a fix counts at each speed, and when something is under way.
 */
import { expect, it } from "vitest";
import { quietFixFreshMs, underWay } from "./quietFix.ts";

// Three moves of 15 m take 45 s at 1 m/s; 0.5 m/s would give 90 s, capped at 75, and 10 m/s 4.5 s,
// raised to 5.
it.each([
  [null, 75_000],
  [0.4, 75_000],
  [0.5, 75_000],
  [1, 45_000],
  [3, 15_000],
  [9, 5000],
  [10, 5000],
])("at %s m/s a fix stands for %i ms", (speed, ms) => {
  expect(quietFixFreshMs(speed, 5000)).toBe(ms);
});

it("takes the way made for the speed where there is none", () => {
  const at = (north: number, t: number) => ({ lat: 10 + north / 110_600, lon: -60, t });
  expect(underWay(0.5, at(0, 0))).toBe(true);
  expect(underWay(0.4, at(100, 1000), at(0, 0))).toBe(false);
  expect(underWay(null, at(6, 10_000), at(0, 0))).toBe(true);
  expect(underWay(null, at(4, 10_000), at(0, 0))).toBe(false);
  expect(underWay(null, at(100, 0), at(0, 0))).toBe(false);
  expect(underWay(null, at(100, 0))).toBe(false);
});
