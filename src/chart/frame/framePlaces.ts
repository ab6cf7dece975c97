// In which tile of a planned frame a place lies, and in which texel of a mosaic. Places are in quanta.
import { Q } from "../depthCodes.ts";
import type { FrameGeo, SampledFrame } from "./plannedFrame.ts";

/** A frame tile is 256 texels wide at the frame's zoom. */
export const TILE_BITS = 20;
export const TILE_QUANTA = 1 << TILE_BITS;

/** The number of the tile, as `tileMosaic` counts them; -1 beyond the frame. */
export function frameTileAt(
  { ftx0, fty0, ftw, fth }: Pick<SampledFrame, "ftx0" | "fty0" | "ftw" | "fth">,
  x: number,
  y: number,
): number {
  const col = (x >> TILE_BITS) - ftx0;
  const row = (y >> TILE_BITS) - fty0;
  return col >= 0 && col < ftw && row >= 0 && row < fth ? row * ftw + col : -1;
}

/** The last column, or row, of texels whose middle a place has reached. `dz`: zooms of the mosaic above the frame's. */
export const texelBefore = (place: number, dz: number): number => ((place >> dz) - Q / 2) >> 12;

/** How far a pixel holds a high point, in quanta of a mosaic so many zooms above the frame. */
export const holdIn = (dz: number, { hold }: Pick<FrameGeo, "hold">): number => (hold + 2 ** dz - 1) >> dz;
