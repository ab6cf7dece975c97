/*
 * Checks the byte form of feature tiles from both sides. Tiles made by the encoder must decode to
 * equal features, and tiles written byte by byte must be refused with the right message. The last
 * test goes through `decodeTile`, where the binary and JSON forms meet the same feature check and
 * failures surface as `FetchFailed`.
 */
import { expect, test } from "vitest";
import { encodeFeatures } from "../../../standin/data/encoders/featuresEncoder.ts";
import { damagedBytes } from "../../../test/made/damagedBytes.ts";
import { utf8 } from "../../bytes.ts";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import type { Geometry } from "../geojson.ts";
import type { GeoJsonFeature } from "./feature.ts";
import { validFeature } from "./featuresProduct.ts";
import { decodeFeatures } from "./featuresTile.ts";
import { decodeTile } from "./productTile.ts";

/**
 * The second vertex is one millionth of a degree from the first, the smallest step the grid can
 * hold.
 */
const ring = [
  [-30, 46.5],
  [-29.999999, 46.5],
  [-30, 46.6],
  [-30, 46.5],
] as const;
const feature = (geometry: Geometry, more = {}): GeoJsonFeature => ({
  type: "Feature",
  id: "7",
  geometry,
  properties: { cls: "rock", src: "osm", ...more },
});
const TILE: readonly GeoJsonFeature[] = [
  feature(
    { type: "Point", coordinates: [-180, 85.05] },
    { depth: 1.5, q: -5, sc: 0, deep: [null, { a: [true, false] }] },
  ),
  feature({ type: "LineString", coordinates: ring }, { name: "Ölüdeniz 🪨" }),
  feature({ type: "Polygon", coordinates: [ring, ring] }),
  feature({ type: "MultiPolygon", coordinates: [[ring], [ring]] }),
];
const bytes = encodeFeatures(TILE);
/**
 * `nest(2)` gives [[null]]: the number is how many lists stand around the null.
 */
const nest = (depth: number): unknown => (depth === 0 ? null : [nest(depth - 1)]);
/**
 * The three magic bytes and version 1.
 */
const head = [81, 77, 70, 1];

test("features come back as they were", () => {
  expect(decodeFeatures(bytes)).toEqual(TILE);
  expect(decodeFeatures(Uint8Array.from([...head, 0, 0]))).toEqual([]);
  // The innermost null is read at depth 16, the deepest allowed; 17 is refused in the table below.
  const deepest = feature({ type: "Point", coordinates: [0, 0] }, { deep: nest(16) });
  expect(decodeFeatures(encodeFeatures([deepest]))).toEqual([deepest]);
});

test("a property may have any name, and none changes the object", () => {
  // `JSON.parse` makes "__proto__" an own key, which an object literal would not. Were it set by
  // plain assignment on reading, `vais` would show through the prototype.
  const named = JSON.parse('{"cls":"rock","src":"osm","__proto__":{"vais":1},"constructor":2}');
  const [read] = decodeFeatures(
    encodeFeatures([{ ...feature({ type: "Point", coordinates: [0, 0] }), properties: named }]),
  );
  expect(Object.keys(read?.properties ?? {})).toEqual(["cls", "src", "__proto__", "constructor"]);
  expect(read?.properties.vais).toBeUndefined();
});

// After the head come the string table and then the features. In the "tile ends early" row, 1, 1,
// 65 is a table holding "A"; then follow one feature without id, a point at 0, 0 and one property
// whose tag 5 calls for eight bytes that are not there. The last row holds a surrogate encoded as
// three bytes.
test.each([
  ["not a features tile", [81, 77, 69, 1, 0, 0]],
  ["features tile version not read", [81, 77, 70, 2, 0, 0]],
  ["varint cut short or too long", head],
  ["count past the end of the tile", [...head, 232, 7, 0, 0, 0, 0, 0, 0]],
  ["bytes after the last feature", [...head, 0, 0, 0]],
  ["id past the table", [...head, 0, 1, 1, 0, 0]],
  ["geometry not known", [...head, 0, 1, 0, 6, 0]],
  ["tile ends early", [...head, 1, 1, 65, 1, 0, 0, 0, 0, 1, 0, 5]],
  ["string past the table", [...head, 1, 1, 65, 1, 0, 0, 0, 0, 1, 1, 0]],
  ["value tag not known", [...head, 1, 1, 65, 1, 0, 0, 0, 0, 1, 0, 9]],
  [
    "properties nest too deep",
    [...encodeFeatures([feature({ type: "Point", coordinates: [0, 0] }, { deep: nest(17) })])],
  ],
  ["text is not UTF-8", [...head, 1, 1, 200, 0]],
  ["text is not UTF-8", [...head, 1, 3, 237, 160, 128, 0]],
])("refused: %s", (why, tile) => expect(() => decodeFeatures(Uint8Array.from(tile))).toThrow(why));

test("a tile gives all its features or none", () => {
  expect(decodeTile(bytes, validFeature, "bin")).toEqual({ features: TILE, bytes: bytes.length * 4 });
  const text = JSON.stringify({ type: "FeatureCollection", features: TILE });
  // The text has non-ASCII letters, so its length in characters, expected here, is less than its
  // length in bytes.
  expect(decodeTile(utf8(text), validFeature, "json")).toEqual({ features: TILE, bytes: text.length });
  // One feature without a source is enough to refuse the whole tile.
  const { src: _, ...noSource } = { ...TILE[0]?.properties };
  const bad = { type: "FeatureCollection", features: [...TILE, { ...TILE[0], properties: noSource }] };
  expect(() => decodeTile(utf8(JSON.stringify(bad)), validFeature, "json")).toThrow(
    new FetchFailed("corrupt", "malformed tile"),
  );
  expect(() => decodeTile(utf8("{}"), validFeature, "json")).toThrow(new FetchFailed("corrupt", "undecodable tile"));
  // Damage may still decode to valid features, such as a shifted position, so either outcome
  // passes. A failed expectation inside the `try` is caught too, but it is no `FetchFailed` and
  // still fails the test.
  for (const damaged of damagedBytes(bytes)) {
    try {
      expect(decodeTile(damaged, validFeature, "bin").features.every(validFeature)).toBe(true);
    } catch (error) {
      expect(error).toBeInstanceOf(FetchFailed);
    }
  }
});
