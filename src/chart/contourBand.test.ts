/*
 * Runs lineDilate on small grids written row by row, so neighbours above and below count too.
 */
import { expect, test } from "vitest";
import { lineDilate } from "./contourBand.ts";
import { FREE_E0, FREE_LAND, UNKNOWN } from "./depthCodes.ts";

const dilate = (w: number, h: number, ...cells: number[]) => [...lineDilate(Int32Array.from(cells), w, h)];

test("a depth cell takes the highest elevation about it; codes stay and lend nothing", () => {
  expect(dilate(3, 3, -900, -900, -900, -900, -900, -900, -900, -900, -100)).toEqual([
    -900, -900, -900, -900, -100, -100, -900, -100, -100,
  ]);
  expect(dilate(3, 2, -900, FREE_LAND, -500, UNKNOWN, FREE_E0, -900)).toEqual([
    -900,
    FREE_LAND,
    -500,
    UNKNOWN,
    FREE_E0,
    -500,
  ]);
  // Neighbours are read as they were before: -4 reaches the third cell but is not carried on to
  // the fourth.
  expect(dilate(4, 1, -5, -4, -9, -9)).toEqual([-4, -4, -4, -9]);
});
