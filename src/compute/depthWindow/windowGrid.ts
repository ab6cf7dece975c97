// The square grid of depths that is laid about the boat.
import { maxzoomAt } from "../../data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { tilePixelM } from "../../data/tiles/tileGrid.ts";
import { type Bbox, type LatLon, type MapGrid, metresPerDegLat, metresPerDegLon, normalizeBbox } from "../../geo.ts";

/** Cells a side. */
const BOAT_WIN_DIM = 512;
const BOAT_WIN_CELL_MIN_M = 4;
/** The grid is laid again once the boat has moved by this part of its half width. */
export const BOAT_RECENTER_FRAC = 0.4;

/** A cell as fine as depths at that zoom are, but never finer than is worth its memory. */
export const cellAtZoom = (z: number, lat: number): number => Math.max(BOAT_WIN_CELL_MIN_M, tilePixelM(z, lat));

export interface LaidGrid {
  readonly grid: MapGrid;
  readonly halfM: number;
}

/** The degrees between two places and so many metres beyond them, on the scale of one latitude. */
export function boxAbout(a: LatLon, b: LatLon, marginM: number, scaleLat: number): Bbox {
  const dLon = marginM / metresPerDegLon(scaleLat);
  const dLat = marginM / metresPerDegLat(scaleLat);
  return normalizeBbox([
    Math.min(a.lon, b.lon) - dLon,
    Math.min(a.lat, b.lat) - dLat,
    Math.max(a.lon, b.lon) + dLon,
    Math.max(a.lat, b.lat) + dLat,
  ]);
}

export function fixWindowGrid(registry: BathyRegistry, lon: number, lat: number, side = BOAT_WIN_DIM): LaidGrid {
  const cellSize = cellAtZoom(maxzoomAt(registry, lon, lat), lat);
  const halfM = (side / 2) * cellSize;
  const bbox = boxAbout({ lon, lat }, { lon, lat }, halfM, lat);
  return { grid: { bbox, width: side, height: side, cellSize }, halfM };
}

/** Whether the chart at the fix is finer than the one that the grid was laid for. */
export function finerThanLaid(
  registry: BathyRegistry,
  lon: number,
  lat: number,
  laid: { readonly lat: number; readonly halfM: number },
  side = BOAT_WIN_DIM,
): boolean {
  return (side / 2) * cellAtZoom(maxzoomAt(registry, lon, lat), laid.lat) < laid.halfM;
}
