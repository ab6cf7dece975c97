/*
 * Runs grid reads against a made-up chart service and compares depths, sources, resolution and
 * failure words with what the sample area is known to hold. One device is started for all tests,
 * and they share its chart data and registry. Tiles read by one test therefore stay in the memo
 * for the next, unless a test clears them to force fresh reads. Depth and uncertainty go through
 * the public fetch functions, while readAt goes one level lower to lose chosen tiles.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { sourceLabelAt } from "../../src/compute/depthWindow/depthSource.ts";
import { planGrid } from "../../src/compute/depthWindow/gridPlan.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { tilePixelM } from "../../src/data/tiles/tileGrid.ts";
import { type Bbox, cellIndexAt, type Grid, lonLatToCell } from "../../src/geo.ts";
import { CHART_DATUM, DATUM_M, heightAt, OBJECTS } from "../../standin/data/area.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { type ChartData, openChartData } from "../chartData/chartData.ts";
import { fetchElevation, fetchUncertainty } from "./depthGrids.ts";
import { readGridLayer } from "./gridLayer.ts";

const BAY: Bbox = [-30.03, 46.81, -29.97, 46.85];
const GRID = { width: 200, height: 180 };

const waters = new SampleWaters();
let data: ChartData;
let registry: BathyRegistry;
const open: { close(): void }[] = [];

// The host must be up before join is called, and the registry comes from the joined data. The
// limit of 120,000 ms replaces the short default for hooks.
beforeAll(async () => {
  const { startHost, join } = waters.device(open);
  await startHost();
  data = openChartData({ blocks: join() });
  registry = await data.manifests.current();
}, 120_000);
afterAll(() => {
  for (const one of open) one.close();
});

const encFrame = { z0: DATUM_M, datum: CHART_DATUM };

test("a grid's depths are those of the sea bed, whoever surveyed it", async () => {
  const grid = { bbox: BAY, ...GRID };
  const { elev, sampler, ...facts } = await fetchElevation(data.tiles, registry, grid, { encFrame });
  expect(facts).toMatchObject({ failures: [], tileZ: 13 });
  // The latitude is the middle of BAY: (46.81 + 46.85) / 2 = 46.83. One digit of closeness allows
  // a difference below 0.05 m.
  expect(facts.nativeResM).toBeCloseTo(tilePixelM(13, 46.83), 1);
  const { lon, lat } = OBJECTS.westBay;
  const { col, row } = lonLatToCell(grid, lon, lat);
  expect(elev[cellIndexAt(grid, lon, lat)]).toBeCloseTo(heightAt(lon, lat), 0);
  expect(sourceLabelAt(sampler.frame, sampler.sourceMosaics, col, row)).toBe("ENC");
  // Cell (1, 1) lies outside the official chart, so no source label is found there although the
  // grid has depths.
  expect(sourceLabelAt(sampler.frame, sampler.sourceMosaics, 1, 1)).toBeUndefined();
  const { sigma } = await fetchUncertainty(data.tiles, registry, grid);
  expect(sigma[0]).toBeCloseTo(0.5);
});

test("over deep ocean the resolution is the base layer's; where no chart is, words say so", async () => {
  // No encFrame is given here. The expected 46.05 is again the middle latitude, and 8 is the zoom
  // of the base layer.
  const { nativeResM } = await fetchElevation(data.tiles, registry, { bbox: [-31, 46, -30.8, 46.1], ...GRID });
  expect(nativeResM).toBeCloseTo(tilePixelM(8, 46.05), 1);
  const nowhere = { bbox: [10, -50, 10.5, -49.7], ...GRID } as const;
  await expect(fetchElevation(data.tiles, registry, nowhere)).rejects.toThrow("No depth data available for this area");
});

test("where a coarser tile stands in, the depths are as coarse as it", async () => {
  const grid = { bbox: BAY, ...GRID };
  const urls = [...(await readAt(grid)).tiles.keys()];
  data.tiles.clear();
  for (const url of urls) {
    const body = await data.tiles.readTileBody(url, undefined, true);
    // The mark is set on the body that the memo holds, so the read below meets it. With k at 4, a
    // tile asked for at zoom 13 counts as zoom 13 - 4 = 9.
    if (body) Object.assign(body, { up: { of: url, k: 4, x: 0, y: 0 } });
  }
  const { nativeResM } = await fetchElevation(data.tiles, registry, grid);
  // The marked bodies must go, or later tests would read them as coarse too.
  data.tiles.clear();
  expect(nativeResM).toBeCloseTo(tilePixelM(9, 46.83), 1);
});

test("a failed tile leaves a hole that the base layer does not fill; without any depth the words give advice", async () => {
  const grid = { bbox: BAY, ...GRID };
  // Should no address match, the empty string loses no tile and the count of one failed tile below
  // does not hold.
  const lost = [...(await readAt(grid)).tiles.keys()].find((url) => url.includes("survey/area")) ?? "";
  const read = await readAt(grid, (url) => url === lost);
  expect(read).toMatchObject({ failedTiles: 1, failureReasons: { timeout: 1 }, baseFilled: false });
  const holes = read.values.filter(Number.isNaN).length;
  // Both bounds matter: the lost tile must leave some cells without depth, but the tiles around it
  // must still give theirs.
  expect(holes).toBeGreaterThan(0);
  expect(holes).toBeLessThan(read.values.length);

  // Nothing turns the service on again, so a test added after this one would start without a
  // connection.
  waters.service.fault = "off";
  const other = { bbox: [-29.9, 46.9, -29.85, 46.93], ...GRID } as const;
  data.tiles.clear();
  await expect(fetchElevation(data.tiles, registry, other)).rejects.toThrow(
    "Some depth data failed to load (no connection) — Check your connection and try again.",
  );
  // Uncertainty does not throw when no tile arrives. It answers with what it has and says that
  // another read may help, as a missing connection is not a lasting reason.
  expect(await fetchUncertainty(data.tiles, registry, other)).toMatchObject({ mayCome: true });
});

/** Through the memo, but for tiles that are lost. */
const readAt = (grid: Grid, isLost: (url: string) => boolean = () => false) =>
  readGridLayer(registry, planGrid(registry, grid), "depth", async (url, signal, absentOk) => {
    // Thrown in place of a read, so the loss takes the same path as a real failure and is counted
    // under its reason.
    if (isLost(url)) throw new FetchFailed("timeout", "too late");
    return data.tiles.readTilePixels(url, signal, absentOk);
  });
