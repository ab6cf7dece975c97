// Where a frame's pixels lie: whole numbers of quanta from the frame's origin, so that every reader gets the same place.
import type { FrameGeo } from "./plannedFrame.ts";

/** A frame over a view: pixels that may be turned, and more of them on every side than are shown. */
export interface FrameGeometry extends FrameGeo {
  /** So many pixels the frame reaches beyond the view. */
  readonly ext: number;
  /** So many pixels about the frame are computed as well; absent where it is `MARGIN`. */
  readonly margin?: number;
  /** Where the hatching and the ruling begin, so that they keep their place when a frame is moved or cut. */
  readonly hatch?: number;
  readonly rule?: number;
}

/** Every position in a frame lies in 0 to this, so that it fits an integer of 32 bits. */
export const SPAN = 2 ** 30;
export const MARGIN = 8;

export const marginOf = ({ margin = MARGIN }: FrameGeometry): number => margin;

/** Least and greatest x, then y, in quanta. */
export type FrameRange = readonly [x0: number, x1: number, y0: number, y1: number];

/** Columns x0 to x1 - 1 and rows y0 to y1 - 1 of a picture. */
export interface PixelRect {
  readonly x0: number;
  readonly x1: number;
  readonly y0: number;
  readonly y1: number;
}

/** The middle of a pixel. */
export function samplePos(geo: FrameGeo, px: number, py: number): [x: number, y: number] {
  const u = 2 * px + 1 - geo.width;
  const v = 2 * py + 1 - geo.height;
  return [geo.cx + Math.floor((geo.a * u + geo.b * v) / 2), geo.cy + Math.floor((geo.c * u + geo.d * v) / 2)];
}

/** What the corner pixels of a box of pixels reach; the last column and row are part of it. */
export function sampleBox(geo: FrameGeo, px0: number, px1: number, py0: number, py1: number): FrameRange {
  // Whole quanta a pixel: steps from one pixel meet each other one's own place exactly.
  const [x, y] = samplePos(geo, px0, py0);
  const across = px1 - px0;
  const down = py1 - py0;
  const ax = geo.a * across;
  const bx = geo.b * down;
  const cy = geo.c * across;
  const dy = geo.d * down;
  return [
    x + Math.min(ax, 0) + Math.min(bx, 0),
    x + Math.max(ax, 0) + Math.max(bx, 0),
    y + Math.min(cy, 0) + Math.min(dy, 0),
    y + Math.max(cy, 0) + Math.max(dy, 0),
  ];
}
