// Wind as a smoothed vector, and a snapshot with the true wind computed from it.
import { t } from "../i18n/index.ts";
import { smoothingWeight, smoothVelocity, type Velocity } from "../position/velocityFilter.ts";
import { clockSetBack } from "../time/clockSetBack.ts";
import { COMPUTED_WIND_OUTAGE_MS, observationFresh } from "../time/freshness.ts";
import type { InstrumentSnapshot, WindDirectionReading } from "./reading.ts";

export interface SmoothedWind extends Velocity {
  /** Smoothed on its own: a wind that only turns loses no speed. */
  readonly speed: number;
  /** When its last observation was made, ms. */
  readonly at: number;
}

export function smoothWind(previous: SmoothedWind | null, raw: Velocity, at: number, tauMs: number): SmoothedWind {
  const speed = Math.hypot(raw.ve, raw.vn);
  if (previous === null || at - previous.at >= COMPUTED_WIND_OUTAGE_MS || clockSetBack(previous.at, at)) {
    return { ve: raw.ve, vn: raw.vn, speed, at };
  }
  const intervalMs = at - previous.at;
  return {
    ...smoothVelocity(previous, raw, intervalMs, tauMs),
    speed: previous.speed + (speed - previous.speed) * smoothingWeight(intervalMs, tauMs),
    at,
  };
}

/** Why no true wind could be computed from the GPS's motion this time. */
export type WindReason =
  | "instruments.windNeedsApparent"
  | "instruments.windNeedsApparentAngle"
  | "instruments.windNeedsGpsMotion"
  | "instruments.windGpsTimesDiffer"
  | "instruments.windHeadingTimesDiffer"
  | "instruments.windNeedsHeading"
  | "instruments.windNeedsGpsCourse"
  | "instruments.windWaitingNew";

export interface WindCorrection {
  /** The last true wind computed, also when it was not computed just now. */
  readonly trueWindDirection?: WindDirectionReading | null;
  readonly trueWindWhy?: WindReason | null;
}

/**
 * The snapshot with the computed true wind in place of the instruments'. It stands through a short want of what it is
 * computed from; after that, the reason stands in its place.
 */
export function applyComputedWind(
  snapshot: InstrumentSnapshot,
  correction: WindCorrection,
  nowMs: number,
): InstrumentSnapshot {
  const { trueWindAngle: _angle, trueWindDirection: _direction, trueWindWhy: _why, ...rest } = snapshot;
  const { trueWindDirection: computed, trueWindWhy: reason } = correction;
  if (computed && observationFresh(computed, nowMs, COMPUTED_WIND_OUTAGE_MS)) {
    return { ...rest, trueWindDirection: computed };
  }
  const why = t(reason ?? "instruments.windWaitingPaired");
  const ageMs = computed ? nowMs - computed.time : 0;
  if (ageMs < COMPUTED_WIND_OUTAGE_MS) return { ...rest, trueWindWhy: why };
  return { ...rest, trueWindWhy: t("instruments.windNoPaired", { s: Math.floor(ageMs / 1000), why }) };
}
