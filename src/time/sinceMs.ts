// How long ago something was, by whichever of a device's clocks went on: the wall clock is set, the monotonic one may stand still in sleep.

export interface BothClocks {
  /** Wall time. */
  readonly t: number;
  /** Monotonic time. */
  readonly m: number;
}

export const sinceMs = (then: BothClocks, now: BothClocks): number => Math.max(now.m - then.m, now.t - then.t);
