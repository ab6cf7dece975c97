/*
 * Checks the colours chosen over full imagery, straight from the style object and without a map.
 */
import { expect, test } from "vitest";
import type { ChartLook } from "../map/chartHost.ts";
import { officialStyle } from "./officialPaint.ts";

const WHITE = /255, ?255, ?255/;

test.each([
  ["day", true],
  ["night", false],
] as const)("over aerial imagery the official chart by %s is written in white: %s", (theme, isWhite) => {
  // `traditional` is on to show that full cover overrules the engraved look: by day the lines turn
  // white instead of ink.
  const look = { theme, traditional: true, cover: "all" } as ChartLook;
  const style = officialStyle({ look, shallowM: 5, draftM: 2, unit: "m", levels: new Map(), landShade: 40 });
  const layers = ["charted-coast", "charted-contour", "charted-contour-label", "official-sounding-whole"];
  expect(layers.map((layer) => WHITE.test(JSON.stringify(style[layer]?.paint)))).toEqual(layers.map(() => isWhite));
});
