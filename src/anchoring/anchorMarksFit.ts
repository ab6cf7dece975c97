// The anchor as the middle of a circle through places where the boat lay back on it.
import { DEG, EARTH_RADIUS_M, type LatLon, unwrapLon, wrap360, wrapLon } from "../geo.ts";
import { isFiniteNumber } from "../numbers.ts";

export interface AnchorMarkPlace extends LatLon {
  /** Metres. */
  readonly accuracy: number;
}

/** Distances in metres. `arcDeg`: how far round the circle the marks reach. */
export type MarksFit =
  | {
      readonly ok: true;
      readonly anchor: LatLon;
      /** From the anchor to the marks. */
      readonly radius: number;
      /** From the anchor to the bow. */
      readonly rode: number;
      readonly uncertainty: number;
      readonly arcDeg: number;
      readonly n: number;
    }
  | { readonly ok: false; readonly reason: "few" | "accuracy" | "line"; readonly n: number }
  | {
      readonly ok: false;
      readonly reason: "uncertain";
      readonly uncertainty: number;
      readonly limit: number;
      readonly arcDeg: number;
      readonly n: number;
    }
  | {
      readonly ok: false;
      readonly reason: "small";
      readonly radius: number;
      readonly fromBowM: number;
      readonly n: number;
    };

type Vector = readonly [number, number, number];
type Matrix = readonly [Vector, Vector, Vector];

interface Point {
  readonly x: number;
  readonly y: number;
  readonly w: number;
}

interface Circle {
  readonly x: number;
  readonly y: number;
  readonly r: number;
}

const ITERATIONS = 100;
const DAMPING = 0.001;
const LEAST_DAMPING = 1e-12;
const MOST_DAMPING = 1e12;
const STILL_M = 1e-7;
const SINGULAR = 1e-12;

/** Nothing for a singular matrix. */
export function solve3(a: Matrix, b: Vector): Vector | null {
  const rows = a.map((row, i) => [...row, b[i] as number]);
  const scale = Math.max(...a.flat().map(Math.abs)) || 1;
  const at = (row: number, column: number) => rows[row]?.[column] ?? 0;
  for (let k = 0; k < 3; k += 1) {
    let pivot = k;
    for (let i = k + 1; i < 3; i += 1) if (Math.abs(at(i, k)) > Math.abs(at(pivot, k))) pivot = i;
    if (!(Math.abs(at(pivot, k)) >= scale * SINGULAR)) return null;
    [rows[k], rows[pivot]] = [rows[pivot] ?? [], rows[k] ?? []];
    for (let i = k + 1; i < 3; i += 1) {
      const part = at(i, k) / at(k, k);
      rows[i] = (rows[i] ?? []).map((value, column) => value - part * at(k, column));
    }
  }
  const z = at(2, 3) / at(2, 2);
  const y = (at(1, 3) - at(1, 2) * z) / at(1, 1);
  return [(at(0, 3) - at(0, 1) * y - at(0, 2) * z) / at(0, 0), y, z];
}

/** Sums w·u·uᵀ and w·u·v over the points. */
function normalEquations(
  points: readonly Point[],
  row: (point: Point) => readonly [u: Vector, v: number],
): [Matrix, Vector] {
  const m = [0, 0, 0, 0, 0, 0, 0, 0, 0];
  const v = [0, 0, 0];
  for (const point of points) {
    const [u, value] = row(point);
    for (let i = 0; i < 3; i += 1) {
      const part = point.w * (u[i] as number);
      v[i] = (v[i] as number) + part * value;
      for (let j = 0; j < 3; j += 1) m[3 * i + j] = (m[3 * i + j] as number) + part * (u[j] as number);
    }
  }
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, k = 0] = m;
  return [
    [
      [a, b, c],
      [d, e, f],
      [g, h, k],
    ],
    [v[0] ?? 0, v[1] ?? 0, v[2] ?? 0],
  ];
}

const distanceTo = ({ x, y }: Circle, point: Point): number => Math.hypot(point.x - x, point.y - y);

const cost = (circle: Circle, points: readonly Point[]): number =>
  points.reduce((sum, point) => sum + point.w * (distanceTo(circle, point) - circle.r) ** 2, 0);

/** The circle that the equation x² + y² + Dx + Ey + F = 0 fits best: a start. */
function algebraicFit(points: readonly Point[]): Circle | null {
  const [matrix, vector] = normalEquations(points, ({ x, y }) => [[x, y, 1], -(x * x + y * y)]);
  const solved = solve3(matrix, vector);
  if (!solved) return null;
  const [x, y] = [-solved[0] / 2, -solved[1] / 2];
  const squared = x * x + y * y - solved[2];
  return squared > 0 && Number.isFinite(squared) ? { x, y, r: Math.sqrt(squared) } : null;
}

/** Of the distances from the circle's line. Nothing where a point is its middle. */
function linearised(circle: Circle, points: readonly Point[]): [Matrix, Vector] | null {
  if (points.some((point) => !(distanceTo(circle, point) > 0))) return null;
  return normalEquations(points, (point) => {
    const distance = distanceTo(circle, point);
    const jacobian: Vector = [-(point.x - circle.x) / distance, -(point.y - circle.y) / distance, -1];
    return [jacobian, distance - circle.r];
  });
}

/** Levenberg and Marquardt's descent to the circle that lies nearest to the points. */
function geometricFit(start: Circle, points: readonly Point[]): Circle | null {
  let circle = start;
  let damping = DAMPING;
  let least = cost(circle, points);
  for (let i = 0; i < ITERATIONS; i += 1) {
    const equations = linearised(circle, points);
    if (!equations) return null;
    const [[[a, b, c], [d, e, f], [g, h, k]], [p, q, s]] = equations;
    const by = 1 + damping;
    const step = solve3(
      [
        [a * by, b, c],
        [d, e * by, f],
        [g, h, k * by],
      ],
      [-p, -q, -s],
    );
    if (!step) return null;
    const next = { x: circle.x + step[0], y: circle.y + step[1], r: circle.r + step[2] };
    const then = cost(next, points);
    if (then <= least) {
      circle = next;
      least = then;
      damping = Math.max(damping / 10, LEAST_DAMPING);
      if (Math.hypot(...step) < STILL_M) break;
    } else {
      damping *= 10;
      if (damping > MOST_DAMPING) break;
    }
  }
  return circle;
}

/** The largest deviation of the middle and that of the radius, together. */
function uncertaintyOf(circle: Circle, points: readonly Point[]): number | null {
  const equations = linearised(circle, points);
  if (!equations) return null;
  const [matrix] = equations;
  const [first, second, third] = [solve3(matrix, [1, 0, 0]), solve3(matrix, [0, 1, 0]), solve3(matrix, [0, 0, 1])];
  if (!first || !second || !third) return null;
  const spare = points.length - 3;
  // Marks that agree by chance do not measure better than their GPS.
  const k = Math.max(1, spare > 0 ? cost(circle, points) / spare : 1);
  const [a, b, c] = [k * first[0], k * first[1], k * second[1]];
  const middle = (a + c) / 2 + Math.hypot((a - c) / 2, b);
  return Math.sqrt(Math.max(0, middle)) + Math.sqrt(Math.max(0, k * third[2]));
}

/** What is left of the full turn beside the widest gap between marks. */
function arcOf({ x, y }: Circle, points: readonly Point[]): number {
  const angles = points.map((point) => wrap360(Math.atan2(point.y - y, point.x - x) / DEG)).sort((a, b) => a - b);
  const gaps = angles.map((angle, i) => (angles[i + 1] ?? (angles[0] ?? 0) + 360) - angle);
  return 360 - Math.max(...gaps);
}

/**
 * @param fromBowM how far aft of the bow the marks were measured
 * @param limit the largest uncertainty that an anchor may be placed with
 */
export function fitAnchorMarks(marks: readonly AnchorMarkPlace[], fromBowM: number, limit: number): MarksFit {
  const n = marks.length;
  const [first] = marks;
  if (!first || n < 3) return { ok: false, reason: "few", n };
  if (!marks.every(({ accuracy }) => isFiniteNumber(accuracy))) return { ok: false, reason: "accuracy", n };
  const lons = marks.map(({ lon }) => unwrapLon(lon, first.lon - 180));
  const lat0 = marks.reduce((sum, { lat }) => sum + lat, 0) / n;
  const lon0 = lons.reduce((sum, lon) => sum + lon, 0) / n;
  const perLat = EARTH_RADIUS_M * DEG;
  const perLon = perLat * Math.cos(lat0 * DEG);
  const points = marks.map(({ lat, accuracy }, i): Point => {
    return { x: ((lons[i] ?? lon0) - lon0) * perLon, y: (lat - lat0) * perLat, w: 1 / accuracy ** 2 };
  });

  const start = algebraicFit(points);
  const circle = start && geometricFit(start, points);
  const uncertainty = circle && uncertaintyOf(circle, points);
  if (!circle || uncertainty === null) return { ok: false, reason: "line", n };
  const arcDeg = arcOf(circle, points);
  // Not a number is uncertain too.
  if (!(uncertainty <= limit)) return { ok: false, reason: "uncertain", uncertainty, limit, arcDeg, n };
  const { r: radius } = circle;
  if (!(radius > fromBowM)) return { ok: false, reason: "small", radius, fromBowM, n };
  const anchor = { lat: lat0 + circle.y / perLat, lon: wrapLon(lon0 + circle.x / perLon) };
  return { ok: true, anchor, radius, rode: radius - fromBowM, uncertainty, arcDeg, n };
}
