// Which fixes and soundings the depth judges take.
import type { DepthParams } from "../../compute/depthAlarmSettings.ts";
import { type DepthSounding, sounderClearanceM } from "../../compute/sounderAlarm.ts";
import type { LatLon } from "../../geo.ts";
import { type DepthReading, type InstrumentSnapshot, type MotionReading, receiverKey } from "../../nmea/reading.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import { keelDraftM } from "../../settings/boatParams.ts";
import { FRESHNESS_MS, observationDelta, observationFresh, observedMs } from "../../time/freshness.ts";

export interface DepthFix extends LatLon {
  /** Wall ms. */
  readonly time: number;
  readonly observedAt?: number;
  /** "self", "last-known", "boat-gps:…" or a crew device's id. */
  readonly source: string;
  /** Where the boat rests: no source tells where she is now. */
  readonly resting: boolean;
  /** Metres; null when nobody knows. */
  readonly accuracy: number | null;
}

export interface DepthSample extends DepthSounding {
  /** Wall ms. */
  readonly time: number;
}

export function fixSourceOf(position: BoatPosition): string {
  return position.kind ?? position.id ?? "self";
}

/** Equal for equal fixes. `motion` is the boat's own, for a fix of her GPS. */
export function fixKey(position: BoatPosition, motion: MotionReading | null): string {
  const { time, observedAt = time, lat, lon, accuracy, speed, heading } = position;
  const motionAt = motion && observedMs(motion);
  return JSON.stringify([fixSourceOf(position), observedAt, lat, lon, accuracy, speed, heading, motionAt]);
}

/** The fix to judge on, or null: a live one must be fresh, and never go back within its source. */
export function nextFix(position: BoatPosition, t: number, held: DepthFix | null): DepthFix | null {
  const { lat, lon, time, observedAt, accuracy, kind } = position;
  const fix: DepthFix = {
    lat,
    lon,
    time,
    ...(isFiniteNumber(observedAt) && { observedAt }),
    source: fixSourceOf(position),
    resting: kind === "last-known",
    accuracy: Number.isFinite(accuracy) ? accuracy : null,
  };
  if (fix.resting) return fix;
  if (!Number.isFinite(lat) || !Number.isFinite(lon) || !observationFresh({ time }, t, FRESHNESS_MS.position))
    return null;
  return held?.source === fix.source && observationDelta(fix, held) < 0 ? null : fix;
}

/** Clearances of two sounders that differ by more than this are not of one bottom. */
const DIFFER_M = 1;

const clearanceM = (sounding: DepthReading, { draft, transducerDepth }: DepthParams): number =>
  sounderClearanceM(sounding, keelDraftM({ draft }), transducerDepth);

/** Whether another sounder than that one sees a bottom far below it. */
export function seesDeeper(sounding: DepthReading, other: DepthReading, params: DepthParams): boolean {
  const isSame = receiverKey(sounding.sender, sounding.talker) === receiverKey(other.sender, other.talker);
  return !isSame && clearanceM(sounding, params) - clearanceM(other, params) > DIFFER_M;
}

/** The sounding of the least water under the keel, and whether the sounders see different bottoms. */
export function leastSounding(
  { depth, soundings = [] }: InstrumentSnapshot,
  params: DepthParams,
): { readonly depth: DepthReading | undefined; readonly differ: boolean } {
  let least = { depth: soundings[0] ?? depth, clearM: Number.POSITIVE_INFINITY };
  let mostM = Number.NEGATIVE_INFINITY;
  for (const sounding of soundings) {
    const clearM = clearanceM(sounding, params);
    if (clearM < least.clearM) least = { depth: sounding, clearM };
    mostM = Math.max(mostM, clearM);
  }
  return { depth: least.depth, differ: mostM - least.clearM > DIFFER_M };
}

/** The sounding to judge, or null: it must be fresh, and newer than the one held. */
export function nextSample(reading: DepthReading, t: number, held: DepthSample | null): DepthSample | null {
  const time = Number.isFinite(reading.time) ? reading.time : t;
  if (!observationFresh({ time }, t, FRESHNESS_MS.depth) || (held && time <= held.time)) return null;
  const { depthBelowTransducerM, offsetM, noBottom, reference } = reading;
  return {
    time,
    ...(isFiniteNumber(depthBelowTransducerM) && { depthBelowTransducerM }),
    ...(isFiniteNumber(offsetM) && { offsetM }),
    ...(noBottom === true && { noBottom }),
    ...(reference !== undefined && { reference }),
  };
}
