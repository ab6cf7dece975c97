// Every host's guard over a core that has fallen silent while a watch is set.
import type { DeadmanRecord } from "../present/deadman.ts";
import type { CoreOutput } from "../watchState.ts";
import { GUARDS } from "./guardTimings.ts";

/** The chime of a dead core: once, and once more as a reminder, in each silence. */
class DeadChime {
  /** The host's time of the first chime in this silence. */
  private at: number | null = null;
  private reminded = false;

  /** Whether it sounds now. `armed`: a watch whose alarm is on is set. */
  ring(m: number, silentMs: number, armed: boolean): boolean {
    if (silentMs < GUARDS.deadMs) {
      this.reset();
      return false;
    }
    if (!armed) return false;
    if (this.at === null) {
      this.at = m;
      return true;
    }
    if (this.reminded || m - this.at < GUARDS.reminderMs) return false;
    this.reminded = true;
    return true;
  }

  reset(): void {
    this.at = null;
    this.reminded = false;
  }
}

/** What a host passes on of the core's outputs: at least the dead-core record, the alarm, the sound and the line. */
export type GuardedOutput = Partial<CoreOutput> & { readonly deadman?: DeadmanRecord };

/** All times are the host's own monotonic ones. */
export class DeadCoreGuard<Output extends GuardedOutput> {
  private last: Output | null = null;
  private deadman: DeadmanRecord | null = null;
  private answeredAt = 0;
  private readonly chime = new DeadChime();

  answered(out: Output, m: number): void {
    this.last = out;
    this.heard(m, out.deadman);
  }

  /** The core answered, though its output was not passed on. */
  heard(m: number, deadman?: DeadmanRecord | null): void {
    if (deadman && this.last) this.deadman = deadman;
    this.answeredAt = m;
    this.chime.reset();
  }

  /** The host itself was frozen or asleep until now: that time is no silence of the core. */
  resumed(m: number): void {
    this.answeredAt = Math.max(this.answeredAt, m);
  }

  /** An output to present in place of the core's, or null while the core's own stand. */
  poll(m: number): Output | null {
    const { last, deadman, chime } = this;
    const silentMs = m - this.answeredAt;
    if (!last || !deadman?.watching || silentMs <= GUARDS.staleMs) return null;
    const rings = chime.ring(m, silentMs, deadman.armed);
    return {
      ...last,
      deadman,
      alarm: rings ? deadman.alarm : null,
      sound: rings ? deadman.sound : null,
      watchLine: deadman.watchLine,
      requests: [],
      log: [],
      persist: false,
      wakeAt: null,
    };
  }
}
