/*
 * Checks with plain numbers which layers count as obstacles, what box a label takes up on the
 * screen, and which zooms make a placing outdated.
 */
import { expect, test } from "vitest";
import { boxOfThing, isInTheWay, isKeptClear, isOfOtherView } from "./keptClear.ts";

test.each([
  ["official-sounding-engraved", { d: 1.8 }, true],
  ["charted-sounding-whole", { d: -0.4 }, true],
  ["official-sounding-engraved", { d: 24 }, false],
  ["hazard-symbol", {}, true],
  ["official-area", { d: 1 }, false],
])("rose and title keep clear of %s %o: %s", (layer, properties, isClear) => {
  // Both answers are needed: a sounding of 24 m is on a kept layer but deeper than the limit of 5,
  // while an area's layer is not kept at all.
  expect(isKeptClear(layer) && isInTheWay(layer, properties, 5)).toBe(isClear);
});

test("they keep clear of where a word is written, which may be beside its fixed point", () => {
  const label = { w: 80, h: 20, _size: 10, _dx: 4, _dy: -1 };
  expect(boxOfThing({ x: 100, y: 50 }, label)).toEqual({ x0: 100, y0: 30, x1: 180, y1: 50 });
  // A mark's label turns with the chart: with east up, what stood on its right stands above it.
  const { x0, y0, x1, y1 } = boxOfThing({ x: 100, y: 50 }, label, 90);
  // Rounded because the cosine of 90° is not exactly zero in floating point. The middle moves from
  // (140, 40) to (90, 10), and width and height change places.
  expect([x0, y0, x1, y1].map(Math.round)).toEqual([80, -30, 100, 50]);
});

test("they are put away when the chart is zoomed out under them or a level in, until another place is found", () => {
  const zooms = [12, 11.95, 12.9, 11, 13];
  expect(zooms.map((zoom) => isOfOtherView(12, zoom))).toEqual([false, false, false, true, true]);
});
