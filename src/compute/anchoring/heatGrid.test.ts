/*
 * Builds heat grids over a small made-up sea and checks which cells become obstacles, how far
 * other cells lie from them, and the slope of the bed. The tests start from the same default
 * inputs, replace a part, run the steps to their end and then ask for the distances. The obstacle
 * mask is not part of the result, so the tests of charted shapes read it back from the cells at
 * distance 0. Their expected counts therefore include a border one cell wide.
 */
import { describe, expect, test } from "vitest";
import { type Bbox, metresPerDegLat, metresPerDegLon, normalizeBbox, wrapLon } from "../../geo.ts";
import { DEFAULT_PARAMS } from "../../settings/boatParams.ts";
import { finish } from "../workSteps.ts";
import { type HeatInputs, heatGridSteps } from "./heatGrid.ts";

/**
 * Draft and margin together ask for 2.3 m. Less the 0.5 m of low water in TIDE, a cell needs 1.8 m
 * below the datum.
 */
const BOAT = { ...DEFAULT_PARAMS, draft: 1.8, safetyMargin: 0.5 };
const TIDE = { low: 0.5, high: 3, now: 1, rate: 0, z0: 2, datum: "LAT" };
const SIDE = 64;

/** A flat sea, 10 m below the datum, about a place. */
function inputs(
  cellSize: number,
  made: Partial<HeatInputs> = {},
  [lon, lat]: readonly [number, number] = [-30, 46.8],
): HeatInputs {
  // Half a side on each way puts the place on the corner where the four middle cells meet, at
  // column and row 32. The counts expected of charted obstacles rest on that.
  const half = (SIDE / 2) * cellSize;
  const [dLon, dLat] = [half / metresPerDegLon(lat), half / metresPerDegLat(lat)];
  const bbox: Bbox = normalizeBbox([lon - dLon, lat - dLat, lon + dLon, lat + dLat]);
  const elev = new Float32Array(SIDE * SIDE).fill(-12);
  const charted = { hazards: [], noAnchor: [], structures: [] };
  return {
    key: "k",
    grid: { bbox, width: SIDE, height: SIDE, cellSize },
    elev,
    params: BOAT,
    tide: TIDE,
    ...charted,
    ...made,
  };
}

/** The cells that are obstacles: no other has a marked cell less than one cell away. */
const obstacles = (given: HeatInputs): number[] => {
  // A neighbour across an edge gets (1 - 1) * cellSize = 0, but a diagonal one keeps 0.41 of a
  // cell, so corners do not widen.
  const { distM } = finish(heatGridSteps(given)).dist();
  // Cells beside an obstacle are at 0 too, so the mask is one cell wider on every side.
  return [...distM.keys()].filter((at) => distM[at] === 0);
};

test("water must float the keel with its margin at low water", () => {
  const elev = new Float32Array(SIDE * SIDE).fill(-12);
  // The datum lies 2 m below mean water, and low water half a metre above it: 2.3 m are wanted.
  elev[0] = -(2 + 1.8 + 0.2);
  // This is 1.7 m below the datum, 0.1 m short. The waterLevel of 0.3 further down is enough to
  // clear it.
  elev[SIDE - 1] = -(2 + 1.8 - 0.1);
  elev[SIDE * SIDE - 1] = Number.NaN;
  const heat = finish(heatGridSteps(inputs(4, { elev })));
  expect([heat.depthCD[0], heat.known[0], heat.depthCD[SIDE * SIDE - 1], heat.known[SIDE * SIDE - 1]]).toEqual([
    2,
    1,
    Number.NaN,
    0,
  ]);
  const { distM } = heat.dist();
  // The nearest obstacle is 63 columns off: (63 - 1) * 4 = 248 m.
  expect(distM[0]).toBeGreaterThan(200);
  expect([distM[SIDE - 1], distM[SIDE - 2], distM[SIDE - 3]]).toEqual([0, 0, 4]);
  const higher = finish(heatGridSteps(inputs(4, { elev, params: { ...BOAT, waterLevel: 0.3 } })));
  expect(higher.dist().distM[SIDE - 1]).toBeGreaterThan(200);
});

test("without any obstacle the distance is beyond all measure, and both ways of asking give the same arrays", async () => {
  const heat = finish(heatGridSteps(inputs(4)));
  const record = await heat.distAsync(async () => undefined);
  // The squared distance stays at 1e20, whose root is 1e10 cells of 4 m each.
  expect(record.distM[5]).toBeGreaterThan(1e10);
  expect(heat.dist()).toBe(record);
});

test("the slope is that of the sea bed where it is wet, one-sided beside dry ground", () => {
  // Ten dry columns, then a bed that falls 0.4 m per column of 4 m, a gradient of 0.1.
  const elev = Float32Array.from({ length: SIDE * SIDE }, (_, at) => (at % SIDE < 10 ? 3 : -10 - (at % SIDE) * 0.4));
  const { slope } = finish(heatGridSteps(inputs(4, { elev }))).dist();
  expect([slope[9], slope[10], slope[30], slope[SIDE - 1]].map((radians) => Math.tan(radians ?? 0).toFixed(4))).toEqual(
    ["0.0000", "0.1000", "0.1000", "0.1000"],
  );
});

test("what was let go of leaves no slope behind on dry ground", () => {
  const made = inputs(4);
  const grid = { ...made.grid, width: 4 * SIDE, height: 4 * SIDE };
  const sea = Float32Array.from({ length: 16 * SIDE * SIDE }, (_, at) => -10 - (at % SIDE) * 0.4);
  const heat = finish(heatGridSteps({ ...made, grid, elev: sea }));
  expect(heat.dist().slope.every((radians) => radians > 0)).toBe(true);
  heat.letGo();
  // The same size as before, so this grid can be given the arrays just let go of. Dry cells get no
  // slope written, and old values would show unless the array is zeroed first.
  const land = finish(heatGridSteps({ ...made, grid, elev: new Float32Array(sea.length).fill(3) }));
  expect(land.dist().slope.every((radians) => radians === 0)).toBe(true);
});

describe("charted obstacles", () => {
  const across: NonNullable<HeatInputs["hazards"][number]["geometry"]> = {
    type: "LineString",
    coordinates: [
      [-31, 46.8],
      [-29, 46.8],
    ],
  };

  // The last number is the least count, border included. At 4 m the radius is 2 cells: a disc on a
  // cell corner covers 12 cells, 24 with the border, and a line covers 4 rows, 6 with it. At 20 m,
  // 8 m rounds to 0 and is raised to 1, giving 4 cells and 12 with the border.
  test.each<[string, number, HeatInputs["hazards"], number]>([
    ["a deep wreck takes its place alone", 4, [{ lon: -30, lat: 46.8, depth: 8, geometry: across }], 24],
    ["a wreck of unknown depth takes its whole shape", 4, [{ lon: -30, lat: 46.8, geometry: across }], 6 * SIDE],
    ["a rock takes a cell at least", 20, [{ lon: -30, lat: 46.8 }], 12],
  ])("%s", (_, cellSize, hazards, least) => {
    const marked = obstacles(inputs(cellSize, { hazards })).length;
    expect(marked).toBeGreaterThanOrEqual(least);
    expect(marked).toBeLessThan(least * 1.6);
  });

  test("an area narrower than a cell is not lost, nor one across the antimeridian", () => {
    const pier = (lon: number) => {
      // About 76 m long but only 1 m high, so no cell middle need lie inside and the outline has
      // to mark it. Near 180 degrees the two ends have opposite signs.
      const [west, east] = [wrapLon(lon - 0.0005), wrapLon(lon + 0.0005)];
      const ring = [
        [west, 46.8],
        [east, 46.8],
        [east, 46.80001],
        [west, 46.80001],
      ] as const;
      return [{ cls: "structure", bufferM: 1, rings: [ring], lines: [] }];
    };
    const here = obstacles(inputs(8, { structures: pier(-30) }));
    expect(here.length).toBeGreaterThan(30);
    expect(here.length).toBeLessThan(60);
    for (const lon of [180, -179.9999]) {
      expect(Math.abs(obstacles(inputs(8, { structures: pier(lon) }, [lon, 46.8])).length - here.length)).toBeLessThan(
        8,
      );
    }
  });

  test("a cable keeps its buffer, and one beyond the grid marks nothing", () => {
    const cable = (lon: number) => [
      { cls: "cable", bufferM: 30, rings: [], lines: [[[lon, 40] as const, [lon, 50] as const]] },
    ];
    const { grid } = inputs(10);
    const columns = new Set(obstacles(inputs(10, { noAnchor: cable(-30) })).map((at) => at % SIDE));
    // 30 m are 3 cells, so the middles within reach of column 32 are those of 29 to 34, and the
    // border adds one on each side.
    expect([...columns].sort((a, b) => a - b)).toEqual([28, 29, 30, 31, 32, 33, 34, 35]);
    // 0.001 degrees is about 7.6 cells west of the edge, more than the buffer of 3.
    expect(obstacles(inputs(10, { noAnchor: cable(grid.bbox[0] - 0.001) }))).toEqual([]);
  });
});
