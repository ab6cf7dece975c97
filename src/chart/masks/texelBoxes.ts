// Whether a box of pixels has depths everywhere, told from the texels about it.
import { FREE_E0, UNKNOWN } from "../depthCodes.ts";
import type { MosaicEntry } from "../field/painterScratch.ts";
import type { FrameRange } from "../frame/frameGeometry.ts";
import { TILE_BITS, texelBefore } from "../frame/framePlaces.ts";
import type { RectTable, SampledFrame } from "../frame/plannedFrame.ts";

/** Columns i0 to i1 and rows j0 to j1 of a mosaic, the last ones included. */
export interface MosaicBox {
  readonly i0: number;
  readonly i1: number;
  readonly j0: number;
  readonly j1: number;
}

/** The texels that the places of a box are interpolated from; nothing where some lie outside the mosaic. */
export function texelBoxOf(mosaic: MosaicEntry, range: FrameRange): MosaicBox | undefined {
  const box = {
    i0: texelBefore(range[0], mosaic.dz) - mosaic.x0,
    i1: texelBefore(range[1], mosaic.dz) - mosaic.x0 + 1,
    j0: texelBefore(range[2], mosaic.dz) - mosaic.y0,
    j1: texelBefore(range[3], mosaic.dz) - mosaic.y0 + 1,
  };
  return box.i0 >= 0 && box.j0 >= 0 && box.i1 < mosaic.w && box.j1 < mosaic.h ? box : undefined;
}

/** The index of the one mosaic that serves the whole box; nothing where several do, or the world ends. */
export function servingMosaic(data: SampledFrame, range: FrameRange): number | undefined {
  const { worldY, ftx0, fty0, ftw, fth, tileMosaic } = data;
  if (range[2] < worldY[0] || range[3] >= worldY[1]) return undefined;
  const left = (range[0] >> TILE_BITS) - ftx0;
  const right = (range[1] >> TILE_BITS) - ftx0;
  const top = (range[2] >> TILE_BITS) - fty0;
  const bottom = (range[3] >> TILE_BITS) - fty0;
  if (left < 0 || top < 0 || right >= ftw || bottom >= fth) return undefined;
  const first = tileMosaic[top * ftw + left];
  for (let row = top; row <= bottom; row += 1) {
    for (let col = left; col <= right; col += 1) if (tileMosaic[row * ftw + col] !== first) return undefined;
  }
  return first;
}

/** Whether every texel of the box has a depth. `free`: whether unsurveyed water counts as one. */
export function allKnown({ texels, w }: MosaicEntry, { i0, i1, j0, j1 }: MosaicBox, free: boolean): boolean {
  const limit = free ? UNKNOWN : FREE_E0;
  for (let j = j0; j <= j1; j += 1) {
    const end = j * w + i1;
    for (let at = j * w + i0; at <= end; at += 1) if ((texels[at] as number) <= limit) return false;
  }
  return true;
}

export function meetsAny(rects: RectTable | undefined, [x0, x1, y0, y1]: FrameRange): boolean {
  if (!rects) return false;
  for (let r = 0; r + 3 < rects.length; r += 4) {
    const meets =
      x1 >= (rects[r] as number) &&
      x0 < (rects[r + 1] as number) &&
      y1 > (rects[r + 2] as number) &&
      y0 <= (rects[r + 3] as number);
    if (meets) return true;
  }
  return false;
}

export function liesInOne(rects: RectTable, [x0, x1, y0, y1]: FrameRange): boolean {
  for (let r = 0; r + 3 < rects.length; r += 4) {
    const lies =
      x0 >= (rects[r] as number) &&
      x1 < (rects[r + 1] as number) &&
      y0 > (rects[r + 2] as number) &&
      y1 <= (rects[r + 3] as number);
    if (lies) return true;
  }
  return false;
}
