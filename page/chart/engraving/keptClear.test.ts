import { expect, test } from "vitest";
import { isInTheWay, isKeptClear, isOfOtherView } from "./keptClear.ts";

test.each([
  ["official-sounding-engraved", { d: 1.8 }, true],
  ["charted-sounding-whole", { d: -0.4 }, true],
  ["official-sounding-engraved", { d: 24 }, false],
  ["hazard-symbol", {}, true],
  ["official-area", { d: 1 }, false],
])("rose and title keep clear of %s %o: %s", (layer, properties, isClear) => {
  expect(isKeptClear(layer) && isInTheWay(layer, properties, 5)).toBe(isClear);
});

test("they are put away when the chart is zoomed out under them or a level in, until another place is found", () => {
  const zooms = [12, 11.95, 12.9, 11, 13];
  expect(zooms.map((zoom) => isOfOtherView(12, zoom))).toEqual([false, false, false, true, true]);
});
