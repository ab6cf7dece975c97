// A line through recorded positions: as few points as look the same, with breaks where nothing was recorded.

import { metresPerDegLat, metresPerDegLon } from "../../src/geo.ts";
import type { TrackFix } from "../../src/track/trackFix.ts";
import type { TrailDrawing } from "../../storage/tracks/trailClient.ts";

/** Without a position for so long, the way in between is not known. */
const BREAK_MS = 300_000;
/** How far a point that is left out may lie off the line. */
const TOLERANCE_M = 1.5;

/** A thinned piece of the line. */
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
  for (const [i, { lat, lon }] of fixes.entries()) {
    x[i] = lon * east;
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
  for (const [i, { t, lat, lon }] of fixes.entries()) {
    if (kept[i] === 0) continue;
    if (starts.has(i)) breaks.push(at);
    xyt.set([lon, lat, t], 3 * at);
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

/** Joins thinned pieces, in the order of their times, into one line between two times. */
export function drawTrail(pieces: readonly TrailPiece[], from: number, to: number, isCut = false): TrailDrawing {
  // Beside the points of the pieces, one where the line enters the time and one where it leaves.
  const xyt = new Float64Array(pieces.reduce((sum, piece) => sum + piece.xyt.length, 6));
  const breaks: number[] = [];
  let end = 0;
  const put = (lon: number, lat: number, t: number, isStart: boolean) => {
    if (isStart || end === 0) breaks.push(end / 3);
    xyt.set([lon, lat, t], end);
    end += 3;
  };
  let [lastLon, lastLat, lastT] = [0, 0, Number.NEGATIVE_INFINITY];
  for (const piece of pieces) {
    let nextBreak = 0;
    for (let i = 0; i < piece.xyt.length; i += 3) {
      const [lon, lat, t] = [piece.xyt[i] as number, piece.xyt[i + 1] as number, piece.xyt[i + 2] as number];
      const isMarked = piece.breaks[nextBreak] === i / 3;
      if (isMarked) nextBreak += 1;
      // A stretch may go on from one piece into the next.
      const isStart = isMarked && (i > 0 || t - lastT > BREAK_MS);
      for (const edge of [from, to]) {
        if (isStart || !(lastT < edge && t > edge)) continue;
        const share = (edge - lastT) / (t - lastT);
        put(lastLon + share * (lon - lastLon), lastLat + share * (lat - lastLat), edge, false);
      }
      if (t >= from && t <= to) put(lon, lat, t, isStart);
      [lastLon, lastLat, lastT] = [lon, lat, t];
    }
  }
  return { xyt: xyt.slice(0, end), breaks: Uint32Array.from(breaks), isCut };
}
