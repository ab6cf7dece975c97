// A smooth shore line through coarse texels. Each texel is told by the share of water about it; that share, smoothed
// between texels, is 0 along the shore, and depths are kept in a band that closes there.
import { UNKNOWN } from "../depthCodes.ts";
import type { MosaicEntry } from "./painterScratch.ts";
import { NO_DATA_SIGN, NOT_SIGNED, S_ONE, SHORE_WEIGHTS } from "./sharedNumbers.ts";
import { allWithin, BLOCK_BITS } from "./texelBlocks.ts";
import { BS_W, RAMP_L, RAMP_W } from "./weightTables.ts";

/** The smoothed sign of a place that lies fully on one side. */
export const NO_S = S_ONE;

/** Signs are told for runs of so many texels, from the sums of their columns. */
const RUN = 8;
const REACH = 3;
const WEIGHTS = Int32Array.from(SHORE_WEIGHTS);

const known = new Int32Array(RUN + 2 * REACH);
const water = new Int32Array(RUN + 2 * REACH);

/** 256 where all about a texel is water, -256 where all is land; `NO_DATA_SIGN` for a texel without data. */
function signRun({ texels, signs, w, h }: MosaicEntry, shift: number, x0: number, j: number): void {
  const x1 = Math.min(w, x0 + RUN);
  const first = Math.max(0, x0 - REACH);
  const last = Math.min(w - 1, x1 - 1 + REACH);
  const top = Math.max(0, j - REACH);
  const bottom = Math.min(h - 1, j + REACH);
  for (let c = first; c <= last; c += 1) {
    let all = 0;
    let wet = 0;
    for (let r = top; r <= bottom; r += 1) {
      const value = texels[r * w + c] as number;
      if (value === UNKNOWN) continue;
      const weight = WEIGHTS[r - j + REACH] as number;
      all += weight;
      wet += value < shift ? weight : -weight;
    }
    known[c - x0 + REACH] = all;
    water[c - x0 + REACH] = wet;
  }
  for (let p = x0; p < x1; p += 1) {
    if (texels[j * w + p] === UNKNOWN) {
      signs[j * w + p] = NO_DATA_SIGN;
      continue;
    }
    let m = 0;
    let g = 0;
    for (let c = Math.max(first, p - REACH); c <= Math.min(last, p + REACH); c += 1) {
      const weight = WEIGHTS[c - p + REACH] as number;
      m += weight * (known[c - x0 + REACH] as number);
      g += weight * (water[c - x0 + REACH] as number);
    }
    const share = ((Math.abs(g) * 512 + m) / (2 * m)) | 0;
    signs[j * w + p] = g < 0 ? -share : share;
  }
}

const SHORE_NEAR = 1;
const NO_SHORE_NEAR = 2;

/** Whether the texels that the signs about a block's cells are told from hold water and land. */
function shoreNear({ blocks, shores }: MosaicEntry, shift: number, column: number, row: number): boolean {
  const block = row * blocks.across + column;
  if (shores[block] === 0) {
    const isWet = (blocks.low[block] as number) < shift;
    const from = isWet ? UNKNOWN : shift;
    const isEven = allWithin(blocks, column - 1, column + 2, row - 1, row + 2, from, isWet ? shift : 2 ** 31);
    shores[block] = isEven ? NO_SHORE_NEAR : SHORE_NEAR;
  }
  return shores[block] === SHORE_NEAR;
}

/** Whether a shore passes near the cell: then its depths are shaped. */
export function shoreZone(mosaic: MosaicEntry, shift: number, i: number, j: number): boolean {
  const { w, h } = mosaic;
  if (i < 1 || j < 1 || i + 2 >= w || j + 2 >= h) return false;
  if (!shoreNear(mosaic, shift, i >> BLOCK_BITS, j >> BLOCK_BITS)) return false;
  const { signs } = mosaic;
  let least = 256;
  let greatest = -256;
  for (let r = j - 1; r <= j + 2; r += 1) {
    for (let c = i - 1; c <= i + 2; c += 1) {
      if (signs[r * w + c] === NOT_SIGNED) signRun(mosaic, shift, c - (c % RUN), r);
      const sign = signs[r * w + c] as number;
      if (sign === NO_DATA_SIGN) return false;
      if (sign < least) least = sign;
      if (sign > greatest) greatest = sign;
    }
  }
  return least < 256 && greatest > -256;
}

/** From -4095, land, to 4095, water; `NO_S` where all is one of them. Only for cells in the shore's zone. */
export function smoothedShoreSign({ signs, w }: MosaicEntry, i: number, j: number, fx: number, fy: number): number {
  const x0 = BS_W[4 * fx] as number;
  const x1 = BS_W[4 * fx + 1] as number;
  const x2 = BS_W[4 * fx + 2] as number;
  const x3 = BS_W[4 * fx + 3] as number;
  let sum = 0;
  let at = (j - 1) * w + i - 1;
  for (let r = 0; r < 4; r += 1) {
    const across =
      x0 * (signs[at] as number) +
      x1 * (signs[at + 1] as number) +
      x2 * (signs[at + 2] as number) +
      x3 * (signs[at + 3] as number);
    // The weights of a row sum to 256, so signs from 0 to 512 give this much more.
    sum += (BS_W[4 * fy + r] as number) * (across + 65536);
    at += w;
  }
  const s = ((sum + 2048) >> 12) - S_ONE;
  return s >= S_ONE || s <= -S_ONE ? NO_S : s;
}

/** The depth cut to the band that the smoothed sign leaves it. */
export function shoreRamp(depth: number, s: number): number {
  if (s > 0) {
    const deepest = RAMP_W[s] as number;
    const shoalest = (s * (S_ONE - s)) >> 15;
    const kept = Math.min(depth, deepest);
    return Math.max(kept, shoalest);
  }
  const highest = RAMP_L[-s] as number;
  // Minus a shift would be minus 0.
  const lowest = 0 - ((-s * (S_ONE + s)) >> 15);
  const kept = Math.max(depth, highest);
  return Math.min(kept, lowest);
}

/** For contour lines: bent along the shore, and never pushed deeper. */
export function lineRamp(depth: number, s: number): number {
  const bound = s > 0 ? (RAMP_W[s] as number) : shoreRamp(depth, s);
  return Math.min(depth, bound);
}
