// Judges one depth of the echo sounder. It sees only straight down: ahead, the bottom may rise at a fixed slope.

import type { DepthReading } from "../nmea/reading.ts";
import { isFiniteNumber } from "../numbers.ts";
import { keelDraftM } from "../settings/boatParams.ts";
import type { DepthParams } from "./depthAlarmSettings.ts";
import { alarmLookaheadDistanceM, alarmLookaheadTimeSec } from "./stopping.ts";

/** What a depth reading says of the depth. */
export type DepthSounding = Pick<DepthReading, "depthBelowTransducerM" | "reference" | "offsetM" | "noBottom">;

type SounderBoat = Pick<DepthParams, "draft" | "transducerDepth">;

const SOUNDER_BOTTOM_SLOPE = 0.05;
/** Clearances closer than this are the same. */
const SAME_CLEARANCE_M = 1e-9;

interface SounderJudgement {
  /** Water under the keel now. */
  readonly clearanceM: number;
  /** Seconds until the alarm keel may touch: 0 now, infinite when clear. */
  readonly touchSec: number;
  readonly bareTouchSec: number;
  readonly bareNow: boolean;
  readonly horizonSec: number;
  readonly clear: boolean;
  /** The clearance left where the boat can stop, if the bottom rises. */
  readonly aheadClearM: number;
}

/** Water under the keel, metres; not a number when it cannot be told. */
export function sounderClearanceM(sounding: DepthSounding, draftM: number, transducerDepthM: number): number {
  const { depthBelowTransducerM: depth, reference, offsetM } = sounding;
  if (!isFiniteNumber(depth) || !Number.isFinite(draftM) || !Number.isFinite(transducerDepthM)) return Number.NaN;
  if (reference === "surface") return depth - draftM;
  if (reference === "keel") return depth;
  if (!isFiniteNumber(offsetM) || offsetM === 0) return depth + transducerDepthM - draftM;
  // Positive is the waterline above the transducer, negative the keel below it.
  return offsetM > 0 ? depth + offsetM - draftM : depth + offsetM;
}

/** From the surface to the bottom, metres; not a number when it cannot be told. */
export function sounderWaterDepthM(sounding: DepthSounding, boat: SounderBoat): number {
  const { depthBelowTransducerM: depth, reference } = sounding;
  if (!isFiniteNumber(depth)) return Number.NaN;
  if (reference === "surface") return depth;
  const draftM = keelDraftM(boat);
  return (reference === "keel" ? depth : sounderClearanceM(sounding, draftM, boat.transducerDepth)) + draftM;
}

const isNotNegative = (value: number): boolean => Number.isFinite(value) && value >= 0;

/** The clearance that a speed asks for, metres. */
function sounderAlarmRequiredClearanceM(ukcM: number, speedMps: number, reactionSec: number): number {
  if (!isNotNegative(ukcM) || !isNotNegative(reactionSec)) return Number.NaN;
  return ukcM + SOUNDER_BOTTOM_SLOPE * alarmLookaheadDistanceM(speedMps, reactionSec);
}

/** Clearance now beyond the clearance wanted, metres. */
export function sounderMarginNowM(sounding: DepthSounding, boat: SounderBoat & Pick<DepthParams, "alarmUkc">): number {
  return sounderClearanceM(sounding, keelDraftM(boat), boat.transducerDepth) - boat.alarmUkc;
}

/** Nothing when it cannot be judged. */
export function sounderAlarmJudgement(
  sounding: DepthSounding | null,
  boat: SounderBoat & Pick<DepthParams, "alarmUkc">,
  speedMps: number | null,
  reactionSec: number,
): SounderJudgement | undefined {
  if (!sounding || !isNotNegative(reactionSec) || !isNotNegative(boat.alarmUkc)) return undefined;
  const clearanceM = sounderClearanceM(sounding, keelDraftM(boat), boat.transducerDepth);
  if (!Number.isFinite(clearanceM)) return undefined;
  const marginM = clearanceM - boat.alarmUkc;
  const bareNow = clearanceM <= 0;
  const isSpeedKnown = isFiniteNumber(speedMps);
  if (!isSpeedKnown && marginM > 0) return undefined;

  const v = isSpeedKnown && speedMps > 0 ? speedMps : 0;
  const reachM = alarmLookaheadDistanceM(v, reactionSec);
  const horizonSec = alarmLookaheadTimeSec(v, reactionSec);
  const facts = { clearanceM, bareNow, horizonSec, aheadClearM: clearanceM - SOUNDER_BOTTOM_SLOPE * reachM };
  const never = Number.POSITIVE_INFINITY;
  if (marginM <= 0) return { ...facts, touchSec: 0, bareTouchSec: bareNow ? 0 : never, clear: false };
  const neededM = sounderAlarmRequiredClearanceM(boat.alarmUkc, v, reactionSec);
  if (v === 0 || clearanceM > neededM + SAME_CLEARANCE_M) {
    return { ...facts, touchSec: never, bareTouchSec: never, clear: true };
  }
  const bareM = clearanceM / SOUNDER_BOTTOM_SLOPE;
  return {
    ...facts,
    touchSec: Math.min(reachM, marginM / SOUNDER_BOTTOM_SLOPE) / v,
    bareTouchSec: bareM <= reachM ? bareM / v : never,
    clear: false,
  };
}
