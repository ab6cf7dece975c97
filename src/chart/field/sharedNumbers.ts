// Numbers that the painters here and the programs of the GPU must share, for their pictures are equal to the pixel.

/** Weights of the seven texels across and down about a texel, by which its share of water is told. */
export const SHORE_WEIGHTS = [1, 6, 15, 20, 15, 6, 1] as const;
/** A shore sign lies in -256 to 256; these stand for none yet, and for a texel without data. */
export const NOT_SIGNED = -32768;
export const NO_DATA_SIGN = 32767;
/** One side of the shore in full, in the smoothed sign. */
export const S_ONE = 4096;

/** Half a texel in quanta: only where a pixel's hold is no larger are depths interpolated in curves. */
export const CUBIC_HOLD = 2048;
/** A rock or islet keeps its texel, however closely one looks. */
export const ROCK_HOLD = 2048;
export const LINE_HOLD = 2048;

/** At most so many contour levels are drawn. */
export const MAX_LEVELS = 64;
/** The levels about which depths are interpolated in curves: the contours, the coast and both shallow limits. */
export const MAX_FIELD_LEVELS = MAX_LEVELS + 3;

/** Depths are cut to this on either side before a line's place between them is told. */
export const ISO_CLAMP = 1 << 21;
/** The squared distance of a pixel that no line comes near: small enough that no object need be made to hold it. */
export const NO_LINE = (1 << 30) - 1;

/** How strongly the seam between surveyed and unsurveyed water is drawn, of 256. */
export const SEAM_COVERAGE = 160;
/** What a land mask holds where there is land. */
export const LAND_BYTE = 255;
