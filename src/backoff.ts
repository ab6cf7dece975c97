// The one rule of waiting before a failed thing is tried again.

/** The first wait, doubled by each further failure, up to the cap. */
export function backoffMs(failures: number, firstMs: number, capMs: number): number {
  return Math.min(capMs, firstMs * 2 ** Math.max(0, failures - 1));
}

/** The first wait, and the longest. */
export interface RetryPace {
  readonly firstMs: number;
  readonly capMs: number;
}

/** The same, for who keeps the last wait and not the number of failures. */
export function nextWaitMs(lastMs: number | undefined, { firstMs, capMs }: RetryPace): number {
  return lastMs === undefined ? firstMs : Math.min(capMs, 2 * lastMs);
}
