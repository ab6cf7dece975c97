// Finds on a boat's last minutes when her anchor went down, and when she had backed down on it.
import { distanceM, type LatLon, metresFrom } from "../geo.ts";
import { isFiniteNumber, median } from "../numbers.ts";
import { thinTrail } from "../track/thinTrail.ts";
import type { TimedFix } from "./anchorLanding.ts";

/** As far as the sound goes back. */
export const RECENT_MS = 900_000;
/** Of positions that tell none: what a receiver usually errs by, metres. */
const UERE_M = 5;

interface Span {
  readonly t0: number;
  readonly t1: number;
}

/** The stretch of which there is sound or a position; null without any. */
export function recentAudioWindow(spans: readonly Span[], fixes: readonly TimedFix[], now: number): Span | null {
  const from = now - RECENT_MS;
  const heard = spans.filter(({ t0, t1 }) => t1 >= from && t1 > t0);
  const seen = fixes.filter(({ t }) => t >= from && t <= now);
  const begins = [heard[0]?.t0, seen[0]?.t].filter(isFiniteNumber);
  const ends = [heard.at(-1)?.t1, seen.at(-1)?.t].filter(isFiniteNumber);
  const t0 = Math.max(from, Math.min(...begins));
  const t1 = Math.min(now, Math.max(...ends));
  return begins.length > 0 && t1 > t0 ? { t0, t1 } : null;
}

interface PathPoint extends LatLon {
  readonly t: number;
  readonly accuracyM: number;
}

/** The way between two points of the path, and how far it may be wrong. */
interface PathStep {
  readonly from: PathPoint;
  readonly to: PathPoint;
  readonly lengthM: number;
  readonly errorM: number;
}

export interface DropTimes {
  readonly dropT: number;
  readonly backT: number;
}

/**
 * The anchor went down where she turned back, and she lay back on it from then on.
 * @param fixes in time order
 */
export function suggestDropBack(
  fixes: readonly TimedFix[],
  now: number,
  { fromBowM, maxRodeM }: { readonly fromBowM: number; readonly maxRodeM: number },
): DropTimes {
  const recent = fixes.filter(({ t }) => t >= now - RECENT_MS && t <= now);
  const [first] = recent;
  if (!first || recent.length < 2) return { dropT: first?.t ?? now, backT: first?.t ?? now };
  const known = recent.map(({ accuracy }) => accuracy).filter(isFiniteNumber);
  const usualM = known.length > 0 ? median(known) : UERE_M;
  const accuracyOf = ({ accuracy }: TimedFix) => accuracy ?? usualM;
  const path = pathOf(recent, usualM, accuracyOf);
  const steps = path.slice(1).map((to, i): PathStep => {
    const from = path[i] as PathPoint;
    return { from, to, lengthM: distanceM(from, to), errorM: from.accuracyM + to.accuracyM };
  });
  const bowM = Math.max(0, fromBowM);
  for (const [i, step] of steps.entries()) {
    const before = steps[i - 1];
    if (!before || !turnsBack(before, step)) continue;
    const { from, lengthM, errorM } = step;
    const laterM = steps.slice(i + 1).reduce((most, later) => Math.max(most, later.lengthM + later.errorM), 0);
    if (lengthM - errorM <= laterM || lengthM > maxRodeM + bowM) continue;
    const reachM = lengthM + errorM + 2 * bowM;
    const staysNear = recent.every(
      (fix) => fix.t <= from.t || distanceM(from, fix) - from.accuracyM - accuracyOf(fix) <= reachM,
    );
    if (staysNear) return { dropT: from.t, backT: step.to.t };
  }
  return { dropT: first.t, backT: path[1]?.t ?? first.t };
}

/** Her way without what her positions err by. */
function pathOf(fixes: readonly TimedFix[], toleranceM: number, accuracyOf: (fix: TimedFix) => number): PathPoint[] {
  const { xyt } = thinTrail(fixes, toleranceM);
  const kept = new Set<number>();
  for (let i = 2; i < xyt.length; i += 3) kept.add(xyt[i] as number);
  return fixes.filter(({ t }) => kept.has(t)).map((fix) => ({ ...fix, accuracyM: accuracyOf(fix) }));
}

function turnsBack(before: PathStep, after: PathStep): boolean {
  const [east, north] = metresFrom(before.from, before.to);
  const [eastNow, northNow] = metresFrom(after.from, after.to);
  return east * eastNow + north * northNow < 0;
}
