/*
 * Checks how lengths, ranges, steps and compass points are worded, and how a choice of units is
 * stored and announced. Units and language are module state, so the reset after each test keeps
 * one case from colouring the next.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setLang } from "./i18n/index.ts";
import { compassPoint, DEFAULT_UNITS, fmtLen, fmtRange, onUnits, setUnits, toSide, unitsOf } from "./units.ts";

afterEach(() => {
  setUnits(DEFAULT_UNITS);
  setLang("en");
});

test("unknown units fall back one by one", () => {
  for (const value of [undefined, "ft", ["ft"]]) expect(unitsOf(value)).toEqual(DEFAULT_UNITS);
  expect(unitsOf({ length: "yd", distance: "km", speed: "mph", avg: 10 })).toEqual({
    length: "m",
    distance: "km",
    speed: "mph",
    avg: "live",
  });
});

test("listeners hear of changes only", () => {
  const heard = vi.fn();
  const stop = onUnits(heard);
  // A new object with equal fields: setUnits compares field by field, so this counts as no change.
  setUnits({ ...DEFAULT_UNITS });
  expect(heard).not.toHaveBeenCalled();
  setUnits({ length: "ft" });
  expect(heard).toHaveBeenCalledOnce();
  stop();
  setUnits({ length: "m" });
  expect(heard).toHaveBeenCalledOnce();
});

// Miles begin at 926 m, half of 1852, and lose their decimal at ten: 18,519 m is 9.9995 NM and
// still reads 10.0. Below that, lengths from 100 on go to the nearest ten, so 104 gives 100 and
// 105 gives 110.
test.each([
  [926, "0.5 NM"],
  [18_519, "10.0 NM"],
  [18_520, "10 NM"],
  [925, "930 m"],
  [99.6, "100 m"],
  [104, "100 m"],
  [105, "110 m"],
  [Number.NaN, "—"],
])("the range %d reads %s", (metres, text) => {
  expect(fmtRange(metres)).toBe(text);
});

test("lengths are worded in feet for who reads charts in fathoms", () => {
  expect(fmtLen(12.46)).toBe("12.5 m");
  expect(fmtLen(null)).toBe("—");
  setUnits({ length: "fm" });
  expect([fmtLen(12.46), fmtLen(10), fmtRange(30)]).toEqual(["40.9 ft", "32.8 ft", "98 ft"]);
});

test("figures have the language's decimal mark", () => {
  setLang("de");
  expect([fmtRange(926), fmtRange(500)]).toEqual(["0,5 NM", "500 m"]);
});

test("a value goes to the shoal side, unless it lies on a step already", () => {
  // 2.3 / 0.1 is 22.999999999999996, which a bare floor would bring down to 2.2.
  expect([toSide(2.3, 0.1), toSide(2.3, 0.1, "deep"), toSide(2.38, 0.1)]).toEqual([2.3, 2.3, 2.3]);
  expect([toSide(2.31, 0.1, "deep"), toSide(-0.04, 0.1), toSide(-0.04, 0.1, "deep")]).toEqual([2.4, -0.1, 0]);
});

test("compass points", () => {
  // 348.75 / 22.5 is 15.5, which rounds to 16 and wraps to point 0.
  expect([11.25, 348.75, 360, -0.1].map((degrees) => compassPoint(degrees))).toEqual(["NNE", "N", "N", "N"]);
  expect([compassPoint(45, 8), compassPoint(45, 4), compassPoint(350, 4)]).toEqual(["NE", "E", "N"]);
});
