// Tide levels, elevations and depths on one datum.
import type { TideLevels, TideState, TideStatus } from "../tide/tideModel.ts";

export const NO_TIDE: TideLevels = { low: 0, high: 0, now: 0, rate: 0, z0: 0, datum: null };

/** The levels of a known tide; any other state computes as water that never moves. */
export function tideLevels(tide: TideState): TideLevels {
  if (tide.state !== "known") return NO_TIDE;
  const { low, high, now, rate, z0, datum } = tide;
  return { low, high, now, rate, z0, datum };
}

/** A water level above the datum as an elevation above mean water, with the chart depth correction. */
export function waterElev(level: number, tide: Pick<TideLevels, "z0">, correctionM: number): number {
  return level - tide.z0 + correctionM;
}

/** How deep a point of that elevation lies below the chart datum. */
export function depthBelowDatum(elevationM: number, tide: Pick<TideLevels, "z0">, correctionM: number): number {
  return waterElev(0, tide, correctionM) - elevationM;
}

/** The same tide, told above another datum. */
export function onDatum(tide: TideLevels, z0: number): TideLevels {
  const up = z0 - tide.z0;
  if (up === 0) return tide;
  return { ...tide, low: tide.low + up, high: tide.high + up, now: tide.now + up, z0 };
}

/** The tide when it is known and can be computed with. */
export function tideKnown(tide: TideState | null): TideLevels | null {
  return tide?.state === "known" && [tide.now, tide.rate, tide.z0].every(Number.isFinite) ? tide : null;
}

export function tideStatusOf(tide: TideState): TideStatus {
  if (tide.state === "unknown") return tide.why;
  if (tide.state === "none") return "none";
  return tideKnown(tide) ? "known" : "failed";
}
