// The boat's instrument GPS as one fix with an honest error.
import type { InstrumentSnapshot, MotionReading, PositionReading } from "../nmea/reading.ts";
import { isPositiveNumber } from "../numbers.ts";
import {
  FRESHNESS_MS,
  OBSERVATION_PAIR_MS,
  observationFresh,
  observationSeparation,
  type Stamp,
  stampOf,
} from "../time/freshness.ts";

/** The range error assumed of a GPS, and the accuracy of a fix that gives none, metres. */
export const GPS_UERE_M = 5;
/** A radius that holds 68 % of the fixes, over the error of one axis. */
const RADIUS_68_PER_SIGMA = 1.51;
const PHONE_ACCURACY_M = 10;

export interface PositionAccuracy {
  readonly m: number;
  readonly from: "reported" | "hdop-estimate";
  /** Only where the accuracy was worked out from it. */
  readonly hdop?: number;
}

export interface BoatGpsFix extends Stamp {
  readonly lat: number;
  readonly lon: number;
  readonly accuracy: number;
  /** One-sigma error of each axis, metres. */
  readonly sigmaM: number;
  /** Course over ground, degrees true. */
  readonly heading: number | null;
  /** Over ground, metres per second. */
  readonly speed: number | null;
}

/** One-sigma error of each axis of a phone's fix. */
export function phoneSigmaM(accuracyM: number | null | undefined): number {
  return (accuracyM ?? PHONE_ACCURACY_M) / RADIUS_68_PER_SIGMA;
}

export function axisSigmaM(accuracy: PositionAccuracy): number {
  return accuracy.from === "reported" ? accuracy.m / Math.SQRT2 : accuracy.m;
}

/** One-sigma error of each axis of any fix. */
export function positionSigmaM(fix: { readonly sigmaM?: number; readonly accuracy?: number | null }): number {
  return fix.sigmaM ?? phoneSigmaM(fix.accuracy);
}

/** The error that the receiver reports, else the one its HDOP makes likely, else nothing. */
export function instrumentPositionAccuracy(
  instruments: InstrumentSnapshot,
  now: number,
  limitMs: number,
): PositionAccuracy | null {
  const { position, gpsError, hdop } = instruments;
  if (!position) return null;
  const fresh = observationFresh(gpsError, now, limitMs);
  const reported = [position.errorM, fresh ? gpsError?.horizontalErrorM : null].find(isPositiveNumber);
  if (reported !== undefined) return { m: reported, from: "reported" };
  const sameReceiver = hdop?.talker === position.talker && observationFresh(hdop, now, limitMs);
  const dilution = [position.hdop, sameReceiver ? hdop?.hdop : null].find(isPositiveNumber);
  return dilution === undefined ? null : { m: dilution * GPS_UERE_M, from: "hdop-estimate", hdop: dilution };
}

/** Null unless the boat's position is fresh. `limitMs` holds for what tells its accuracy. */
export function boatGpsFix(instruments: InstrumentSnapshot, now: number, limitMs: number): BoatGpsFix | null {
  const { position } = instruments;
  if (!position || !observationFresh(position, now, FRESHNESS_MS.position)) return null;
  const motion = pairedMotion(position, instruments.motion, now);
  const accuracy = instrumentPositionAccuracy(instruments, now, limitMs);
  const { lat, lon } = position;
  return {
    lat,
    lon,
    accuracy: accuracy?.m ?? GPS_UERE_M,
    sigmaM: accuracy ? axisSigmaM(accuracy) : GPS_UERE_M,
    heading: motion?.cogTrueDeg ?? null,
    speed: motion?.sogMps ?? null,
    ...stampOf(position),
  };
}

/** Course and speed count only when the receiver that gave the position gave them at the same moment. */
function pairedMotion(position: PositionReading, motion: MotionReading | undefined, now: number): MotionReading | null {
  const paired =
    motion !== undefined &&
    motion.deviceId === position.deviceId &&
    motion.talker === position.talker &&
    observationFresh(motion, now, FRESHNESS_MS.motion) &&
    observationSeparation(position, motion) <= OBSERVATION_PAIR_MS;
  return paired ? motion : null;
}
