// What the integers of a depth field mean: centimetres below the water's level, land 0 and less, or a code.
import { FREE_OCEAN_Q, FREE_Q_MAX, OUTSIDE, UNKNOWN } from "../depthCodes.ts";

export { OUTSIDE, UNKNOWN };
/** The data for this place is still on its way. */
export const LOADING = UNKNOWN + 2;

/** Anything below is no depth; land lies between this and 0. */
export const SENTINEL = -(1 << 30);

/** From here on unsurveyed open water: `FREE_OFF` and a nominal depth, its distance to land plus one. */
export const FREE_MIN = 1 << 27;
export const FREE_OFF = 1 << 28;
/** From here on unsurveyed water of a cleared area, which is painted with nothing: `CLEAR_OFF` more. */
export const CLEAR_MIN = 1 << 29;
export const CLEAR_OFF = 1 << 29;

/** Nominal depths from here on are open ocean: halfway between those near land and those far out. */
export const FREE_OCEAN_V = 1 + FREE_Q_MAX + FREE_OCEAN_Q / 2;

/** The value without the marks of unsurveyed and of cleared water. */
export function untagged(value: number): number {
  return value >= CLEAR_MIN ? value - FREE_OFF - CLEAR_OFF : value >= FREE_MIN ? value - FREE_OFF : value;
}
