// What the painters paint from, and into.
import type { ChartFrame } from "../field/chartFrame.ts";
import type { PaintedDepths } from "./plainDepths.ts";

export interface StripFields {
  readonly frame: ChartFrame;
  /** Rows of the depth field, margin and all, from field row `fieldRow0` on. */
  readonly field: PaintedDepths;
  /** The same rows for the contour lines; the same ones where they are drawn from the depths themselves. */
  readonly lineField: PaintedDepths;
  readonly fieldRow0: number;
  /** The picture's pixels from the frame's row `outRow0` on. */
  readonly out: Int32Array;
  readonly outRow0: number;
}

/** A painter paints so many rows at a time, so that its notes stay small. */
export const CHUNK_ROWS = 32;
