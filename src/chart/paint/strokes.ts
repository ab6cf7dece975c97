// Anti-aliased lines in whole numbers: where a level crosses a cell, how far a pixel lies from a line, and what ink over
// a colour gives. Lengths are in 1/256 pixel. The GPU does the same steps, so none may be rounded otherwise.
import { ISO_CLAMP } from "../field/sharedNumbers.ts";
import type { Rgb, Rgba } from "../style/palettes.ts";

/** A colour as it lies in an image's bytes, read as one little-endian integer. */
export type Packed = number;

export function packed([red, green, blue, alpha = 255]: Rgba | Rgb | readonly number[]): Packed {
  return (red as number) | ((green as number) << 8) | ((blue as number) << 16) | (alpha << 24);
}

const clamped = (value: number): number => Math.max(-ISO_CLAMP, Math.min(ISO_CLAMP, value));

/**
 * Writes where the level crosses the edges of a cell, x and y of each point from the cell's top left, and returns how
 * many points there are: the first two make a line, and so do the other two.
 */
export function crossingPoints(
  topLeft: number,
  topRight: number,
  bottomRight: number,
  bottomLeft: number,
  level: number,
  points: Int32Array,
): number {
  let count = 0;
  const isHighTl = topLeft >= level;
  const isHighTr = topRight >= level;
  const isHighBr = bottomRight >= level;
  const isHighBl = bottomLeft >= level;
  if (isHighTl !== isHighTr) {
    points[0] = part(topLeft, topRight, level);
    points[1] = 0;
    count = 1;
  }
  if (isHighTr !== isHighBr) {
    points[2 * count] = 256;
    points[2 * count + 1] = part(topRight, bottomRight, level);
    count += 1;
  }
  if (isHighBr !== isHighBl) {
    points[2 * count] = 256 - part(bottomRight, bottomLeft, level);
    points[2 * count + 1] = 256;
    count += 1;
  }
  if (isHighBl !== isHighTl) {
    points[2 * count] = 0;
    points[2 * count + 1] = 256 - part(bottomLeft, topLeft, level);
    count += 1;
  }
  return count;
}

/** How far along from one corner to the next the level lies. */
function part(from: number, to: number, level: number): number {
  const a = clamped(from);
  return ((Math.abs(a - level) * 256) / Math.abs(a - clamped(to))) | 0;
}

/**
 * The squared distance from the origin to the line that starts at `px`, `py` and runs on by `dx`, `dy`; `length2` is
 * dx² + dy², `adx` and `ady` are without their signs.
 */
export function segmentDistance2(
  px: number,
  py: number,
  dx: number,
  dy: number,
  length2: number,
  adx: number,
  ady: number,
): number {
  const along = -(px * dx + py * dy);
  let x = px;
  let y = py;
  if (length2 > 0 && along > 0) {
    if (along >= length2) {
      x += dx;
      y += dy;
    } else {
      const stepX = ((adx * along) / length2) | 0;
      const stepY = ((ady * along) / length2) | 0;
      x += dx < 0 ? -stepX : stepX;
      y += dy < 0 ? -stepY : stepY;
    }
  }
  return x * x + y * y;
}

/** The whole part of the root; exact, for a double holds far more digits than 32 bits. */
export const isqrt = (n: number): number => Math.sqrt(n) | 0;

/** 0 to 256, over one pixel about the line's edge; a negative distance is no line. */
export function lineCoverage(distance: number, halfWidth: number): number {
  if (distance < 0) return 0;
  const coverage = halfWidth + 128 - distance;
  return coverage < 0 ? 0 : Math.min(coverage, 256);
}

/** Ink over a colour, both with straight alpha; `coverage` is 0 to 256. */
export function strokeOver(ink: Packed, coverage: number, base: Packed): Packed {
  const c = ((ink >>> 24) * coverage + 128) >> 8;
  if (c === 0) return base;
  const under = base >>> 24;
  if (under === 0) return (ink & 0xffffff) | (c << 24);
  if (under === 255) {
    const rest = 255 - c;
    const red = (((ink & 255) * c + (base & 255) * rest + 127) / 255) | 0;
    const green = ((((ink >> 8) & 255) * c + ((base >> 8) & 255) * rest + 127) / 255) | 0;
    const blue = ((((ink >> 16) & 255) * c + ((base >> 16) & 255) * rest + 127) / 255) | 0;
    return red | (green << 8) | (blue << 16) | (255 << 24);
  }
  const alpha = c + (((under * (255 - c) + 127) / 255) | 0);
  const weight = under * (255 - c);
  const whole = alpha * 255;
  const half = whole >> 1;
  const red = (((ink & 255) * c * 255 + (base & 255) * weight + half) / whole) | 0;
  const green = ((((ink >> 8) & 255) * c * 255 + ((base >> 8) & 255) * weight + half) / whole) | 0;
  const blue = ((((ink >> 16) & 255) * c * 255 + ((base >> 16) & 255) * weight + half) / whole) | 0;
  return red | (green << 8) | (blue << 16) | (alpha << 24);
}
