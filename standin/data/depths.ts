// The depths of a release: the base layer, two surveys, and the official charts.
import { createHash } from "node:crypto";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { areaHolds } from "../../src/data/geojson.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { type Bbox, bboxIntersects, tileBoundsAt } from "../../src/geo.ts";
import { AREA_BOUNDS, AREA_TILE, DATUM_M, type HeightAt, RESURVEYED_BOX, SEA_BED_M } from "./area.ts";
import { SHEETS, UNSURVEYED } from "./charted/officialRegions.ts";
import { cutTiles, type HeightTile, NO_HEIGHT, plainTile, reduceInto, sampleTile } from "./depthTiles.ts";
import { colour, encodePalette, plainRaster } from "./encoders/paletteEncoder.ts";
import { encodeTerrain, NO_VALUE } from "./encoders/terrainEncoder.ts";
import type { PlacedTile, TileSource } from "./tileSource.ts";

const ROOT = "bathymetry/v1";
/** Centimetres that code 0 stands for. */
const LOWEST_CM = -1_000_000;
export const SURVEY_INTERVAL_M = 0.1;
export const BASE_INTERVAL_M = 1;
const SIGMA_CM = 50;

const BAY_TILE = [12, 1706, 1443] as const;
export const SURVEYS = {
  /** First, for a tile belongs to the first row that holds its middle. */
  bay: { bounds: tileBoundsAt(...BAY_TILE), maxzoom: 14 },
  area: { bounds: AREA_BOUNDS, maxzoom: 13 },
} as const;

const OFFICIAL_MAXZOOM = 14;

const codeOf = (heightCm: number, intervalM: number): number => Math.round((heightCm - LOWEST_CM) / (100 * intervalM));

/** Samples and encodes heights once: most tiles of a later release are those of the one before. */
export class DepthEncoder {
  readonly #encoded = new Map<string, Uint8Array>();
  readonly #sampled = new Map<string, HeightTile>();

  /** `of`: what is sampled. Its tiles differ from release to release only where a later survey changed something. */
  sampler(of: string, heightAt: HeightAt): (place: TilePlace) => HeightTile {
    return (place) => {
      const key = `${of} ${place.join("/")}`;
      const held = this.#sampled.get(key);
      if (held && !bboxIntersects(RESURVEYED_BOX, tileBoundsAt(...place))) return held;
      const tile = sampleTile(heightAt, place);
      this.#sampled.set(key, tile);
      return tile;
    };
  }

  encode(tile: HeightTile, intervalM: number): Uint8Array {
    const key = createHash("sha1").update(tile).update(`${intervalM}`).digest("hex");
    let bytes = this.#encoded.get(key);
    if (!bytes) {
      const codes = tile.map((heightCm) => (heightCm === NO_HEIGHT ? NO_VALUE : codeOf(heightCm, intervalM)));
      bytes = encodeTerrain(TILE, TILE, codes, true);
      this.#encoded.set(key, bytes);
    }
    return bytes;
  }
}

const sigmaCode = codeOf(SIGMA_CM, SURVEY_INTERVAL_M);
const SIGMA_TILE = plainRaster(TILE, TILE, colour(sigmaCode >> 16, (sigmaCode >> 8) & 255, sigmaCode & 255));

const water = (name: string, codec: TileSource["codec"], tiles: readonly PlacedTile[]): TileSource => ({
  key: `${ROOT}/${name}`,
  cadence: "water",
  codec,
  type: "rgba",
  tiles,
});

/** A survey's depths, and its uncertainty in as many tiles. */
function withSigma(name: string, tiles: readonly PlacedTile[]): TileSource[] {
  return [
    water(name, "terrain", tiles),
    water(
      `${name}-sigma`,
      "u32",
      tiles.map(({ place }) => ({ place, bytes: SIGMA_TILE })),
    ),
  ];
}

/** Surveys of the sea end a little above its shores. */
export const HIGHEST_M = 60;

/** In the order base, bay, area, official charts. */
export function depthSources(groundAt: HeightAt, encoder: DepthEncoder): TileSource[] {
  const heightAt: HeightAt = (lon, lat) => Math.min(HIGHEST_M, groundAt(lon, lat));
  const cut = (of: string, at: HeightAt, place: TilePlace, bounds: Bbox, deepest: number) => {
    const tiles: { readonly place: TilePlace; readonly heights: HeightTile }[] = [];
    const take = (of: TilePlace, heights: HeightTile) => tiles.push({ place: of, heights });
    return { top: cutTiles({ sample: encoder.sampler(of, at), deepest, bounds, take }, place), tiles };
  };
  const encode = (place: TilePlace, heights: HeightTile, intervalM = SURVEY_INTERVAL_M): PlacedTile => ({
    place,
    bytes: encoder.encode(heights, intervalM),
  });
  const { bay, area } = SURVEYS;
  const areaCut = cut("ground", heightAt, AREA_TILE, area.bounds, area.maxzoom);
  const bayCut = cut("ground", heightAt, BAY_TILE, bay.bounds, bay.maxzoom);
  const official = SHEETS.flatMap(({ depths, footprint, bounds }) => {
    const isSurveyed = (lon: number, lat: number) => areaHolds(footprint, lon, lat) && !areaHolds(UNSURVEYED, lon, lat);
    const officialAt: HeightAt = (lon, lat) => (isSurveyed(lon, lat) ? heightAt(lon, lat) + DATUM_M : Number.NaN);
    const { tiles } = cut(depths, officialAt, AREA_TILE, bounds, OFFICIAL_MAXZOOM);
    // It covers what nobody surveyed, too: no other source fills that in.
    const coverAt: HeightAt = (lon, lat) => (areaHolds(footprint, lon, lat) ? 0 : Number.NaN);
    const { tiles: covers } = cut(`${depths}-cover`, coverAt, AREA_TILE, bounds, OFFICIAL_MAXZOOM);
    return [
      ...withSigma(
        depths,
        tiles.map(({ place, heights }) => encode(place, heights)),
      ),
      water(
        `${depths}-cover`,
        "u32",
        covers.map(({ place, heights }) => ({ place, bytes: coverTile(heights) })),
      ),
    ];
  });

  return [
    water(
      "base",
      "terrain",
      baseTiles(areaCut.top).map(([place, heights]) => encode(place, heights, BASE_INTERVAL_M)),
    ),
    ...withSigma(
      "survey/bay",
      bayCut.tiles.map(({ place, heights }) => encode(place, heights)),
    ),
    ...withSigma(
      "survey/area",
      areaCut.tiles.map(({ place, heights }) => encode(place, heights)),
    ),
    ...official,
  ];
}

/** The tiles above the area, the nearest first. About the area the sea bed is flat. */
function baseTiles(area: HeightTile): [place: TilePlace, tile: HeightTile][] {
  const tiles: [TilePlace, HeightTile][] = [];
  let below: [TilePlace, HeightTile] = [AREA_TILE, area];
  for (let z = AREA_TILE[0] - 1; z >= 0; z -= 1) {
    const [[, x, y], heights] = below;
    const tile = plainTile(100 * SEA_BED_M);
    reduceInto(tile, heights, below[0]);
    below = [[z, x >> 1, y >> 1], tile];
    tiles.push(below);
  }
  return tiles;
}

/** Red is 1 where the chart lies. */
function coverTile(heights: HeightTile): Uint8Array {
  return encodePalette(
    TILE,
    TILE,
    heights.map((height) => (height === NO_HEIGHT ? 0 : 1)),
    [0, colour(1, 0, 0)],
  );
}
