// How far the clock of one source is off: what its quickest message of late came after its own stamp.
import { RecentNumbers } from "./recentNumbers.ts";

const KEPT = 32;
/** By how much later a message may come than the quickest and still count as one of the same clock. */
const LATE_MS = 2000;
/**
 * Once stamps have fallen back, messages that stay as late for so long come of a clock that was set: what waited on the
 * way comes in a rush. A boat's position outlasts that long. A link alone that has become slower sends no stamp back.
 */
const EVEN_MS = 1000;
const SET_AFTER_MS = 3000;
/** No message takes so long. Such a step is another date. */
const OTHER_DAY_MS = 43_200_000;

/**
 * One for each source and kind of message: a server may stamp some with GPS time and others with its own clock. It counts
 * from the first message on, for a position that is believed too much is better than none.
 */
export class LeastLag {
  /** Receipt less stamp of the quickest message; infinite before there was one. */
  ms = Number.POSITIVE_INFINITY;
  private readonly lags = new RecentNumbers(KEPT);
  private lastMs = 0;
  private lastAtMs = Number.NEGATIVE_INFINITY;
  /** From one stamp to the next, while they came in time; endless before there were two, which cannot tell yet. */
  private stepMs = 0;
  /** The running row of late messages. */
  private late: {
    readonly sinceMs: number;
    readonly least: number;
    readonly most: number;
    readonly hasFallenBack: boolean;
  } | null = null;

  /** Takes a message that was received at `atMs`, and answers the least lag with it. Both times are of one clock. */
  note(lagMs: number, atMs: number): number {
    const riseMs = lagMs - this.lastMs;
    const stepMs = atMs - this.lastAtMs - riseMs;
    if (Math.abs(riseMs) >= OTHER_DAY_MS) this.begin();
    this.lastMs = lagMs;
    this.lastAtMs = atMs;
    const dropped = this.lags.push(lagMs);
    this.ms = dropped === this.ms ? this.lags.least() : Math.min(this.ms, lagMs);
    if (lagMs - this.ms > LATE_MS) this.followLate(lagMs, atMs, riseMs > LATE_MS && this.stepMs - stepMs > riseMs / 2);
    else {
      this.late = null;
      this.stepMs = stepMs;
    }
    return this.ms;
  }

  private followLate(lagMs: number, atMs: number, fallsBack: boolean): void {
    const anew = { sinceMs: atMs, least: lagMs, most: lagMs };
    const { sinceMs, least, most } = this.late ?? anew;
    const hasFallenBack = fallsBack || this.late?.hasFallenBack === true;
    const run = { sinceMs, least: Math.min(least, lagMs), most: Math.max(most, lagMs) };
    this.late = { ...(run.most - run.least <= EVEN_MS ? run : anew), hasFallenBack };
    if (!hasFallenBack || atMs - this.late.sinceMs < SET_AFTER_MS) return;
    const set = this.late.least;
    this.begin();
    this.lags.push(set);
    this.ms = set;
  }

  private begin(): void {
    this.lags.clear();
    this.ms = Number.POSITIVE_INFINITY;
    this.late = null;
  }
}
