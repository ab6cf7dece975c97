// How long fixes count while few are sent: a crew device whose screen is off says where it is on a slow common grid.
import { distanceM, type LatLon } from "../geo.ts";
import { FRESHNESS_MS } from "../time/freshness.ts";

/** The crew grid's period. Devices whose screens are off exchange one frame at each tick. */
export const GRID_MS = 25_000;
/** A quiet device sends its position between two ticks when it has moved this far. */
export const QUIET_POS_MOVE_M = 15;
const QUIET_FIX_FRESH_MS = 3 * GRID_MS;
/** A screen must have been on this long before fixes flow again. */
export const UNLOCK_HOLD_MS = 5000;
/** At this speed a boat, or a person, is under way. */
export const MOVING_MPS = 0.5;

/** The time to cover three of the moves that a quiet device reports, within bounds. */
export function quietFixFreshMs(speedMps: number | null | undefined, floorMs: number): number {
  if (!(typeof speedMps === "number" && speedMps >= MOVING_MPS)) return QUIET_FIX_FRESH_MS;
  return Math.max(floorMs, Math.min(QUIET_FIX_FRESH_MS, (3 * QUIET_POS_MOVE_M * 1000) / speedMps));
}

/** Whether a fix of that time and speed still tells where something is. */
export function fixLive(at: number, speedMps: number | null | undefined, now: number, fixesFlowing: boolean): boolean {
  const floor = FRESHNESS_MS.position;
  return now >= at && now - at < (fixesFlowing ? floor : quietFixFreshMs(speedMps, floor));
}

export function crewFixLive(
  fix: { readonly fixAt: number; readonly spd: number | null } | null | undefined,
  now: number,
  fixesFlowing: boolean,
): boolean {
  return fix ? fixLive(fix.fixAt, fix.spd, now, fixesFlowing) : false;
}

interface TimedPoint extends LatLon {
  readonly t: number;
}

/** By the speed where there is one, else by the way since the previous point. */
export function underWay(
  speedMps: number | null | undefined,
  point: TimedPoint,
  previous?: TimedPoint | null,
): boolean {
  if (typeof speedMps === "number") return speedMps >= MOVING_MPS;
  if (!previous || point.t <= previous.t) return false;
  return distanceM(previous, point) >= (MOVING_MPS * (point.t - previous.t)) / 1000;
}
