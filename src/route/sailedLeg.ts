// Which leg of a followed route the boat is on. Out and home lead the same way: no place and no course tells them apart, so
// the legs are sailed in their order.
import { distanceM, type LatLon } from "../geo.ts";
import { type ActivePath, lengthOf } from "./activePath.ts";
import { ARRIVAL_RADIUS_M, type LegProjection, projectOnLeg } from "./routeProgress.ts";

/** Bays are larger than waypoints, and ships pass capes at some distance. */
const NEAR_M = 500;
/** Nobody goes back so far for a hat. */
const WAY_M = 750;
/** Wider than most swing at anchor. */
const SWING_M = 100;

export interface SailedLeg {
  /** Ids of its ends. */
  readonly from: string;
  readonly to: string;
  /** She has been near its end, though not there. */
  readonly isNear?: boolean;
  /** She began to follow where others lie as near, and this is a guess: so much way along another tells that it is that. */
  readonly doubtM?: number;
}

/** Where she came from, as far as it tells where she is going. */
export interface WayMade {
  readonly from: LatLon;
  readonly since: LatLon;
}

export function wayMade(before: WayMade | null, position: LatLon): WayMade {
  if (!before) return { from: position, since: position };
  return distanceM(before.since, position) < WAY_M ? before : { from: before.since, since: position };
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
export function legTo(active: ActivePath, end: number): SailedLeg | null {
  const [from, to] = [active.points[end - 1], active.points[end]];
  return from && to ? { from: from.id, to: to.id } : null;
}

/** Never an earlier leg than before, unless that was a guess. Null for a way without legs. */
export function sailedLeg(
  active: ActivePath,
  position: LatLon,
  cameFrom: LatLon,
  before: SailedLeg | null,
): SailedLeg | null {
  const last = active.points.length - 1;
  const kept = before ? legEnd(active, before) : 0;
  const way = { active, position, cameFrom };
  const found: Found =
    kept > 0 && before?.doubtM === undefined ? { end: leftAside(way, kept) } : begun(way, kept, before);
  let { end, doubtM } = found;
  let wasNear = end === kept && before?.isNear === true && before.to === active.points[end]?.id;
  while (end < last && isReached(way, end, wasNear)) {
    end += 1;
    wasNear = false;
    doubtM = undefined;
  }
  const leg = legTo(active, end);
  const isNear = wasNear || isNearing(way, end);
  return leg && { ...leg, ...(isNear && { isNear }), ...(doubtM !== undefined && { doubtM }) };
}

interface Found {
  readonly end: number;
  readonly doubtM?: number | undefined;
}

interface Way {
  readonly active: ActivePath;
  readonly position: LatLon;
  readonly cameFrom: LatLon;
}

const awayM = ({ active, position }: Way, end: number): number =>
  projectOnLeg(active, end, position)?.distanceM ?? Number.POSITIVE_INFINITY;

/** She came along this leg, and not against it or across. */
function isAlong({ active, position, cameFrom }: Way, end: number): boolean {
  const [was, is] = [cameFrom, position].map((place) => alongM(projectOnLeg(active, end, place)));
  const movedM = distanceM(cameFrom, position);
  return movedM >= SWING_M && (is ?? 0) - (was ?? 0) >= movedM / 2;
}

/** Near its first waypoint she begins there, wherever else it leads past. `kept`: what was guessed, or 0. */
function begun(way: Way, kept: number, before: SailedLeg | null): Found {
  const { active, position, cameFrom } = way;
  const { doubtM = SWING_M } = before ?? {};
  if (kept > 0 && distanceM(cameFrom, position) < doubtM) return { end: kept, doubtM };
  if (kept > 0 && isAlong(way, kept)) return { end: kept, doubtM: WAY_M };
  const [first] = active.points;
  if (kept === 0 && first && distanceM(position, first) <= NEAR_M) return { end: 1 };
  const away = active.legs.map((_, i) => awayM(way, i + 1));
  const leastM = Math.min(...away);
  const within = (metres: number) => away.flatMap((legM, i) => (legM <= leastM + metres ? [i + 1] : []));
  const near = within(NEAR_M);
  const sailed = near.find((end) => isAlong(way, end));
  const end = sailed ?? near.find((leg) => leg === kept) ?? within(ARRIVAL_RADIUS_M)[0] ?? 1;
  if (near.length === 1 && leastM <= NEAR_M) return { end };
  return { end, doubtM: sailed === undefined ? doubtM : WAY_M };
}

/** Who turned before the waypoint or passed it far off is on a later leg once that is where she sails, well off this one. */
function leftAside(way: Way, end: number): number {
  const offM = awayM(way, end) - NEAR_M;
  if (offM <= 0 || isAlong(way, end)) return end;
  for (let later = end + 1; later < way.active.points.length; later++) {
    if (awayM(way, later) < offM && isAlong(way, later)) return later;
  }
  return end;
}

/** Metres from the leg's start to where she is beside it. */
function alongM(on: LegProjection | undefined): number {
  return on ? lengthOf([...on.path.slice(0, on.vertex), on.projection]) : 0;
}

/** She is there, has just come past it, or was near it and turned back. Sent back to a waypoint, she is not past it yet. */
function isReached({ active, position, cameFrom }: Way, end: number, wasNear: boolean): boolean {
  const stop = active.points[end];
  if (!stop) return false;
  const stopM = distanceM(position, stop);
  if (stopM <= ARRIVAL_RADIUS_M) return true;
  const on = projectOnLeg(active, end, position);
  if (stopM <= NEAR_M) return isPast(on) && (wasNear || !isPast(projectOnLeg(active, end, cameFrom)));
  return wasNear && on !== undefined && lengthOf([on.projection, ...on.path.slice(on.vertex)]) > NEAR_M;
}

function isNearing({ active, position }: Way, end: number): boolean {
  const stop = active.points[end];
  return stop !== undefined && distanceM(position, stop) <= NEAR_M && !isPast(projectOnLeg(active, end, position));
}

const isPast = (on: LegProjection | undefined): boolean =>
  on !== undefined && on.vertex === on.path.length - 1 && on.t >= 1;
