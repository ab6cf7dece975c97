import { expect, test } from "vitest";
import { hidesMore, isInTheWay, isKeptClear } from "./keptClear.ts";

test.each([
  ["official-sounding-engraved", { d: 1.8 }, true],
  ["charted-sounding-whole", { d: -0.4 }, true],
  ["official-sounding-engraved", { d: 24 }, false],
  ["hazard-symbol", {}, true],
  ["official-area", { d: 1 }, false],
])("rose and title keep clear of %s %o: %s", (layer, properties, isClear) => {
  expect(isKeptClear(layer) && isInTheWay(layer, properties, 5)).toBe(isClear);
});

test("they are put away when the chart is zoomed out under them, until another place is found", () => {
  expect([12, 11.95, 13, 11].map((zoom) => hidesMore(12, zoom))).toEqual([false, false, false, true]);
});
