/*
 * Compares the block-wise marking of cells with a plain question for each cell, then checks the
 * three kinds of answer that the box test can give.
 */
import { expect, test } from "vitest";
import { madeRegistry, surveyRow } from "../../../test/made/madeChart.ts";
import { type OfficialArea, officialAt } from "../../data/bathymetry/officialAreas.ts";
import { latOfMercY, mercY, tileBoundsAt } from "../../geo.ts";
import { planGrid } from "./gridPlan.ts";
import { coverTest, officialCells } from "./officialCells.ts";

/**
 * The last tile column before the antimeridian, so fractions of x above 1 lie beyond 180 degrees.
 */
const TILE = [9, 511, 180] as const;
const [west, south, east, north] = tileBoundsAt(...TILE);
const at = (x: number, y: number): [lon: number, lat: number] => [
  west + x * (east - west),
  south + y * (north - south),
];
/** A slanted area, one across the antimeridian and one by its bounds alone. */
const AREAS: readonly OfficialArea[] = [
  {
    bounds: [...at(0.1, 0.1), ...at(0.6, 0.8)],
    footprint: {
      type: "Polygon",
      coordinates: [[at(0.1, 0.2), at(0.5, 0.1), at(0.6, 0.7), at(0.2, 0.8), at(0.1, 0.2)]],
    },
  },
  { bounds: [...at(0.93, 0.3), ...at(1.2, 0.5)] },
];

test("the cells inside official areas are those that are asked one by one", () => {
  const [width, height] = [150, 131];
  const grid = { bbox: [...at(0, 0), ...at(1.1, 1)] as const, width, height };
  const cells = officialCells(planGrid(madeRegistry([surveyRow(TILE)]), grid), AREAS);
  // Rows are evenly spaced in Mercator, not in degrees, so latitudes must be interpolated there to
  // hit the cells' middles.
  const [top, bottom] = [mercY(at(0, 1)[1]), mercY(south)];
  let wrong = 0;
  cells.forEach((cell, i) => {
    const lon = west + ((i % width) + 0.5) * ((1.1 * (east - west)) / width);
    const lat = latOfMercY(top + ((Math.floor(i / width) + 0.5) / height) * (bottom - top));
    if (cell !== (officialAt(AREAS, lon, lat) ? 1 : 0)) wrong += 1;
  });
  // Guards against a match of empty results: the areas hold about a quarter of the 19,650 cells,
  // and the second area alone would give only some 600.
  expect(cells.filter(Boolean).length).toBeGreaterThan(4000);
  // Places are rounded to the frame's quanta: a cell on an edge may fall on either side.
  expect(wrong).toBeLessThan(3);
});

test("a box round the whole world is never told at once", () => {
  // The box comes round to each area's west edge again, so both areas stay open and the list
  // returns whole.
  expect(coverTest(AREAS, [-180, -80, 180, 80])).toEqual(AREAS);
  expect(coverTest(AREAS, [...at(0.95, 0.35), ...at(1.1, 0.4)])).toBe(true);
  expect(coverTest(AREAS, [-20, 10, -10, 20])).toBe(false);
});
