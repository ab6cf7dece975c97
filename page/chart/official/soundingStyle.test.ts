/*
 * Runs the expressions through MapLibre's own evaluator, so the tests hold what a feature ends up
 * showing and not how the arrays are built.
 */
import { createExpression } from "@maplibre/maplibre-gl-style-spec";
import { expect, test } from "vitest";
import type { LengthUnit } from "../../../src/units.ts";
import { officialLayers } from "./officialLayers.ts";
import { contourText, soundingPicture, soundingText, soundingValue } from "./soundingStyle.ts";

/** As the map works it out for a feature. */
function evaluated(expression: unknown, properties: Record<string, unknown>): unknown {
  const made = createExpression(expression);
  // A faulty expression is returned as a result, not thrown; throwing here makes the test fail
  // with the parser's messages.
  if (made.result === "error") throw new Error(made.value.map(({ message }) => message).join());
  return made.value.evaluate({ zoom: 14 }, { type: "Point", properties } as never);
}

const FOOT_M = 0.3048;

// For -1.15 m the count is -11.5 tenths, floored to -12, which reads -1 and 2. 67 ft are 11
// fathoms and a foot, but the foot is dropped from `FM_WHOLE_FT` on.
test.each([
  [20.9, "m", "20", "9"],
  [21.4, "m", "21", ""],
  [5, "m", "5", ""],
  [0.04, "m", "0", ""],
  // To the shoal side: what dries is told higher.
  [-1.2, "m", "-1", "2"],
  [-1.15, "m", "-1", "2"],
  [4.7, "ft", "15", ""],
  [14 * FOOT_M, "fm", "2", "2"],
  [24 * FOOT_M, "fm", "4", ""],
  [66 * FOOT_M, "fm", "11", ""],
  [67 * FOOT_M, "fm", "11", ""],
] as [number, LengthUnit, string, string][])("%d m reads in %s %s and a small %s", (d, unit, whole, small) => {
  const text = soundingText(soundingValue(new Map()), unit);
  expect([evaluated(text.whole, { d }), evaluated(text.small, { d })]).toEqual([whole, small]);
  const picture = `snd-day-${whole}${small && `.${small}`}`;
  expect(evaluated(soundingPicture(text, "day"), { d })).toBe(picture);
});

test("the water over a chart's datum counts for its soundings, and for no other chart's", () => {
  const value = soundingValue(new Map([["bay", 1.2]]));
  // 3.4 + 1.2 is compared loosely because of floating point; region "x" falls to the default level
  // of 0.
  expect([evaluated(value, { d: 3.4, r: "bay" }), evaluated(value, { d: 3.4, r: "x" })]).toEqual([
    expect.closeTo(4.6),
    3.4,
  ]);
});

test("a contour of three feet is no third of a fathom", () => {
  const label = (unit: LengthUnit) =>
    String(evaluated(contourText(soundingText(["get", "v"], unit), unit), { v: 3 * FOOT_M }));
  // "03" is a whole 0 with a small 3 behind it; the text form loses the sizes. In metres 0.9144 is
  // cut to 0.9.
  expect([label("fm"), label("ft"), label("m")]).toEqual(["03", "3", "0.9"]);
});

test("where two soundings meet on the screen, the shoaler one lies on top", () => {
  const orders = officialLayers().flatMap(({ layout = {} }) =>
    "symbol-sort-key" in layout ? [[9, 3].map((d) => Number(evaluated(layout["symbol-sort-key"], { d })))] : [],
  );
  // Three sounding layers in each of the two families.
  expect(orders).toHaveLength(6);
  for (const [deep = 0, shoal = 0] of orders) expect(shoal).toBeGreaterThan(deep);
});
