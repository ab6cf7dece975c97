// Where the boat is along a followed route: the next waypoint, how to steer, how far, and when she arrives.
import {
  bearing,
  deltaLon,
  distanceM,
  type LatLon,
  lat2mercY,
  mercY2lat,
  metresFrom,
  metresPerDegLat,
  metresPerDegLon,
  wrap,
  wrapLon,
} from "../geo.ts";
import { magneticDeclination } from "../position/magnetic/wmm.ts";
import { KNOT_MPS } from "../units.ts";
import { type ActivePath, activePath, legPath, lengthOf, pathLength } from "./activePath.ts";
import type { Plan, RouteStop } from "./planRecord.ts";

/** This near to a leg's end its stop counts as reached. */
export const ARRIVAL_RADIUS_M = 90;

/** Pieces of a few metres, as found ways end in, do not tell where a way leads. */
const LAST_STRETCH_M = 200;

export interface LegProjection {
  /** The active point at the leg's end. */
  readonly index: number;
  readonly path: readonly LatLon[];
  /** Of the path: the end of the nearest piece. */
  readonly vertex: number;
  /** Along that piece: below 0 before its start, above 1 past its end. */
  readonly t: number;
  readonly distanceM: number;
  /** Positive to starboard of the leg. */
  readonly xteM: number;
  readonly projection: LatLon;
}

export interface RouteReadout {
  readonly index: number;
  readonly point: RouteStop;
  /** The vertex steered for. */
  readonly aim: LatLon;
  readonly bearingT: number;
  /** Null where the magnetic model tells nothing. */
  readonly bearingM: number | null;
  readonly distM: number;
  readonly xteM: number | null;
  /** Wall ms. */
  readonly etaMs: number | null;
  readonly remainingM: number;
  readonly speedMps: number | null;
  /** "made": good along the leg. */
  readonly speedKind: "made" | "planning" | null;
  readonly endEtaMs: number | null;
  readonly lastStop: boolean;
}

/** East and north, metres a second. */
export interface GroundVelocity {
  readonly ve: number;
  readonly vn: number;
}

type PieceProjection = Omit<LegProjection, "index" | "path">;

function projectOnPiece(path: readonly LatLon[], vertex: number, position: LatLon): PieceProjection {
  const [a, b] = [path[vertex - 1] as LatLon, path[vertex] as LatLon];
  // On the scale of the boat's own place, where the distance is wanted exactly.
  const [ax, ay] = metresFrom(position, a);
  const [bx, by] = metresFrom(position, b);
  const [dx, dy] = [bx - ax, by - ay];
  const length = Math.hypot(dx, dy);
  const t = length === 0 ? 0 : -(ax * dx + ay * dy) / (length * length);
  const held = Math.min(1, Math.max(0, t));
  return {
    vertex,
    t,
    distanceM: Math.hypot(ax + held * dx, ay + held * dy),
    xteM: length === 0 ? 0 : (ax * dy - ay * dx) / -length,
    projection: pointBetween(a, b, held),
  };
}

/** On a straight line of the Mercator chart. */
function pointBetween(a: LatLon, b: LatLon, t: number): LatLon {
  if (t <= 0) return a;
  if (t >= 1) return b;
  const [from, to] = [lat2mercY(a.lat), lat2mercY(b.lat)];
  return { lat: mercY2lat(from + (to - from) * t), lon: wrapLon(a.lon + deltaLon(a.lon, b.lon) * t) };
}

function projectOnPath(path: readonly LatLon[], position: LatLon): PieceProjection | undefined {
  const [first] = path;
  if (!first || path.length < 2) return undefined;
  // A way may have thousands of pieces: all that is told of the nearest one is worked out once.
  const perLon = metresPerDegLon(position.lat);
  const perLat = metresPerDegLat(position.lat);
  let nearest = 1;
  let least = Number.POSITIVE_INFINITY;
  let ax = deltaLon(position.lon, first.lon) * perLon;
  let ay = (first.lat - position.lat) * perLat;
  for (let vertex = 1; vertex < path.length; vertex++) {
    const { lat, lon } = path[vertex] as LatLon;
    const bx = deltaLon(position.lon, lon) * perLon;
    const by = (lat - position.lat) * perLat;
    const [dx, dy] = [bx - ax, by - ay];
    const length2 = dx * dx + dy * dy;
    const along = length2 === 0 ? 0 : Math.min(1, Math.max(0, -(ax * dx + ay * dy) / length2));
    const x = ax + along * dx;
    const y = ay + along * dy;
    const away2 = x * x + y * y;
    if (away2 < least) [nearest, least] = [vertex, away2];
    [ax, ay] = [bx, by];
  }
  return projectOnPiece(path, nearest, position);
}

/** The leg into an active point. */
export function projectOnLeg(active: ActivePath, index: number, position: LatLon): LegProjection | undefined {
  const path = legPath(active, index);
  const on = projectOnPath(path, position);
  return on && { ...on, index, path };
}

/** Metres from where she is beside the leg to its end. */
export function leftM(on: LegProjection | undefined): number {
  return on ? lengthOf([on.projection, ...on.path.slice(on.vertex)]) : 0;
}

/** She has the leg's end behind her, seen along its last stretch. */
export function isPast(on: LegProjection | undefined, position: LatLon): boolean {
  if (!on || leftM(on) > LAST_STRETCH_M) return false;
  const end = on.path.at(-1) as LatLon;
  return projectOnPiece([lastStretch(on.path), end], 1, position).t >= 1;
}

/** Where it begins. */
function lastStretch(path: readonly LatLon[]): LatLon {
  let stretchM = LAST_STRETCH_M;
  for (let i = path.length - 1; i > 0; i--) {
    const [a, b] = [path[i - 1] as LatLon, path[i] as LatLon];
    const pieceM = distanceM(a, b);
    if (pieceM >= stretchM) return pointBetween(b, a, stretchM / pieceM);
    stretchM -= pieceM;
  }
  return path[0] as LatLon;
}

/** Of several that are as near, the first. */
export function nearestLeg(source: Plan | ActivePath, position: LatLon): LegProjection | undefined {
  const active = "graph" in source ? activePath(source) : source;
  let best: LegProjection | undefined;
  for (let index = 1; index < active.points.length; index++) {
    const on = projectOnLeg(active, index, position);
    if (on && (!best || on.distanceM < best.distanceM)) best = on;
  }
  return best;
}

/** A piece whose end is as good as reached is steered past: the next vertex gives a steadier course. */
const AIM_PAST_M = 20;

function aimOf({ path, vertex, t }: LegProjection, position: LatLon): LatLon {
  let aim = vertex;
  if (t > 1 && aim < path.length - 1) aim += 1;
  while (aim < path.length - 1 && distanceM(position, path[aim] as LatLon) < AIM_PAST_M) aim += 1;
  return path[aim] as LatLon;
}

type Times = Pick<RouteReadout, "speedMps" | "speedKind" | "etaMs" | "endEtaMs">;

const NO_TIMES: Times = { speedMps: null, speedKind: null, etaMs: null, endEtaMs: null };

export interface Underway {
  readonly position: LatLon;
  /** Wall ms. */
  readonly now: number;
  readonly ground: GroundVelocity | null;
  readonly planningSpeedMps: number | null;
}

/** On the leg into an active point. Nothing for a plan without waypoints. */
export function routeProgress(
  plan: Plan,
  leg: number,
  { position, now, ground, planningSpeedMps }: Underway,
): RouteReadout | undefined {
  const active = activePath(plan);
  const on = projectOnLeg(active, leg, position);
  const index = on?.index ?? 0;
  const point = active.points[index];
  if (!point) return undefined;
  const aim = on ? aimOf(on, position) : point;
  const bearingT = bearing(position.lat, position.lon, aim.lat, aim.lon);
  const declination = magneticDeclination(position.lat, position.lon, new Date(now));

  // Past the end of the route she has to come back.
  const isStraight = !on || isPast(on, position);
  const isBefore = on?.vertex === 1 && on.t < 0;
  const distM = isStraight ? distanceM(position, point) : leftM(on) + (isBefore ? on.distanceM : 0);
  const after = pathLength(active, index);
  const remainingM = distM + after;

  const times = (): Times => {
    if (!ground) return NO_TIMES;
    const speed = Math.hypot(ground.ve, ground.vn);
    if (speed >= KNOT_MPS) {
      const [a, b] = on ? [on.path[on.vertex - 1] as LatLon, on.path[on.vertex] as LatLon] : [position, point];
      const isBeside = !isStraight && on.t >= 0 && on.t <= 1;
      const course = ((isBeside ? bearing(a.lat, a.lon, b.lat, b.lon) : bearingT) * Math.PI) / 180;
      const speedMps = ground.ve * Math.sin(course) + ground.vn * Math.cos(course);
      const etaMs = speedMps >= KNOT_MPS ? now + (distM / speedMps) * 1000 : null;
      return { speedMps, speedKind: "made", etaMs, endEtaMs: etaMs === null ? null : etaMs + (after / speed) * 1000 };
    }
    if (planningSpeedMps === null || planningSpeedMps <= 0) return NO_TIMES;
    const at = (metres: number) => now + (metres / planningSpeedMps) * 1000;
    return { speedMps: planningSpeedMps, speedKind: "planning", etaMs: at(distM), endEtaMs: at(remainingM) };
  };
  return {
    index,
    point,
    aim,
    bearingT,
    bearingM: declination.ok ? wrap(bearingT - declination.deg, 360) : null,
    distM,
    xteM: on ? Math.sign(on.xteM) * on.distanceM : null,
    remainingM,
    lastStop: index === active.points.length - 1,
    ...times(),
  };
}
