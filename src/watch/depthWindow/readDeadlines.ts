// Since when the window, and the strip ahead of it, have been needed and not read. A read that takes too long counts as
// failed; time in which the host was behind, or decoding went on, does not count.
import { earliest } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import type { CoreInput } from "../input.ts";

/** What one read has until it counts as failed. */
export const AHEAD_DEADLINE_MS = 60_000;
/** A host that steps an input so long after its receipt is behind. */
const BEHIND_MS = 2_000;
/** After a bulk step bulk work counts as under way for so long. */
const BULK_WORKING_MS = 10_000;

interface Since {
  /** Monotonic, and put back while the time does not count. */
  m: number;
  /** Wall time. */
  readonly t: number;
}

export class ReadDeadlines {
  #window: Since | null = null;
  #strip: Since | null = null;
  #bulkAtM = Number.NEGATIVE_INFINITY;
  #steppedM = Number.POSITIVE_INFINITY;

  /** `isWorking`: there was bulk work to do after the last step. */
  step({ m }: StepClock, { host }: CoreInput, isBulk: boolean, isWorking: boolean): void {
    const lagMs = host === undefined || host.inputClass === "bulk" ? 0 : host.coreLagMs;
    if (isBulk) this.#bulkAtM = m;
    if (lagMs >= BEHIND_MS || (isWorking && m - this.#bulkAtM < BULK_WORKING_MS)) {
      const passedMs = Math.max(0, m - this.#steppedM);
      for (const since of [this.#window, this.#strip]) if (since) since.m += passedMs;
    }
    this.#steppedM = m;
  }

  /** The window is needed and not there. Gives the wall time since when that is a failure, or null. */
  windowMissing({ t, m }: StepClock): number | null {
    this.#window ??= { t, m };
    return lateSince(this.#window, m);
  }

  windowRead(): void {
    this.#window = null;
  }

  stripMissing({ t, m }: StepClock): number | null {
    this.#strip ??= { t, m };
    return lateSince(this.#strip, m);
  }

  stripRead(): void {
    this.#strip = null;
  }

  clear(): void {
    this.#window = null;
    this.#strip = null;
  }

  /** When the next of them passes its deadline. A strip whose read failed has none. */
  due(m: number, isStripFailed: boolean): number | null {
    const ends = [this.#window, isStripFailed ? null : this.#strip].map(
      (since) => since && since.m + AHEAD_DEADLINE_MS,
    );
    return earliest(...ends.filter((end) => end !== null && end > m)) ?? null;
  }
}

const lateSince = (since: Since, m: number): number | null => (m - since.m >= AHEAD_DEADLINE_MS ? since.t : null);
