// A read of the data release that failed and waits for its next try, while the page may answer in its place.
import type { IoContext } from "../context.ts";

/** Monotonic times. */
export interface FailedRead {
  /** Of the next try. */
  readonly at: number;
  readonly waitMs: number;
  readonly why: string;
  /** Since when the page is to be asked; minus infinity once it answered without a file that helps. */
  ask?: number;
  /** It was asked. */
  asked?: boolean;
}

/** How long the page has to answer before a failed read is said. */
const ASK_GRACE_MS = 5_000;

/** Whether the page may still answer. Until then the failure is not said. */
export function onPage({ ask }: FailedRead, m: number, pageAnsweredM = Number.NEGATIVE_INFINITY): boolean {
  return ask !== undefined && ask !== Number.NEGATIVE_INFINITY && m < Math.max(ask, pageAnsweredM) + ASK_GRACE_MS;
}

/** Logs what failed to be read for that use, unless it failed before in the same way. */
export function logFailed(
  { log }: IoContext,
  use: string,
  what: string,
  { waitMs, why }: FailedRead,
  before: FailedRead | undefined,
): void {
  if (before?.waitMs === waitMs && before.why === why) return;
  log(`${use}-fetch-failed`, { what, why, retryInS: Math.round(waitMs / 1000) });
}
