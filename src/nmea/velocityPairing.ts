// The boat's velocity over ground at the moment of another observation.
import type { Velocity } from "../position/velocityFilter.ts";
import { clockSetBack } from "../time/clockSetBack.ts";
import { FRESHNESS_MS, observationDelta, observationSeparation, type Stamp } from "../time/freshness.ts";

export type VelocityObservation = Velocity & Stamp;

export interface PairedVelocity {
  readonly velocity: Velocity;
  /** How far the boat's velocity may have changed between its observation and that moment. */
  readonly errorMps: number;
}

/** More than any receiver sends while an observation is kept. */
const SEEN_MAX = 256;

/** The steady change of velocity that fits the observations best, m/s per ms; null with fewer than two moments. */
export function acceleration(seen: readonly VelocityObservation[]): Velocity | null {
  const first = seen[0];
  if (first === undefined) return null;
  const times = seen.map((one) => observationDelta(one, first));
  const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
  const meanTime = mean(times);
  const spread = times.reduce((sum, time) => sum + (time - meanTime) ** 2, 0);
  if (spread === 0) return null;
  const slope = (values: readonly number[]) => {
    const meanValue = mean(values);
    return values.reduce((sum, value, i) => sum + ((times[i] ?? 0) - meanTime) * (value - meanValue), 0) / spread;
  };
  return { ve: slope(seen.map((one) => one.ve)), vn: slope(seen.map((one) => one.vn)) };
}

export class VelocityPairing {
  private source = "";
  /** In the order in which they were observed. */
  private seen: VelocityObservation[] = [];

  /** An observation of another source forgets all of the last one. */
  add(observation: VelocityObservation, source: string): void {
    const newest = this.seen.at(-1);
    if (source !== this.source || (newest && clockSetBack(0, observationDelta(observation, newest)))) this.seen = [];
    this.source = source;
    const next = this.seen.findLastIndex((one) => observationDelta(one, observation) <= 0) + 1;
    const before = this.seen[next - 1];
    if (before && observationDelta(before, observation) === 0) return;
    this.seen.splice(next, 0, observation);
    const last = this.seen.at(-1) ?? observation;
    this.seen = this.seen.filter((one) => observationDelta(last, one) <= FRESHNESS_MS.motion).slice(-SEEN_MAX);
  }

  at(moment: Stamp): PairedVelocity | null {
    const after = this.seen.find((one) => observationDelta(one, moment) > 0);
    const before = this.seen.findLast((one) => observationDelta(one, moment) <= 0);
    const sinceMs = before ? observationDelta(moment, before) : Number.POSITIVE_INFINITY;
    const untilMs = after ? observationDelta(after, moment) : Number.POSITIVE_INFINITY;
    const nearest = sinceMs <= untilMs ? before : after;
    if (nearest === undefined) return null;
    return {
      velocity: before && after ? between(before, after, sinceMs / (sinceMs + untilMs)) : nearest,
      errorMps: this.errorMps(observationSeparation(moment, nearest)),
    };
  }

  private errorMps(separationMs: number): number {
    if (separationMs === 0) return 0;
    const change = acceleration(this.seen);
    return change === null ? Number.POSITIVE_INFINITY : Math.hypot(change.ve, change.vn) * separationMs;
  }
}

function between(before: Velocity, after: Velocity, part: number): Velocity {
  return { ve: before.ve + (after.ve - before.ve) * part, vn: before.vn + (after.vn - before.vn) * part };
}
