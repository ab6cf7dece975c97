// Every host's guard over a core that has fallen silent while a watch is set.
import type { DeadmanRecord } from "../present/deadman.ts";
import type { CoreOutput } from "../watchState.ts";
import { GUARDS } from "./guardTimings.ts";

/** The chime of a dead core: once, and once more as a reminder, in each silence. */
export class DeadChime {
  /** The host's time of the first chime in this silence. */
  private at: number | null = null;
  private reminded = false;

  /** Whether it sounds now. `armed`: a watch whose alarm is on is set. `endsAgain`: one core after another ends. */
  ring(m: number, silentMs: number, armed: boolean, endsAgain = false): boolean {
    if (silentMs < GUARDS.deadMs) {
      this.reset();
      return false;
    }
    if (!armed) return false;
    // Whoever wakes later must hear of a watch that never comes back by itself.
    if (this.at === null || (endsAgain && m - this.at >= GUARDS.deadMs)) {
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

/** A core that took the place of one that ended has answered only once it has lived for so long: it may end as well. */
const PROVEN_MS = GUARDS.staleMs;

/** What a host passes on of the core's outputs: at least the dead-core record, the alarm, the sound and the line. */
export type GuardedOutput = Partial<CoreOutput> & { readonly deadman?: DeadmanRecord };

/** All times are the host's own monotonic ones. */
export class DeadCoreGuard<Output extends GuardedOutput> {
  private last: Output | null = null;
  private deadman: DeadmanRecord | null = null;
  /** Its last word, and the last one that counts as an answer. */
  private spokeAt = 0;
  private answeredAt = 0;
  private provenAt = Number.NEGATIVE_INFINITY;
  /** The core that runs now sounds an alarm. */
  private sounds = false;
  private hasFailed = false;
  private readonly chime = new DeadChime();

  answered(out: Output, m: number): void {
    this.last = out;
    this.sounds = Boolean(out.sound);
    this.heard(m, out.deadman);
  }

  /** The core answered, though its output was not passed on. */
  heard(m: number, deadman?: DeadmanRecord | null): void {
    if (deadman && this.last) this.deadman = deadman;
    this.spokeAt = m;
    if (m < this.provenAt) return;
    this.answeredAt = m;
    this.hasFailed = false;
    this.chime.reset();
  }

  /** The core ended, and another one now takes its place. */
  replaced(m: number): void {
    this.spokeAt = m;
    this.sounds = false;
    this.provenAt = m + PROVEN_MS;
  }

  /** The host itself was frozen or asleep until now: that time is no silence of the core. */
  resumed(m: number): void {
    this.spokeAt = Math.max(this.spokeAt, m);
    this.answeredAt = Math.max(this.answeredAt, m);
  }

  /** How long there has been no word at all while a watch is set. */
  speechlessMs(m: number): number {
    return this.deadman?.watching ? m - this.spokeAt : 0;
  }

  /** An output to present in place of the core's, or null while the core's own stand. */
  poll(m: number): Output | null {
    const { deadman, chime } = this;
    const silentMs = m - this.answeredAt;
    if (!deadman?.watching || silentMs <= GUARDS.staleMs) return null;
    // A new core that is not proven yet presents its own alarm. Without one it may be the next to end unheard.
    const speaks = m - this.spokeAt <= GUARDS.staleMs;
    if (speaks && this.sounds) return null;
    const rings = chime.ring(m, silentMs, deadman.armed, this.provenAt > this.answeredAt);
    if (speaks && !rings) return null;
    return this.prepared(rings);
  }

  /** The next core could not start: the chime need not wait. Null without a watch, and when this was told already. */
  failed(): Output | null {
    if (this.hasFailed || !this.deadman?.watching) return null;
    this.hasFailed = true;
    return this.prepared(this.deadman.armed);
  }

  private prepared(rings: boolean): Output | null {
    const { last, deadman } = this;
    if (!last || !deadman) return null;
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
