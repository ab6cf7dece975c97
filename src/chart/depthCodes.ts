// What the integers in a depth mosaic mean: elevations in centimetres above mean water, depths negative, or a code.

/** Positions in a frame are integers in quanta: so many to a texel. */
export const Q = 4096;

/** No depth here. The least integer of 32 bits. */
export const UNKNOWN = 1 << 31;
/** Never stored: beyond the Mercator world, or in an area left to the official chart. */
export const OUTSIDE = UNKNOWN + 1;

/** The greatest code of free water, water without a depth of its own; the least elevation lies one above. */
export const FREE_E0 = -(1 << 20) - 1;
/** Free water is coded with its distance to land, in this many steps a frame pixel, below `FREE_E0`. */
export const FREE_STEP = 64;
export const FREE_Q_MAX = 96 * FREE_STEP;
/** Free water of the open ocean lies that much further below, cleared free water this much. */
export const FREE_OCEAN_Q = 1 << 13;
export const FREE_CLEAR_Q = 1 << 14;

/** The least code of free land, land without an elevation of its own; it counts as `FREE_LAND_ELEV`. */
export const FREE_LAND = (1 << 20) + 1;
export const FREE_LAND_ELEV = 2000;

/** Added to elevations before they are interpolated, so that depths round as heights do. */
export const BIAS = 1 << 21;

/** Free water of an area that was cleared. `UNKNOWN` lies below every code and passes too. */
export function isClearFree(value: number): boolean {
  return value <= FREE_E0 - FREE_CLEAR_Q;
}
