// Which stations of currents the chart marks: the strongest, and none on another's arrow.
import { type Bbox, lonInBbox, mercX, mercY, unwrapLon } from "../../../src/geo.ts";
import type { CurrentStation, HarmonicStation } from "../../../src/tide/currents/currentStations.ts";

export const CURRENTS_MIN_ZOOM = 8;
const SPACING_PX = 64;
const WORLD_PX = 512;
/** Of the view's size, on each side. */
const BEYOND = 0.1;

/** Kept with the list. */
const orders = new WeakMap<readonly CurrentStation[], readonly CurrentStation[]>();

export function stationsInView(stations: readonly CurrentStation[], view: Bbox, zoom: number): CurrentStation[] {
  if (zoom < CURRENTS_MIN_ZOOM) return [];
  const [west, south, east, north] = view;
  const [beyondX, beyondY] = [(east - west) * BEYOND, (north - south) * BEYOND];
  const box: Bbox = [west - beyondX, south - beyondY, east + beyondX, north + beyondY];
  const scale = WORLD_PX * 2 ** zoom;
  const taken: { readonly x: number; readonly y: number }[] = [];
  // Strongest first matters here: a station that is accepted claims its place, and a weaker one
  // too close to it gives way.
  return strongestFirst(stations).filter(({ lon, lat }) => {
    if (lat < box[1] || lat > box[3] || !lonInBbox(lon, box)) return false;
    const [x, y] = [mercX(unwrapLon(lon, box[0])) * scale, mercY(lat) * scale];
    // Too close means under 64 px on both axes: 70 px across at the same height leaves room for
    // both.
    if (taken.some((other) => Math.abs(other.x - x) < SPACING_PX && Math.abs(other.y - y) < SPACING_PX)) return false;
    taken.push({ x, y });
    return true;
  });
}

function strongestFirst(stations: readonly CurrentStation[]): readonly CurrentStation[] {
  // Found by the array itself, so a list changed in place would keep its old order.
  const known = orders.get(stations);
  if (known) return known;
  // The sort works on the new array that map makes, and the caller's list stays as it was.
  const order = stations
    .map((station) => ({ station, kn: strengthOf(station) }))
    .sort((a, b) => b.kn - a.kn)
    .map(({ station }) => station);
  orders.set(stations, order);
  return order;
}

/** The fastest that it can run, about. */
function strengthOf(station: CurrentStation): number {
  if (station.kind === "subordinate") return harmonicStrength(station.ref) * Math.max(...station.ratio);
  return harmonicStrength(station);
}

/**
 * An upper bound, as if all constituents peaked together in the mean's direction: a mean of -2
 * with amplitudes 1.5 and 0.5 gives 4.
 */
const harmonicStrength = ({ cons, mean }: HarmonicStation): number =>
  cons.reduce((sum, { H }) => sum + H, Math.abs(mean));
