// World pixels: the place of things on a map of 512-pixel tiles at one zoom. The world closes in x.
import { latOfMercY, lonOfMercX, mercX, mercY, wrap } from "../../geo.ts";

export const TILE_PX = 512;

/** A box by its centre and half its sizes. */
export interface PixelBox {
  readonly x: number;
  readonly y: number;
  readonly hw: number;
  readonly hh: number;
}

export const worldSize = (zoom: number): number => TILE_PX * 2 ** zoom;

export function toWorldPixels(lon: number, lat: number, zoom: number): readonly [x: number, y: number] {
  const size = worldSize(zoom);
  return [mercX(lon) * size, mercY(lat) * size];
}

/** The longitude lies in the world, whatever copy of it `x` lies in. */
export function fromWorldPixels(x: number, y: number, zoom: number): readonly [lon: number, lat: number] {
  const size = worldSize(zoom);
  return [lonOfMercX(wrap(x / size, 1)), latOfMercY(y / size)];
}

/** The shorter way round the world. */
export function xDistance(a: number, b: number, size: number): number {
  const apart = Math.abs(a - b) % size;
  return Math.min(apart, size - apart);
}
