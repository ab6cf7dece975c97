// The turns of a harmonic curve: highs and lows of a tide, or the strongest currents.
import { predictLevel } from "./harmonic/prediction.ts";
import type { TideConstituent } from "./tideModel.ts";

export interface TideTurn {
  readonly kind: "high" | "low";
  /** Ms since 1970. */
  readonly t: number;
  readonly h: number;
}

const MINUTE_MS = 60_000;
const STEP_MS = 6 * MINUTE_MS;
/** Turns that lie outside are looked for too, so that a wiggle at an end is merged as it would be within. */
const MARGIN_MS = 25 * 60 * MINUTE_MS;
/** Two turns that differ by less than this part of the curve's range are no high and low. */
const WIGGLE = 0.03;
const LEAST_WIGGLE = 0.02;

/** In time order, those at `from` and `to` included. */
export function tideExtremes(cons: readonly TideConstituent[], mean: number, from: number, to: number): TideTurn[] {
  const level = (t: number) => mean + predictLevel(cons, t);
  const first = from - MARGIN_MS - STEP_MS;
  const samples: number[] = [];
  for (let t = first; t <= to + MARGIN_MS + STEP_MS; t += STEP_MS) samples.push(level(t));
  const turns: TideTurn[] = [];
  let [lowest, highest] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const [i, h] of samples.entries()) {
    lowest = Math.min(lowest, h);
    highest = Math.max(highest, h);
    const [before, after] = [samples[i - 1], samples[i + 1]];
    if (before === undefined || after === undefined) continue;
    const kind = h > before && after <= h ? "high" : h < before && after >= h ? "low" : null;
    if (!kind) continue;
    const turn = refined(level, kind, first + i * STEP_MS);
    if (turn.t >= from - MARGIN_MS && turn.t <= to + MARGIN_MS) turns.push(turn);
  }
  smooth(turns, Math.max(WIGGLE * (highest - lowest), LEAST_WIGGLE));
  return turns.filter(({ t }) => t >= from && t <= to);
}

/** To the minute. */
function refined(level: (t: number) => number, kind: TideTurn["kind"], about: number): TideTurn {
  const sign = kind === "high" ? 1 : -1;
  let best = { kind, t: about - STEP_MS, h: level(about - STEP_MS) };
  for (let t = best.t + MINUTE_MS; t <= about + STEP_MS; t += MINUTE_MS) {
    const h = level(t);
    if (sign * (h - best.h) > 0) best = { kind, t, h };
  }
  return best;
}

/** Takes away the pairs that differ least, until every turn is one to speak of. */
function smooth(turns: TideTurn[], threshold: number): void {
  for (;;) {
    let least = threshold;
    let at = -1;
    for (let i = 1; i < turns.length; i += 1) {
      const difference = Math.abs((turns[i]?.h ?? 0) - (turns[i - 1]?.h ?? 0));
      if (difference < least) {
        least = difference;
        at = i;
      }
    }
    if (at < 0) return;
    turns.splice(at - 1, 2);
  }
}
