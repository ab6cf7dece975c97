// The core's next wake and the wakes for its bulk work, as timers that only queue inputs.
import type { CoreOutput } from "../../watchState.ts";
import type { Deadline, HostClock, HostTimers } from "./hostClock.ts";

/** So many wakes in a row may already be due when they are set; the next one lets the thread breathe. */
const IMMEDIATE_WAKE_LIMIT = 8;
/** The longest delay that timers take. */
const WAKE_DELAY_MAX_MS = 2 ** 31 - 1;

export interface WakeOwner {
  wake(): void;
  bulkWake(): void;
  bulkWakeWaits(): boolean;
  /** The core asked for that many wakes in a row that were already due. */
  yielded(count: number): void;
}

export class WakeTimers {
  immediateWakes = 0;
  private wakeTimer: number | undefined;
  private bulkTimer: number | undefined;
  private readonly clock: HostClock;
  private readonly timers: HostTimers;
  private readonly owner: WakeOwner;

  constructor(clock: HostClock, timers: HostTimers, owner: WakeOwner) {
    this.clock = clock;
    this.timers = timers;
    this.owner = owner;
  }

  /** Sets both timers by what the last step asked for. */
  schedule({ wakeAt, bulk }: Pick<CoreOutput, "wakeAt" | "bulk">): void {
    this.setWake(wakeAt);
    this.setBulkWake(bulk === true);
  }

  /** When the wake is due on the monotonic clock, or null without one. */
  wakeAt(deadline: Deadline): number | null {
    return this.wakeTimer === undefined ? null : deadline(this.wakeTimer);
  }

  /** Sets the wake that another shell had set. */
  restore(wakeAt: number | null, immediateWakes: number): void {
    this.immediateWakes = immediateWakes;
    if (wakeAt !== null) this.startWake(wakeAt - this.clock.mono());
  }

  private setWake(wakeAt: number | null): void {
    if (this.wakeTimer !== undefined) this.timers.clear(this.wakeTimer);
    this.wakeTimer = undefined;
    if (typeof wakeAt !== "number" || Number.isNaN(wakeAt)) return;
    const delayMs = wakeAt - this.clock.mono();
    this.immediateWakes = delayMs > 0 ? 0 : this.immediateWakes + 1;
    if (this.immediateWakes <= IMMEDIATE_WAKE_LIMIT) {
      this.startWake(delayMs);
      return;
    }
    const count = this.immediateWakes;
    this.immediateWakes = 0;
    this.owner.yielded(count);
    this.startWake(1);
  }

  private startWake(delayMs: number): void {
    this.wakeTimer = this.timers.set(
      () => {
        this.wakeTimer = undefined;
        this.owner.wake();
      },
      Math.min(Math.max(delayMs, 0), WAKE_DELAY_MAX_MS),
    );
  }

  /** The thread yields before bulk work, so that whatever arrives meanwhile goes first. */
  private setBulkWake(wanted: boolean): void {
    if (!wanted) {
      if (this.bulkTimer !== undefined) this.timers.clear(this.bulkTimer);
      this.bulkTimer = undefined;
      return;
    }
    if (this.bulkTimer !== undefined || this.owner.bulkWakeWaits()) return;
    this.bulkTimer = this.timers.set(() => {
      this.bulkTimer = undefined;
      this.owner.bulkWake();
    }, 0);
  }
}
