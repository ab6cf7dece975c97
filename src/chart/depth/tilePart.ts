// The tiles that a mosaic consists of.
import { TILE } from "../../data/tiles/tileGrid.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";

/** Asks about one tile of a mosaic, by its column and row in the world. */
export type TileTest = (k: number, tx: number, ty: number) => boolean;

/** The part of a mosaic that one tile fills: columns i0 to i1 and rows j0 to j1, the ends left out. */
export interface TilePart {
  readonly i0: number;
  readonly i1: number;
  readonly j0: number;
  readonly j1: number;
}

export function tilePart(frame: SampledFrame, mosaic: MosaicLayout, tx: number, ty: number): TilePart {
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  const [left, top] = [tx * TILE - gx0, ty * TILE - gy0];
  return {
    i0: Math.max(0, left),
    i1: Math.min(mosaic.w, left + TILE),
    j0: Math.max(0, top),
    j1: Math.min(mosaic.h, top + TILE),
  };
}
