/*
 * Checks what a manifest's JSON is turned into and which faults refuse it. Each case starts from
 * one valid document in which `parse` replaces whole top-level fields, so it differs only in what
 * it names. Skipped rows go to a shared listener, which the first test sets and which is taken off
 * after each test.
 */
import { afterEach, expect, test } from "vitest";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import { onSkippedRow } from "../skippedRows.ts";
import { FEATURES_PRODUCT } from "./featuresProduct.ts";
import { parseTiledManifest, placePrefix } from "./tiledManifest.ts";

const template = (layer: string) => `t/${layer}/{z}/{x}/{y}`;
/**
 * `land` has a tile template and an index but no content template, so this optional layer is
 * dropped whole. Its cut of 3 goes unread; for a layer that is present, a cut no deeper than its
 * zoom of 8 would be refused.
 */
const DOCUMENT = {
  maxzoom: 8,
  layers: { official: template("official"), osm: template("osm"), land: template("land") },
  tiles: { official: ["106/90"], osm: [], land: [] },
  content: { official: "c/official/{z}/{x}/{y}.json", osm: "c/osm/{z}/{x}/{y}.json" },
  binary: { content: { official: "c/official-b/{z}/{x}/{y}.fbin" } },
  cuts: { official: 11, land: 3 },
  coverage: "regional",
  regions: [{ bounds: [-31, 46, -29, 48] }, {}],
  sources: { "standin-enc": { attribution: "Charts", enc: true }, bad: {} },
  built: "b7",
};
const parse = (fields = {}) => parseTiledManifest(FEATURES_PRODUCT, { ...DOCUMENT, ...fields });
const skipped: string[] = [];
afterEach(() => onSkippedRow(undefined));

test("a manifest is read whole; an optional layer without all its parts is missing", () => {
  onSkippedRow((line) => skipped.push(line));
  const manifest = parse();
  expect(manifest.index.official.has("106/90")).toBe(true);
  expect([manifest.zoom, manifest.cuts, manifest.version]).toEqual([8, { official: 11 }, "b7"]);
  expect([placePrefix(manifest, "official"), placePrefix(manifest, "osm"), placePrefix(manifest, "land")]).toEqual([
    "c/official-b",
    "c/osm",
    "",
  ]);
  // A dropped layer keeps an entry in these records: an empty template, the manifest's `maxzoom`
  // and an empty index.
  expect([manifest.layers.land, manifest.zooms.land, manifest.index.land.size]).toEqual(["", 8, 0]);
  expect(manifest.meta).toEqual({
    global: false,
    regions: [[-31, 46, -29, 48]],
    srcNames: new Map([["standin-enc", "Charts"]]),
    enc: new Set(["standin-enc"]),
  });
  expect(skipped).toEqual([
    "features: row region 1 skipped — no bounds",
    "features: row source bad skipped — no attribution",
  ]);
});

// The first fault found is the one thrown. An `osm` zoom of 9 fails because it is deeper than
// `maxzoom` 8, and an `official` cut of 8 because it must be deeper than the layer's own zoom.
test.each([
  ["no data zoom", { maxzoom: 25 }],
  ["no data zoom", { maxzoom: 12.5 }],
  ["no official data zoom", { zooms: null }],
  ["no osm data zoom", { zooms: { official: 8, osm: 9 } }],
  ["no official tile template", { layers: {} }],
  ["no osm tile index", { tiles: { official: [] } }],
  ["no osm tile index", { tiles: { official: [], osm: ["1/2/3"] } }],
  ["no content templates", { content: { official: "c/{z}" } }],
  ["binary is not an object", { binary: {} }],
  ["no osm binary template", { binary: { content: { osm: "c" } } }],
  ["cuts is not an object", { cuts: [] }],
  ["no official cut zoom", { cuts: { official: 8 } }],
  ["no coverage", { coverage: "some" }],
  ["no regions", { regions: undefined }],
  ["no sources", { sources: null }],
])("refused: %s %j", (why, fields) => expect(() => parse(fields)).toThrow(new FetchFailed("invalid", why)));
