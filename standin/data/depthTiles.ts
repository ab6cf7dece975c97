// Cuts heights into raster tiles: sampled at the deepest zoom, and above it the shoalest of what lies below.
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { type Bbox, bboxIntersects, latOfMercY, lonOfMercX, tileBoundsAt } from "../../src/geo.ts";
import type { HeightAt } from "./area.ts";

/** Centimetres above mean water, row by row from the north. */
export type HeightTile = Int32Array;
/** Where there is none: lower than any height, so that it never hides one. */
export const NO_HEIGHT = -(2 ** 31);

const HALF = TILE / 2;

/** At the middle of each texel; not a number where there is no height. */
export function sampleTile(heightAt: HeightAt, [z, x, y]: TilePlace): HeightTile {
  const texels = TILE * 2 ** z;
  const lons = Float64Array.from({ length: TILE }, (_, i) => lonOfMercX((x * TILE + i + 0.5) / texels));
  const heights = new Int32Array(TILE * TILE);
  for (let j = 0; j < TILE; j += 1) {
    const lat = latOfMercY((y * TILE + j + 0.5) / texels);
    for (let i = 0; i < TILE; i += 1) {
      const height = heightAt(lons[i] as number, lat);
      heights[j * TILE + i] = Number.isNaN(height) ? NO_HEIGHT : Math.round(100 * height);
    }
  }
  return heights;
}

/** Puts a tile into its quarter of the tile above: a shoal is never averaged away. */
export function reduceInto(above: HeightTile, tile: HeightTile, [, x, y]: TilePlace): void {
  const corner = (y & 1) * HALF * TILE + (x & 1) * HALF;
  for (let j = 0; j < HALF; j += 1) {
    for (let i = 0; i < HALF; i += 1) {
      const at = 2 * j * TILE + 2 * i;
      const north = Math.max(tile[at] as number, tile[at + 1] as number);
      const south = Math.max(tile[at + TILE] as number, tile[at + TILE + 1] as number);
      above[corner + j * TILE + i] = Math.max(north, south);
    }
  }
}

export const plainTile = (heightCm: number): HeightTile => new Int32Array(TILE * TILE).fill(heightCm);

const QUARTERS = [
  [0, 0],
  [1, 0],
  [0, 1],
  [1, 1],
] as const;

export interface Cut {
  readonly sample: (place: TilePlace) => HeightTile;
  readonly deepest: number;
  /** There are no heights beyond it, and no tiles. */
  readonly bounds: Bbox;
  /** Is given every tile, deeper ones first. */
  readonly take: (place: TilePlace, tile: HeightTile) => void;
}

/** Cuts a tile and all below it down to the deepest zoom. */
export function cutTiles(cut: Cut, place: TilePlace): HeightTile {
  const [z, x, y] = place;
  if (!bboxIntersects(cut.bounds, tileBoundsAt(...place))) return plainTile(NO_HEIGHT);
  const tile = z === cut.deepest ? cut.sample(place) : plainTile(NO_HEIGHT);
  for (const [east, south] of z === cut.deepest ? [] : QUARTERS) {
    const below: TilePlace = [z + 1, 2 * x + east, 2 * y + south];
    reduceInto(tile, cutTiles(cut, below), below);
  }
  cut.take(place, tile);
  return tile;
}
