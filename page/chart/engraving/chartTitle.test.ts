import { expect, it } from "vitest";
import { chartTitle } from "./chartTitle.ts";

const LAND = "#";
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
  const grid = {
    columns: 8,
    rows: rows.length,
    isLand: (column: number, row: number) => rows[row]?.[column] === LAND,
    cellPx: [10, 10] as const,
  };
  expect(chartTitle(names, grid)?.name).toBe(title);
});
