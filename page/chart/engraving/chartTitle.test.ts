/*
 * Checks which name a chart is called by, on land drawn as rows of text in which each character is
 * a cell of 10 by 10 pixels. Both tables go through one helper, which turns the rows into a grid
 * and hands back the chosen name alone. The first table passes no known islands, so names on the
 * screen decide; the second adds shores. The last test needs the stored glyph bank.
 */
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import type { Islands } from "../../../src/chart/labels/islandName.ts";
import { parseGlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import type { Point } from "../../../src/rings.ts";
import type { NameOnScreen } from "../lettering/nameLayers.ts";
import { chartTitle, titleText } from "./chartTitle.ts";

const LAND = "#";
/** Of the screen's 80 pixels, as parts of a world. */
const land = (x0: number, y0: number, x1: number, y1: number, isCut = false) => ({
  ring: [
    [x0 / 80, y0 / 80],
    [x1 / 80, y0 / 80],
    [x1 / 80, y1 / 80],
    [x0 / 80, y1 / 80],
  ] as [number, number][],
  ...{ area: ((x1 - x0) * (y1 - y0)) / 6400, isCut, share: isCut ? 0.4 : 0.05 },
});
/**
 * Falls in column 4, row 3: on the land of the first map, but in the water beside the second map's
 * mainland.
 */
const islet = { name: "Tar", cls: "island", rank: 3, x: 45, y: 35 };
const bay = { name: "West Bay", cls: "bay", rank: 2, x: 75, y: 45 };

it.each([
  ["an island in the middle", ["........", "..####..", "..####..", "..####..", "........"], [islet, bay], "Tar"],
  [
    "a mainland with an islet off its shore",
    ["####....", "####....", "####....", "####....", "####...."],
    [islet, bay],
    "West Bay",
  ],
  ["open water", ["........", "........", "........", "........", "........"], [bay], "West Bay"],
  ["nothing that has a name", ["........", "........"], [], undefined],
])("the title over %s", (_view, rows, names, title) => {
  expect(titleOver(rows, names)).toBe(title);
});

it.each([
  ["an island whose name had no room", [land(18, 8, 62, 42)], "Hollin"],
  ["a mainland", [land(18, 8, 62, 42, true)], "West Bay"],
])("by the shores, %s", (_view, shores, title) => {
  // The block covers 20 to 60 by 10 to 40 pixels, so the shores above enclose it with 2 pixels to
  // spare.
  const rows = ["........", "..####..", "..####..", "..####..", "........"];
  const names = [{ name: "Hollin", rank: 3, at: [0.5, 0.3] as const }];
  expect(titleOver(rows, [bay], { names, land: shores })).toBe(title);
});

function titleOver(
  rows: readonly string[],
  names: readonly NameOnScreen[],
  islands: Islands = { names: [], land: [] },
) {
  const grid = {
    columns: 8,
    rows: rows.length,
    isLand: (column: number, row: number) => rows[row]?.[column] === LAND,
    cellPx: [10, 10] as const,
    // Both axes are divided by 80, as in the shores, though the grid is less high.
    toWorld: (x: number, y: number) => [x / 80, y / 80] as const,
    toScreen: ([x, y]: Point): Point => [80 * x, 80 * y],
  };
  return chartTitle(names, grid, islands)?.name;
}

it("a chart is called by a whole name or by none", () => {
  const file = new URL("../../../storage/lettering/glyphs.json", import.meta.url);
  const bank = parseGlyphBank(JSON.parse(readFileSync(file, "utf8")));
  const titles = ["Skerrow", "Остров"].map((name) => titleText({ name, cls: "island" }, bank));
  expect(titles).toEqual(["Skerrow Island", ""]);
});
