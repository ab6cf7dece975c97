// Where a boat is heading: her course across the view, with ticks where she will be in some minutes.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Position } from "../../../src/data/geojson.ts";
import { DEG, deltaLon, EARTH_RADIUS_M, lat2mercY, mercY2lat, metresPerPx } from "../../../src/geo.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import type { CourseSegment } from "./courseLineLayer.ts";

/** Slower, a boat's course says nothing about where she will be. */
const LEAST_SPEED_MPS = 0.15;
const MARGIN = 0.012;
const LEAST_MARGIN_M = 12;
/** Nearer, a tick would stand on the boat herself. */
const LEAST_TICK_PX = 30;

/** What follows the ticks: their labels. */
export interface MinuteTicks {
  /** The counts of minutes that are ticked at this scale. */
  pickMinutes(pxPerMinute: number): readonly [near: number, far: number];
  setTick(index: 0 | 1, segment: CourseSegment, text: string): void;
}

/** An "m" alone would be read as metres. */
export const minutesText = (minutes: number): string => durationText(minutes * 60);

/** The part of a ray from the origin that lies in a box; null where it misses it. */
export function clipRay(
  [dx, dy]: readonly [number, number],
  [west, south, east, north]: readonly [number, number, number, number],
): readonly [from: number, to: number] | null {
  let from = 0;
  let to = Number.POSITIVE_INFINITY;
  for (const [d, low, high] of [
    [dx, west, east],
    [dy, south, north],
  ] as const) {
    if (Math.abs(d) < 1e-12) {
      if (low > 0 || high < 0) return null;
      continue;
    }
    from = Math.max(from, Math.min(low / d, high / d));
    to = Math.min(to, Math.max(low / d, high / d));
  }
  return from < to ? [from, to] : null;
}

/** The line, then its ticks. `cog` in degrees, `sog` in metres a second. */
export function courseLineSegments(
  map: MapRenderer,
  lat: number,
  lon: number,
  cog: number,
  sog: number,
  labels: MinuteTicks,
): CourseSegment[] {
  // The world as the map shows it, in metres at the boat: so the line is straight on the chart.
  const scale = EARTH_RADIUS_M * Math.cos(lat * DEG);
  const pixelM = metresPerPx(lat, map.getZoom());
  const { width, height } = mapSize(map);
  const margin = Math.max(LEAST_MARGIN_M, MARGIN * Math.max(width, height) * pixelM);

  const bounds = map.getBounds();
  const span = bounds.getEast() - bounds.getWest();
  const west = span >= 360 ? -180 : deltaLon(lon, bounds.getWest());
  const origin = lat2mercY(lat);
  const box = [
    west * DEG * scale - margin,
    (lat2mercY(bounds.getSouth()) - origin) * scale - margin,
    (west + Math.min(span, 360)) * DEG * scale + margin,
    (lat2mercY(bounds.getNorth()) - origin) * scale + margin,
  ] as const;
  const [east, north] = [Math.sin(cog * DEG), Math.cos(cog * DEG)];
  const part = clipRay([east, north], box);
  if (!part) return [];

  const place = (x: number, y: number): Position => [lon + x / scale / DEG, mercY2lat(origin + y / scale)];
  const along = (distance: number) => place(distance * east, distance * north);
  const [from, to] = part;
  const segments: CourseSegment[] = [[along(from), along(to)]];
  if (!(sog > LEAST_SPEED_MPS)) return segments;
  const minutes = labels.pickMinutes((sog * 60) / pixelM);
  for (const index of [0, 1] as const) {
    const distance = sog * minutes[index] * 60;
    if (distance < Math.max(from, LEAST_TICK_PX * pixelM) || distance > to) continue;
    const [x, y] = [distance * east, distance * north];
    // To starboard.
    const tick: CourseSegment = [place(x, y), place(x + margin * north, y - margin * east)];
    segments.push(tick);
    labels.setTick(index, tick, minutesText(minutes[index]));
  }
  return segments;
}
