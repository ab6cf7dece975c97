// Follows a picture that moves by whole pixels: what of the old one stays, and what is still to be painted.
import { wrap } from "../../geo.ts";
import { Q } from "../depthCodes.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import type { FrameGeometry, PixelRect } from "../frame/frameGeometry.ts";
import type { SampledFrame } from "../frame/plannedFrame.ts";

/** Pictures with the same key differ only in where they look. */
export function reuseKey({ geo, data, paint }: ChartFrame): string {
  const { a, b, c, d, width, height, ext, margin = 0, hold } = geo;
  const { version, z, encFrame = null } = data;
  return JSON.stringify([version, z, a, b, c, d, width, height, ext, margin, hold, paint, encFrame]);
}

/** Where a picture lies in the world. */
export interface PicturePlace extends Pick<SampledFrame, "vx" | "vy"> {
  readonly geo: FrameGeometry;
}

/** Pixel (x, y) of the new picture is pixel (x + dx, y + dy) of the old one. */
export interface FrameShift {
  readonly dx: number;
  readonly dy: number;
  /** The new picture's, placed exactly on the old one's pixels. */
  readonly geo: FrameGeometry;
}

/** For pictures with the same key. Nothing where less than half the width or height would stay. */
export function shiftOnto(
  old: PicturePlace,
  {
    geo,
    data: { vx, vy },
    paint,
  }: Pick<ChartFrame, "geo" | "paint"> & { readonly data: Pick<SampledFrame, "vx" | "vy"> },
): FrameShift | null {
  const { a, b, c, d, width, height } = geo;
  const determinant = a * d - b * c;
  if (determinant === 0) return null;
  const keptX = old.geo.cx + (old.vx - vx) * Q;
  const keptY = old.geo.cy + (old.vy - vy) * Q;
  const [x, y] = [geo.cx - keptX, geo.cy - keptY];
  const dx = Math.round((d * x - b * y) / determinant) + 0;
  const dy = Math.round((a * y - c * x) / determinant) + 0;
  if (2 * Math.abs(dx) >= width || 2 * Math.abs(dy) >= height) return null;
  return {
    dx,
    dy,
    geo: {
      ...geo,
      cx: keptX + a * dx + b * dy,
      cy: keptY + c * dx + d * dy,
      hatch: wrap((old.geo.hatch ?? 0) + dx - dy, paint.hatchP),
      rule: wrap((old.geo.rule ?? 0) + dx + dy, paint.ruleP),
    },
  };
}

type PixelSize = Pick<FrameGeometry, "width" | "height">;

/** What a picture takes over from an old one, which may have another size. */
export function coveredRect({ width, height }: PixelSize, dx: number, dy: number, old: PixelSize): PixelRect {
  return {
    x0: Math.max(0, -dx),
    x1: Math.min(width, old.width - dx),
    y0: Math.max(0, -dy),
    y1: Math.min(height, old.height - dy),
  };
}

/** What the old picture does not cover: above and below it, then beside it. */
export function uncoveredStrips(size: PixelSize, dx: number, dy: number, old = size): PixelRect[] {
  const { width, height } = size;
  const { x0, x1, y0, y1 } = coveredRect(size, dx, dy, old);
  if (x0 >= x1 || y0 >= y1) return [{ x0: 0, x1: width, y0: 0, y1: height }];
  return [
    { x0: 0, x1: width, y0: 0, y1: y0 },
    { x0: 0, x1: width, y0: y1, y1: height },
    { x0: 0, x1: x0, y0, y1 },
    { x0: x1, x1: width, y0, y1 },
  ].filter((strip) => strip.x0 < strip.x1 && strip.y0 < strip.y1);
}

/** Moves a picture's pixels in place. Those that were not covered keep what they had. */
export function movePixels(
  pixels: Uint8Array | Uint8ClampedArray,
  bytes: number,
  width: number,
  height: number,
  dx: number,
  dy: number,
): void {
  const { x0, x1, y0, y1 } = coveredRect({ width, height }, dx, dy, { width, height });
  const move = (y: number) => {
    const from = ((y + dy) * width + x0 + dx) * bytes;
    pixels.copyWithin((y * width + x0) * bytes, from, from + (x1 - x0) * bytes);
  };
  // No row is written before it was read.
  if (dy >= 0) for (let y = y0; y < y1; y += 1) move(y);
  else for (let y = y1 - 1; y >= y0; y -= 1) move(y);
}

/** Puts a rectangle's pixels into a picture. */
export function putPixels(
  into: Uint8Array | Uint8ClampedArray,
  bytes: number,
  width: number,
  strip: Uint8Array | Uint8ClampedArray,
  stripWidth: number,
  x: number,
  y: number,
): void {
  if (stripWidth === width) {
    into.set(strip, y * width * bytes);
    return;
  }
  const rows = strip.length / (stripWidth * bytes);
  for (let row = 0; row < rows; row += 1) {
    const from = row * stripWidth * bytes;
    into.set(strip.subarray(from, from + stripWidth * bytes), ((y + row) * width + x) * bytes);
  }
}
