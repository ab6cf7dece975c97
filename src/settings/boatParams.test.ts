/*
 * Checks how unset or unknown values fall back, and that the defaults, ranges and texts agree.
 */
import { expect, test } from "vitest";
import { halfHullBeamM, hullBeamM } from "../hullBeam.ts";
import { DEFAULT_PARAMS, hullLoaM, keelDraftM, PARAM_META, paramMax, trueWindFromOf } from "./boatParams.ts";

test("a length of 0 is set, an absent one is assumed", () => {
  // The fallback uses `??`, so only null and undefined take the assumed size.
  expect([hullLoaM({}), hullLoaM({ loa: null }), hullLoaM({ loa: 0 }), keelDraftM({})]).toEqual([12, 12, 0, 1.8]);
  expect([hullBeamM(40), halfHullBeamM(12)]).toEqual([12.5, 1.875]);
});

test("every default lies within its range, and every range has its words", () => {
  for (const { key, min, max, label, help } of PARAM_META) {
    // `loa` and `draft` default to null, so their minimum stands in and passes.
    const value = DEFAULT_PARAMS[key] ?? min;
    expect(value, key).toBeGreaterThanOrEqual(min);
    expect(value, key).toBeLessThanOrEqual(max);
    expect(label, key).not.toMatch(/^settings\./);
    expect(help, key).not.toMatch(/^settings\./);
  }
  // 250 + 40 + 50: changing any of these three bounds changes the sum.
  expect(paramMax("maxRode") + paramMax("loa") + paramMax("swingBuffer")).toBe(340);
});

test("true wind comes from the instruments unless exactly the GPS is named", () => {
  expect(["gps", "GPS", undefined, "instruments"].map(trueWindFromOf)).toEqual([
    "gps",
    "instruments",
    "instruments",
    "instruments",
  ]);
});
