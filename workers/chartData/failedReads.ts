// Tiles that could not be read: why, and what the user is told of them.

import { type FailReason, FetchFailed, isLasting } from "../../src/data/blocks/fetchFailed.ts";
import { failureLine, reasonOf } from "../../src/data/failureWords.ts";
import { t } from "../../src/i18n/index.ts";

interface Failure {
  readonly layer: string;
  readonly reason: FailReason;
  readonly atMs: number;
}

const MOST = 4096;
/** So long after a failure a tile that has to be there is refused without another try. */
const REFUSED_MS = 1000;

class Refused extends FetchFailed {}

export class FailedReads {
  private readonly now: () => number;
  private readonly failures = new Map<string, Failure>();

  constructor(now: () => number = () => performance.now()) {
    this.now = now;
  }

  get size(): number {
    return this.failures.size;
  }

  note(url: string, error: unknown, layer = "depth"): void {
    // Whoever asks often would else be refused for ever.
    const before = error instanceof Refused ? this.failures.get(url) : undefined;
    this.failures.delete(url);
    this.failures.set(url, { layer, reason: reasonOf(error), atMs: before?.atMs ?? this.now() });
    const [oldest] = this.failures.keys();
    if (this.failures.size > MOST && oldest !== undefined) this.failures.delete(oldest);
  }

  forget(url: string): void {
    this.failures.delete(url);
  }

  /** The network is there again. */
  clear(): void {
    this.failures.clear();
  }

  /** Throws for a tile that failed a moment ago. */
  refuse(url: string): void {
    const failure = this.failures.get(url);
    if (!failure || this.now() - failure.atMs >= REFUSED_MS) return;
    throw new Refused(failure.reason, "this tile could not be read a moment ago");
  }

  /** Whether none of the tiles that failed is worth another try. */
  isFinal(urls: Iterable<string>): boolean {
    for (const url of urls) {
      const failure = this.failures.get(url);
      if (failure && !isLasting(failure.reason)) return false;
    }
    return true;
  }

  /** `then`: what the chart does without these tiles. */
  warning(urls: Iterable<string>, then: string): string {
    const layers = new Set<string>();
    const reasons = new Set<FailReason>();
    const others: string[] = [];
    const failed = [...urls];
    for (const url of failed) {
      const failure = this.failures.get(url);
      if (!failure) {
        others.push(url);
        continue;
      }
      layers.add(failure.layer);
      reasons.add(failure.reason);
    }
    const [first] = layers;
    const line = first === undefined ? [] : [failureLine(layers.has("depth") ? "depth" : first, reasons)];
    const what = [...line, ...others].join("; ");
    return t(this.isFinal(failed) ? "data.warning" : "data.warningRetrying", { what, then });
  }
}
