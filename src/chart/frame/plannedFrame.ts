// A planned chart frame: which mosaics of depth tiles serve which part of it. Positions are integers in quanta of 1/4096
// texel from the frame's origin, x east and y south.
import type { PolygonSet } from "../../rings.ts";

/** Quadruples x0, x1, y0, y1 in quanta. A point lies inside when x0 <= x < x1 and y0 < y <= y1. */
export type RectTable = Int32Array;

/** One mosaic: its tiles' zoom, its first texel from the frame's origin scaled to that zoom, and its size in texels. */
export interface MosaicLayout {
  readonly zs: number;
  readonly x0: number;
  readonly y0: number;
  readonly w: number;
  readonly h: number;
}

/** What a frame reads points with. */
export interface SampledFrame {
  readonly z: number;
  /** The frame's origin in texels at zoom `z`. */
  readonly vx: number;
  readonly vy: number;
  /** The world's north and south edge. */
  readonly worldY: readonly [north: number, south: number];
  readonly ftx0: number;
  readonly fty0: number;
  readonly ftw: number;
  readonly fth: number;
  /** For each frame tile, row by row, the index of the mosaic that serves it. */
  readonly tileMosaic: Int32Array;
  readonly mosaics: readonly MosaicLayout[];
  /** The index of the mosaic that covers the whole frame at the coarse base zoom. */
  readonly base: number;
  /** Areas whose served data is complete: the base mosaic is never read there. */
  readonly cores: RectTable;
  /** Complete official chart areas. */
  readonly official: readonly PolygonSet[];
  /** Areas that a display frame leaves to the official chart. */
  readonly clears: readonly PolygonSet[];
  /** Areas whose tiles are still on their way, and those whose reads failed. */
  readonly loading?: RectTable;
  readonly failed?: RectTable;
}

/** A north-up grid laid on a frame: `a` and `d` quanta a cell, `cx` and `cy` its centre. */
export interface FrameGeo {
  readonly width: number;
  readonly height: number;
  readonly cx: number;
  readonly cy: number;
  readonly a: number;
  readonly b: number;
  readonly c: number;
  readonly d: number;
  /** Half a cell's diagonal, rounded up, plus one: how far a high point is held. */
  readonly hold: number;
  readonly z: number;
}

/** One mosaic's texels, row by row: elevations in centimetres, or codes. */
export type Mosaic = Int32Array;

/** What a grid's points are read through. */
export interface GridSampler {
  readonly frame: { readonly geo: FrameGeo; readonly data: SampledFrame };
  readonly mosaics: readonly Mosaic[];
}
