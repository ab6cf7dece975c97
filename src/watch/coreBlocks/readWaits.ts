// Reads that failed: how long each waits for its next try, and when the failure is said.
import { nextWaitMs, type RetryPace } from "../../backoff.ts";
import type { PartContext } from "../context.ts";
import { isPin, RECHECK_MS, type ReadJob, SLOW_PACE } from "./blockUse.ts";
import { type FailedRead, logFailed, onPage } from "./failedRead.ts";
import type { ReadFailure } from "./fileRequest.ts";
import type { UseStore } from "./useStore.ts";

interface ReadWait extends FailedRead {
  /** A saved area's read failed, at this time. */
  readonly pinFailedAt?: number;
}

export class ReadWaits {
  readonly pace: RetryPace;
  readonly #store: UseStore;
  readonly #waits = new Map<string, ReadWait>();
  /** Monotonic time of the step. */
  m = 0;
  /** When the page last answered an ask. */
  pageAnsweredM = Number.NEGATIVE_INFINITY;

  constructor(store: UseStore) {
    this.#store = store;
    this.pace = store.use.retry ?? SLOW_PACE;
  }

  delete(key: string): void {
    this.#waits.delete(key);
  }

  clear(): void {
    this.#waits.clear();
  }

  fail(context: PartContext, job: ReadJob, { why, isHopeless, quiet }: ReadFailure): void {
    const pin = isPin(job);
    const before = this.#waits.get(job.key);
    // The reader's own read does not take over the long wait of a saved area's.
    const carried = pin || before?.pinFailedAt === undefined ? before : undefined;
    const waitMs = isHopeless ? RECHECK_MS : nextWaitMs(carried?.waitMs, pin ? SLOW_PACE : this.pace);
    const wait = { at: context.m + waitMs, waitMs, why };
    if (pin) {
      this.#waits.set(job.key, { ...wait, pinFailedAt: context.m });
    } else {
      const ask = carried?.ask ?? (this.#store.use.given && !isHopeless ? context.m : undefined);
      this.#waits.set(job.key, {
        ...wait,
        ...(ask !== undefined && { ask }),
        ...(carried?.asked !== undefined && { asked: carried.asked }),
      });
    }
    if (!quiet) logFailed(context, this.#store.use.name, nameOf(job), wait, before);
  }

  /** Whether the job may be read now. */
  isOver(job: ReadJob, m: number): boolean {
    const wait = this.#waits.get(job.key);
    if (!wait) return true;
    const ownAt = wait.pinFailedAt === undefined || isPin(job) ? wait.at : wait.pinFailedAt + this.pace.capMs;
    return m >= Math.min(wait.at, ownAt);
  }

  // The page asked in place of a failed read

  /** The page is to be asked for the file, and has not been. */
  isUnasked(key: string): boolean {
    return isUnasked(this.#waits.get(key));
  }

  get unasked(): number {
    let count = 0;
    for (const wait of this.#waits.values()) if (isUnasked(wait)) count += 1;
    return count;
  }

  #change(key: string, change: Partial<ReadWait>): void {
    const wait = this.#waits.get(key);
    if (wait) this.#waits.set(key, { ...wait, ...change });
  }

  asked(key: string): void {
    this.#change(key, { asked: true });
  }

  /** The page gave no file that the use could take: a failed read is said at once. */
  pageAnswered(job: ReadJob): void {
    if (!isPin(job)) this.#change(job.key, { ask: Number.NEGATIVE_INFINITY, asked: true });
  }

  /** The page began anew: it is asked again. */
  askAgain(): void {
    for (const key of this.#waits.keys()) this.#change(key, { asked: false });
  }

  /** The page's blocks changed: what saved areas waited for may be there. */
  forgetPins(): void {
    for (const [key, wait] of this.#waits) if (wait.pinFailedAt !== undefined) this.#waits.delete(key);
  }

  // Saying so

  /** The keys of reads that failed for the reader, and for which the page is no hope any more. */
  *said(): Generator<string> {
    for (const key of this.#waits.keys()) if (this.isSaid(key)) yield key;
  }

  isSaid(key: string): boolean {
    const wait = this.#waits.get(key);
    return wait !== undefined && wait.pinFailedAt === undefined && !onPage(wait, this.m, this.pageAnsweredM);
  }
}

const isUnasked = (wait: ReadWait | undefined): boolean => wait?.ask !== undefined && !wait.asked;

function nameOf({ kind, key, file }: ReadJob): string {
  if (kind === "index") return `index ${file.tile.join("/")}`;
  return kind === "doc" ? `document ${key.slice(0, 18)}` : `block ${key.slice(0, 16)}`;
}
