// Which source tiles of another zoom cover a tile that the map asks for.
import type { MarkTileRequest, TilePad } from "../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, TILE_PX } from "../../src/chart/shapes/worldPixels.ts";
import type { TileRange } from "../../src/data/tiles/tileGrid.ts";
import { clamp } from "../../src/numbers.ts";

export type TilePlaceRequest = Pick<MarkTileRequest, "z" | "x" | "y" | "pad">;

const NO_PAD: TilePad = { x: 0, y: 0 };
/** So far a mark's drawing reaches beyond its point. */
export const MARK_MARGIN_PX = 32;

const both = (pad: number | TilePad): TilePad => (typeof pad === "number" ? { x: pad, y: pad } : pad);

/** `pad`: a margin in pixels. Columns may lie outside the world. */
export function tileRangeAt(request: TilePlaceRequest, zoom: number, pad: number | TilePad = NO_PAD): TileRange {
  const { z, x, y } = request;
  const given = both(pad);
  const own = request.pad ?? NO_PAD;
  const f = 2 ** (zoom - z);
  if (given.x !== 0 || given.y !== 0) {
    const px = (given.x + own.x) / TILE_PX;
    const py = (given.y + own.y) / TILE_PX;
    return {
      x0: Math.floor((x - px) * f),
      x1: Math.floor((x + 1 + px) * f),
      y0: Math.floor((y - py) * f),
      y1: Math.floor((y + 1 + py) * f),
    };
  }
  if (f > 1) return { x0: x * f, x1: (x + 1) * f - 1, y0: y * f, y1: (y + 1) * f - 1 };
  const [column, row] = [Math.floor(x * f), Math.floor(y * f)];
  return { x0: column, x1: column, y0: row, y1: row };
}

/** Only what the boxes reach of the padded range. They lie in world pixels at the request's zoom. */
export function tileRangesAround(
  request: TilePlaceRequest,
  zoom: number,
  pad: number | TilePad,
  boxes: readonly PixelBox[],
): TileRange[] {
  const all = tileRangeAt(request, zoom, pad);
  const r = 2 ** (zoom - request.z) / TILE_PX;
  const world = 2 ** zoom;
  const margin = MARK_MARGIN_PX + 1;
  const middle = (all.x0 + all.x1) / 2;
  return boxes.flatMap(({ x, y, hw, hh }) => {
    const first = Math.floor((x - hw - margin) * r);
    const last = Math.floor((x + hw + margin) * r);
    const shift = Math.round((middle - (first + last) / 2) / world) * world;
    const range = {
      x0: Math.max(all.x0, first + shift),
      x1: Math.min(all.x1, last + shift),
      y0: clamp(Math.floor((y - hh - margin) * r), all.y0, all.y1 + 1),
      y1: clamp(Math.floor((y + hh + margin) * r), all.y0 - 1, all.y1),
    };
    return range.x0 <= range.x1 && range.y0 <= range.y1 ? [range] : [];
  });
}
