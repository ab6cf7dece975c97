// A cell is the square between four texels. Most cells are nothing but four elevations; flags tell the others, so that
// whoever reads a million places asks each only once.
import { BIAS, FREE_E0, FREE_LAND, FREE_LAND_ELEV, isClearFree, UNKNOWN } from "../depthCodes.ts";
import { highPoint } from "../depthSample.ts";
import { CLEAR_OFF, FREE_OFF } from "./fieldCodes.ts";

/** One corner has no data, so no place within the cell has. */
export const EMPTY = 1;
/** One corner is unsurveyed water or land without a height. */
export const CODED = 2;
/** Corners that no texel about them overtops. */
export const HIGH_NW = 4;
export const HIGH_NE = 8;
export const HIGH_SW = 16;
export const HIGH_SE = 32;
export const HIGH_ANY = HIGH_NW | HIGH_NE | HIGH_SW | HIGH_SE;
/** Whether one of the two below holds is yet to be found out. */
export const UNSETTLED = 64;
/** The shore passes near. */
export const SHAPED = 128;
/** Depths are interpolated in curves. */
export const CURVED = 256;

/** What a block of four by four texels holds, and the blocks about it. */
const HAS_WATER = 1;
const HAS_LAND = 2;
export const HAS_SHORE = HAS_WATER | HAS_LAND;

export const isPlain = (texel: number): boolean => texel > FREE_E0 && texel < FREE_LAND;

/** In centimetres. Unsurveyed water lies so low that its depth comes out as its distance to land plus one. */
export function elevationOf(texel: number, shift: number): number {
  if (texel <= FREE_E0) return shift - 1 - FREE_E0 + texel;
  return texel >= FREE_LAND ? FREE_LAND_ELEV : texel;
}

/** The depth marked as unsurveyed water; land stays land. `lowest`: the least of the corner texels. */
export function tagged(depth: number, lowest: number): number {
  if (depth <= 0) return depth;
  return isClearFree(lowest) ? depth + FREE_OFF + CLEAR_OFF : depth + FREE_OFF;
}

/** The elevation between four texels, `at` the north-western one; `fx` and `fy` are 256ths of the way. */
export function bilinear(texels: Int32Array, at: number, w: number, fx: number, fy: number): number {
  const top = (((texels[at] as number) + BIAS) * (256 - fx) + ((texels[at + 1] as number) + BIAS) * fx + 128) >> 8;
  const bottom =
    (((texels[at + w] as number) + BIAS) * (256 - fx) + ((texels[at + w + 1] as number) + BIAS) * fx + 128) >> 8;
  return ((top * (256 - fy) + bottom * fy + 128) >> 8) - BIAS;
}

/**
 * The cells of a mosaic: what their corners are, and `UNSETTLED` where `isCurved` or where the shore may be near. Level
 * ground has no high corners here: holding one there changes no depth.
 */
export function flagCells(
  texels: Int32Array,
  size: { readonly w: number; readonly h: number },
  blocks: Uint8Array,
  isCurved: boolean,
): Uint16Array {
  const { w, h } = size;
  const cells = new Uint16Array(w * h);
  if (isCurved) cells.fill(UNSETTLED);
  else unsettleShores(cells, size, blocks);
  for (let j = 0; j < h; j += 1) {
    const isEdgeRow = j === 0 || j === h - 1;
    for (let i = 0; i < w; i += 1) {
      const at = j * w + i;
      const here = texels[at] as number;
      if (!isPlain(here)) {
        const flag = here === UNKNOWN ? EMPTY : CODED;
        flagCorner(cells, at, w, flag, flag, flag, flag);
      } else if (isEdgeRow || i === 0 || i === w - 1 ? highPoint(texels, size, i, j, here) : standsOut(texels, at, w)) {
        flagCorner(cells, at, w, HIGH_NW, HIGH_NE, HIGH_SW, HIGH_SE);
      }
    }
  }
  return cells;
}

/** Land without a height of its own overtops what lies below the height it counts as. */
const overtops = (other: number, here: number): boolean => other > here && (other < FREE_LAND || here < FREE_LAND_ELEV);

/** Whether an inner texel is a high point, and not just a part of level ground. */
function standsOut(texels: Int32Array, at: number, w: number): boolean {
  const here = texels[at] as number;
  const west = texels[at - 1] as number;
  const east = texels[at + 1] as number;
  // On a slope one of the two is higher, and no other needs to be asked.
  if (overtops(west, here) || overtops(east, here)) return false;
  const north = texels[at - w] as number;
  const south = texels[at + w] as number;
  if (overtops(north, here) || overtops(south, here)) return false;
  const nw = texels[at - w - 1] as number;
  const ne = texels[at - w + 1] as number;
  const sw = texels[at + w - 1] as number;
  const se = texels[at + w + 1] as number;
  if (overtops(nw, here) || overtops(ne, here) || overtops(sw, here) || overtops(se, here)) return false;
  // What is higher now is land without a height, which counts as less.
  return (
    Math.min(west, east, north, south, nw, ne, sw, se) < here ||
    Math.max(west, east, north, south, nw, ne, sw, se) > here
  );
}

/** The high corners of a cell, level ground included. */
export function highCorners(
  texels: Int32Array,
  size: { readonly w: number; readonly h: number },
  i: number,
  j: number,
): number {
  const isHigh = (col: number, row: number) => {
    const texel = texels[row * size.w + col] as number;
    return isPlain(texel) && highPoint(texels, size, col, row, texel);
  };
  return (
    (isHigh(i, j) ? HIGH_NW : 0) |
    (isHigh(i + 1, j) ? HIGH_NE : 0) |
    (isHigh(i, j + 1) ? HIGH_SW : 0) |
    (isHigh(i + 1, j + 1) ? HIGH_SE : 0)
  );
}

/** A texel is the north-western corner of its own cell, and another one of three more. */
function flagCorner(cells: Uint16Array, at: number, w: number, nw: number, ne: number, sw: number, se: number): void {
  cells[at] = (cells[at] as number) | nw;
  if (at >= 1) cells[at - 1] = (cells[at - 1] as number) | ne;
  if (at >= w) cells[at - w] = (cells[at - w] as number) | sw;
  if (at > w) cells[at - w - 1] = (cells[at - w - 1] as number) | se;
}

export const blocksAcross = (texels: number): number => (texels + 3) >> 2;

function unsettleShores(cells: Uint16Array, { w, h }: { w: number; h: number }, blocks: Uint8Array): void {
  const across = blocksAcross(w);
  blocks.forEach((held, block) => {
    if ((held & HAS_SHORE) !== HAS_SHORE) return;
    const left = 4 * (block % across);
    const top = 4 * Math.floor(block / across);
    for (let j = top; j < Math.min(h, top + 4); j += 1) {
      for (let at = j * w + left; at < j * w + Math.min(w, left + 4); at += 1) {
        cells[at] = (cells[at] as number) | UNSETTLED;
      }
    }
  });
}

/**
 * For each block of four by four texels whether it or its neighbours hold water and land: one block before, two after
 * it, each way. Texels less than `shift` are water.
 */
export function blocksAround(texels: Int32Array, w: number, h: number, shift: number): Uint8Array {
  const bw = blocksAcross(w);
  const bh = blocksAcross(h);
  const own = new Uint8Array(bw * bh);
  for (let j = 0; j < h; j += 1) {
    const row = (j >> 2) * bw;
    for (let block = 0; block < bw; block += 1) {
      let held = own[row + block] as number;
      if (held === HAS_SHORE) continue;
      const end = Math.min(w, 4 * block + 4) + j * w;
      for (let at = 4 * block + j * w; at < end; at += 1) {
        const texel = texels[at] as number;
        held |= texel >= shift ? HAS_LAND : texel === UNKNOWN ? 0 : HAS_WATER;
      }
      own[row + block] = held;
    }
  }
  return spread(spread(own, bw, bh, 1, bw), bh, bw, bw, 1);
}

/** Joins each block with the one before and the two after it, along lines of `length` blocks. */
function spread(from: Uint8Array, length: number, lines: number, step: number, next: number): Uint8Array {
  const to = new Uint8Array(from.length);
  for (let line = 0; line < lines; line += 1) {
    const start = line * next;
    const end = start + (length - 1) * step;
    for (let at = start; at <= end; at += step) {
      let held = from[at] as number;
      if (at > start) held |= from[at - step] as number;
      if (at + step <= end) held |= from[at + step] as number;
      if (at + 2 * step <= end) held |= from[at + 2 * step] as number;
      to[at] = held;
    }
  }
  return to;
}
