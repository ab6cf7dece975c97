// When a tidal current runs strongest and when it turns. Speeds in knots, positive with the flood.
import { predictLevel } from "../harmonic/prediction.ts";
import { tideExtremes } from "../tideExtremes.ts";
import type { TideConstituent } from "../tideModel.ts";
import type { SubordinateStation } from "./currentStations.ts";

export interface CurrentEvent {
  /** Ms since 1970. */
  readonly t: number;
  readonly kind: "flood" | "ebb" | "slack";
  readonly kn: number;
}

/**
 * Two turns within one step leave the sign as it was, so neither is noticed.
 */
const SCAN_MS = 600_000;
/**
 * Ten halvings bring a step of 600 s down to about 0.6 s, below this limit.
 */
const EXACT_MS = 1000;
const MINUTE_MS = 60_000;

const byTime = (a: CurrentEvent, b: CurrentEvent): number => a.t - b.t;

export function currentEvents(
  cons: readonly TideConstituent[],
  mean: number,
  from: number,
  to: number,
): readonly CurrentEvent[] {
  const strongest = tideExtremes(cons, mean, from, to).flatMap(({ kind, t, h: kn }): CurrentEvent[] => {
    // A flood that only weakens does not turn.
    if (kind === "high") return kn > 0 ? [{ t, kind: "flood", kn }] : [];
    // A low that stays positive is no ebb: a mean of 3 with a swing of 2 falls only to about 1.
    return kn < 0 ? [{ t, kind: "ebb", kn }] : [];
  });
  const slacks = slackTimes((t) => mean + predictLevel(cons, t), from, to);
  return [...strongest, ...slacks.map((t): CurrentEvent => ({ t, kind: "slack", kn: 0 }))].sort(byTime);
}

/**
 * Samples the sign of the speed at each step and halves any step over which it changes. A speed of
 * exactly 0 counts as not ebbing.
 */
function slackTimes(speedAt: (t: number) => number, from: number, to: number): number[] {
  const found: number[] = [];
  let wasEbb = speedAt(from) < 0;
  // Goes up to one step past `to`, so that a turn between the last sample and `to` is still
  // enclosed; the range check below drops those beyond it.
  for (let t = from + SCAN_MS; t <= to + SCAN_MS; t += SCAN_MS) {
    const isEbb = speedAt(t) < 0;
    if (isEbb === wasEbb) continue;
    let [before, after] = [t - SCAN_MS, t];
    while (after - before > EXACT_MS) {
      const middle = (before + after) / 2;
      // `before` keeps the old sign and `after` the new one, so the turn stays between them.
      if (speedAt(middle) < 0 === wasEbb) before = middle;
      else after = middle;
    }
    const slack = Math.round((before + after) / 2);
    if (slack >= from && slack <= to) found.push(slack);
    wasEbb = isEbb;
  }
  return found;
}

/** A station's events from those of the station that it is predicted by. */
export function subordinateEvents(
  { dt, ratio }: Pick<SubordinateStation, "dt" | "ratio">,
  reference: readonly CurrentEvent[],
): readonly CurrentEvent[] {
  const [flood, slackBeforeEbb, ebb, slackBeforeFlood] = dt;
  const [floodRatio, ebbRatio] = ratio;
  // Flood, ebb and slack shift by different minutes, which can swap close neighbours, hence the
  // new sort.
  return reference
    .map(({ t, kind, kn }, i): CurrentEvent => {
      if (kind === "flood") return { t: t + flood * MINUTE_MS, kind, kn: kn * floodRatio };
      if (kind === "ebb") return { t: t + ebb * MINUTE_MS, kind, kn: kn * ebbRatio };
      // Looked up in the unshifted reference, whose order the shifts have not touched.
      const minutes = isBeforeEbb(reference, i) ? slackBeforeEbb : slackBeforeFlood;
      return { t: t + minutes * MINUTE_MS, kind, kn: 0 };
    })
    .sort(byTime);
}

/**
 * The next flood or ebb decides. Where the list ends first, the last one before the slack does:
 * after a flood an ebb is expected. With neither, the slack counts as before a flood.
 */
function isBeforeEbb(events: readonly CurrentEvent[], slack: number): boolean {
  const runs = ({ kind }: CurrentEvent) => kind !== "slack";
  const next = events.slice(slack + 1).find(runs);
  return next ? next.kind === "ebb" : events.slice(0, slack).findLast(runs)?.kind === "flood";
}
