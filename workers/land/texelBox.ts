// A box of a zoom's texels, counted from the world's north-west corner. Columns go on across the antimeridian.
import { mosaicOrigin } from "../../src/chart/depthSample.ts";
import type { MosaicLayout, SampledFrame } from "../../src/chart/frame/plannedFrame.ts";
import { DETAIL_Z } from "../../src/data/land/landTile.ts";
import { EQUATOR_M, TILE, type TileRange } from "../../src/data/tiles/tileGrid.ts";
import { DEG, latOfMercY } from "../../src/geo.ts";

export interface TexelBox {
  readonly zs: number;
  readonly x0: number;
  readonly y0: number;
  readonly w: number;
  readonly h: number;
}

export function mosaicBox(frame: SampledFrame, mosaic: MosaicLayout): TexelBox {
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  return { zs: mosaic.zs, x0: gx0, y0: gy0, w: mosaic.w, h: mosaic.h };
}

export function grown({ zs, x0, y0, w, h }: TexelBox, by: number): TexelBox {
  return { zs, x0: x0 - by, y0: y0 - by, w: w + 2 * by, h: h + 2 * by };
}

/** The tiles of a zoom that cover a box. Their columns are not wrapped. */
export function tilesOverBox({ zs, x0, y0, w, h }: TexelBox, level = DETAIL_Z): TileRange {
  const scale = 2 ** (level - zs) / TILE;
  return {
    x0: Math.floor(x0 * scale),
    x1: Math.floor((x0 + w - 1) * scale),
    y0: Math.max(0, Math.floor(y0 * scale)),
    y1: Math.min(2 ** level - 1, Math.floor((y0 + h - 1) * scale)),
  };
}

/** The ground length of a texel's side at a row, which may be fractional. */
export function texelM(zs: number, row: number): number {
  const side = TILE * 2 ** zs;
  return (EQUATOR_M * Math.cos(latOfMercY(row / side) * DEG)) / side;
}

/** Fills the texels whose middle lies in [left, right) x [top, bottom). */
export function fillCentres(
  raster: Uint8Array,
  { w, h }: Pick<TexelBox, "w" | "h">,
  left: number,
  right: number,
  top: number,
  bottom: number,
  value: number,
): void {
  const from = Math.max(0, Math.ceil(left - 0.5));
  const to = Math.min(w, Math.ceil(right - 0.5));
  const end = Math.min(h, Math.ceil(bottom - 0.5));
  if (from >= to) return;
  for (let j = Math.max(0, Math.ceil(top - 0.5)); j < end; j += 1) raster.fill(value, j * w + from, j * w + to);
}
