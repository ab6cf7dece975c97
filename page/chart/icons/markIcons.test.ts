/*
 * Checks that the colours of charted anchors stay far from the core colour of the vessel palette,
 * for each ending of the ink sets. It draws both anchor icons, collects their strokes, drops the
 * casing and measures the rest as distances between colours.
 */
import { expect, test } from "vitest";
import { VESSEL_PALETTE } from "../map/chartPalette.ts";
import type { Drawing, Ink } from "./drawing.ts";
import { ICON_INKS } from "./iconInks.ts";
import { markDrawing } from "./markIcons.ts";

/** Of "#rrggbb" or "rgb(r, g, b)". */
const partsOf = (colour: string): readonly number[] =>
  colour.startsWith("#")
    ? [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16))
    : (colour.match(/\d+/g) ?? []).map(Number);

/**
 * The straight distance between two colours in red, green and blue: 0 for equal ones, about 442
 * from black to white.
 */
function apart(a: string, b: string): number {
  const other = partsOf(b);
  return Math.hypot(...partsOf(a).map((part, i) => part - (other[i] ?? 0)));
}

/**
 * Goes down into groups too; otherwise the small anchor, which sits inside a scaled part, would be
 * missed.
 */
const strokesOf = (drawing: Drawing): readonly Ink[] =>
  drawing.flatMap((part) => ("parts" in part ? strokesOf(part.parts) : (part.stroke ?? [])));

test.each([
  ["", "day"],
  ["-dark", "night"],
  ["-day", "day"],
  ["-night", "night"],
] as const)("a charted anchor is not taken for the one that the boat dropped: inks %j", (ending, theme) => {
  const strokes = ["anchorage", "anchor-berth"].flatMap((id) => strokesOf(markDrawing(id) ?? []));
  const inks = strokes.filter((ink) => ink !== "casing").map((ink) => ICON_INKS[ending].colours[ink]);
  // With an empty list the loop below would pass without comparing anything.
  expect(inks.length).toBeGreaterThan(1);
  for (const ink of inks) expect(apart(ink, VESSEL_PALETTE[theme].core)).toBeGreaterThan(100);
});
