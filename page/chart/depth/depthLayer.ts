// What the chart map and its readers ask of the depth chart, whichever layer draws it.
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";

export interface FieldDepth {
  /** Centimetres below the water of the frame, land 0 and less, or one of the codes of `fieldCodes`. */
  readonly cm: number;
  /** The style that the frame was made for. */
  readonly style: ChartStyle;
  /** Tiles still being read: the sample may change. */
  readonly pending: number;
  /** The depths here could not be read. */
  readonly failed?: boolean;
  /** Who measured the depth. */
  readonly source?: string;
}

/** What a frame was made of. */
export interface ShownCamera {
  /** Of the depth charts. */
  readonly version: string;
  readonly cam: ChartCamera;
  readonly style: ChartStyle;
}

/** The depth field of one frame. Points in CSS pixels of the map's container. */
export interface FrameField {
  at(x: number, y: number): number;
  /** The values where these columns and rows cross, row by row. */
  grid(xs: readonly number[], ys: readonly number[]): Int32Array;
  /** Never false where land is. */
  landPossible(x0: number, y0: number, x1: number, y1: number): boolean;
}

/** In pixels of the drawing buffer, from its lower left corner, as the scissor test takes them. */
export type Strip = readonly [x: number, y: number, width: number, height: number];

export interface DepthLayer {
  /** Repaints the chart for it. */
  setStyle(style: ChartStyle): void;
  /** Draws nothing until the next one. */
  awaitStyle(): void;
  /** Null before the first frame. */
  shownCamera(): ShownCamera | null;
  /** Null outside the shown frame. */
  depthAt(x: number, y: number): FieldDepth | null;
  /** How many tiles of the view are still being read. */
  shownPending(): number;
  fieldNow(): FrameField | null;
}
