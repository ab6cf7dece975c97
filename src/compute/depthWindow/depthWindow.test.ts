/*
 * Checks how the window, the strip ahead and the grid reader choose their extent and fineness from
 * the charts. The tests share one made chart tile and a fix at its middle, and vary the chart's
 * deepest zoom. Expected sizes follow from that zoom and the latitude, so moving the tile changes
 * them.
 */
import { expect, test } from "vitest";
import { madeRegistry, surveyRow } from "../../../test/made/madeChart.ts";
import { haversine, lonLatToCell, tileBoundsAt } from "../../geo.ts";
import { gridZoom, MAX_GRID_TILES, planGrid } from "./gridPlan.ts";
import { courseCovered, planStrip } from "./stripAhead.ts";
import { finerThanLaid, fixWindowGrid } from "./windowGrid.ts";

const AREA = [9, 213, 180] as const;
const [west, south, east, north] = tileBoundsAt(...AREA);
const fix = { lon: (west + east) / 2, lat: (south + north) / 2 };
const chart = (maxzoom: number) => madeRegistry([surveyRow(AREA, { maxzoom })]);

test("the window's cells are as fine as the chart, and never finer than 4 m", () => {
  const { grid, halfM } = fixWindowGrid(chart(14), fix.lon, fix.lat, 128);
  expect(grid.cellSize).toBeCloseTo(6.53, 1);
  expect(halfM).toBe(64 * grid.cellSize);
  const [w, s, e, n] = grid.bbox;
  expect([haversine(fix.lat, w, fix.lat, e), haversine(s, w, n, w)].map((side) => Math.round(side / halfM))).toEqual([
    2, 2,
  ]);
  // Zoom 18 would give cells well under a metre here, so the 4 m floor decides: 512 cells of 4 m
  // reach 1024 m to each side.
  expect(fixWindowGrid(chart(18), fix.lon, fix.lat)).toMatchObject({ halfM: 1024, grid: { cellSize: 4, width: 512 } });
  const laid = { lat: fix.lat, halfM };
  expect([14, 15].map((z) => finerThanLaid(chart(z), fix.lon, fix.lat, laid, 128))).toEqual([false, true]);
});

test("a window across the antimeridian is one box", () => {
  const { bbox } = fixWindowGrid(chart(14), 179.999, 10, 128).grid;
  // The east edge runs on past 180 instead of wrapping to -180, which keeps west below east.
  expect(bbox[0]).toBeLessThan(180);
  expect(bbox[2]).toBeGreaterThan(180);
  // -179.9995 is 0.0015 degrees east of the middle, so its column must lie right of 64 while the
  // row stays central.
  const { col, row } = lonLatToCell({ bbox, width: 128, height: 128 }, -179.9995, 10);
  expect([col > 64 && col < 128, Math.round(row)]).toEqual([true, 64]);
});

test("the strip covers the course as far as the boat looks ahead, and a turn leaves it", () => {
  const strip = planStrip(chart(14), fix, 70, 1000);
  // Five segments of 400 m mean a planned length above 1600 m and at most 2000 m, for a look ahead
  // of 1000 m.
  expect(strip).toHaveLength(5);
  expect(planStrip(chart(14), fix, 70, 200)).toHaveLength(1);
  expect(courseCovered(strip, fix, 70, 1000)).toBe(true);
  expect(courseCovered(strip, fix, 70, 2000)).toBe(false);
  // After 1000 m on 95 degrees she is about 87 m south of the fix, while the box at that easting
  // starts some 170 m north of it.
  expect(courseCovered(strip, fix, 95, 1000)).toBe(false);
  expect(strip.every(({ cellSize }) => cellSize > 6 && cellSize < 7)).toBe(true);
});

test("a grid is read at the coarsest zoom that is as fine as its cells, and from 256 tiles at most", () => {
  const grid = (bbox: readonly [number, number, number, number], cells: number) => ({
    bbox,
    width: cells,
    height: cells,
  });
  const whole = grid([west, south, east, north], 256);
  // The tile has 256 texels a side at zoom 9, so 256 cells match it exactly; one cell more makes
  // cells smaller than texels and needs zoom 10.
  expect([gridZoom(chart(14), whole), gridZoom(chart(14), grid(whole.bbox, 257))]).toEqual([9, 10]);
  expect(gridZoom(chart(12), grid([west, south, east, north], 100_000))).toBe(12);
  const wide = grid([-60, 20, 0, 60], 100_000);
  const z = gridZoom(chart(14), wide);
  const tiles = (zoom: number) => 2 ** (2 * zoom) / 6 / 6;
  // The box is about a sixth of the world each way: some 114 tiles at zoom 6 and 455 at zoom 7, so
  // both bounds together admit only 6.
  expect([tiles(z) < MAX_GRID_TILES, tiles(z + 1) > MAX_GRID_TILES / 2]).toEqual([true, true]);
  const { geo, data } = planGrid(chart(14), whole);
  expect([geo.a, geo.d, data.mosaics[0]?.zs]).toEqual([4096, 4096, 9]);
});
