// The clocks and timers that a host lends its shell.

export interface HostClock {
  /** Wall-clock milliseconds. */
  now(): number;
  /** Monotonic milliseconds. */
  mono(): number;
  /** The local time's offset from UTC in minutes, east positive. Without it the core takes its own clock's offset. */
  zone?(): number;
}

export interface HostTimers {
  /** Calls back once after the delay. Answers the timer's id, or nothing when the host has closed. */
  set(run: () => void, delayMs: number): number | undefined;
  clear(id: number): void;
}

/** When a timer is due on the monotonic clock. */
export type Deadline = (timer: number) => number | null;
