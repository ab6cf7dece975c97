// A clock with timers on which tests decide how time passes.
import type { HostClock, HostTimers } from "../../src/watch/host/shell/hostClock.ts";

export class MadeClock implements HostClock, HostTimers {
  /** Monotonic milliseconds. */
  m: number;
  /** What the wall clock is ahead of the monotonic one. */
  wallAheadMs: number;
  private lastId = 0;
  private readonly timers = new Map<number, { readonly at: number; readonly run: () => void }>();

  constructor(m = 0, wall = 1_750_000_000_000) {
    this.m = m;
    this.wallAheadMs = wall - m;
  }

  now = () => this.m + this.wallAheadMs;

  mono = () => this.m;

  set = (run: () => void, delayMs: number): number => {
    this.lastId += 1;
    this.timers.set(this.lastId, { at: this.m + Math.max(0, delayMs), run });
    return this.lastId;
  };

  clear = (id: number): void => {
    this.timers.delete(id);
  };

  deadline = (id: number): number | null => this.timers.get(id)?.at ?? null;

  /** How many timers run. */
  get waiting(): number {
    return this.timers.size;
  }

  /** The next timer that is due by then: the earliest, and of equal ones the one that was set first. */
  nextDue(by: number): number | undefined {
    let next: number | undefined;
    let earliest = Number.POSITIVE_INFINITY;
    for (const [id, { at }] of this.timers) {
      if (at > by || at >= earliest) continue;
      next = id;
      earliest = at;
    }
    return next;
  }

  /** Lets time pass to that monotonic time; every timer runs at its own. */
  runTo(m: number): void {
    for (let id = this.nextDue(m); id !== undefined; id = this.nextDue(m)) {
      const timer = this.timers.get(id);
      this.timers.delete(id);
      if (timer === undefined) continue;
      this.m = Math.max(this.m, timer.at);
      timer.run();
    }
    this.m = Math.max(this.m, m);
  }

  pass(ms: number): void {
    this.runTo(this.m + ms);
  }
}
