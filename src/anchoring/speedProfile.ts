// How fast a boat went, from her positions alone.
import { distanceM } from "../geo.ts";
import { FIX_GAP_MS, type TimedFix } from "./anchorLanding.ts";

/** Wall ms, and metres a second. */
export interface SpeedAt {
  readonly t: number;
  readonly speed: number;
}

/** Positions err by a metre or two from one second to the next: the way of some seconds tells. */
const WITHIN_MS = 4000;

/** `fixes` in time order. */
export function speedProfile(fixes: readonly TimedFix[]): SpeedAt[] {
  const speeds: SpeedAt[] = [];
  let first = 0;
  let last = 0;
  for (const { t } of fixes) {
    while ((fixes[first]?.t ?? t) < t - WITHIN_MS) first += 1;
    while ((fixes[last + 1]?.t ?? Number.POSITIVE_INFINITY) <= t + WITHIN_MS) last += 1;
    // Sparse positions have none within some seconds: their neighbours do.
    const a = fixes[first]?.t === t ? (fixes[first - 1] ?? fixes[first]) : fixes[first];
    const b = fixes[last]?.t === t ? (fixes[last + 1] ?? fixes[last]) : fixes[last];
    if (!a || !b || b.t <= a.t || b.t - a.t > 2 * FIX_GAP_MS) continue;
    speeds.push({ t, speed: distanceM(a, b) / ((b.t - a.t) / 1000) });
  }
  return speeds;
}
