// Notices at a step of the core that the computer slept while it should have watched.
import { uptime } from "node:os";
import { webMono } from "../../node/webMono.ts";
import { ClocksApart } from "../../src/time/clocksApart.ts";

/** A shorter sleep is no gap in a watch. */
const SLEPT_MS = 120_000;

const CLOCKS = {
  now: Date.now,
  /** Stands still while the computer sleeps, on most systems. */
  mono: webMono,
  /** Never does. */
  uptimeMs: () => uptime() * 1000,
};

export class LongSleep {
  private readonly clocks: typeof CLOCKS;
  private readonly apart = new ClocksApart();
  private lastM: number;
  private uptimeAheadMs: number;

  constructor(clocks = CLOCKS) {
    this.clocks = clocks;
    this.lastM = clocks.mono();
    this.uptimeAheadMs = clocks.uptimeMs() - this.lastM;
  }

  /** Whether it did since the last call. A core that watches steps every few seconds. */
  isOver(): boolean {
    const { now, mono, uptimeMs } = this.clocks;
    const m = mono();
    const passedMs = m - this.lastM;
    this.lastM = m;
    if (passedMs > SLEPT_MS) return true;
    if (this.apart.since({ t: now(), m }) <= SLEPT_MS) return false;
    // Or somebody has set the clock.
    const aheadMs = uptimeMs() - m;
    const sleptMs = aheadMs - this.uptimeAheadMs;
    this.uptimeAheadMs = aheadMs;
    return sleptMs > SLEPT_MS;
  }
}
