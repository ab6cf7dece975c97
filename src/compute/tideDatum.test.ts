/*
 * Checks how levels and depths shift between mean water and a datum, and which tide states carry
 * levels at all.
 */
import { expect, test } from "vitest";
import { depthBelowDatum, NO_TIDE, onDatum, tideLevels } from "./tideDatum.ts";

const tide = { low: 0.4, high: 4.1, now: 2, rate: -0.3, z0: 2.5, datum: "LAT" };

test("a point's depth below the datum takes mean water and the correction into account", () => {
  // 0 - 2.5 + 0 puts the datum at -2.5; from there down to -10 it is 7.5.
  expect(depthBelowDatum(-10, tide, 0)).toBeCloseTo(7.5);
  expect(depthBelowDatum(-10, tide, 0.3)).toBeCloseTo(7.8);
});

test("another datum moves every level, the same one gives the same record", () => {
  expect(onDatum(tide, 2.5)).toBe(tide);
  // Up by 3 - 2.5 = 0.5; the rate is a speed and stays.
  expect(onDatum(tide, 3)).toEqual({ low: 0.9, high: 4.6, now: 2.5, rate: -0.3, z0: 3, datum: "LAT" });
});

test("only a known tide has levels", () => {
  expect(tideLevels({ state: "known", ...tide })).toEqual(tide);
  expect(tideLevels({ state: "unknown", why: "pending" })).toBe(NO_TIDE);
  expect(tideLevels({ state: "none" })).toBe(NO_TIDE);
});
