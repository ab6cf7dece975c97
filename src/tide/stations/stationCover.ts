// Which tide stations lie about a place.
import { DEG, EARTH_RADIUS_M, haversine, type LatLon } from "../../geo.ts";
import { type StationRow, stations } from "./stationTable.ts";

/** How far a station's tide is believed. */
export const MAX_STATION_KM = 120;
/** A little less than a degree of latitude, so that no station within reach is passed over. */
const KM_PER_DEG = 110;
const EXACT_KM_PER_DEG = (EARTH_RADIUS_M * DEG) / 1000;

export function noaaCovers(lon: number, lat: number, table: readonly StationRow[] = stations()): boolean {
  return table.some(
    ([, stationLat, stationLon]) =>
      Math.abs(stationLat - lat) <= MAX_STATION_KM / KM_PER_DEG &&
      haversine(lat, lon, stationLat, stationLon) <= MAX_STATION_KM * 1000,
  );
}

/** Whether a boat that moves is within reach of a station. The table is read only once she may have crossed its edge. */
export class CoverWatch {
  private known: (LatLon & { readonly covers: boolean; readonly sameWithinM: number }) | null = null;

  covers(lon: number, lat: number): boolean {
    const { known } = this;
    if (known && haversine(known.lat, known.lon, lat, lon) < known.sameWithinM) return known.covers;
    const [nearest] = nearestStations(lon, lat, 1);
    const beyondM = ((nearest?.km ?? Number.POSITIVE_INFINITY) - MAX_STATION_KM) * 1000;
    this.known = { lat, lon, covers: beyondM <= 0, sameWithinM: Math.abs(beyondM) };
    return beyondM <= 0;
  }
}

export interface NearStation {
  readonly row: StationRow;
  /** The great-circle distance. */
  readonly km: number;
}

/** The nearest stations, nearest first; of equally near ones the first of the table comes first. */
export function nearestStations(
  lon: number,
  lat: number,
  count: number,
  table: readonly StationRow[] = stations(),
): readonly NearStation[] {
  const near: NearStation[] = [];
  let reach = Number.POSITIVE_INFINITY;
  for (const row of table) {
    // No station is nearer than its latitude.
    if (Math.abs(row[1] - lat) * EXACT_KM_PER_DEG > reach) continue;
    const km = haversine(lat, lon, row[1], row[2]) / 1000;
    if (km >= reach) continue;
    insertInOrder(near, { row, km }, (station) => station.km, count);
    if (near.length === count) reach = near.at(-1)?.km ?? reach;
  }
  return near;
}

/** Puts an item behind every one that is not greater, and drops what is too many. */
export function insertInOrder<Item>(list: Item[], item: Item, sizeOf: (item: Item) => number, most: number): void {
  let at = list.length;
  const size = sizeOf(item);
  while (at > 0 && sizeOf(list[at - 1] as Item) > size) at -= 1;
  list.splice(at, 0, item);
  if (list.length > most) list.pop();
}
