// Where a dropped anchor came to rest: the boat moves on while it sinks.
import { deltaLon, type LatLon, wrapLon } from "../geo.ts";
import { isPositiveNumber } from "../numbers.ts";

export interface TimedFix extends LatLon {
  /** Wall ms. */
  readonly t: number;
  /** Metres; null when the source told none. */
  readonly accuracy: number | null;
}

/** Between fixes further apart than this, nobody knows where the boat was. */
export const FIX_GAP_MS = 15_000;

/** The position at a time, on the line between the fixes before and after it. `fixes` in time order. */
export function fixAt(fixes: readonly TimedFix[], t: number, gapMs = FIX_GAP_MS): TimedFix | null {
  let after = fixes.findIndex((fix) => fix.t >= t);
  if (after < 0) after = fixes.length;
  const next = fixes[after];
  if (next?.t === t) return next;
  const last = fixes[after - 1];
  if (last && next && next.t - last.t <= gapMs) {
    const part = (t - last.t) / (next.t - last.t);
    return {
      t,
      lat: last.lat + part * (next.lat - last.lat),
      lon: wrapLon(last.lon + part * deltaLon(last.lon, next.lon)),
      accuracy: last.accuracy === null || next.accuracy === null ? null : Math.max(last.accuracy, next.accuracy),
    };
  }
  // At an end of the track the nearest fix serves for a moment.
  const nearest = [last, next].find((fix) => fix !== undefined && Math.abs(fix.t - t) <= gapMs / 2);
  return nearest && !(last && next) ? { ...nearest, t } : null;
}

interface LandingFacts {
  readonly landT: number;
  readonly delayMs: number;
  readonly depthM: number | null;
  readonly rateMps: number | null;
  /** The boat's track does not reach the landing yet. */
  readonly pastLastFix: boolean;
}

export type Landing = LandingFacts &
  (
    | { readonly ok: true; readonly drop: TimedFix; readonly landed: TimedFix }
    | { readonly ok: false; readonly reason: "drop-fix" | "land-fix"; readonly drop: TimedFix | null }
  );

/**
 * The anchor goes down with the chain, from the bow roller to the ground.
 * @param rateMps how fast the chain is paid out
 */
export function anchorLanding(
  fixes: readonly TimedFix[],
  dropT: number,
  depthM: number | null,
  rollerM: number,
  rateMps: number | null,
  gapMs = FIX_GAP_MS,
): Landing {
  const drop = fixAt(fixes, dropT, gapMs);
  const depth = isPositiveNumber(depthM) ? depthM : null;
  const rate = isPositiveNumber(rateMps) ? rateMps : null;
  const delayMs = depth !== null && rate !== null ? ((depth + Math.max(0, rollerM)) / rate) * 1000 : 0;
  const facts = { landT: dropT + delayMs, delayMs, depthM: depth, rateMps: rate, pastLastFix: false };
  if (!drop) return { ...facts, ok: false, reason: "drop-fix", drop };
  if (delayMs <= 0) return { ...facts, ok: true, drop, landed: drop };
  const last = fixes.at(-1);
  if (last && facts.landT > last.t) return { ...facts, ok: false, reason: "land-fix", drop, pastLastFix: true };
  const landed = fixAt(fixes, facts.landT, gapMs);
  return landed ? { ...facts, ok: true, drop, landed } : { ...facts, ok: false, reason: "land-fix", drop };
}
