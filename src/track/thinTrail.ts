// Recorded positions as few points that look the same, with breaks where nothing was recorded.
import { deltaLon, metresPerDegLat, metresPerDegLon } from "../geo.ts";
import type { TrackFix } from "./trackFix.ts";

/** Without a position for so long, the way in between is not known. */
export const BREAK_MS = 300_000;
/** How far a point that is left out may lie off the line. */
const TOLERANCE_M = 1.5;

/** A thinned piece of a line. */
export interface TrailPiece {
  /** Longitude, latitude and time by turns. */
  readonly xyt: Float64Array<ArrayBuffer>;
  /** The points that begin a stretch, the first one among them. */
  readonly breaks: readonly number[];
}

/** Thins positions that are ordered by time. */
export function thinTrail(fixes: readonly Pick<TrackFix, "t" | "lat" | "lon">[], toleranceM = TOLERANCE_M): TrailPiece {
  const count = fixes.length;
  const [x, y] = [new Float64Array(count), new Float64Array(count)];
  // One scale does for the way of some hours.
  const scaleLat = fixes[0]?.lat ?? 0;
  const [east, north] = [metresPerDegLon(scaleLat), metresPerDegLat(scaleLat)];
  // Each beside the one before: over the 180° line the way does not go round the world.
  const lons = new Float64Array(count);
  for (const [i, { lat, lon }] of fixes.entries()) {
    const before = i > 0 ? (lons[i - 1] ?? lon) : lon;
    lons[i] = besideLon(lon, before);
    x[i] = (lons[i] as number) * east;
    y[i] = lat * north;
  }
  const kept = new Uint8Array(count);
  const starts = new Set<number>();
  for (let start = 0; start < count; ) {
    let end = start;
    while (end + 1 < count && (fixes[end + 1]?.t ?? 0) - (fixes[end]?.t ?? 0) <= BREAK_MS) end += 1;
    keepCorners(x, y, start, end, toleranceM, kept);
    starts.add(start);
    start = end + 1;
  }
  const xyt = new Float64Array(3 * kept.reduce((sum, one) => sum + one, 0));
  const breaks: number[] = [];
  let at = 0;
  for (const [i, { t, lat }] of fixes.entries()) {
    if (kept[i] === 0) continue;
    if (starts.has(i)) breaks.push(at);
    xyt.set([lons[i] as number, lat, t], 3 * at);
    at += 1;
  }
  return { xyt, breaks };
}

/** Between two kept points the one farthest off the line is kept, until none is too far. */
function keepCorners(
  x: Float64Array,
  y: Float64Array,
  first: number,
  last: number,
  toleranceM: number,
  kept: Uint8Array,
): void {
  kept[first] = 1;
  kept[last] = 1;
  const open = [first, last];
  while (open.length > 0) {
    const to = open.pop() as number;
    const from = open.pop() as number;
    const [x0, y0] = [x[from] as number, y[from] as number];
    const [dx, dy] = [(x[to] as number) - x0, (y[to] as number) - y0];
    const length2 = dx * dx + dy * dy;
    let worst = toleranceM * toleranceM;
    let corner = -1;
    for (let i = from + 1; i < to; i += 1) {
      const [px, py] = [(x[i] as number) - x0, (y[i] as number) - y0];
      const along = length2 > 0 ? Math.min(1, Math.max(0, (px * dx + py * dy) / length2)) : 0;
      const [offX, offY] = [px - along * dx, py - along * dy];
      const off2 = offX * offX + offY * offY;
      if (off2 <= worst) continue;
      worst = off2;
      corner = i;
    }
    if (corner < 0) continue;
    kept[corner] = 1;
    open.push(from, corner, corner, to);
  }
}

/** The same meridian, named so that it lies beside another. One that does so already keeps its number. */
export const besideLon = (lon: number, other: number): number =>
  Math.abs(lon - other) <= 180 ? lon : other + deltaLon(other, lon);
