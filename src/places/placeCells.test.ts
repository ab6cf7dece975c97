/*
 * Checks `placeCellAt` at cell edges, around zero and at the ends of the earth, and each name
 * against `CELL_NAME`.
 */
import { expect, it } from "vitest";
import { CELL_NAME, placeCellAt } from "./placeCells.ts";

it.each([
  [-29.99, 46.83, "n45w030"],
  [-30, 45, "n45w030"],
  [0, 0, "n00e000"],
  [-0.1, -0.1, "s05w005"],
  [180, 90, "n85e175"],
  [-180, -90, "s90w180"],
])("names the cell of %f, %f", (lon, lat, name) => {
  // -29.99 / 5 floors to -6, so west is -30.
  expect(placeCellAt(lon, lat)).toBe(name);
  expect(name).toMatch(CELL_NAME);
});
