/*
 * Checks how roads and towns are drawn on a plate and how hachures are cut around them, from the
 * bare geometry up to the reader that fetches the land. The features are given in degrees but laid
 * out in pixels of one plate, so that the expected cuts can be read off as pixel positions. Most
 * cases build a `LandDetail` for one tile, ask it for its lines, then pass a single vertical
 * hachure through `clear`. The last case puts a fake reader under `ReliefLand` and calls `over`
 * three times in a fixed order.
 */
import { expect, test } from "vitest";
import { PLATE_PX, PLATE_ZOOM, type Plate } from "../../../src/chart/hachure/plate.ts";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import type { Geometry } from "../../../src/data/geojson.ts";
import { latOfMercY, lonOfMercX } from "../../../src/geo.ts";
import { capsuleSpan } from "./landClearer.ts";
import { LandDetail } from "./landDetail.ts";
import { type LandReader, ReliefLand } from "./landOver.ts";

const [TX, TY] = [3400, 2880];
const WORLD = PLATE_PX * 2 ** PLATE_ZOOM;
/** Pixels of the plate, in degrees. */
const at = (x: number, y: number) =>
  [lonOfMercX((TX * PLATE_PX + x) / WORLD), latOfMercY((TY * PLATE_PX + y) / WORLD)] as const;

const feature = (cls: string, geometry: Geometry, more: object = {}): ChartFeature => ({
  type: "Feature",
  id: 1,
  properties: { cls, src: "osm", ...more },
  geometry,
});
const road = (rank?: number) =>
  feature("road", { type: "LineString", coordinates: [at(0, 50), at(256, 50)] }, { rank });
const town = feature("built_up", {
  type: "Polygon",
  coordinates: [[at(100, 100), at(140, 100), at(140, 140), at(100, 140), at(100, 100)]],
});
/**
 * A tile spans 16 by 16 plates: 3400 >> 4 is 212 and 2880 >> 4 is 180, so the plate lies in column
 * 8 of the tile's top row.
 */
const TILE = { z: 9, x: TX >> 4, y: TY >> 4 };

/** One hachure from north to south. */
function hachure(x: number, from: number, to: number): Plate {
  const pts = Float32Array.from([x, from, x, to]);
  return {
    tx: TX,
    ty: TY,
    n: 1,
    off: Int32Array.from([0, 2]),
    pts,
    width: Float32Array.of(0.3),
    ink: Float32Array.of(0.5),
  };
}

// In the second case the road runs from 2 to 6 along the ray, and its round ends add the radius of
// 1 on both sides: 1 to 7. In the third the nearest end is 2 away from the ray, more than the
// radius.
test.each([
  ["through the middle", [0, 0, 1, 0, 10, 5, -5, 5, 5, 1], [4, 6]],
  ["along it", [0, 0, 1, 0, 10, 2, 0, 6, 0, 1], [1, 7]],
  ["past its end", [0, 3, 1, 0, 10, 5, -5, 5, 1, 1], undefined],
  ["a point", [0, 0, 1, 0, 10, 5, 0, 5, 0, 2], [3, 7]],
] as const)("a ray meets a road %s", (_, [x, y, dx, dy, length, ax, ay, bx, by, radius], span) => {
  const found = capsuleSpan(x, y, dx, dy, length, ax, ay, bx, by, radius);
  if (span) expect(found).toEqual(span.map((end) => expect.closeTo(end, 6)));
  else expect(found).toBeUndefined();
});

test.each([
  [undefined, 1],
  [1, 1],
  [3, 2],
  [99, 2],
])("a road of rank %s is drawn with %i lines, and hachures stop on either side", (rank, lines) => {
  const detail = new LandDetail([road(rank)], TILE);
  expect(detail.linesOn(TX, TY)?.n).toBe(lines);
  expect(detail.linesOn(TX, TY + 1)).toBeUndefined();
  const cut = detail.clear(hachure(80, 45, 55));
  expect(cut.n).toBe(2);
  // The points are x, y pairs: index 3 is where the upper piece ends, index 5 where the lower one
  // starts. The road runs between them at y = 50.
  expect(cut.pts[3]).toBeLessThan(49.6);
  expect(cut.pts[5]).toBeGreaterThan(50.4);
  const apart = hachure(80, 60, 70);
  // The very same object comes back when nothing is cut.
  expect(detail.clear(apart)).toBe(apart);
  // What is left beside the road is too short.
  expect(detail.clear(hachure(80, 49.2, 50.1)).n).toBe(0);
});

test("a town is outlined and hatched, and no hachure runs through it", () => {
  const detail = new LandDetail([town], TILE);
  expect(detail.linesOn(TX, TY)?.n).toBeGreaterThan(40);
  const { pts, n } = detail.clear(hachure(120, 90, 150));
  // The line count comes first, then two pieces: 90 to 100 and 140 to 150, on either side of the
  // town.
  expect([n, ...pts].map(Math.round)).toEqual([2, 120, 90, 120, 100, 120, 140, 120, 150]);
});

test("roads that cannot be read fail the first try alone; later they are there again", async () => {
  let failures = ["no network"];
  const reader = {
    manifest: async () => ({
      layers: { land: "x" },
      zooms: { land: TILE.z },
      index: { land: new Set([`${TILE.x}/${TILE.y}`]) },
    }),
    // `failures` is looked up at each call, so emptying it further down mends the reader.
    sweepRange: async () => ({ tiles: { land: failures.length > 0 ? [] : [[road()]] }, failures }),
  } as unknown as LandReader;
  const land = new ReliefLand(reader);
  const { signal } = new AbortController();
  const plates = [{ x: TX, y: TY }];
  await expect(land.over(plates, signal)).rejects.toThrow(`land detail ${TILE.x}/${TILE.y}: no network`);
  const plate = hachure(80, 45, 55);
  // The reader still fails here, yet the second call resolves: the hachures come back uncut and
  // without lines.
  expect((await land.over(plates, signal))(plate)).toEqual({ hachures: plate });
  failures = [];
  expect((await land.over(plates, signal))(plate).lines?.n).toBe(1);
});
