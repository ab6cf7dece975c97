/*
 * Plans frames from made registries and checks which mosaics, cores and outlines they carry, and
 * which plans are refused. Most frames come from `planGrid`, through `plan` or directly; where the
 * zoom or the display flag matters, `planOver` is called with a hand-made geometry. The planned
 * frame is then handed on to `chartReads`, `readRects` and the functions that add cores, so
 * positions are compared in its own quanta. Rectangles lie flat in their tables, four numbers
 * each: x0, x1, y0, y1.
 */
import { expect, test } from "vitest";
import { madeRegistry, officialRow, surveyRow } from "../../../test/made/madeChart.ts";
import { planGrid } from "../../compute/depthWindow/gridPlan.ts";
import type { BathyRow } from "../../data/bathymetry/registryRow.ts";
import { type Bbox, tileBoundsAt } from "../../geo.ts";
import { Q } from "../depthCodes.ts";
import { inCore } from "../depthSample.ts";
import { coresWith, failedRectsLonLat, MAX_CORES, withFailedCores } from "./frameCores.ts";
import { MARGIN } from "./frameGeometry.ts";
import { type GeometryAt, planOver } from "./framePlan.ts";
import { chartReads, readRects } from "./frameReads.ts";

/** A box within a tile, as parts of it from the north-west. */
function within(tile: readonly [number, number, number], x0: number, y0: number, x1: number, y1: number): Bbox {
  // Ten zooms deeper a tile is 1024 parts wide. Both calls take the north-west corner, the second
  // one's west and north edges serving as the box's east and south, so the box ends exactly at
  // `x1` and `y1`.
  const [z, x, y] = tile;
  const [west, , , north] = tileBoundsAt(z + 10, (x + x0) * 1024, (y + y0) * 1024);
  const [east, , , south] = tileBoundsAt(z + 10, (x + x1) * 1024, (y + y1) * 1024);
  return [west, south, east, north];
}

const AREA = [9, 213, 180] as const;
const plan = (rows: readonly BathyRow[], bbox: Bbox, cells = 100) =>
  planGrid(madeRegistry(rows), { bbox, width: cells, height: cells }).data;

test("one mosaic serves a frame of one zoom, the base mosaic lies under every other", () => {
  const alone = plan([], within(AREA, 0.2, 0.2, 0.3, 0.3));
  expect([alone.z, alone.mosaics.length, alone.base, [...new Set(alone.tileMosaic)]]).toEqual([8, 1, 0, [0]]);
  // A tenth of a zoom 9 tile is 25.6 texels, and 102.4 at zoom 11: about one for each of the 100
  // cells.
  const deep = plan([surveyRow(AREA)], within(AREA, 0.2, 0.2, 0.3, 0.3));
  expect([deep.z, deep.mosaics.map(({ zs }) => zs), deep.base]).toEqual([11, [11, 8], 1]);
  // The base mosaic is number 1 here, yet no tile is served by it directly, as the box lies wholly
  // within the row.
  expect(deep.tileMosaic.includes(1)).toBe(false);
});

test("a frame over a row's edge reads the base layer beyond it, and calls the row complete", () => {
  const frame = plan([surveyRow(AREA)], within(AREA, -0.05, 0.2, 0.05, 0.3));
  expect(new Set(frame.tileMosaic)).toEqual(new Set([0, 1]));
  // The box straddles the row's west edge, so `x0` is the first quantum inside. A core holds its
  // west edge but not its east one.
  const [x0 = 0, x1 = 0] = frame.cores;
  const middle = (frame.range[2] + frame.range[3]) >> 1;
  expect([x0 - 1, x0, x1].map((x) => inCore(frame, x, middle))).toEqual([false, true, false]);
});

test("a frame across the antimeridian meets rows on both sides", () => {
  const west = surveyRow([9, 511, 180], { id: "west" });
  const east = surveyRow([9, 0, 180], { id: "east" });
  const [, south, , north] = within([9, 511, 180], 0, 0.4, 1, 0.6);
  const frame = plan([west, east], [179.9, south, 180.1, north]);
  // Two rectangles: of the three turns tried for each row, only one meets the frame.
  expect(frame.cores.length).toBe(8);
  const reads = chartReads(madeRegistry([west, east]), frame);
  const rows = new Set([...reads.keys()].map((url) => url.split("/").at(-4)));
  expect(rows).toEqual(new Set(["west", "east", "base"]));
  // Columns must be wrapped round the world, even for the part of the frame past 180 degrees.
  expect([...reads.values()].every(({ z, x }) => x >= 0 && x < 2 ** z)).toBe(true);
});

test("only deeper than the base layer official charts leave outlines, and only displays are cleared", () => {
  const rows = [officialRow(AREA)];
  const frame = (z: number, display: boolean) => {
    const geoAt: GeometryAt = (vx, vy) => {
      // The middle of `AREA` in the frame's quanta: at zoom 10 the column is 213.5 * 2 * 256
      // texels, less the origin.
      const [cx, cy] = [(213.5 * 2 ** (z - 9) * 256 - vx) * Q, (180.5 * 2 ** (z - 9) * 256 - vy) * Q];
      return { width: 64, height: 64, ext: 0, z, hold: 1, cx, cy, a: Q, b: 0, c: 0, d: Q };
    };
    return planOver(madeRegistry(rows), z, geoAt, 0, 0, 0, display);
  };
  expect([frame(8, true), frame(10, true), frame(10, false)].map(({ clears }) => clears.length)).toEqual([0, 1, 0]);
  const { mosaics, noBase } = frame(11, true);
  // Mosaics begin and end on whole tiles of 256 texels.
  for (const { x0, y0, w, h } of mosaics) expect([x0, y0, w, h].map((texels) => texels & 255)).toEqual([0, 0, 0, 0]);
  expect(noBase).toBe(true);
  expect(frame(10, false)).toMatchObject({ sourceLabels: ["", "ENC", "BlueTopo"], sourceNativeZ: [0, 11, 11] });
});

test("a frame that no integers can hold, with too many zooms or rows, is refused", () => {
  const geoAt =
    (width: number): GeometryAt =>
    (vx, vy) => {
      // At zoom 14 the world is 2 ** 22 texels wide, so this is its middle.
      const [cx, cy] = [2 ** 21 - vx, 2 ** 21 - vy].map((texels) => texels * Q) as [number, number];
      return { width, height: 100, ext: 0, z: 14, hold: 1, cx, cy, a: Q, b: 0, c: 0, d: Q };
    };
  const over = (width: number, rows: readonly BathyRow[] = []) =>
    planOver(madeRegistry(rows), 14, geoAt(width), -MARGIN, -MARGIN);
  // 2 ** 19 texels of 2 ** 12 quanta make 2 ** 31, twice `SPAN`.
  expect(() => over(2 ** 19)).toThrow("chart frame outside the integer range");
  // Each row covers the whole world, so each adds one core to any frame, one more in all than the
  // table holds.
  const many = Array.from({ length: MAX_CORES + 1 }, () => surveyRow([0, 0, 0], { maxzoom: 14 }));
  expect(() => over(100, many)).toThrow("chart frame meets 2049 complete rows");
});

test("areas of failed reads are marked where the mosaic serves the frame, and stay within the table", () => {
  const registry = madeRegistry([surveyRow(AREA)]);
  const box = within(AREA, 0.2, 0.2, 0.6, 0.3);
  const frame = planGrid(registry, { bbox: box, width: 100, height: 100 }).data;
  const lost = [...chartReads(registry, frame).keys()].find((url) => url.includes("survey")) ?? "";
  const rects = readRects(
    registry,
    frame,
    "depth",
    (url) => url === lost,
    () => false,
  );
  expect(rects.length).toBe(4);
  // The last three numbers of the address are the lost tile's zoom, column and row.
  const [z = 0, x = 0, y = 0] =
    lost
      .match(/\d+(?=[/.])/g)
      ?.slice(-3)
      .map(Number) ?? [];
  const [west = 0, south = 0, east = 0, north = 0] = tileBoundsAt(z, x, y);
  const [area = [0, 0, 0, 0]] = failedRectsLonLat(frame, rects);
  const texel = (east - west) / 256;
  // The marked area reaches one texel beyond the tile to west and east. To north and south only
  // the direction is checked, since a texel's height in degrees changes with latitude.
  expect([west - area[0], area[2] - east].map((over) => Math.round(over / texel))).toEqual([1, 1]);
  expect([area[1] < south, area[3] > north]).toEqual([true, true]);

  const failed = withFailedCores(frame, rects);
  expect([failed.cores.length - frame.cores.length, failed.failed]).toEqual([4, rects]);
  // Rectangle k is 4k to 4k + 3, so the bounds of all can be told from the first and the last.
  const crowd = Int32Array.from({ length: 4 * (MAX_CORES + 5) }, (_, i) => i);
  const full = coresWith(frame, crowd);
  // 2053 rectangles exceed the room left, so their common bounds go in as a single one.
  expect(full.cores.length).toBe(frame.cores.length + 4);
  expect([...full.cores.slice(-4)]).toEqual([0, crowd.length - 3, 2, crowd.length - 1]);
  // With the table full, the last core, 8188 to 8191, is widened to take in the new one, and the
  // length stays the same.
  const last = coresWith({ ...frame, cores: crowd.slice(0, 4 * MAX_CORES) }, Int32Array.of(-1, 5, -1, 5));
  expect([last.cores.length, [...last.cores.slice(-4)]]).toEqual([4 * MAX_CORES, [-1, 8189, -1, 8191]]);
});
