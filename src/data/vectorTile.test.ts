/*
 * Encodes a few GeoJSON shapes as a vector tile and compares the rings that `vectorTilePolygons`
 * reads with those of another decoder. The line and the point are there to be left out. The same
 * bytes, cut short at each length, then show that damaged input ends in an error.
 */
import { VectorTile } from "@mapbox/vector-tile";
import { fromGeojsonVt } from "@maplibre/vt-pbf";
import GeoJsonVt from "geojson-vt";
import { PbfReader } from "pbf";
import { expect, test } from "vitest";
import { vectorTilePolygons } from "./vectorTile.ts";

/**
 * Thirteen points at steps of 30°, so that the last falls on the first and closes the ring.
 */
const ring = (x: number, y: number, r: number) =>
  Array.from({ length: 13 }, (_, i) => [x + r * Math.cos((i * Math.PI) / 6), y + r * Math.sin((i * Math.PI) / 6)]);
const feature = (type: string, coordinates: unknown) => ({
  type: "Feature",
  properties: { a: 1 },
  geometry: { type, coordinates },
});
const SHAPES = [
  feature("Polygon", [ring(10, 10, 30), ring(10, 10, 5)]),
  feature("MultiPolygon", [[ring(-60, -20, 8)], [ring(-90, 20, 8)]]),
  feature("LineString", [
    [0, 0],
    [50, 50],
  ]),
  feature("Point", [3, 3]),
];

function tileBytes(extent: number): Uint8Array {
  const index = new GeoJsonVt({ type: "FeatureCollection", features: SHAPES } as never, { extent });
  const tile = index.getTile(0, 0, 0);
  return fromGeojsonVt({ coast: tile } as never, { version: 2, extent });
}

// 4096 is also the reader's default, so only 8192 shows that the extent is taken from the tile.
test.each([4096, 8192])("polygons are those of an independent reader, extent %i", (extent) => {
  const bytes = tileBytes(extent);
  const { layers } = new VectorTile(new PbfReader(bytes));
  const expected: number[][] = [];
  for (let i = 0; i < (layers.coast?.length ?? 0); i += 1) {
    const read = layers.coast?.feature(i);
    if (read?.type !== 3) continue;
    // It closes its rings.
    for (const points of read.loadGeometry()) expected.push(points.slice(0, -1).flatMap(({ x, y }) => [x, y]));
  }
  const polygons = vectorTilePolygons(bytes);
  // An outer ring and its hole, and one ring for each part of the multipolygon. This also keeps
  // the comparison from passing on two empty lists.
  expect(expected.length).toBe(4);
  expect(polygons.extent).toBe(extent);
  expect(polygons.rings.map((corners) => [...corners])).toEqual(expected);
});

test("a tile that is cut off or damaged is an error, or other polygons, and never hangs", () => {
  const bytes = tileBytes(4096);
  // Starts at 1 because an empty tile is valid. The tile is one layer message, so any shorter
  // piece breaks its tag, its length or its body.
  for (let length = 1; length < bytes.length; length += 1) {
    expect(() => vectorTilePolygons(bytes.subarray(0, length))).toThrow("MVT: cut off");
  }
  // 0x0b is 11: field 1, wire type 3.
  expect(() => vectorTilePolygons(Uint8Array.of(0x0b))).toThrow("MVT: unsupported wire type 3");
  expect(vectorTilePolygons(new Uint8Array())).toEqual({ extent: 4096, rings: [] });
});
