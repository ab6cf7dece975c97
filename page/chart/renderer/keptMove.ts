// How a copy of the screen moves with a pan: what of it stays in sight, what came into view, and where that is kept.

import { wrap } from "../../../src/geo.ts";
import type { Strip } from "../depth/depthLayer.ts";

export interface PixelPoint {
  readonly x: number;
  readonly y: number;
}

export interface PixelSize {
  readonly width: number;
  readonly height: number;
}

export interface KeptMove {
  /** The copy goes round: a pixel of the screen lies so much further in it, beginning anew at its edges. */
  readonly offset: PixelPoint;
  /** Of the screen, what the copy still shows. */
  readonly rest: Strip;
  /** What it does not. */
  readonly strips: readonly Strip[];
}

/** No further beside a whole pixel: a world of them is as exact as that. */
const WHOLE = 1e-4;

/**
 * From one place of the camera to another, in pixels of the world, downwards. Null where the copy does not serve: too far
 * away, or between two pixels.
 */
export function moveBetween(
  offset: PixelPoint,
  from: PixelPoint,
  to: PixelPoint,
  { width, height }: PixelSize,
): KeptMove | null {
  const [right, down] = [Math.round(to.x - from.x), Math.round(to.y - from.y)];
  if (Math.abs(to.x - from.x - right) > WHOLE || Math.abs(to.y - from.y - down) > WHOLE) return null;
  const [wide, high] = [width - Math.abs(right), height - Math.abs(down)];
  if (wide <= 0 || high <= 0) return null;
  // The graphics processor counts rows upwards: what lies further down comes into view at row 0.
  const rest: Strip = [Math.max(0, -right), Math.max(0, down), wide, high];
  const strips: Strip[] = [];
  if (right !== 0) strips.push([right < 0 ? 0 : wide, 0, Math.abs(right), height]);
  if (down !== 0) strips.push([rest[0], down > 0 ? 0 : high, wide, Math.abs(down)]);
  return { offset: { x: wrap(offset.x + right, width), y: wrap(offset.y - down, height) }, rest, strips };
}

/** A strip of the screen as up to four pieces, each of which lies in one piece in the copy. */
export function copyPieces(
  [x, y, width, height]: Strip,
  offset: PixelPoint,
  size: PixelSize,
): { readonly to: PixelPoint; readonly from: Strip }[] {
  const parts = (start: number, length: number, shift: number, most: number) => {
    const at = wrap(start + shift, most);
    const first = Math.min(length, most - at);
    const all = [
      { to: at, from: start, length: first },
      { to: 0, from: start + first, length: length - first },
    ];
    return all.filter((part) => part.length > 0);
  };
  return parts(y, height, offset.y, size.height).flatMap((row) =>
    parts(x, width, offset.x, size.width).map((column) => ({
      to: { x: column.to, y: row.to },
      from: [column.from, row.from, column.length, row.length] as const,
    })),
  );
}
