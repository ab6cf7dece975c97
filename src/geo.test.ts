/*
 * Checks the pure functions on positions, boxes and grids, mostly at their edges: the
 * antimeridian, the poles, zero vectors, boxes that touch and cells on a border. Expected values
 * are either worked out by hand from the formulas or come from running a function and its inverse.
 * Argument order differs between functions, and several cases use places where a swap of latitude
 * and longitude would show.
 */
import { describe, expect, test } from "vitest";
import type { Bbox, Grid } from "./geo.ts";
import * as geo from "./geo.ts";

describe("angles and longitudes", () => {
  test.each([
    [geo.wrapLon, 180, -180],
    [geo.wrapLon, -180, -180],
    [geo.wrapLon, 539, 179],
    [geo.wrap360, 360, 0],
    [geo.wrap360, -90, 270],
    [geo.wrap360, 725, 5],
    [geo.wrap360, -1e-15, 0],
    [geo.wrap360, -0, 0],
    [geo.signedDeg, 180, -180],
    [geo.signedDeg, 350, -10],
  ])("%o folds %d to %d", (fold, from, to) => {
    // `toBe` tells -0 from 0, so the zeros here must be positive. For -1e-15, adding 360 rounds to
    // 360 itself, which has to become 0.
    expect(fold(from)).toBe(to);
  });

  test("the way across the antimeridian is the short one", () => {
    expect(geo.deltaLon(179, -179)).toBe(2);
    // -175 lies west of 170, so one turn is added: 185. A longitude equal to the west stays, as
    // the next line shows.
    expect(geo.unwrapLon(-175, 170)).toBe(185);
    expect(geo.unwrapLon(170, 170)).toBe(170);
  });

  test("a vector has a compass direction, and a zero vector none but north", () => {
    const directions = [
      [0, 0],
      [-0, -0],
      [1, 0],
      [0, -1],
      [-1, 0],
    ] as const;
    // For [-0, -0] `atan2` alone would give -180°, which is south; clearing the signs gives 0.
    expect(directions.map(([east, north]) => geo.compassDeg(east, north))).toEqual([0, 0, 90, 180, 270]);
  });

  test("the circular mean crosses north, and is nothing where angles cancel", () => {
    expect(geo.circularMeanDeg([350, 10])).toBeCloseTo(0, 9);
    // The sines cancel only to about 1e-16, so the function needs its threshold rather than a test
    // for zero.
    expect(geo.circularMeanDeg([90, 270])).toBeUndefined();
    expect(geo.circularMeanDeg([])).toBeUndefined();
  });
});

test("a position is valid up to the poles and the antimeridian", () => {
  expect(geo.validLatLon(90, 180)).toBe(true);
  expect(geo.validLatLon(90.0001, 0)).toBe(false);
  expect(geo.validLatLon(undefined, 0)).toBe(false);
  expect(geo.validLatLon(0, Number.POSITIVE_INFINITY)).toBe(false);
  expect(geo.validLatLon(Number.NaN, 0)).toBe(false);
});

describe("distances", () => {
  test("great circles", () => {
    expect(geo.haversine(0, 0, 0, 0)).toBe(0);
    // Half the circumference, π × 6,371,000. Antipodes also take the root to its upper limit of 1.
    expect(geo.haversine(0, 0, 0, 180)).toBeCloseTo(20015086.796, 3);
    expect(geo.haversine(0, 0, 1, 0)).toBeCloseTo(111194.927, 3);
    expect(geo.bearing(10, -60, 11, -60)).toBeCloseTo(0, 9);
    // The plain difference is -359.8°, but its sine is that of 0.2°, so the bearing is east
    // without any wrapping.
    expect(geo.bearing(0, 179.9, 0, -179.9)).toBeCloseTo(90, 9);
  });

  test("the scale of a degree", () => {
    // At the equator all cosines are 1: 111132.92 - 559.82 + 1.175. At 60° those of the doubled
    // and fourfold angle are both -0.5.
    expect(geo.metresPerDegLat(0)).toBeCloseTo(110574.275, 3);
    expect(geo.metresPerDegLon(0)).toBeCloseTo(111319.34, 2);
    expect(geo.metresPerDegLat(60)).toBeCloseTo(111412.2425, 4);
    expect(geo.metresPerDegLon(60)).toBeCloseTo(55799.92, 2);
  });

  // At 10 N 60 W a latitude taken for a longitude shows.
  test("each local offset keeps its own latitude of scale", () => {
    const from = { lat: 10, lon: -60 };
    const to = { lat: 12, lon: -59 };
    // 11 is the mean of the two latitudes; `metresFrom` below scales by the origin's 10 instead.
    // The longitudes differ by exactly 1, so `toBe` can hold.
    expect(geo.localOffsetM(from, to).east).toBe(geo.metresPerDegLon(11));
    expect(geo.metresFrom(from, to)).toEqual([geo.metresPerDegLon(10), 2 * geo.metresPerDegLat(10)]);
    const moved = geo.localDestination(10, -60, 500, 90);
    expect(moved.lat).toBeCloseTo(10, 9);
    expect(geo.metresFrom(from, moved)[0]).toBeCloseTo(500, 6);
    // Goes out and back on the scale of the same latitude, which is why the metres return almost
    // exactly.
    const offset = geo.offsetMetres(from, 300, -400);
    const [east, north] = geo.metresFrom(from, offset);
    expect(east).toBeCloseTo(300, 6);
    expect(north).toBeCloseTo(-400, 6);
  });
});

describe("boxes", () => {
  test.each<[Bbox, Bbox]>([
    [
      [170, -10, -170, 10],
      [170, -10, 190, 10],
    ],
    [
      [-190, 0, -170, 1],
      [170, 0, 190, 1],
    ],
    [
      [0, 0, 360, 1],
      [-180, 0, 180, 1],
    ],
    [
      [5, 0, 5, 1],
      [5, 0, 5, 1],
    ],
  ])("%j is %j", (box, normalised) => {
    // An east below the west gains a turn: 170 to -170 is 20 wide and ends at 190. Widths of a
    // turn or more become the whole globe from -180.
    expect(geo.normalizeBbox(box)).toEqual(normalised);
  });

  test("a box that makes no sense is refused with its numbers", () => {
    // From 200 to -170 is -370; one added turn still leaves -10.
    expect(() => geo.normalizeBbox([200, 0, -170, 1])).toThrow(
      new RangeError("bbox spans less than nothing: [200, 0, -170, 1]"),
    );
    expect(() => geo.padBbox([0, Number.NaN, 1, 1], 5)).toThrow(new RangeError("bbox not finite: [0, NaN, 1, 1]"));
  });

  test("across the antimeridian", () => {
    const pacific: Bbox = [170, -10, 190, 10];
    expect(geo.lonInBbox(-175, pacific)).toBe(true);
    // -169 unwraps to 191, just past the east edge at 190.
    expect(geo.lonInBbox(-169, pacific)).toBe(false);
    expect(geo.bboxIntersects([170, 0, 190, 1], [-179, 0, -178, 1])).toBe(true);
    // The same pair swapped takes another path: 170 to 190 starts east of the first box, and only
    // its end, one turn back at -170, reaches in.
    expect(geo.bboxIntersects([-179, 0, -178, 1], [170, 0, 190, 1])).toBe(true);
    expect(geo.bboxCovers(pacific, [-180, 0, -175, 1])).toBe(true);
    expect(geo.bboxCovers(pacific, pacific)).toBe(true);
    // Shifted or not, 190 exceeds 180, so a box of a full turn must be accepted by its width
    // alone.
    expect(geo.bboxCovers([-180, -90, 180, 90], pacific)).toBe(true);
    expect(geo.seesAt([pacific], -175, 0)).toBe(true);
  });

  test.each<[string, boolean, readonly geo.Bbox[]]>([
    [
      "two that meet",
      true,
      [
        [-30, 46, -29, 47],
        [-29, 46, -28, 47],
      ],
    ],
    [
      "two that leave a gap",
      false,
      [
        [-30, 46, -29.1, 47],
        [-29, 46, -28, 47],
      ],
    ],
    [
      "three about a corner",
      false,
      [
        [-30, 46, -29, 47],
        [-29, 46, -28, 46.5],
        [-28.9, 46.5, -28, 47],
      ],
    ],
    [
      "four about a corner",
      true,
      [
        [-30, 46, -29, 46.5],
        [-29, 46, -28, 46.5],
        [330, 46.5, 331, 47],
        [331, 46.4, 333, 48],
      ],
    ],
    ["none", false, []],
  ])("%s cover a box together: %s", (_, covers, boxes) => {
    // No single box holds the inner one in these cases, so it is cut at the boxes' edges and each
    // piece checked. With three boxes, the piece from -29 to -28.9 above 46.5 stays bare. With
    // four, 330 to 331 is the same as -30 to -29.
    expect(geo.bboxesCover(boxes, [-29.5, 46.2, -28.5, 46.8])).toBe(covers);
  });

  test("boxes that touch share nothing", () => {
    expect(geo.bboxIntersects([0, 0, 1, 1], [1, 0, 2, 1])).toBe(false);
    expect(geo.bboxIntersects([0, 0, 1, 1], [0, 1, 1, 2])).toBe(false);
  });

  test("no list of areas covers everything, an empty one nothing", () => {
    expect(geo.seesAt(null, 5, 5)).toBe(true);
    // An empty list must not be treated like a missing one: it means that nothing is covered.
    expect(geo.seesAt([], 5, 5)).toBe(false);
  });

  test("a padded box grows by the distance on every side", () => {
    // A box of no size has its own latitude as the middle, so the padding and the check below
    // share the scale of 10° N.
    const [w, s, e, n] = geo.padBbox([-60, 10, -60, 10], 1000);
    expect(geo.metresFrom({ lat: 10, lon: -60 }, { lat: s, lon: w }).map(Math.round)).toEqual([-1000, -1000]);
    expect(geo.metresFrom({ lat: 10, lon: -60 }, { lat: n, lon: e }).map(Math.round)).toEqual([1000, 1000]);
  });
});

describe("Mercator and grids", () => {
  test("the square ends where its tile does", () => {
    const [w, s, e, n] = geo.tileBoundsAt(0, 0, 0);
    expect([w, e]).toEqual([-180, 180]);
    expect(n).toBeCloseTo(geo.MERC_MAX_LAT, 10);
    expect(s).toBeCloseTo(-geo.MERC_MAX_LAT, 10);
    // The pole has an infinite ordinate; clamping puts it on the square's edge.
    expect(geo.mercY(90)).toBe(geo.mercY(geo.MERC_MAX_LAT));
    expect(geo.mercY(90)).toBeCloseTo(0, 12);
    expect(geo.mercY(0)).toBe(0.5);
    expect(geo.latOfMercY(geo.mercY(51.5))).toBeCloseTo(51.5, 10);
    expect(geo.mercY2lat(geo.lat2mercY(-33))).toBeCloseTo(-33, 10);
  });

  test("a place falls into the cell that holds it", () => {
    const grid: Grid = { bbox: [-1.5, 50.25, -1, 50.75], width: 256, height: 256 };
    expect(geo.gridKey(grid)).toBe("-1.5,50.25,-1,50.75|256x256");
    // The north-west corner belongs to the first cell, and 358.5 is the same longitude as -1.5.
    expect(geo.cellIndexAt(grid, -1.5, 50.75)).toBe(0);
    expect(geo.cellIndexAt(grid, 358.5, 50.75)).toBe(0);
    expect(geo.cellIndexAt(grid, -1.0001, 50.2501)).toBe(256 * 256 - 1);
    // The east and south edges are outside: a place there gets column or row 256, one past the
    // last.
    expect(geo.cellIndexAt(grid, -1, 50.5)).toBe(-1);
    expect(geo.cellIndexAt(grid, -1.2, 50.25)).toBe(-1);
    // Comparisons with NaN are false, so it fails the check of the grid's bounds and never becomes
    // an index.
    expect(geo.cellIndexAt(grid, Number.NaN, 50.5)).toBe(-1);
    // In a grid around the globe 180 unwraps to -180 and falls into the first column rather than
    // off the end.
    expect(geo.cellIndexAt({ bbox: [-180, -60, 180, 60], width: 36, height: 12 }, 180, 59.99)).toBe(0);
  });
});
