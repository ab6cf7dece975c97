// A cell is the square between four texels. Most cells are nothing but four elevations; flags tell the others, so that
// whoever reads a million places asks each only once.
import { BIAS, FREE_E0, FREE_LAND, FREE_LAND_ELEV, isClearFree } from "../depthCodes.ts";
import { highPoint } from "../depthSample.ts";
import { CLEAR_OFF, FREE_OFF } from "./fieldCodes.ts";

/** One corner has no data, so no place within the cell has, unless a rock at another one holds it. */
export const EMPTY = 1;
/** One corner is unsurveyed water or land without a height. */
export const CODED = 2;
/** Corners that no texel about them overtops: level ground has four. */
export const HIGH_NW = 4;
export const HIGH_NE = 8;
export const HIGH_SW = 16;
export const HIGH_SE = 32;
export const HIGH_ANY = HIGH_NW | HIGH_NE | HIGH_SW | HIGH_SE;
/** The cell was looked at: without it nothing is known yet. */
export const ASKED = 64;
/** The shore passes near. */
export const SHAPED = 128;
/** Depths are interpolated in curves. */
export const CURVED = 256;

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

/** The high corners of a cell: none but its highest are asked about. */
export function highCorners(
  texels: Int32Array,
  size: { readonly w: number; readonly h: number },
  i: number,
  j: number,
): number {
  const at = j * size.w + i;
  const nw = texels[at] as number;
  const ne = texels[at + 1] as number;
  const sw = texels[at + size.w] as number;
  const se = texels[at + size.w + 1] as number;
  const top = Math.max(heightOf(nw), heightOf(ne), heightOf(sw), heightOf(se));
  let high = 0;
  if (nw >= top && isPlain(nw) && highPoint(texels, size, i, j, nw)) high |= HIGH_NW;
  if (ne >= top && isPlain(ne) && highPoint(texels, size, i + 1, j, ne)) high |= HIGH_NE;
  if (sw >= top && isPlain(sw) && highPoint(texels, size, i, j + 1, sw)) high |= HIGH_SW;
  if (se >= top && isPlain(se) && highPoint(texels, size, i + 1, j + 1, se)) high |= HIGH_SE;
  return high;
}

/** The corners that are rocks: known, and from that elevation on. */
export function rockCorners(rock: number, nw: number, ne: number, sw: number, se: number): number {
  const isRock = (texel: number) => texel >= rock && isPlain(texel);
  return (
    (isRock(nw) ? HIGH_NW : 0) | (isRock(ne) ? HIGH_NE : 0) | (isRock(sw) ? HIGH_SW : 0) | (isRock(se) ? HIGH_SE : 0)
  );
}

/** Codes of unsurveyed water lie below every height. */
const heightOf = (texel: number): number => (texel >= FREE_LAND ? FREE_LAND_ELEV : texel);
