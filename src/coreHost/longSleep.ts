// Notices at a step of the core that the device slept while it should have watched.
import { ClocksApart } from "../time/clocksApart.ts";

/** A shorter sleep is no gap in a watch. */
const SLEPT_MS = 120_000;

export interface SleepClocks {
  readonly now: () => number;
  /** Stands still while the device sleeps, on most systems. */
  readonly mono: () => number;
  /** Never does. Without it, a clock that is set far ahead looks like a sleep. */
  readonly uptimeMs?: () => number;
}

export class LongSleep {
  private readonly clocks: SleepClocks;
  private readonly apart = new ClocksApart();
  private lastM: number;
  private uptimeAheadMs: number;

  constructor(clocks: SleepClocks) {
    this.clocks = clocks;
    this.lastM = clocks.mono();
    this.uptimeAheadMs = (clocks.uptimeMs?.() ?? 0) - this.lastM;
    this.apart.since({ t: clocks.now(), m: this.lastM });
  }

  /** Whether it did since the last call. A core that watches steps every few seconds. */
  isOver(): boolean {
    const { now, mono, uptimeMs } = this.clocks;
    const m = mono();
    const passedMs = m - this.lastM;
    this.lastM = m;
    const apartMs = this.apart.since({ t: now(), m });
    if (passedMs > SLEPT_MS) return true;
    if (apartMs <= SLEPT_MS) return false;
    if (uptimeMs === undefined) return true;
    // Or somebody has set the clock.
    const aheadMs = uptimeMs() - m;
    const sleptMs = aheadMs - this.uptimeAheadMs;
    this.uptimeAheadMs = aheadMs;
    return sleptMs > SLEPT_MS;
  }
}
