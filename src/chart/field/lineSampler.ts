// The depth that one mosaic gives at a point for contour lines: smoother than the depths themselves, and never deeper.
import { BIAS, UNKNOWN } from "../depthCodes.ts";
import type { MosaicEntry, PainterScratch } from "./painterScratch.ts";
import { lineRamp, NO_S, shoreZone, smoothedShoreSign } from "./shoreShape.ts";
import { CODED, EMPTY, elevationOf, isPlain, SEEN, SHAPED, tagged } from "./texelCells.ts";
import { QB_W } from "./weightTables.ts";

export function sampleLine(scratch: PainterScratch, mosaic: MosaicEntry, x: number, y: number): number {
  const { texels, w, dz } = mosaic;
  const { shift } = scratch;
  scratch.held = 0;
  const px = (x >> dz) - 2048;
  const py = (y >> dz) - 2048;
  const i = (px >> 12) - mosaic.x0;
  const j = (py >> 12) - mosaic.y0;
  if (i < 0 || j < 0 || i + 1 >= w || j + 1 >= mosaic.h) return UNKNOWN;
  const at = j * w + i;
  const cell = (mosaic.cells[at] as number) || lookAt(mosaic, shift, i, j);
  if ((cell & EMPTY) !== 0) return UNKNOWN;

  const fx = (px >> 4) & 255;
  const fy = (py >> 4) & 255;
  const nw = texels[at] as number;
  const ne = texels[at + 1] as number;
  const sw = texels[at + w] as number;
  const se = texels[at + w + 1] as number;
  if ((cell & CODED) !== 0) {
    const between = bilinear(
      elevationOf(nw, shift),
      elevationOf(ne, shift),
      elevationOf(sw, shift),
      elevationOf(se, shift),
      fx,
      fy,
    );
    return tagged(shift - between, Math.min(nw, ne, sw, se));
  }
  const smooth = mosaic.smoothLines ? smoothed(mosaic, i, j, fx, fy) : UNKNOWN;
  const depth = shift - (smooth === UNKNOWN ? bilinear(nw, ne, sw, se, fx, fy) : smooth);
  if ((cell & SHAPED) === 0) return depth;
  const s = smoothedShoreSign(mosaic, i, j, fx, fy);
  return s === NO_S ? depth : lineRamp(depth, s);
}

function lookAt(mosaic: MosaicEntry, shift: number, i: number, j: number): number {
  const { texels, w } = mosaic;
  const at = j * w + i;
  let cell = SEEN;
  for (const corner of [at, at + 1, at + w, at + w + 1]) {
    const texel = texels[corner] as number;
    if (texel === UNKNOWN) cell |= EMPTY;
    else if (!isPlain(texel)) cell |= CODED;
  }
  if ((cell & EMPTY) === 0 && shoreZone(mosaic, shift, i, j)) cell |= SHAPED;
  mosaic.cells[at] = cell;
  return cell;
}

function bilinear(nw: number, ne: number, sw: number, se: number, fx: number, fy: number): number {
  const top = ((nw + BIAS) * (256 - fx) + (ne + BIAS) * fx + 128) >> 8;
  const bottom = ((sw + BIAS) * (256 - fx) + (se + BIAS) * fx + 128) >> 8;
  return ((top * (256 - fy) + bottom * fy + 128) >> 8) - BIAS;
}

/**
 * A quadratic B-spline over the nine texels about the nearest one, rounded up and a centimetre more: a line drawn from
 * it never leaves a shoal on its deep side. `UNKNOWN` where one of them is no plain elevation.
 */
function smoothed({ texels, w, h }: MosaicEntry, i: number, j: number, fx: number, fy: number): number {
  const east = fx < 128 ? 0 : 1;
  const south = fy < 128 ? 0 : 1;
  const col = i + east;
  const row = j + south;
  if (col < 1 || row < 1 || col + 1 >= w || row + 1 >= h) return UNKNOWN;
  const wx = 3 * (fx - 256 * east + 128);
  const wy = 3 * (fy - 256 * south + 128);
  const x0 = QB_W[wx] as number;
  const x1 = QB_W[wx + 1] as number;
  const x2 = QB_W[wx + 2] as number;
  let sum = 255;
  let at = (row - 1) * w + col;
  for (let r = 0; r < 3; r += 1) {
    const left = texels[at - 1] as number;
    const here = texels[at] as number;
    const right = texels[at + 1] as number;
    if (!(isPlain(left) && isPlain(here) && isPlain(right))) return UNKNOWN;
    const across = (x0 * (left + BIAS) + x1 * (here + BIAS) + x2 * (right + BIAS) + 255) >> 8;
    sum += (QB_W[wy + r] as number) * across;
    at += w;
  }
  return (sum >> 8) - BIAS + 1;
}
