// A cell is the square between four texels. What both samplers ask of its texels: codes, elevations and the mark of
// unsurveyed water.
import { FREE_E0, FREE_LAND, FREE_LAND_ELEV, isClearFree } from "../depthCodes.ts";
import { CLEAR_OFF, FREE_OFF } from "./fieldCodes.ts";

/** Flags of a cell. */
export const SEEN = 1;
/** One corner has no data, so no place within the cell has. */
export const EMPTY = 2;
/** One corner is unsurveyed water or land without a height. */
export const CODED = 4;
/** The shore passes near. */
export const SHAPED = 8;
/** Depths are interpolated in curves. */
export const CURVED = 16;
/** Corners that no texel about them overtops. */
export const HIGH_NW = 32;
export const HIGH_NE = 64;
export const HIGH_SW = 128;
export const HIGH_SE = 256;
export const HIGH_ANY = HIGH_NW | HIGH_NE | HIGH_SW | HIGH_SE;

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
