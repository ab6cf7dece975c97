// The depth that one mosaic gives at a point: for the colours, the coast and whoever asks for depths. All in integers
// of 32 bits, and every value by one rule, for the GPU gives the same.

import { clamp } from "../../numbers.ts";
import { BIAS, UNKNOWN } from "../depthCodes.ts";
import type { MosaicEntry, PainterScratch } from "./painterScratch.ts";
import { ROCK_HOLD } from "./sharedNumbers.ts";
import { NO_S, shoreRamp, shoreZone, smoothedShoreSign } from "./shoreShape.ts";
import {
  ASKED,
  bilinear,
  CODED,
  CURVED,
  EMPTY,
  elevationOf,
  HIGH_ANY,
  HIGH_NE,
  HIGH_NW,
  HIGH_SE,
  HIGH_SW,
  highCorners,
  isPlain,
  rockCorners,
  SHAPED,
  tagged,
} from "./texelCells.ts";
import { CR_W } from "./weightTables.ts";

/** How a row of pixels runs over a mosaic: their places are `x`, `y` and so many steps on. */
export interface PixelRun {
  x: number;
  y: number;
  stepX: number;
  stepY: number;
}

/** Where a field is written. */
export interface FieldValues {
  readonly values: Int32Array;
  /** 1 for each pixel whose depth is a high point's, held against interpolation. Null: nobody asks. */
  readonly held: Uint8Array | null;
}

/** Writes a value of the depth field for each pixel of a run, the first at `from`, the last before `to`. */
export function sampleArea(
  scratch: PainterScratch,
  mosaic: MosaicEntry,
  run: PixelRun,
  { values, held }: FieldValues,
  from: number,
  to: number,
): void {
  const { texels, cells, w, h, x0, y0, dz } = mosaic;
  const { shift } = scratch;
  // As integers: an object's field may be read as a floating number, and all after it would be one.
  const stepX = run.stepX | 0;
  const stepY = run.stepY | 0;
  let x = run.x | 0;
  let y = run.y | 0;
  for (let n = from; n < to; n += 1) {
    // Half a texel back: the centres of texels now lie on whole texels.
    const px = (x >> dz) - 2048;
    const py = (y >> dz) - 2048;
    x += stepX;
    y += stepY;
    const i = (px >> 12) - x0;
    const j = (py >> 12) - y0;
    if (held) held[n] = 0;
    if (i < 0 || j < 0 || i + 1 >= w || j + 1 >= h) {
      values[n] = UNKNOWN;
      scratch.isPlain = false;
    } else {
      const at = j * w + i;
      const cell = (cells[at] as number) || askCell(scratch, mosaic, i, j);
      if ((cell & ~HIGH_ANY) === ASKED) {
        let elevation = bilinear(texels, at, w, (px >> 4) & 255, (py >> 4) & 255);
        if (cell !== ASKED) {
          const peak = peakNear(cell, px & 4095, py & 4095, mosaic.hold, scratch.rock, texels, at, w);
          if (peak >= elevation) {
            elevation = peak;
            if (held) held[n] = 1;
          }
        }
        values[n] = shift - elevation;
      } else if ((cell & EMPTY) !== 0) {
        const rock = peakNear(cell, px & 4095, py & 4095, mosaic.hold, scratch.rock, texels, at, w);
        values[n] = rock === UNKNOWN ? UNKNOWN : shift - rock;
        if (rock === UNKNOWN) scratch.isPlain = false;
        else if (held) held[n] = 1;
      } else {
        values[n] = sampleCell(scratch, mosaic, cell, i, j, px, py);
        if (held) held[n] = scratch.held;
      }
    }
  }
}

/**
 * The elevation of the highest high corner that the pixel about a place holds; `UNKNOWN` where it holds none. A rock holds
 * half a texel about it: interpolated, it would shrink to a dot as one looks closer.
 */
function peakNear(
  cell: number,
  ox: number,
  oy: number,
  hold: number,
  rock: number,
  texels: Int32Array,
  at: number,
  w: number,
): number {
  let peak = UNKNOWN;
  if ((cell & HIGH_NW) !== 0) peak = held(texels[at] as number, ox, oy, hold, rock, peak);
  if ((cell & HIGH_NE) !== 0) peak = held(texels[at + 1] as number, 4096 - ox, oy, hold, rock, peak);
  if ((cell & HIGH_SW) !== 0) peak = held(texels[at + w] as number, ox, 4096 - oy, hold, rock, peak);
  if ((cell & HIGH_SE) !== 0) peak = held(texels[at + w + 1] as number, 4096 - ox, 4096 - oy, hold, rock, peak);
  return peak;
}

function held(elevation: number, dx: number, dy: number, hold: number, rock: number, peak: number): number {
  const reach = elevation >= rock && hold < ROCK_HOLD ? ROCK_HOLD : hold;
  return dx <= reach && dy <= reach && elevation > peak ? elevation : peak;
}

/** The value in a cell of which there is more to know than its four elevations. */
function sampleCell(
  scratch: PainterScratch,
  mosaic: MosaicEntry,
  cell: number,
  i: number,
  j: number,
  px: number,
  py: number,
): number {
  const { shift } = scratch;
  const { texels, w } = mosaic;
  const at = j * w + i;
  const fx = (px >> 4) & 255;
  const fy = (py >> 4) & 255;
  scratch.held = 0;
  const isCoded = (cell & CODED) !== 0;
  const nw = texels[at] as number;
  const ne = texels[at + 1] as number;
  const sw = texels[at + w] as number;
  const se = texels[at + w + 1] as number;
  const lowest = Math.min(nw, ne, sw, se);
  let elevation: number;
  if (isCoded) {
    elevation = codedElevation(scratch, texels, at, w, fx, fy);
  } else if ((cell & CURVED) !== 0) {
    elevation = clamp(curved(texels, w, at, fx, fy), lowest, Math.max(nw, ne, sw, se));
  } else {
    elevation = bilinear(texels, at, w, fx, fy);
  }

  const peak = peakNear(cell, px & 4095, py & 4095, mosaic.hold, scratch.rock, texels, at, w);
  if (peak >= elevation) {
    elevation = peak;
    scratch.held = 1;
  }

  let depth = shift - elevation;
  if ((cell & SHAPED) !== 0) {
    const s = smoothedShoreSign(mosaic, i, j, fx, fy);
    if (s !== NO_S) {
      const shaped = shoreRamp(depth, s);
      // A held shoal is never made deeper.
      if (scratch.held === 0 || depth >= shaped) depth = shaped;
    }
  }
  return isCoded ? tagged(depth, lowest) : depth;
}

/** Between corners of which some are unsurveyed water or land without a height. */
export function codedElevation(
  scratch: PainterScratch,
  texels: Int32Array,
  at: number,
  w: number,
  fx: number,
  fy: number,
): number {
  scratch.isPlain = false;
  const { shift, corners } = scratch;
  corners[0] = elevationOf(texels[at] as number, shift);
  corners[1] = elevationOf(texels[at + 1] as number, shift);
  corners[2] = elevationOf(texels[at + w] as number, shift);
  corners[3] = elevationOf(texels[at + w + 1] as number, shift);
  return bilinear(corners, 0, 2, fx, fy);
}

/** Finds out what is special about a cell, and keeps it for the next place in it. */
export function askCell(scratch: PainterScratch, mosaic: MosaicEntry, i: number, j: number): number {
  const { texels, w } = mosaic;
  const at = j * w + i;
  const nw = texels[at] as number;
  const ne = texels[at + 1] as number;
  const sw = texels[at + w] as number;
  const se = texels[at + w + 1] as number;
  let cell = ASKED;
  if (nw === UNKNOWN || ne === UNKNOWN || sw === UNKNOWN || se === UNKNOWN) {
    cell |= EMPTY;
    // A survey leaves the deep texels about a reef empty. What fills them in must not hide it.
    if (!scratch.line) cell |= rockCorners(scratch.rock, nw, ne, sw, se);
  } else {
    if (!(isPlain(nw) && isPlain(ne) && isPlain(sw) && isPlain(se))) cell |= CODED;
    else if (mosaic.cubic && cubicAllowed(scratch, mosaic, i, j)) cell |= CURVED;
    if (!scratch.line) cell |= highCorners(texels, mosaic, i, j);
    if (shoreZone(mosaic, scratch.shift, i, j)) cell |= SHAPED;
  }
  mosaic.cells[at] = cell;
  return cell;
}

/**
 * Whether a cell is interpolated in curves: all sixteen texels about it are plain, and a level at which the picture
 * changes lies between their depths.
 */
function cubicAllowed({ levels, shift }: PainterScratch, mosaic: MosaicEntry, i: number, j: number): boolean {
  const { texels, w, h } = mosaic;
  if (i < 1 || j < 1 || i + 2 >= w || j + 2 >= h) return false;
  let least = texels[j * w + i] as number;
  let greatest = least;
  for (let r = j - 1; r <= j + 2; r += 1) {
    for (let at = r * w + i - 1; at <= r * w + i + 2; at += 1) {
      const value = texels[at] as number;
      if (value < least) least = value;
      if (value > greatest) greatest = value;
    }
  }
  if (!isPlain(least) || !isPlain(greatest)) return false;
  for (let k = 0; k < levels.length; k += 1) {
    const level = levels[k] as number;
    if (level > shift - greatest) return level <= shift - least;
  }
  return false;
}

/** Catmull-Rom over four by four texels. */
function curved(texels: Int32Array, w: number, at: number, fx: number, fy: number): number {
  const c0 = CR_W[4 * fx] as number;
  const c1 = CR_W[4 * fx + 1] as number;
  const c2 = CR_W[4 * fx + 2] as number;
  const c3 = CR_W[4 * fx + 3] as number;
  let sum = 128;
  let row = at - w - 1;
  for (let r = 0; r < 4; r += 1) {
    const across =
      (c0 * ((texels[row] as number) + BIAS) +
        c1 * ((texels[row + 1] as number) + BIAS) +
        c2 * ((texels[row + 2] as number) + BIAS) +
        c3 * ((texels[row + 3] as number) + BIAS) +
        128) >>
      8;
    sum += (CR_W[4 * fy + r] as number) * across;
    row += w;
  }
  return (sum >> 8) - BIAS;
}
