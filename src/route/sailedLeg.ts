// Which leg of a followed route the boat is on. Out and home lead the same way: no place and no course tells them apart, so
// the legs are sailed in their order.
import { distanceM, type LatLon } from "../geo.ts";
import { clamp } from "../numbers.ts";
import { type ActivePath, lengthOf } from "./activePath.ts";
import { ARRIVAL_RADIUS_M, isPast, type LegProjection, leftM, projectOnLeg } from "./routeProgress.ts";

/** Bays are larger than waypoints, and ships pass capes at some distance. */
const NEAR_M = 500;
/** Who lies at rest in a large bay is there: nearer than this, and than this part of the leg. */
const BAY_M = 2000;
const BAY_PART = 0.25;
/** Who moves no further than she swings in this time lies at rest. */
const REST_MS = 600_000;
/** Nobody goes back so far for a hat. */
const WAY_M = 750;
/** Wider than most swing at anchor. */
const SWING_M = 100;
/** Farther than a position is off. */
const LEAST_WAY_M = 40;
/** Nobody saw her for longer: where she came from before tells nothing of where she is going. */
const UNSEEN_MS = 120_000;
const FASTEST_MPS = 10;

export interface SeenBoat extends LatLon {
  /** Wall ms. */
  readonly time: number;
}

export interface SailedLeg {
  /** Ids of its ends. */
  readonly from: string;
  readonly to: string;
  /** She has been near its end, though not there: with more than so much way to it left she has turned back. */
  readonly nearM?: number;
  /** This is a guess, and others lie as near: so much way along another tells that it is that. */
  readonly doubtM?: number;
  /** The waypoint that she had left for certain before anybody had to guess. */
  readonly left?: string;
  /** When she was last on it. */
  readonly seen?: SeenBoat;
  /** Since when she has been where she is. */
  readonly rest?: SeenBoat;
}

/** Where she came from, as far as it tells where she is going. */
export interface WayMade {
  readonly from: LatLon;
  readonly since: LatLon;
  readonly time: number;
}

export function wayMade(before: WayMade | null, boat: SeenBoat): WayMade {
  const { time } = boat;
  const madeM = before ? distanceM(before.since, boat) : 0;
  if (!before || time - before.time > UNSEEN_MS || madeM > 2 * WAY_M) return { from: boat, since: boat, time };
  return madeM < WAY_M ? { ...before, time } : { from: before.since, since: boat, time };
}

/** The active point at the leg's end, or at its start once the route was turned round; 0 where the way no longer has it. */
export function legEnd({ points }: ActivePath, { from, to }: Pick<SailedLeg, "from" | "to">): number {
  const back = points.findIndex(({ id }, i) => id === from && points[i - 1]?.id === to);
  if (back > 0) return back;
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
  position: SeenBoat,
  cameFrom: LatLon,
  judged: SailedLeg | null,
): SailedLeg | null {
  const last = active.points.length - 1;
  const way = { active, position, cameFrom };
  const known = judged && asTurned(way, judged);
  const kept = known ? legEnd(active, known) : 0;
  const before = known && doubted(active, kept, known, position);
  const found: Found =
    kept > 0 && before?.doubtM === undefined ? { end: leftAside(way, kept) } : begun(way, kept, before);
  let { end, doubtM } = found;
  const isSame = end === kept && before?.to === active.points[end]?.id;
  let nearM = (isSame ? before?.nearM : undefined) ?? Number.POSITIVE_INFINITY;
  while (end < last && isReached(way, end, nearM)) {
    end += 1;
    nearM = Number.POSITIVE_INFINITY;
    doubtM = undefined;
  }
  const leg = legTo(active, end);
  const rest = known?.rest && distanceM(known.rest, position) <= SWING_M ? known.rest : position;
  nearM = Math.min(nearM, turnM(way, end, position.time - rest.time >= REST_MS ? rest : null));
  const left = doubtM === undefined ? undefined : before?.left;
  return (
    leg && {
      ...{ ...leg, seen: position, rest },
      ...(nearM < Number.POSITIVE_INFINITY && { nearM }),
      ...(doubtM !== undefined && { doubtM }),
      ...(left !== undefined && { left }),
    }
  );
}

/**
 * Who turns the route round sails back by the leg that she was on, whatever was guessed before. Where it now begins she has
 * turned back only if she came out along that leg: else she lies there still, and sails a round the other way.
 */
function asTurned(way: Way, leg: SailedLeg): SailedLeg | null {
  const { active, position, cameFrom } = way;
  const end = legEnd(active, leg);
  if (active.points[end]?.id !== leg.from) return leg;
  const [first] = active.points;
  const isAtStart = first !== undefined && distanceM(position, first) <= NEAR_M;
  if (isAtStart && !isAlong({ active, position: cameFrom, cameFrom: position }, end)) return null;
  const { seen, rest } = leg;
  return { from: leg.to, to: leg.from, ...(seen && { seen }), ...(rest && { rest }) };
}

/** A phone sleeps on the way: she may have been at the waypoint and come back while nobody looked. */
function doubted(active: ActivePath, end: number, leg: SailedLeg, position: SeenBoat): SailedLeg {
  const stop = active.points[end];
  const { seen, doubtM, left = doubtM === undefined ? leg.from : undefined } = leg;
  if (!stop || !seen || end === active.points.length - 1) return leg;
  const reachM = (FASTEST_MPS * (position.time - seen.time)) / 1000;
  if (distanceM(seen, stop) + distanceM(stop, position) > reachM) return leg;
  return { ...leg, doubtM: LEAST_WAY_M, ...(left !== undefined && { left }) };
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
function isAlong({ active, position, cameFrom }: Way, end: number, leastM = SWING_M): boolean {
  const [was, is] = [cameFrom, position].map((place) => alongM(projectOnLeg(active, end, place)));
  const movedM = distanceM(cameFrom, position);
  return movedM >= leastM && (is ?? 0) - (was ?? 0) >= movedM / 2;
}

/** Near its first waypoint she begins there, wherever else it leads past. `kept`: what was guessed, or 0. */
function begun(way: Way, kept: number, before: SailedLeg | null): Found {
  const { active, position, cameFrom } = way;
  const { doubtM = LEAST_WAY_M } = before ?? {};
  const madeM = distanceM(cameFrom, position);
  if (kept > 0 && madeM < doubtM) return { end: kept, doubtM };
  // Whoever turns back comes as far the other way before it counts.
  const surerM = LEAST_WAY_M * 2 ** Math.floor(Math.log2(clamp(madeM, LEAST_WAY_M, WAY_M) / LEAST_WAY_M));
  if (kept > 0 && isAlong(way, kept, doubtM)) return { end: kept, doubtM: Math.max(doubtM, surerM) };
  const [first] = active.points;
  if (kept === 0 && first && distanceM(position, first) <= NEAR_M) return { end: 1 };
  const left = active.points.findIndex(({ id }) => id === before?.left);
  const away = active.legs.map((_, i) => (i < left ? Number.POSITIVE_INFINITY : awayM(way, i + 1)));
  const leastM = Math.min(...away);
  const within = (metres: number) => away.flatMap((legM, i) => (legM <= leastM + metres ? [i + 1] : []));
  const near = within(NEAR_M);
  const sailed = near.find((end) => isAlong(way, end, doubtM));
  const end = sailed ?? near.find((leg) => leg === kept) ?? within(ARRIVAL_RADIUS_M)[0] ?? 1;
  if (near.length === 1 && leastM <= NEAR_M) return { end };
  return { end, doubtM: sailed === undefined ? doubtM : surerM };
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

/**
 * She is there, has just come past it, or was near it and turned back. Sent back to a waypoint, she is not past it yet.
 * After a rest in a bay around it she has been there once she sails on by the next leg: other coves lie near waypoints, too.
 */
function isReached(way: Way, end: number, nearM: number): boolean {
  const { active, position, cameFrom } = way;
  const stop = active.points[end];
  if (!stop) return false;
  const stopM = distanceM(position, stop);
  if (stopM <= ARRIVAL_RADIUS_M) return true;
  const on = projectOnLeg(active, end, position);
  if (stopM <= NEAR_M)
    return isPast(on, position) && (nearM <= NEAR_M || !isPast(projectOnLeg(active, end, cameFrom), cameFrom));
  return leftM(on) > nearM && (nearM <= NEAR_M || isAlong(way, end + 1));
}

/** With how much way to the leg's end left she will have turned back; infinite while she is not near it. */
function turnM({ active, position }: Way, end: number, rest: LatLon | null): number {
  const stop = active.points[end];
  const on = projectOnLeg(active, end, rest ?? position);
  if (!stop || !on) return Number.POSITIVE_INFINITY;
  const stopM = distanceM(rest ?? position, stop);
  if (stopM <= NEAR_M) return isPast(on, rest ?? position) ? Number.POSITIVE_INFINITY : NEAR_M;
  const isInBay = rest !== null && stopM <= Math.min(BAY_M, BAY_PART * lengthOf(on.path));
  return isInBay ? leftM(on) + WAY_M : Number.POSITIVE_INFINITY;
}
