/*
 * Reads the built sample data back and holds it against the height function and the objects it was
 * made from. One hook loads the files and opens the first release, and the tests share both
 * without changing them. Most checks fetch a tile through the reader, decode it with the product's
 * own parsers and compare it at seeded random points or at named objects. Where a loop could pass
 * by checking nothing, a count or a fixed point beside it makes sure that it did not.
 */
import { gunzipSync } from "node:zlib";
import { VectorTile } from "@mapbox/vector-tile";
import { PbfReader } from "pbf";
import { PMTiles } from "pmtiles";
import { beforeAll, describe, expect, it } from "vitest";
import { fromUtf8 } from "../../src/bytes.ts";
import { parseRegistry } from "../../src/data/bathymetry/registry.ts";
import { routeTileMaybe } from "../../src/data/bathymetry/tileRouting.ts";
import type { DecodedTile } from "../../src/data/blocks/blockFile.ts";
import { noticeHazardPoints } from "../../src/data/features/chartedHazards.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import { FEATURES_PRODUCT } from "../../src/data/features/featuresProduct.ts";
import { decodeTile } from "../../src/data/features/productTile.ts";
import { cellOf, discInTile, MEETS_LAND, MEETS_WATER, meetsOf } from "../../src/data/land/landDisc.ts";
import { childIndex, parseDetail, parseIndex, SIDE } from "../../src/data/land/landTile.ts";
import { lat2tileY, lon2tileX } from "../../src/data/tiles/tileGrid.ts";
import { metresPerDegLat, metresPerDegLon } from "../../src/geo.ts";
import { EOT20_GRID_SOURCE, EOT20_SOURCE, parseEot20Tile, sampleEot20, tileFor } from "../../src/tide/eot20.ts";
import { noaaModel, stationBlend } from "../../src/tide/stations/stationBlend.ts";
import { NOAA_SOURCE, parseStations } from "../../src/tide/stations/stationTiles.ts";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { AREA_BOUNDS, DATUM_M, depthOfHeight, heightAt, heightsOf, OBJECTS, RESURVEYED, STEEPEST } from "./area.ts";
import { from } from "./charted/chartedFeature.ts";
import { FEATURES_TILE } from "./charted/featureTiles.ts";
import { WEST_BAY_SHEET } from "./charted/officialRegions.ts";
import { HIGHEST_M } from "./depths.ts";
import { ReleaseReader } from "./readBack.ts";
import type { ReleaseFiles } from "./release.ts";
import { RELEASES, sampleData } from "./sampleData.ts";
import { HONOLULU } from "./tides.ts";

let files: ReleaseFiles;
let first: ReleaseReader;
// The files may have to be built first, which takes far longer than a test is usually given.
beforeAll(() => {
  files = sampleData();
  first = new ReleaseReader(files);
}, 120_000);

/**
 * Tiles that do not exist are kept as undefined. That is why `has` is asked below, and not whether
 * a value came back.
 */
const decoded = new Map<string, DecodedTile | undefined>();

/** A texel of a depth source, in metres above mean water; not a number where it has none. */
function texelAt(reader: ReleaseReader, source: string, z: number, lon: number, lat: number, intervalM: number) {
  // The whole part of these numbers names the tile, and the fraction is the position within it.
  const [x, y] = [lon2tileX(lon, z), lat2tileY(lat, z)];
  const key = { source: `bathymetry/v1/${source}`, z, x: Math.floor(x), y: Math.floor(y) };
  // Both releases have tiles at the same addresses, so the version must be part of the name, or
  // the second would be answered with the first's.
  const name = JSON.stringify([reader.index.manifest.version, key]);
  if (!decoded.has(name)) decoded.set(name, reader.tile(key));
  const tile = decoded.get(name);
  // Four bytes a texel, in rows of 256. Fractions of 0.25 across and 0.5 down give column 64 of
  // row 128, at byte 131328.
  const at = 4 * (Math.floor((y % 1) * 256) * 256 + Math.floor((x % 1) * 256));
  const [red = 0, green = 0, blue = 0, alpha = 0] = tile?.bytes.subarray(at, at + 4) ?? [];
  // At an interval of 0.1, red 1, green 134 and blue 110 make 99950, which is 9995 - 10000 = -5 m.
  // A missing tile has no bytes, so alpha falls back to 0 and the answer is not a number.
  return alpha === 0 ? Number.NaN : (red * 65536 + green * 256 + blue) * intervalM - 10_000;
}

/**
 * The count is also the seed: a test meets the same points on each run, and a failure can be
 * repeated.
 */
function* places(count: number, [west, south, east, north] = AREA_BOUNDS): Generator<[lon: number, lat: number]> {
  const random = new SeededRandom(count);
  for (let i = 0; i < count; i += 1) yield [random.between(west, east), random.between(south, north)];
}

describe("depths", () => {
  // Half a texel from its middle, half a code, and the steepest slope between.
  const within = (texelM: number) => STEEPEST * texelM * Math.SQRT1_2 + 0.06;

  it("no slope is steeper than the land tiles are cut for", () => {
    let steepest = 0;
    for (const [lon, lat] of places(100_000)) {
      // The step is one metre, turned into degrees, so the difference in height is already the
      // slope in that direction. The two directions together give the full slope.
      const east = heightAt(lon + 1 / metresPerDegLon(lat), lat) - heightAt(lon, lat);
      const north = heightAt(lon, lat + 1 / metresPerDegLat(lat)) - heightAt(lon, lat);
      steepest = Math.max(steepest, Math.hypot(east, north));
    }
    expect(steepest).toBeLessThan(STEEPEST);
  });

  it.each([
    ["survey/area", 13, AREA_BOUNDS, 0, 13.2],
    ["survey/bay", 14, WEST_BAY_SHEET.bounds, 0, 6.6],
    // Official depths count from the chart datum. South of this lies water that nobody surveyed.
    ["enc/bay", 14, [-30.014, 46.825, -29.986, 46.841] as const, DATUM_M, 6.6],
  ])("%s has the heights of the area at its deepest zoom", (source, z, bounds, raisedM, texelM) => {
    for (const [lon, lat] of places(3000, bounds)) {
      // Only the official chart is raised: taking DATUM_M off brings its heights back to mean
      // water, from which `heightAt` counts.
      const height = texelAt(first, source, z, lon, lat, 0.1) - raisedM;
      // The sources stop at HIGHEST_M, so higher land is expected at that height and not at its
      // own.
      expect(Math.abs(height - Math.min(HIGHEST_M, heightAt(lon, lat)))).toBeLessThan(within(texelM));
    }
  });

  it("the official chart has no depth where nobody surveyed", () => {
    const { lat, lon } = from(OBJECTS.westBay, [285, -735]);
    // A texel without alpha and a tile that is absent both read as not a number, and either will
    // do here.
    expect(texelAt(first, "enc/bay", 14, lon, lat, 0.1)).toBeNaN();
  });

  it("no coarser tile hides a shoal", () => {
    const { theLedge, tarRock } = OBJECTS;
    for (const { lon, lat, ground } of [theLedge, tarRock]) {
      for (let z = 0; z <= 13; z += 1) {
        const [source, intervalM] = z > 8 ? (["survey/area", 0.1] as const) : (["base", 1] as const);
        // One-sided on purpose: a coarse tile may show a shoal higher than it is, but not deeper.
        // The half metre is for rounding, as the base counts in whole metres.
        expect(texelAt(first, source, z, lon, lat, intervalM)).toBeGreaterThanOrEqual(ground.heightM - 0.5);
      }
    }
    // Tiles that were shoal all over would pass the loop above. This point shows that deep water
    // stays deep.
    expect(texelAt(first, "base", 8, -30.7, 46.2, 1)).toBe(-45);
  });

  it("each tile is routed to the row that was made for it", () => {
    const registry = parseRegistry(first.document("bathymetry/v1/tiles.json"), "bathymetry/v1");
    const sourceOf = (z: number, { lon, lat }: { lon: number; lat: number }) => {
      const route = routeTileMaybe(registry, "depth", z, Math.floor(lon2tileX(lon, z)), Math.floor(lat2tileY(lat, z)));
      // The pattern takes small letters and slashes after the version and stops at anything else,
      // which is why base keeps its slash. The number behind the @ is the zoom of the tile that is
      // really read, not the one asked for.
      return `${/v1\/([a-z/]+)/.exec(route?.url ?? "")?.[1]}@${route?.src.z}`;
    };
    expect([5, 11, 12, 14].map((z) => sourceOf(z, OBJECTS.westBay))).toEqual([
      "base/@5",
      "survey/area@11",
      "survey/bay@12",
      "survey/bay@14",
    ]);
    // No sheet of zoom 14 covers this place, so the survey of the area answers with its deepest
    // zoom.
    expect(sourceOf(14, OBJECTS.middleGround)).toBe("survey/area@13");
  });

  it("the second release differs where the new survey found another depth, and nowhere else", () => {
    // Both releases lie in the same files, and the manifest decides which one is read.
    const second = new ReleaseReader(files, `blocks/v1/${RELEASES.resurveyed.manifest}`);
    const depthAt = (reader: ReleaseReader, { lon, lat }: { lon: number; lat: number }) =>
      depthOfHeight(texelAt(reader, "survey/area", 13, lon, lat, 0.1));
    const { middleGround, southBay } = OBJECTS;
    expect([first, second].map((reader) => depthAt(reader, middleGround))).toEqual([
      expect.closeTo(4.5, 1),
      expect.closeTo(3.5, 1),
    ]);
    expect(depthAt(second, southBay)).toBeCloseTo(5, 1);
    // Heights count from mean water and depths from the chart datum, about 2.26 m lower: 5.76 m
    // under the one is 3.5 m under the other.
    expect(heightsOf(RESURVEYED)(middleGround.lon, middleGround.lat)).toBeCloseTo(-5.76, 5);
    // A block that both releases share has the same id in both, so those with a new id are the
    // ones that changed.
    const before = new Set(first.blocks().map(({ id }) => id));
    const changed = second.blocks().filter(({ id }) => !before.has(id));
    // This fails as well if nothing changed, because the set would then be empty.
    expect(new Set(changed.map(({ cadence }) => cadence))).toEqual(new Set(["water"]));
    expect(changed.length).toBeLessThan(12);
    // Comparing text is enough, since both times are written in the same form and in UTC.
    expect(second.index.manifest.built > first.index.manifest.built).toBe(true);
  });
});

describe("archives", () => {
  it("open with an independent reader, which finds every tile where the product finds it", async () => {
    let tiles = 0;
    for (const entry of first.blocks()) {
      const bytes = files.get(`blocks/v1/${entry.url}`) ?? new Uint8Array();
      const archive = new PMTiles({
        getKey: () => entry.url,
        // `slice` copies, so its buffer holds just the bytes asked for. The buffer of a `subarray`
        // would be the whole file from its start.
        getBytes: async (offset, length) => ({ data: bytes.slice(offset, offset + length).buffer }),
      });
      const { minZoom, maxZoom, numTileEntries } = await archive.getHeader();
      expect([minZoom, maxZoom]).toEqual(entry.band);
      expect(await archive.getMetadata()).toMatchObject({ cadence: entry.cadence, tile: entry.tile });
      let found = 0;
      for (let z = entry.band[0]; z <= entry.band[1]; z += 1) {
        // Tiles across the archive's own tile at this zoom: two zooms deeper makes 4, and index 6
        // is then column 2, row 1.
        const side = 2 ** (z - entry.tile[0]);
        for (let i = 0; i < side * side; i += 1) {
          const [x, y] = [entry.tile[1] * side + (i % side), entry.tile[2] * side + Math.floor(i / side)];
          const theirs = await archive.getZxy(z, x, y);
          const ours = entry.sources.some((source) => typeof first.open(entry).payload(source, z, x, y) === "object");
          // Checked in both directions: neither reader may find a tile that the other misses.
          expect(theirs !== undefined).toBe(ours);
          if (theirs) found += 1;
        }
      }
      // Only tiles within the band and under the archive's tile were walked. One stored elsewhere
      // would be in the header's count but not in this one.
      expect(found).toBe(numTileEntries);
      tiles += found;
    }
    expect(tiles).toBeGreaterThan(350);
  });
});

describe("land", () => {
  it("detail tiles tell land from water as the heights do", () => {
    // The index holds a code for each tile of zoom 11 beneath it, for use where no detail tile was
    // made.
    const index = first.tile({ source: "land/v1/i", z: 6, x: 26, y: 22 });
    const codes = parseIndex(fromUtf8(index?.bytes ?? new Uint8Array()), 26, 22)?.codes;
    const met = { land: 0, water: 0 };
    for (const [lon, lat] of places(20_000, [-30.01, 46.74, -29.77, 46.91])) {
      // As no slope reaches STEEPEST, a height of five times that lies more than five metres from
      // the shore. Nearer points are passed over.
      const height = heightAt(lon, lat);
      // The tile's shore may be off by its error.
      if (Math.abs(height) < 5 * STEEPEST) continue;
      // Cells are counted over the whole world. Dividing by SIDE gives the tile, and what is left
      // over is the cell within it.
      const [cx, cy] = cellOf(lat, lon);
      const [x, y] = [Math.floor(cx / SIDE), Math.floor(cy / SIDE)];
      const tile = first.tile({ source: "land/v1/c", z: 11, x, y });
      // Undefined where the tile is missing, and then the code from the index speaks for all of
      // its cells.
      const detail = tile && parseDetail(fromUtf8(tile.bytes), x, y);
      const meets = detail
        ? discInTile(detail, cx - x * SIDE, cy - y * SIDE, 0)
        : meetsOf(codes?.[childIndex(x, y)] ?? -1);
      expect(meets).toBe(height > 0 ? MEETS_LAND : MEETS_WATER);
      met[height > 0 ? "land" : "water"] += 1;
    }
    // Both kinds must have been met often, or a tile that says water everywhere might pass.
    expect(Math.min(met.land, met.water)).toBeGreaterThan(1000);
  });

  it("the coast's vector tiles hold the islands", () => {
    const tile = first.tile({ source: "coast/v1/c", z: 8, x: FEATURES_TILE[1], y: FEATURES_TILE[2] });
    const layer = new VectorTile(new PbfReader(tile?.bytes ?? new Uint8Array())).layers.coast;
    const collection = layer?.feature(0).toGeoJSON(FEATURES_TILE[1], FEATURES_TILE[2], 8).geometry;
    // Takes the outer ring of each polygon and leaves holes aside. Any other geometry gives no
    // rings and fails at the count below.
    const rings = collection?.type === "MultiPolygon" ? collection.coordinates.map(([ring]) => ring ?? []) : [];
    expect(rings.length).toBeGreaterThanOrEqual(8);
    for (const ring of rings) {
      // A corner of the coast may be off by some hundred metres at this zoom, so its height may be
      // what the steepest ground climbs over that distance.
      for (const [lon = 0, lat = 0] of ring) expect(Math.abs(heightAt(lon, lat))).toBeLessThan(100 * STEEPEST);
    }
  });

  it("small maps have the land of the whole world", () => {
    // At zoom 2 a tile is 90 degrees wide, so longitude -30 is in column 1: 150 / 90 is 1.67.
    const holdsLand = (x: number, y: number) => first.tile({ source: "coast/v1/c", z: 2, x, y }) !== undefined;
    // Africa's north, and North America; the islands themselves lie in the second row.
    expect([holdsLand(2, 1), holdsLand(0, 1), holdsLand(1, 1)]).toEqual([true, true, true]);
  });
});

describe("charted objects", () => {
  // A tile that does not exist gives an empty list, so a wrong address shows up as missing
  // features and not as an error.
  const features = (source: string, z: number, x: number, y: number): readonly ChartFeature[] => {
    const tile = first.tile({ source: `features/v1/c/${source}`, z, x, y });
    return tile ? FEATURES_PRODUCT.held(decodeTile(tile.bytes, FEATURES_PRODUCT.valid, "bin").features) : [];
  };

  it("hazards stand where the ground rises, and a light is part of its beacon", () => {
    const [official, osm] = [features("official", ...FEATURES_TILE), features("osm", ...FEATURES_TILE)];
    const hazards = noticeHazardPoints({ official, osm }, AREA_BOUNDS);
    // Hazards without a depth are left out, as there is nothing to compare with the ground.
    const sounded = hazards.filter(({ depth }) => depth !== undefined);
    expect(sounded.map(({ kind, name }) => [kind, name])).toEqual([
      ["rock", "Tar Rock"],
      ["wreck", "Wreck of the Corrie"],
      ["reef", "Gull Rocks"],
      ["obstruction", "Grindstone Bank"],
    ]);
    for (const { lon, lat, depth = Number.NaN } of sounded) {
      expect(depthOfHeight(heightAt(lon, lat))).toBeCloseTo(depth, 1);
    }
    // The beacon has taken over the character of its light, and the light must then be gone from
    // the list, or it would be shown twice.
    expect(official.find(({ id }) => id === "pier-beacon")?.properties).toMatchObject({ cls: "beacon", lch: "Iso" });
    expect(official.some(({ id }) => id === "pier-light")).toBe(false);
  });

  it("the pieces hold every feature of the whole tile", () => {
    // Sixteen tiles of zoom 11 fill one of zoom 9: 852 / 4 is 213 and 720 / 4 is 180.
    const pieces = Array.from({ length: 16 }, (_, i) => features("osm", 11, 852 + (i % 4), 720 + Math.floor(i / 4)));
    // A feature that crosses an edge is in several pieces, so its id is counted once. Sorting
    // makes the order of the pieces irrelevant.
    const ids = (list: readonly ChartFeature[]) => [...new Set(list.map(({ id }) => `${id}`))].sort();
    expect(ids(pieces.flat())).toEqual(ids(features("osm", ...FEATURES_TILE)));
  });
});

describe("tides", () => {
  it("the grid's tide falls at most to the chart datum of the depths", () => {
    const { lon, lat } = OBJECTS.westBay;
    const place = { z: 8, ...tileFor(lon, lat, 8) };
    const header = first.tile({ source: EOT20_SOURCE, ...place });
    // Header and grid are two tiles of the same place, and the parser needs both.
    const grid = first.tile({ source: EOT20_GRID_SOURCE, ...place });
    if (!header || !grid) throw new Error("no tide at West Bay");
    const tile = parseEot20Tile("8", fromUtf8(header.bytes), grid.bytes);
    // The depths and the tide must share one datum, here to within 0.00005 m, or depth and tide
    // would not add up.
    expect(sampleEot20(tile, lon, lat)?.z0est).toBeCloseTo(DATUM_M, 4);
    // The island's own cell is land.
    expect(tile.data.some(Number.isNaN)).toBe(true);
  });

  it("every blend about Honolulu finds its stations", () => {
    const { x, y } = tileFor(HONOLULU.lon, HONOLULU.lat, 8);
    const tile = first.tile({ source: NOAA_SOURCE, z: 8, x, y });
    const records = parseStations("stations", fromUtf8(tile?.bytes ?? new Uint8Array()));
    for (const [lon, lat] of places(30, [-158.9, 20.7, -157.6, 21.9])) {
      // Some of the points have no blend and are passed over. The check after the loop makes sure
      // that Honolulu itself has one.
      const blend = stationBlend(lon, lat);
      if (blend) expect(noaaModel(blend, records).z0).toBeGreaterThan(0.1);
    }
    expect(stationBlend(HONOLULU.lon, HONOLULU.lat)).not.toBeNull();
  });
});

it("the search index names files with the places of each key", () => {
  const text = (path: string) => fromUtf8(files.get(`names/v1/search/${path}`) ?? new Uint8Array());
  const { keys }: { keys: Record<string, string> } = JSON.parse(text("index.json"));
  // The index gives the part of the file's name that follows the key, so the file can be found
  // only through it.
  const rows = gunzipSync(files.get(`names/v1/search/c/we-${keys.we}.tsv.gz`) ?? new Uint8Array()).toString();
  // The whole file is compared: one row, longitude before latitude, with an empty last column and
  // a line break at the end.
  expect(rows).toBe("West Bay\tbay\t3\t-29.993\t46.83\t\n");
});
