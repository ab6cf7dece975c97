// Which fixes and soundings the depth judges take.
import type { DepthSounding } from "../../compute/sounderAlarm.ts";
import type { LatLon } from "../../geo.ts";
import type { DepthReading, MotionReading } from "../../nmea/reading.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { BoatPosition } from "../../ops/boatPosition.ts";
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
