// Which leg of a followed route the boat is on. Out and home lead the same way: what was reached has to be remembered.
import { distanceM, type LatLon, offsetMetres } from "../geo.ts";
import { KNOT_MPS } from "../units.ts";
import { type ActivePath, lengthOf } from "./activePath.ts";
import { ARRIVAL_RADIUS_M, type GroundVelocity, type LegProjection, projectOnLeg } from "./routeProgress.ts";

/** So far along another leg is no swing round the anchor and no turn for a lost hat. */
const SAILED_M = 500;
const SOON_S = 10;

export interface SailedLeg {
  /** Ids of its ends. */
  readonly from: string;
  readonly to: string;
  /** Where she was when she last made way along it. */
  readonly at: LatLon;
}

/** The active point at the leg's end; 0 where the way no longer has it. */
export function legEnd({ points }: ActivePath, { from, to }: Pick<SailedLeg, "from" | "to">): number {
  const start = points.findIndex(({ id }) => id === from);
  if (start >= 0 && start < points.length - 1) return start + 1;
  return Math.max(
    0,
    points.findIndex(({ id }) => id === to),
  );
}

/** `end` counts the active points. */
export function legTo(active: ActivePath, end: number, at: LatLon): SailedLeg | null {
  const [from, to] = [active.points[end - 1], active.points[end]];
  return from && to ? { from: from.id, to: to.id, at } : null;
}

/** Never an earlier leg than before. Null for a way without legs. */
export function sailedLeg(
  active: ActivePath,
  position: LatLon,
  before: SailedLeg | null,
  ground: GroundVelocity | null = null,
): SailedLeg | null {
  const last = active.points.length - 1;
  const kept = before ? legEnd(active, before) : 0;
  let { end, at } = before && kept > 0 ? sailedOn(active, position, kept, before.at) : begun(active, position, ground);
  let from = before?.at ?? position;
  while (end < last && isReached(active, end, from, position)) {
    end += 1;
    at = from = position;
  }
  return legTo(active, end, at);
}

interface Sailed {
  readonly end: number;
  readonly at: LatLon;
}

const awayM = (active: ActivePath, end: number, position: LatLon): number =>
  projectOnLeg(active, end, position)?.distanceM ?? Number.POSITIVE_INFINITY;

/**
 * Near its first waypoint she begins there, wherever else it leads past; else on the nearest leg. Of several, as out and
 * home, that is the one along which she makes way.
 */
function begun(active: ActivePath, position: LatLon, ground: GroundVelocity | null): Sailed {
  const [first] = active.points;
  if (!first || distanceM(position, first) <= SAILED_M) return { end: 1, at: position };
  const away = active.legs.map((_, i) => awayM(active, i + 1, position));
  const near = Math.min(...away) + ARRIVAL_RADIUS_M;
  const ends = away.flatMap((metres, i) => (metres <= near ? [i + 1] : []));
  const { ve, vn } = ground ?? { ve: 0, vn: 0 };
  // Slower, she may only swing.
  const soon = Math.hypot(ve, vn) >= KNOT_MPS ? offsetMetres(position, ve * SOON_S, vn * SOON_S) : position;
  const sailed = ends.find(
    (end) => alongM(projectOnLeg(active, end, soon)) > alongM(projectOnLeg(active, end, position)),
  );
  return { end: sailed ?? ends[0] ?? 1, at: position };
}

/** She turned before the waypoint, or left it aside: then she makes way along a later leg, and none along this one. */
function sailedOn(active: ActivePath, position: LatLon, end: number, at: LatLon): Sailed {
  const movedM = distanceM(at, position);
  const isAlong = (leg: number) => {
    const [was, is] = [at, position].map((place) => alongM(projectOnLeg(active, leg, place)));
    return (is ?? 0) - (was ?? 0) >= movedM / 2;
  };
  if (isAlong(end)) return { end, at: position };
  if (movedM < SAILED_M) return { end, at };
  const near = awayM(active, end, position) + ARRIVAL_RADIUS_M;
  for (let later = end + 1; later < active.points.length; later++) {
    if (awayM(active, later, position) <= near && isAlong(later)) return { end: later, at: position };
  }
  return { end, at };
}

/** Metres from the leg's start to where she is beside it. */
function alongM(on: LegProjection | undefined): number {
  return on ? lengthOf([...on.path.slice(0, on.vertex), on.projection]) : 0;
}

/** She is there, or has just come past it: whoever is sent back to a waypoint is not past it yet. */
function isReached(active: ActivePath, end: number, from: LatLon, position: LatLon): boolean {
  const stop = active.points[end];
  if (!stop) return false;
  const awayM = distanceM(position, stop);
  if (awayM <= ARRIVAL_RADIUS_M) return true;
  return awayM <= SAILED_M && isPast(projectOnLeg(active, end, position)) && !isPast(projectOnLeg(active, end, from));
}

const isPast = (on: LegProjection | undefined): boolean =>
  on !== undefined && on.vertex === on.path.length - 1 && on.t >= 1;
