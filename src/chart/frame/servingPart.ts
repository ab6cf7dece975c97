// The part of a display's mosaic that anybody reads. Where a frame lies only partly over finer depths, that is much less than
// the whole frame.
import { TILE } from "../../data/tiles/tileGrid.ts";
import { SHIFT_BLOCK } from "../shift/shiftRecord.ts";
import type { MosaicLayout, SampledFrame } from "./plannedFrame.ts";

type FrameTiles = Pick<SampledFrame, "z" | "ftx0" | "fty0" | "ftw" | "fth" | "tileMosaic">;

/**
 * The frame tiles that mosaic `k` serves, and `about` texels on every side, in whole blocks. At the frame's own edge it stays
 * as it is, for a pan goes on there.
 */
export function servingPart(
  mosaic: MosaicLayout,
  k: number,
  { z, ftx0, fty0, ftw, fth, tileMosaic }: FrameTiles,
  about: number,
): MosaicLayout {
  const side = TILE / (1 << (z - mosaic.zs));
  /** `served`: which of `count` tiles from the frame's first on. */
  const span = (start: number, size: number, first: number, count: number, served: readonly number[]) => {
    const [least, most] = [Math.min(...served), Math.max(...served)];
    const [left, right] = [(first + least) * side - about, (first + most + 1) * side + about];
    const end = start + size;
    const from = least === 0 ? start : Math.max(start, Math.floor(left / SHIFT_BLOCK) * SHIFT_BLOCK);
    const to = most === count - 1 ? end : Math.min(end, Math.ceil(right / SHIFT_BLOCK) * SHIFT_BLOCK);
    return [from, to - from] as const;
  };
  const tiles = [...tileMosaic.keys()].filter((tile) => tileMosaic[tile] === k);
  const columns = tiles.map((tile) => tile % ftw);
  const rows = tiles.map((tile) => Math.floor(tile / ftw));
  const [x0, w] = span(mosaic.x0, mosaic.w, ftx0, ftw, columns);
  const [y0, h] = span(mosaic.y0, mosaic.h, fty0, fth, rows);
  return { zs: mosaic.zs, x0, y0, w, h };
}
