// The age of a reading, and how long each kind of reading counts.
import { type ClockReading, type InstrumentKey, type InstrumentReading, LOCAL_INSTRUMENTS } from "../nmea/reading.ts";
import { isFiniteNumber } from "../numbers.ts";

/** When a reading was observed, and by which device. */
export type Stamp = Pick<InstrumentReading, "time" | "observedAt" | "uncertaintyMs" | "deviceId">;

/** The reading's stamp alone. */
export function stampOf({ time, observedAt, uncertaintyMs, deviceId }: Stamp): Stamp {
  return {
    time,
    ...(observedAt !== undefined && { observedAt }),
    ...(uncertaintyMs !== undefined && { uncertaintyMs }),
    ...(deviceId !== undefined && { deviceId }),
  };
}

export const FRESHNESS_MS = {
  position: 5000,
  motion: 5000,
  depth: 5000,
  heading: 3000,
  apparentWind: 5000,
  trueWindAngle: 5000,
  trueWindDirection: 5000,
  stw: 5000,
  waterTemperature: 300_000,
  pressure: 60_000,
  attitude: 2000,
  ais: 30_000,
  aisStatic: 86_400_000,
  /** A depth that may still be spoken. */
  speech: 2000,
} as const;

/** Smoothing of computed true wind. */
export const WIND_TAU_MS = 10_000;
export const APPARENT_WIND_TAU_MS = 3000;
/** How long a true wind computed from the GPS's motion stays usable; past it the smoothing starts again. */
export const COMPUTED_WIND_OUTAGE_MS = 3 * WIND_TAU_MS;
/** Readings closer than this count as one observation. */
export const OBSERVATION_PAIR_MS = 1000;
/** The error bound of this device's wall clock when it stands in for GPS time. */
export const DEVICE_CLOCK_MS = 1000;
/** Another source replaces the one in use only when it is newer by more than this. */
export const SOURCE_TIE_MS = 250;
export const ATTITUDE_HISTORY_MS = 10_000;
export const ATTITUDE_HISTORY_LIMIT = 32;
/** After this long without a boat position the grounding watch counts it as lost. */
export const GPS_TIMEOUT_MS = 20_000;

/** When it was observed, on GPS time where that is known. Only for readings of one clock. */
export const observedMs = ({ observedAt, time }: Pick<Stamp, "observedAt" | "time">): number => observedAt ?? time;

/** Against a wall time or against GPS time. Nothing for a reading from the future, or one without the stamp this needs. */
export function observationAge(reading: Partial<Stamp>, now: number | ClockReading): number | undefined {
  if (typeof now === "number") {
    return isFiniteNumber(reading.time) && reading.time <= now ? now - reading.time : undefined;
  }
  const { observedAt, uncertaintyMs } = reading;
  if (!isFiniteNumber(observedAt) || !isFiniteNumber(uncertaintyMs) || uncertaintyMs < 0) return undefined;
  const age = now.gpsTime - observedAt;
  // This device's own readings are stamped by the very clock that is asked, so both errors are one and cancel.
  if (reading.deviceId === LOCAL_INSTRUMENTS) return Math.abs(age);
  const bound = now.uncertaintyMs + uncertaintyMs;
  return age < -bound ? undefined : Math.max(0, age + bound);
}

/** Whether the reading is younger than the limit: by GPS time where it has one and the clock is given, else by `now`. */
export function observationFresh(
  reading: Partial<Stamp> | null | undefined,
  now: number | ClockReading,
  limitMs: number,
  clock?: ClockReading | null,
): boolean {
  if (!reading) return false;
  const age = observationAge(reading, clock && reading.observedAt !== undefined ? clock : now);
  return age !== undefined && age < limitMs;
}

/** Milliseconds from `b` to `a`, negative when `a` came first. GPS time and wall time are never mixed. */
export function observationDelta(a: Stamp, b: Stamp): number {
  return a.observedAt !== undefined && b.observedAt !== undefined ? a.observedAt - b.observedAt : a.time - b.time;
}

/** The greatest time that may lie between two readings. */
export function observationSeparation(a: Stamp, b: Stamp): number {
  if (a.deviceId !== undefined && a.deviceId === b.deviceId) {
    return Math.abs(observedMs(a) - observedMs(b));
  }
  return Math.abs(observationDelta(a, b)) + (a.uncertaintyMs ?? 0) + (b.uncertaintyMs ?? 0);
}

/** A true wind computed from the GPS's motion is smoothed over a longer time, and so lasts longer. */
export function trueWindFreshnessMs(reading: { readonly source?: unknown } | null | undefined): number {
  return reading?.source === "GPS" ? COMPUTED_WIND_OUTAGE_MS : FRESHNESS_MS.trueWindDirection;
}

/** How long a reading counts. */
export const freshMsOf = (
  key: InstrumentKey & keyof typeof FRESHNESS_MS,
  reading: { readonly source?: unknown },
): number => (key === "trueWindDirection" ? trueWindFreshnessMs(reading) : FRESHNESS_MS[key]);
