// How far from a hazard the boat must keep, how far ahead her way reaches, and how wide it is.
import { alarmLookaheadDistanceM } from "../compute/stopping.ts";
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import { DEG } from "../geo.ts";
import { isPositiveNumber } from "../numbers.ts";
import type { HazardBoat } from "./hazardRelevance.ts";

const HAZARD_NOTICE_BASE_MARGIN_M = 8;
const HAZARD_NOTICE_REACTION_SEC = 15;
/** With such a turn away the boat clears a hazard. */
const HAZARD_NOTICE_TURN_AWAY_DEG = 30;
/** How far a charted position may be off, by its source. */
const HAZARD_POSITION_ALLOWANCE_M: ReadonlyMap<string, number> = new Map([["osm-seamarks", 20]]);
const HAZARD_POSITION_ALLOWANCE_DEFAULT_M = 10;

/** What is missing, not finite or not positive counts as 0. */
export const orNone = (value: number | null | undefined): number => (isPositiveNumber(value) ? value : 0);

export function hazardNoticeRadiusM(
  { positionUncertaintyM }: ChartedHazard,
  { halfBeamM }: Pick<HazardBoat, "halfBeamM">,
  accuracyM: number | null,
): number {
  return orNone(positionUncertaintyM) + orNone(halfBeamM) + orNone(accuracyM) + HAZARD_NOTICE_BASE_MARGIN_M;
}

/** 0 where the chart tells the uncertainty: the radius holds it. */
export function positionAllowanceM({ positionUncertaintyM, src }: ChartedHazard): number {
  if (isPositiveNumber(positionUncertaintyM)) return 0;
  return HAZARD_POSITION_ALLOWANCE_M.get(src) ?? HAZARD_POSITION_ALLOWANCE_DEFAULT_M;
}

export function hazardNoticeClearanceM(hazard: ChartedHazard, radiusM: number): number {
  return radiusM + positionAllowanceM(hazard);
}

export function hazardNoticeReachM(speedMps: number | null, reactionSec: number, clearanceM = 0): number {
  return (
    alarmLookaheadDistanceM(speedMps, reactionSec) +
    HAZARD_NOTICE_REACTION_SEC * orNone(speedMps) +
    clearanceM / Math.sin(HAZARD_NOTICE_TURN_AWAY_DEG * DEG)
  );
}

/** Up to here the way widens with the distance that the boat runs before she reacts. */
export const wayKneeM = (speedMps: number | null): number => HAZARD_NOTICE_REACTION_SEC * orNone(speedMps);

export function hazardWayHalfWidthM(
  hazard: ChartedHazard,
  radiusM: number,
  speedMps: number | null,
  spreadDeg: number,
  alongM: number,
): number {
  const along = orNone(alongM);
  const spread = Math.min(90, orNone(spreadDeg)) * DEG;
  const run = Math.min(along, wayKneeM(speedMps));
  return radiusM + Math.sqrt(positionAllowanceM(hazard) ** 2 + run ** 2) + along * Math.sin(spread);
}
