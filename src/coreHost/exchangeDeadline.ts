// When an HTTP exchange has taken too long: once nothing came for a while. Over a slow line a file takes minutes.
import type { HostTimers } from "../watch/host/shell/hostClock.ts";

/** However steadily the bytes come. */
const EXCHANGE_MAX_MS = 600_000;

export class ExchangeDeadline {
  private readonly timers: HostTimers;
  private readonly quietMs: number;
  private readonly late: () => void;
  private readonly end: number | undefined;
  private quiet: number | undefined;

  constructor(timers: HostTimers, quietMs: number, late: () => void) {
    this.timers = timers;
    this.quietMs = quietMs;
    this.late = late;
    this.end = timers.set(late, EXCHANGE_MAX_MS);
    this.heard();
  }

  /** Something came. */
  heard(): void {
    this.stop(this.quiet);
    this.quiet = this.timers.set(this.late, this.quietMs);
  }

  clear(): void {
    this.stop(this.quiet);
    this.stop(this.end);
  }

  private stop(timer: number | undefined): void {
    if (timer !== undefined) this.timers.clear(timer);
  }
}
