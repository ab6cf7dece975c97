// How far the boat runs before she lies still: she goes on while the skipper reacts, then stops in hard reverse.
import { isPositiveNumber } from "../numbers.ts";

const ALARM_STOP_DECEL_MPS2 = 0.3;

const orNone = (value: number | null | undefined): number => (isPositiveNumber(value) ? value : 0);

export function alarmLookaheadDistanceM(speedMps: number | null | undefined, reactionSec: number): number {
  const v = orNone(speedMps);
  return v * orNone(reactionSec) + v ** 2 / (2 * ALARM_STOP_DECEL_MPS2);
}

/** How long that distance takes at the present speed; the reaction time for a boat that lies still. */
export function alarmLookaheadTimeSec(speedMps: number | null | undefined, reactionSec: number): number {
  const v = orNone(speedMps);
  return v > 0 ? alarmLookaheadDistanceM(v, reactionSec) / v : orNone(reactionSec);
}
