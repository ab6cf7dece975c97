import { expect, test } from "vitest";
import { isInTheWay, isKeptClear } from "./keptClear.ts";

test.each([
  ["official-sounding-engraved", { d: 1.8 }, true],
  ["charted-sounding-whole", { d: -0.4 }, true],
  ["official-sounding-engraved", { d: 24 }, false],
  ["hazard-symbol", {}, true],
  ["official-area", { d: 1 }, false],
])("rose and title keep clear of %s %o: %s", (layer, properties, isClear) => {
  expect(isKeptClear(layer) && isInTheWay(layer, properties, 5)).toBe(isClear);
});
