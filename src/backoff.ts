// The one rule of waiting before a failed thing is tried again.

/** The first wait, doubled by each further failure, up to the cap. */
export function backoffMs(failures: number, firstMs: number, capMs: number): number {
  return Math.min(capMs, firstMs * 2 ** Math.max(0, failures - 1));
}
