// Timers that run only when they are told the time: a script engine on a phone has none of its own.
import type { HostTimers } from "../watch/host/shell/hostClock.ts";

interface Timer {
  readonly at: number;
  readonly run: () => void;
}

export class DeadlineTimers implements HostTimers {
  private readonly clock: { readonly m: number };
  private readonly timers = new Map<number, Timer>();
  private lastId = 0;

  constructor(clock: { readonly m: number }) {
    this.clock = clock;
  }

  set(run: () => void, delayMs: number): number {
    this.lastId += 1;
    this.timers.set(this.lastId, { at: this.clock.m + Math.max(delayMs, 0), run });
    return this.lastId;
  }

  clear(id: number): void {
    this.timers.delete(id);
  }

  deadline(id: number): number | null {
    return this.timers.get(id)?.at ?? null;
  }

  /** The earliest deadline. */
  next(): number | null {
    return this.first()?.[1].at ?? null;
  }

  /** Runs whatever is due by then, the earliest first, with the timers that are set meanwhile. */
  run(now: number): void {
    for (let first = this.first(); first !== undefined && first[1].at <= now; first = this.first()) {
      this.timers.delete(first[0]);
      first[1].run();
    }
  }

  /** Of equal deadlines the one that was set first. */
  private first(): readonly [id: number, timer: Timer] | undefined {
    let first: readonly [number, Timer] | undefined;
    for (const entry of this.timers) if (first === undefined || entry[1].at < first[1].at) first = entry;
    return first;
  }
}
