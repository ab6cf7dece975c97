// The chain of grids along the boat's course, beyond the window about her.
import { maxzoomInBbox } from "../../data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { type LatLon, localDestination, lonInBbox, type MapGrid, metresPerDegLat, metresPerDegLon } from "../../geo.ts";
import { BOAT_RECENTER_FRAC, boxAbout, cellAtZoom } from "./windowGrid.ts";

const STRIP_SEG_M = 400;
const STRIP_PAD_M = 100;
/** In metres along the course. */
const COURSE_STEP_M = 16;

/** A strip is planned longer than the boat looks ahead, so that it serves her for a while. */
export const stripLengthM = (lookAheadM: number): number => lookAheadM / (1 - BOAT_RECENTER_FRAC);

export function planStrip(registry: BathyRegistry, fix: LatLon, heading: number, lookAheadM: number): MapGrid[] {
  const grids: MapGrid[] = [];
  const lengthM = stripLengthM(lookAheadM);
  for (let from = 0; from < lengthM; from += STRIP_SEG_M) {
    const start = localDestination(fix.lat, fix.lon, from, heading);
    const end = localDestination(fix.lat, fix.lon, Math.min(lengthM, from + STRIP_SEG_M), heading);
    grids.push(segmentGrid(registry, start, end));
  }
  return grids;
}

function segmentGrid(registry: BathyRegistry, start: LatLon, end: LatLon): MapGrid {
  const middle = (start.lat + end.lat) / 2;
  const bbox = boxAbout(start, end, STRIP_PAD_M, middle);
  const cellSize = cellAtZoom(maxzoomInBbox(registry, bbox), middle);
  const [west, south, east, north] = bbox;
  const longer = Math.max((east - west) * metresPerDegLon(middle), (north - south) * metresPerDegLat(middle));
  const side = Math.ceil(longer / cellSize) + 1;
  return { bbox, width: side, height: side, cellSize };
}

export const holdsPlace = ({ bbox }: MapGrid, { lon, lat }: LatLon): boolean =>
  bbox[1] <= lat && lat <= bbox[3] && lonInBbox(lon, bbox);

/** Whether some grid holds every point of the course, as far as the boat looks ahead. */
export function courseCovered(grids: readonly MapGrid[], fix: LatLon, heading: number, lookAheadM: number): boolean {
  for (let along = 0; ; along = Math.min(lookAheadM, along + COURSE_STEP_M)) {
    const place = localDestination(fix.lat, fix.lon, along, heading);
    if (!grids.some((grid) => holdsPlace(grid, place))) return false;
    if (along >= lookAheadM) return true;
  }
}
