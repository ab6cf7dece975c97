// A quay as a line, and how a boat would lie with her stern to it.
import { compassDeg, deltaLon, type LatLon, metresFrom, offsetMetres, wrapLon } from "../../geo.ts";

export interface QuayLine {
  readonly a: LatLon;
  readonly b: LatLon;
}

/** In metres east and north. */
interface Direction {
  readonly x: number;
  readonly y: number;
}

export interface QuayFrame {
  /** The line's middle. */
  readonly origin: LatLon;
  /** Along the line, from a to b. */
  readonly t: Direction;
  /** Off the line, to the boat's side where that is known. */
  readonly n: Direction;
}

export function quayFrame({ a, b }: QuayLine, boatSide: LatLon | null = null): QuayFrame {
  const origin = { lat: (a.lat + b.lat) / 2, lon: wrapLon(a.lon + deltaLon(a.lon, b.lon) / 2) };
  const [ax, ay] = metresFrom(origin, a);
  const [bx, by] = metresFrom(origin, b);
  const length = Math.hypot(bx - ax, by - ay) || 1;
  const t = { x: (bx - ax) / length, y: (by - ay) / length };
  const n = { x: -t.y, y: t.x };
  if (!boatSide) return { origin, t, n };
  const [sx, sy] = metresFrom(origin, boatSide);
  const isBehind = (sx - ax) * n.x + (sy - ay) * n.y < 0;
  return { origin, t, n: isBehind ? { x: -n.x, y: -n.y } : n };
}

/** How far a point lies along the line from its middle, and how far off it on the boat's side. */
export function inQuayFrame(
  { origin, t, n }: QuayFrame,
  point: LatLon,
): { readonly along: number; readonly off: number } {
  const [x, y] = metresFrom(origin, point);
  return { along: x * t.x + y * t.y, off: x * n.x + y * n.y };
}

export interface SternToPlan {
  readonly line: QuayLine;
  /** A point on the boat's side of the line. */
  readonly boatSide: LatLon | null;
  readonly beam: number;
  readonly loa: number;
  /** How far the stern stays off the line. */
  readonly sternM: number;
  /** The chain over the ground, from the bow to the anchor. */
  readonly chainM: number;
}

/** The berth as it is planned. */
export interface SternToGhost {
  readonly hull: readonly LatLon[];
  readonly stern: LatLon;
  readonly bow: LatLon;
  readonly centre: LatLon;
  readonly anchor: LatLon;
  /** The bow points away from the quay. */
  readonly headingDeg: number;
  readonly bowFromLineM: number;
  readonly anchorFromLineM: number;
}

/** The bow narrows over so many beams. */
const TAPER_BEAMS = 1.2;

/** @param shift metres along the line */
export function sternToGhost(plan: SternToPlan, shift = 0): SternToGhost {
  const { line, boatSide, beam, loa, sternM, chainM } = plan;
  const { origin, t, n } = quayFrame(line, boatSide);
  const at = (u: number, f: number): LatLon => {
    const along = shift + u;
    const { lat, lon } = offsetMetres(origin, t.x * along + n.x * f, t.y * along + n.y * f);
    return { lat, lon: wrapLon(lon) };
  };
  const half = beam / 2;
  const bowM = sternM + loa;
  const shoulderM = bowM - Math.min(loa / 2, beam * TAPER_BEAMS);
  const anchorM = bowM + Math.max(0, chainM);
  return {
    hull: [at(-half, sternM), at(half, sternM), at(half, shoulderM), at(0, bowM), at(-half, shoulderM)],
    ...{ stern: at(0, sternM), bow: at(0, bowM), centre: at(0, sternM + loa / 2), anchor: at(0, anchorM) },
    ...{ headingDeg: compassDeg(n.x, n.y), bowFromLineM: bowM, anchorFromLineM: anchorM },
  };
}
