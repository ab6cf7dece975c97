// What painting a frame, or a strip of its rows, gives; and who paints one in bands.
import type { ChartFrame } from "../field/chartFrame.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";

/** Screen blocks of so many pixels a side, row by row: 1 where some pixel has no data. */
export interface BlockMask {
  readonly block: number;
  readonly cols: number;
  readonly rows: number;
  readonly bits: Uint8Array;
}

/** Some rows of a frame, painted. */
export interface PaintedStrip {
  readonly rgba: Uint8ClampedArray<ArrayBuffer>;
  /** One for each block of 8 by 8 pixels, from the block row of the strip's first row on: 1 where data lacks. */
  readonly bits: Uint8Array<ArrayBuffer>;
  /** Whether a pixel of the view itself lacks data. */
  readonly hasUnknown: boolean;
  /** Rows of the depth field, of which `fieldRow0` is the first. */
  readonly field?: Int32Array<ArrayBuffer>;
  readonly fieldRow0?: number;
  /** 255 for each pixel of land; in the engraved look. */
  readonly land?: Uint8Array<ArrayBuffer>;
}

/** A whole frame, painted. */
export interface PaintedFrame {
  readonly rgba: Uint8ClampedArray<ArrayBuffer>;
  readonly mask: BlockMask;
  readonly hasUnknown: boolean;
  /** The depth field, with the frame's margin on every side. */
  readonly field?: Int32Array<ArrayBuffer>;
  readonly land?: Uint8Array<ArrayBuffer>;
  readonly cpuMs: number;
}

/**
 * Paints a frame band by band. `wanted` is asked before each band and told whether one has begun; where it says no,
 * there is no answer. Paced bands share about one core.
 */
export type BandPainter = (
  frame: ChartFrame,
  mosaics: readonly Mosaic[],
  withField: boolean,
  wanted: (begun: boolean) => boolean,
  paced?: boolean,
) => Promise<PaintedFrame | null>;
