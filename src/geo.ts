// Positions, angles, boxes and grids. Angles in degrees, distances in metres; every function is pure.
import { isRecord } from "./json.ts";

export interface LatLon {
  readonly lat: number;
  readonly lon: number;
}

/** A vector on the ground, in metres. */
export interface Offset {
  readonly east: number;
  readonly north: number;
}

/**
 * West, south, east, north. Normalised, west lies in [-180, 180) and east is west plus the width, so that a box across
 * the antimeridian has an east above 180.
 */
export type Bbox = readonly [west: number, south: number, east: number, north: number];

/** Columns evenly spaced in longitude from the west, rows in the Mercator ordinate from the north; cells row by row. */
export interface Grid {
  readonly bbox: Bbox;
  readonly width: number;
  readonly height: number;
}

/** A grid whose cells are about as wide as high. */
export interface MapGrid extends Grid {
  /** Metres. */
  readonly cellSize: number;
}

export const DEG = Math.PI / 180;
/** Where the Web Mercator square ends. */
export const MERC_MAX_LAT = 85.0511287798066;
export const EARTH_RADIUS_M = 6371e3;

/** Whether both are numbers on the globe, the bounds included. */
export function validLatLon(lat: unknown, lon: unknown): boolean {
  return typeof lat === "number" && typeof lon === "number" && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;
}

/** A place on the globe, out of anything. */
export function parsePlace(value: unknown): LatLon | undefined {
  if (!isRecord(value)) return undefined;
  const { lat, lon } = value;
  return typeof lat === "number" && typeof lon === "number" && validLatLon(lat, lon) ? { lat, lon } : undefined;
}

// The scale of a degree

export function metresPerDegLat(lat: number): number {
  const phi = lat * DEG;
  return 111132.92 - 559.82 * Math.cos(2 * phi) + 1.175 * Math.cos(4 * phi);
}

export function metresPerDegLon(lat: number): number {
  const phi = lat * DEG;
  return 111412.84 * Math.cos(phi) - 93.5 * Math.cos(3 * phi);
}

// Web Mercator

/** 0 at 180° W to 1 at 180° E, not wrapped. */
export function mercX(lon: number): number {
  return (lon + 180) / 360;
}

/** 0 at the north edge to 1 at the south edge; latitudes beyond an edge count as on it. */
export function mercY(lat: number): number {
  const clamped = Math.max(-MERC_MAX_LAT, Math.min(MERC_MAX_LAT, lat));
  return (1 - Math.asinh(Math.tan(clamped * DEG)) / Math.PI) / 2;
}

export function lonOfMercX(x: number): number {
  return 360 * x - 180;
}

export function latOfMercY(y: number): number {
  return Math.atan(Math.sinh(Math.PI * (1 - 2 * y))) / DEG;
}

export function tileBoundsAt(z: number, x: number, y: number): Bbox {
  const n = 2 ** z;
  return [(x / n) * 360 - 180, latOfMercY((y + 1) / n), ((x + 1) / n) * 360 - 180, latOfMercY(y / n)];
}

/** The Mercator ordinate in radians, not clamped: infinite at the poles. */
export function lat2mercY(lat: number): number {
  return Math.log(Math.tan(Math.PI / 4 + (lat * DEG) / 2));
}

export function mercY2lat(ordinate: number): number {
  return (2 * Math.atan(Math.exp(ordinate)) - Math.PI / 2) / DEG;
}

/** On the ground, for a map whose whole world is 512 pixels wide at zoom 0. */
export function metresPerPx(lat: number, zoom: number): number {
  return (2 * Math.PI * EARTH_RADIUS_M * Math.cos(lat * DEG)) / (512 * 2 ** zoom);
}

// Longitudes across the antimeridian

/** x modulo n, in [0, n). */
export function wrap(x: number, n: number): number {
  return ((x % n) + n) % n;
}

/** Folded into [-180, 180). */
export function wrapLon(lon: number): number {
  return lon >= -180 && lon < 180 ? lon : wrap(lon + 180, 360) - 180;
}

export function deltaLon(from: number, to: number): number {
  return wrapLon(to - from);
}

/** The whole turns, in degrees, that bring a longitude to the first value at or east of `west`. */
export function lonShift(lon: number, west: number): number {
  return 360 * Math.ceil((west - lon) / 360);
}

/** The longitude in [west, west + 360). */
export function unwrapLon(lon: number, west: number): number {
  return lon + lonShift(lon, west);
}

// Boxes

/** Throws a range error for a box that is not finite, or whose east lies more than a turn west of its west. */
export function normalizeBbox(box: Bbox): Bbox {
  const [w, s, e, n] = box;
  if (!box.every(Number.isFinite)) throw new RangeError(`bbox not finite: [${box.join(", ")}]`);
  const width = e < w ? e - w + 360 : e - w;
  if (width >= 360) return [-180, s, 180, n];
  if (width < 0) throw new RangeError(`bbox spans less than nothing: [${box.join(", ")}]`);
  const west = wrapLon(w);
  return [west, s, west + width, n];
}

/** Both edges count as inside. */
export function lonInBbox(lon: number, box: Bbox): boolean {
  return unwrapLon(lon, box[0]) <= box[2];
}

/** Whether they share an area; boxes that only touch do not. */
export function bboxIntersects(a: Bbox, b: Bbox): boolean {
  if (!(a[1] < b[3] && a[3] > b[1])) return false;
  const shift = lonShift(b[0], a[0]);
  const east = b[2] + shift;
  return (b[0] + shift < a[2] && east > a[0]) || east - 360 > a[0];
}

export function bboxCovers(outer: Bbox, inner: Bbox): boolean {
  if (!(outer[1] <= inner[1] && outer[3] >= inner[3])) return false;
  return outer[2] - outer[0] >= 360 || inner[2] + lonShift(inner[0], outer[0]) <= outer[2];
}

/** Whether the boxes together cover the inner one. */
export function bboxesCover(outers: readonly Bbox[], inner: Bbox): boolean {
  if (outers.some((outer) => bboxCovers(outer, inner))) return true;
  const [west, south, east, north] = inner;
  const near = outers.filter((outer) => bboxIntersects(outer, inner));
  const edges = (from: number, to: number, all: readonly number[]) => [
    from,
    ...new Set(all.filter((edge) => edge > from && edge < to).sort((a, b) => a - b)),
    to,
  ];
  const lons = edges(
    west,
    east,
    near.flatMap(([w, , e]) => [unwrapLon(w, west), unwrapLon(e, west)]),
  );
  const lats = edges(
    south,
    north,
    near.flatMap(([, s, , n]) => [s, n]),
  );
  // Between two edges a piece lies in a box wholly or not at all.
  return lats.slice(1).every((n, row) =>
    lons.slice(1).every((e, column) => {
      const piece: Bbox = [lons[column] ?? e, lats[row] ?? n, e, n];
      return near.some((outer) => bboxCovers(outer, piece));
    }),
  );
}

/** The box grown by a distance on every side, on the scale of its middle latitude. */
export function padBbox(box: Bbox, distance: number): Bbox {
  const [w, s, e, n] = normalizeBbox(box);
  const middle = (s + n) / 2;
  const dLat = distance / metresPerDegLat(middle);
  const dLon = distance / metresPerDegLon(middle);
  return normalizeBbox([w - dLon, s - dLat, e + dLon, n + dLat]);
}

/** Whether one of the boxes that a data set covers holds the place. Without a list it covers all, with an empty one nothing. */
export function seesAt(seen: readonly Bbox[] | null | undefined, lon: number, lat: number): boolean {
  return !seen || seen.some((box) => box[1] <= lat && lat <= box[3] && lonInBbox(lon, box));
}

// Grids

export function gridKey(grid: Grid): string {
  return `${grid.bbox.join(",")}|${grid.width}x${grid.height}`;
}

/** Fractional and unbounded: a place outside the box gives values below 0, or at or above the grid's size. */
export function lonLatToCell(grid: Grid, lon: number, lat: number): { col: number; row: number } {
  const [w, s, e, n] = grid.bbox;
  const north = lat2mercY(n);
  return {
    col: ((unwrapLon(lon, (w + e) / 2 - 180) - w) / (e - w)) * grid.width,
    row: ((north - lat2mercY(lat)) / (north - lat2mercY(s))) * grid.height,
  };
}

export function inGrid(
  { width, height }: Pick<Grid, "width" | "height">,
  { col, row }: { readonly col: number; readonly row: number },
): boolean {
  return col >= 0 && row >= 0 && col < width && row < height;
}

/** The index of the cell that holds the place, or -1 outside the grid. */
export function cellIndexAt(grid: Grid, lon: number, lat: number): number {
  const cell = lonLatToCell(grid, lon, lat);
  return inGrid(grid, cell) ? Math.floor(cell.row) * grid.width + Math.floor(cell.col) : -1;
}

// Angles

/** Folded into [0, 360), never a negative zero. */
export function wrap360(degrees: number): number {
  // The remainder of a division is slow, and most angles need none.
  if (degrees >= 0 && degrees < 360) return degrees + 0;
  const rest = degrees % 360;
  const folded = rest < 0 ? rest + 360 : rest;
  return folded === 360 ? 0 : folded + 0;
}

/** Folded into [-180, 180). */
export function signedDeg(degrees: number): number {
  return wrap360(degrees + 180) - 180;
}

/** The direction of a vector, clockwise from north; 0 for the zero vector. */
export function compassDeg(east: number, north: number): number {
  // Adding 0 clears the sign of a zero, which would turn the zero vector to the south.
  return wrap360((Math.atan2(east + 0, north + 0) * 180) / Math.PI);
}

/** Nothing when no direction stands out: an empty list, or angles that cancel. */
export function circularMeanDeg(angles: Iterable<number>): number | undefined {
  let x = 0;
  let y = 0;
  for (const angle of angles) {
    x += Math.sin(angle * DEG);
    y += Math.cos(angle * DEG);
  }
  return Math.hypot(x, y) > 1e-9 ? wrap360(Math.atan2(x, y) / DEG) : undefined;
}

// Distances and local offsets. Which latitude sets the scale differs, and each function keeps its own.

/** The great-circle distance. */
export function haversine(aLat: number, aLon: number, bLat: number, bLon: number): number {
  const sinLat = Math.sin(((bLat - aLat) * DEG) / 2);
  const sinLon = Math.sin(((bLon - aLon) * DEG) / 2);
  const h = sinLat * sinLat + Math.cos(aLat * DEG) * Math.cos(bLat * DEG) * sinLon * sinLon;
  return 2 * EARTH_RADIUS_M * Math.asin(Math.min(1, Math.sqrt(h)));
}

export function distanceM(a: LatLon, b: LatLon): number {
  return haversine(a.lat, a.lon, b.lat, b.lon);
}

/** The direction in which the great circle from the first place to the second begins. */
export function bearing(fromLat: number, fromLon: number, toLat: number, toLon: number): number {
  const from = fromLat * DEG;
  const to = toLat * DEG;
  const turn = (toLon - fromLon) * DEG;
  return compassDeg(
    Math.sin(turn) * Math.cos(to),
    Math.cos(from) * Math.sin(to) - Math.sin(from) * Math.cos(to) * Math.cos(turn),
  );
}

/** East and north of `point` from `origin`, on the scale of the origin's latitude. */
export function metresFrom(origin: LatLon, point: LatLon): [east: number, north: number] {
  return [
    deltaLon(origin.lon, point.lon) * metresPerDegLon(origin.lat),
    (point.lat - origin.lat) * metresPerDegLat(origin.lat),
  ];
}

/** On the scale of the mean latitude of the two. */
export function localOffsetM(from: LatLon, to: LatLon): Offset {
  const middle = (from.lat + to.lat) / 2;
  return {
    east: deltaLon(from.lon, to.lon) * metresPerDegLon(middle),
    north: (to.lat - from.lat) * metresPerDegLat(middle),
  };
}

/** On the scale of the starting latitude; the longitude is not wrapped. */
export function localDestination(lat: number, lon: number, distance: number, bearingDeg: number): LatLon {
  const direction = bearingDeg * DEG;
  return {
    lat: lat + (distance * Math.cos(direction)) / metresPerDegLat(lat),
    lon: lon + (distance * Math.sin(direction)) / metresPerDegLon(lat),
  };
}

/** On the scale of the point's latitude; the longitude is not wrapped. */
export function offsetMetres(point: LatLon, east: number, north: number): LatLon {
  return {
    lon: point.lon + east / metresPerDegLon(point.lat),
    lat: point.lat + north / metresPerDegLat(point.lat),
  };
}
