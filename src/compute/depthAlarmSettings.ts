// What the depth alarms take from the settings: the boat's figures, and which of the two judges run.

import { isRecord } from "../json.ts";
import { isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { ASSUMED_DRAFT_M, GROUND_ALARM_MODES, type GroundAlarmMode, keelDraftM } from "../settings/boatParams.ts";

export interface DepthParams {
  /** Metres, like all but the time. */
  readonly draft: number;
  /** Water wanted under the keel. */
  readonly alarmUkc: number;
  /** The transducer's depth below the waterline. */
  readonly transducerDepth: number;
  /** The skipper's reaction time, seconds. */
  readonly groundAlarmSec: number;
  /** Added to every charted depth; positive is deeper. */
  readonly waterLevel: number;
}

export const DEFAULT_DEPTH_PARAMS: DepthParams = {
  draft: ASSUMED_DRAFT_M,
  alarmUkc: 0,
  transducerDepth: 0,
  groundAlarmSec: 5,
  waterLevel: 0,
};

const isNotNegative = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;

/** The valid fields of a record over those held. */
export function depthParamsFrom(value: unknown, held: DepthParams = DEFAULT_DEPTH_PARAMS): DepthParams {
  if (!isRecord(value)) return held;
  const { draft, alarmUkc, transducerDepth, groundAlarmSec, waterLevel } = value;
  return {
    draft: isPositiveNumber(draft) ? draft : held.draft,
    alarmUkc: isNotNegative(alarmUkc) ? alarmUkc : held.alarmUkc,
    transducerDepth: isNotNegative(transducerDepth) ? transducerDepth : held.transducerDepth,
    groundAlarmSec: isPositiveNumber(groundAlarmSec) ? groundAlarmSec : held.groundAlarmSec,
    waterLevel: isFiniteNumber(waterLevel) ? waterLevel : held.waterLevel,
  };
}

/** The depth that an alarm keeps clear of: the keel and the water wanted under it. */
export function alarmKeel(boat: { readonly draft?: number | null; readonly alarmUkc: number }): number {
  return keelDraftM(boat) + boat.alarmUkc;
}

export function isGroundAlarmMode(value: unknown): value is GroundAlarmMode {
  return GROUND_ALARM_MODES.some((mode) => mode === value);
}

interface ModeSetting {
  readonly groundAlarmMode: GroundAlarmMode;
}

/** Whether charted depths are judged. */
export function chartAlarmOn({ groundAlarmMode }: ModeSetting): boolean {
  return groundAlarmMode === "chart" || groundAlarmMode === "both";
}

export function sounderAlarmOn({ groundAlarmMode }: ModeSetting): boolean {
  return groundAlarmMode === "sounder" || groundAlarmMode === "both";
}

/** With every alarm that is on in either. */
export function bothAlarmModes(one: GroundAlarmMode, other: GroundAlarmMode): GroundAlarmMode {
  if (one === "off" || one === other) return other;
  return other === "off" ? one : "both";
}

interface SounderWatchFacts {
  /** Null while no page has said a mode. */
  readonly alarmOn: boolean | null;
  /** A simulated boat stands in for the GPS. */
  readonly virtualGps: boolean;
  /** It was armed until now. */
  readonly requested: boolean;
  /** Its alarm sounds or is silenced. */
  readonly episodeHeld: boolean;
  readonly freshReading: boolean;
}

/** Once armed, the sounder watch outlives a stale feed. */
export function sounderWatchWanted(facts: SounderWatchFacts): boolean {
  if (facts.alarmOn === null) return facts.requested;
  return facts.alarmOn && !facts.virtualGps && (facts.requested || facts.episodeHeld || facts.freshReading);
}
