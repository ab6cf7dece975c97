/*
 * Checks the tests for well-formed geometries and footprints in two tables, then asks rows of
 * official areas about single points and one box. The queries share a square of ten degrees with a
 * hole in its middle, so that a row with a footprint and one with bounds alone give different
 * answers.
 */
import { expect, test } from "vitest";
import { validGeometry } from "../geojson.ts";
import { officialAt, officialIn, validFootprint } from "./officialAreas.ts";

const ring = (...corners: readonly (readonly [number, number])[]) => corners;
const SQUARE = ring([0, 0], [10, 0], [10, 10], [0, 10], [0, 0]);
const HOLE = ring([4, 4], [6, 4], [6, 6], [4, 6], [4, 4]);

// A line of one point passes here, so closed rings and enough corners are left to the footprint's
// own test below.
test.each([
  [{ type: "LineString", coordinates: [[0, 0]] }, true],
  [{ type: "Point", coordinates: [0, 91] }, false],
  [{ type: "Point", coordinates: [0, "1"] }, false],
  [{ type: "Polygon", coordinates: [[]] }, false],
  [{ type: "Polygon", coordinates: [[0, 0]] }, false],
  [{ type: "GeometryCollection", geometries: [] }, false],
  [{ type: "GeometryCollection", geometries: [{ type: "Point", coordinates: [0, 0, 9] }] }, true],
  [{ type: "constructor", coordinates: [] }, false],
])("a geometry %j: %s", (geometry, valid) => expect(validGeometry(geometry)).toBe(valid));

// Without its last corner the square still has four positions, but runs from 0,0 to 0,10 and is
// open. The small ring is closed, but has three positions where four are needed.
test.each([
  [{ type: "Polygon", coordinates: [SQUARE, HOLE] }, true],
  [{ type: "Polygon", coordinates: [SQUARE.slice(0, 4)] }, false],
  [{ type: "MultiPolygon", coordinates: [[SQUARE], [ring([0, 0], [1, 0], [0, 0])]] }, false],
  [{ type: "LineString", coordinates: SQUARE }, false],
])("a footprint %#: %s", (footprint, valid) => expect(validFootprint(footprint)).toBe(valid));

test("a row holds its footprint, or without one its bounds", () => {
  const footprint = { type: "Polygon", coordinates: [SQUARE, HOLE] } as const;
  const plain = { bounds: [0, 0, 10, 10] as const };
  const drawn = { ...plain, footprint };
  // 5,5 lies in the hole, which spans 4 to 6; 1,5 lies between the hole and the outer ring.
  expect([officialAt([plain], 5, 5), officialAt([drawn], 5, 5), officialAt([drawn], 1, 5)]).toEqual([
    true,
    false,
    true,
  ]);
  // The box lies wholly inside the hole: it meets the bounds, yet no part of the polygon.
  expect([officialIn([plain], [4.5, 4.5, 5, 5]), officialIn([drawn], [4.5, 4.5, 5, 5])]).toEqual([true, false]);
  // Rounded bounds may lie a hair inside the footprint.
  const tight = { bounds: [5e-7, 0, 10, 10] as const, footprint };
  expect([officialAt([tight], 1e-7, 5), officialAt([{ bounds: tight.bounds }], 1e-7, 5)]).toEqual([true, false]);
  // -185 is the same meridian as 175, which lies between 170 and 179.
  expect(officialAt([{ bounds: [170, -10, 179, 10] }], -185, 0)).toBe(true);
});
