// The depth that one mosaic gives at a point: for the colours, the coast and whoever asks for depths. All in integers
// of 32 bits, and every value by one rule, for the GPU gives the same.
import { BIAS, UNKNOWN } from "../depthCodes.ts";
import { highPoint } from "../depthSample.ts";
import type { MosaicEntry, PainterScratch } from "./painterScratch.ts";
import { NO_S, shoreRamp, shoreZone, smoothedShoreSign } from "./shoreShape.ts";
import {
  CODED,
  CURVED,
  EMPTY,
  elevationOf,
  HIGH_ANY,
  HIGH_NE,
  HIGH_NW,
  HIGH_SE,
  HIGH_SW,
  isPlain,
  SEEN,
  SHAPED,
  tagged,
} from "./texelCells.ts";
import { CR_W } from "./weightTables.ts";

/** A value of the depth field; `scratch.held` tells whether it is a held high point's. */
export function sampleArea(scratch: PainterScratch, mosaic: MosaicEntry, x: number, y: number): number {
  const { texels, w, dz } = mosaic;
  scratch.held = 0;
  // Half a texel back: the centres of texels now lie on whole texels.
  const px = (x >> dz) - 2048;
  const py = (y >> dz) - 2048;
  const i = (px >> 12) - mosaic.x0;
  const j = (py >> 12) - mosaic.y0;
  if (i < 0 || j < 0 || i + 1 >= w || j + 1 >= mosaic.h) return UNKNOWN;
  const at = j * w + i;
  const cell = (mosaic.cells[at] as number) || lookAt(scratch, mosaic, i, j);
  if ((cell & EMPTY) !== 0) return UNKNOWN;

  let nw = texels[at] as number;
  let ne = texels[at + 1] as number;
  let sw = texels[at + w] as number;
  let se = texels[at + w + 1] as number;
  let lowest = 0;
  if ((cell & CODED) !== 0) {
    lowest = Math.min(nw, ne, sw, se);
    nw = elevationOf(nw, scratch.shift);
    ne = elevationOf(ne, scratch.shift);
    sw = elevationOf(sw, scratch.shift);
    se = elevationOf(se, scratch.shift);
  }

  const fx = (px >> 4) & 255;
  const fy = (py >> 4) & 255;
  let elevation: number;
  if ((cell & CURVED) !== 0) {
    elevation = curved(texels, w, at, fx, fy);
    const least = Math.min(nw, ne, sw, se);
    const greatest = Math.max(nw, ne, sw, se);
    elevation = elevation < least ? least : Math.min(elevation, greatest);
  } else {
    const top = ((nw + BIAS) * (256 - fx) + (ne + BIAS) * fx + 128) >> 8;
    const bottom = ((sw + BIAS) * (256 - fx) + (se + BIAS) * fx + 128) >> 8;
    elevation = ((top * (256 - fy) + bottom * fy + 128) >> 8) - BIAS;
  }

  if ((cell & HIGH_ANY) !== 0) {
    const { hold } = mosaic;
    const ox = px & 4095;
    const oy = py & 4095;
    const west = ox <= hold;
    const east = 4096 - ox <= hold;
    const north = oy <= hold;
    const south = 4096 - oy <= hold;
    let peak = UNKNOWN;
    if (west && north && (cell & HIGH_NW) !== 0) peak = nw;
    if (east && north && (cell & HIGH_NE) !== 0 && ne > peak) peak = ne;
    if (west && south && (cell & HIGH_SW) !== 0 && sw > peak) peak = sw;
    if (east && south && (cell & HIGH_SE) !== 0 && se > peak) peak = se;
    if (peak >= elevation) {
      elevation = peak;
      scratch.held = 1;
    }
  }

  let depth = scratch.shift - elevation;
  if ((cell & SHAPED) !== 0) {
    const s = smoothedShoreSign(mosaic, i, j, fx, fy);
    if (s !== NO_S) {
      const shaped = shoreRamp(depth, s);
      // A held shoal is never made deeper.
      if (scratch.held === 0 || depth >= shaped) depth = shaped;
    }
  }
  return (cell & CODED) !== 0 ? tagged(depth, lowest) : depth;
}

/** Finds out what a cell's texels are, once for each paint. */
function lookAt(scratch: PainterScratch, mosaic: MosaicEntry, i: number, j: number): number {
  const { texels, w } = mosaic;
  const at = j * w + i;
  const nw = texels[at] as number;
  const ne = texels[at + 1] as number;
  const sw = texels[at + w] as number;
  const se = texels[at + w + 1] as number;
  let cell = SEEN;
  if (nw === UNKNOWN || ne === UNKNOWN || sw === UNKNOWN || se === UNKNOWN) {
    cell |= EMPTY;
  } else {
    const { shift } = scratch;
    if (!(isPlain(nw) && isPlain(ne) && isPlain(sw) && isPlain(se))) cell |= CODED;
    else if (mosaic.cubic && cubicAllowed(scratch, mosaic, i, j)) cell |= CURVED;
    if (isHigh(mosaic, i, j, nw)) cell |= HIGH_NW;
    if (isHigh(mosaic, i + 1, j, ne)) cell |= HIGH_NE;
    if (isHigh(mosaic, i, j + 1, sw)) cell |= HIGH_SW;
    if (isHigh(mosaic, i + 1, j + 1, se)) cell |= HIGH_SE;
    if (shoreZone(mosaic, shift, i, j)) cell |= SHAPED;
  }
  mosaic.cells[at] = cell;
  return cell;
}

const isHigh = (mosaic: MosaicEntry, i: number, j: number, texel: number): boolean =>
  isPlain(texel) && highPoint(mosaic.texels, mosaic, i, j, texel);

/**
 * Whether a cell is interpolated in curves: all sixteen texels about it are plain, and a level at which the picture
 * changes lies between their depths.
 */
export function cubicAllowed({ levels, shift }: PainterScratch, mosaic: MosaicEntry, i: number, j: number): boolean {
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
