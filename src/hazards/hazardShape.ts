// A charted hazard in metres about a fix: where it is nearest, and whether the fix lies in it.
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import { compassDeg, deltaLon, type LatLon, metresPerDegLat, metresPerDegLon } from "../geo.ts";
import type { Ring } from "../rings.ts";

export interface HazardFix extends LatLon {
  /** Metres. */
  readonly accuracy: number | null;
}

export interface HazardShape {
  /** Four numbers a segment: x and y of its ends, metres east and north of the fix. A point has one of no length. */
  readonly segs: Float64Array;
  readonly rings: readonly AreaRing[];
}

/** The segments of one ring. An outline begins a new area, the holes follow. */
interface AreaRing {
  readonly from: number;
  readonly to: number;
  readonly outline: boolean;
}

/** The box of all vertices. Across the antimeridian an edge lies beyond 180. */
export interface HazardExtent {
  readonly west: number;
  readonly south: number;
  readonly east: number;
  readonly north: number;
}

interface Drawing {
  /** Like the shape's, in degrees, the longitudes as they lie from the first one. */
  readonly segs: Float64Array;
  readonly rings: readonly AreaRing[];
}

// Most hazards never come near enough to be drawn: their box is made without it. Each read of the chart makes new records
// of the same lines and areas, so both are kept by these.
const extents = new WeakMap<object, HazardExtent>();
const drawings = new WeakMap<object, Drawing>();

const keyOf = (hazard: ChartedHazard): object => hazard.geometry?.coordinates ?? hazard;

export function hazardExtent(hazard: ChartedHazard): HazardExtent {
  const key = keyOf(hazard);
  let extent = extents.get(key);
  if (!extent) {
    extent = measure(hazard);
    extents.set(key, extent);
  }
  return extent;
}

function drawingOf(hazard: ChartedHazard): Drawing {
  const key = keyOf(hazard);
  let drawing = drawings.get(key);
  if (!drawing) {
    drawing = draw(hazard);
    drawings.set(key, drawing);
  }
  return drawing;
}

interface Stroke {
  readonly points: Ring;
  /** Of an area: it runs back to its first point. */
  readonly ring: "outline" | "hole" | null;
}

function strokesOf({ geometry }: ChartedHazard): Stroke[] {
  const line = (points: Ring): Stroke => ({ points, ring: null });
  const area = (rings: readonly Ring[]): Stroke[] =>
    rings.filter(({ length }) => length > 0).map((points, i) => ({ points, ring: i === 0 ? "outline" : "hole" }));
  switch (geometry?.type) {
    case "LineString":
      return [line(geometry.coordinates)];
    case "MultiLineString":
      return geometry.coordinates.map(line);
    case "Polygon":
      return area(geometry.coordinates);
    case "MultiPolygon":
      return geometry.coordinates.flatMap(area);
    default:
      return [];
  }
}

/** The longitude that the others are unwrapped about. */
function firstLonOf(strokes: readonly Stroke[], { lon }: ChartedHazard): number {
  return strokes.find(({ points }) => points.length > 0)?.points[0]?.[0] ?? lon;
}

function measure(hazard: ChartedHazard): HazardExtent {
  const strokes = strokesOf(hazard);
  const firstLon = firstLonOf(strokes, hazard);
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { points } of strokes) {
    for (const point of points) {
      const lon = firstLon + deltaLon(firstLon, point[0]);
      const lat = point[1];
      if (lon < west) west = lon;
      if (lon > east) east = lon;
      if (lat < south) south = lat;
      if (lat > north) north = lat;
    }
  }
  if (west > east) return { west: hazard.lon, south: hazard.lat, east: hazard.lon, north: hazard.lat };
  return { west, south, east, north };
}

function draw(hazard: ChartedHazard): Drawing {
  const strokes = strokesOf(hazard);
  const firstLon = firstLonOf(strokes, hazard);
  const count = strokes.reduce((sum, { points, ring }) => sum + Math.max(0, points.length - (ring ? 0 : 1)), 0);
  if (count === 0) return { segs: Float64Array.of(hazard.lon, hazard.lat, hazard.lon, hazard.lat), rings: [] };
  const segs = new Float64Array(4 * count);
  const rings: AreaRing[] = [];
  let at = 0;
  for (const { points, ring } of strokes) {
    const from = at;
    let before = ring ? points[points.length - 1] : undefined;
    for (const point of points) {
      if (before) {
        segs[at] = firstLon + deltaLon(firstLon, before[0]);
        segs[at + 1] = before[1];
        segs[at + 2] = firstLon + deltaLon(firstLon, point[0]);
        segs[at + 3] = point[1];
        at += 4;
      }
      before = point;
    }
    if (ring) rings.push({ from, to: at, outline: ring === "outline" });
  }
  return { segs, rings };
}

/** The scale of a degree changes with the latitude: the bound must stay one. */
const BOUND = 0.99;

/** A lower bound of the distance from the fix. */
export function leastDistanceM({ west, south, east, north }: HazardExtent, { lon, lat }: LatLon): number {
  const gapLon = Math.max(0, deltaLon(lon, west)) || Math.max(0, deltaLon(east, lon));
  const gapLat = Math.max(0, south - lat, lat - north);
  const poleward = Math.min(89.9, Math.max(Math.abs(lat), Math.abs(south), Math.abs(north)));
  const x = gapLon === 0 ? 0 : gapLon * metresPerDegLon(poleward);
  const y = gapLat === 0 ? 0 : gapLat * metresPerDegLat(lat);
  return BOUND * Math.sqrt(x * x + y * y);
}

export function hazardShapeM(hazard: ChartedHazard, { lon, lat }: LatLon): HazardShape {
  const { segs: degrees, rings } = drawingOf(hazard);
  const perLon = metresPerDegLon(lat);
  const perLat = metresPerDegLat(lat);
  const firstLon = degrees[0] as number;
  const fixLon = firstLon + deltaLon(firstLon, lon);
  const segs = new Float64Array(degrees.length);
  for (let i = 0; i < segs.length; i += 2) {
    segs[i] = ((degrees[i] as number) - fixLon) * perLon;
    segs[i + 1] = ((degrees[i + 1] as number) - lat) * perLat;
  }
  return { segs, rings };
}

/** The hazard as it lies from the fix. */
export interface SeenFromFix {
  readonly shape: HazardShape;
  /** The fix lies in one of the hazard's areas. */
  readonly inArea: boolean;
  /** Metres east and north of the fix; the fix itself when it lies in an area. */
  readonly nearest: readonly [x: number, y: number];
  readonly distanceM: number;
  readonly bearingDeg: number;
}

export function fromFix(fix: LatLon, hazard: ChartedHazard): SeenFromFix {
  const shape = hazardShapeM(hazard, fix);
  const inArea = isInArea(shape);
  const nearest = inArea ? ([0, 0] as const) : nearestOnShape(shape);
  const distanceM = Math.hypot(...nearest);
  return { shape, inArea, nearest, distanceM, bearingDeg: compassDeg(...nearest) };
}

function isInArea({ segs, rings }: HazardShape): boolean {
  let inside = false;
  for (const { from, to, outline } of rings) {
    if (outline && inside) return true;
    if (outline) inside = ringHoldsFix(segs, from, to);
    else if (inside) inside = !ringHoldsFix(segs, from, to);
  }
  return inside;
}

/** The even-odd rule with a ray to the east. */
function ringHoldsFix(segs: Float64Array, from: number, to: number): boolean {
  let inside = false;
  for (let i = from; i < to; i += 4) {
    const y0 = segs[i + 1] as number;
    const y1 = segs[i + 3] as number;
    if (y0 > 0 === y1 > 0) continue;
    const x0 = segs[i] as number;
    const x1 = segs[i + 2] as number;
    if ((y0 * (x1 - x0)) / (y0 - y1) + x0 > 0) inside = !inside;
  }
  return inside;
}

function nearestOnShape({ segs }: HazardShape): readonly [x: number, y: number] {
  let least = Number.POSITIVE_INFINITY;
  let x = 0;
  let y = 0;
  for (let i = 0; i < segs.length; i += 4) {
    const x0 = segs[i] as number;
    const y0 = segs[i + 1] as number;
    const dx = (segs[i + 2] as number) - x0;
    const dy = (segs[i + 3] as number) - y0;
    const length2 = dx * dx + dy * dy;
    const along = length2 === 0 ? 0 : Math.min(1, Math.max(0, -(x0 * dx + y0 * dy) / length2));
    const px = x0 + along * dx;
    const py = y0 + along * dy;
    const distance2 = px * px + py * py;
    if (distance2 >= least) continue;
    least = distance2;
    x = px;
    y = py;
  }
  return [x, y];
}
