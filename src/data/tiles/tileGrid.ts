// Arithmetic of the Web Mercator tile grid: columns from 180° W eastwards, rows from the north.
import { type Bbox, DEG, mercX, mercY, wrap } from "../../geo.ts";
import { clamp } from "../../numbers.ts";

/** Pixels to a tile's side. */
export const TILE = 256;
export const EQUATOR_M = 40_075_016.686;

/** Whole numbers are the tiles' edges. */
export function lon2tileX(lon: number, z: number): number {
  return mercX(lon) * 2 ** z;
}

/** Latitudes beyond the grid's edges count as on them. */
export function lat2tileY(lat: number, z: number): number {
  return mercY(lat) * 2 ** z;
}

export function wrapTileX(x: number, z: number): number {
  return wrap(x, 2 ** z);
}

export interface TileRange {
  /** Unwrapped: above the last column for a box across the antimeridian. */
  readonly x0: number;
  readonly x1: number;
  readonly y0: number;
  readonly y1: number;
}

/** The tiles that cover a normalised box, the last column and row included. */
export function coverRange([west, south, east, north]: Bbox, z: number): TileRange {
  const x0 = Math.floor(lon2tileX(west, z));
  const row = (lat: number) => clamp(Math.floor(lat2tileY(lat, z)), 0, 2 ** z - 1);
  // A box that ends on a tile's edge needs no tile beyond it.
  return { x0, x1: Math.max(x0, Math.ceil(lon2tileX(east, z)) - 1), y0: row(north), y1: row(south) };
}

/** The ground length of a pixel's side. */
export function tilePixelM(z: number, lat: number): number {
  return (EQUATOR_M * Math.cos(lat * DEG)) / 2 ** z / TILE;
}
