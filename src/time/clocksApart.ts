// Notices that the wall clock and the monotonic clock ran apart: the device slept, or its clock was set.

/** Less is what two clocks that are read one after the other may differ by, and what a clock is slewed by. */
export const APART_MS = 2000;

export class ClocksApart {
  /** What the wall clock was ahead of the monotonic one when both were last read. */
  private aheadMs: number | null = null;

  /**
   * How much further ahead the wall clock is than when this was last asked, negative when it was set back; 0 while both
   * go on together.
   */
  since({ t, m }: { readonly t: number; readonly m: number }): number {
    const byMs = t - m - (this.aheadMs ?? t - m);
    this.aheadMs = t - m;
    return Math.abs(byMs) > APART_MS ? byMs : 0;
  }
}
