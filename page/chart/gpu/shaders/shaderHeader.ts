// What every program of the chart's pictures begins with: exact whole numbers, and the meanings that they share with the
// workers' painters.
import { BIAS, FREE_CLEAR_Q, FREE_E0, FREE_LAND, FREE_LAND_ELEV } from "../../../../src/chart/depthCodes.ts";
import {
  CLEAR_MIN,
  CLEAR_OFF,
  FREE_MIN,
  FREE_OCEAN_V,
  FREE_OFF,
  LOADING,
  OUTSIDE,
  SENTINEL,
  UNKNOWN,
} from "../../../../src/chart/field/fieldCodes.ts";
import {
  ISO_CLAMP,
  LAND_BYTE,
  LINE_HOLD,
  MAX_FIELD_LEVELS,
  MAX_LEVELS,
  NO_LINE,
  ROCK_HOLD,
  S_ONE,
  SEAM_COVERAGE,
} from "../../../../src/chart/field/sharedNumbers.ts";
import { IN_CLEAR, IN_OFFICIAL } from "../../../../src/chart/masks/areaMask.ts";

/** The range of no values: every value is less than the one, and more than the other. */
const NONE_MIN = 2 ** 31 - 1;
const NONE_MAX = -(2 ** 31);

const CONSTANTS = {
  UNKNOWN,
  OUTSIDE,
  LOADING,
  SENTINEL,
  FREE_MIN,
  FREE_OFF,
  FREE_OCEAN_V,
  CLEAR_MIN,
  CLEAR_OFF,
  ISO_CLAMP,
  NO_LINE,
  SEAM_COVERAGE,
  LAND_BYTE,
  S_ONE,
  LINE_HOLD,
  ROCK_HOLD,
  MAX_LEVELS,
  MAX_FIELD_LEVELS,
  IN_OFFICIAL,
  IN_CLEAR,
  NONE_MIN,
  NONE_MAX,
  BIAS,
  // Elevations are counted from the bias on, as they are interpolated.
  FREE_E: FREE_E0 + BIAS,
  CLEAR_E: FREE_E0 - FREE_CLEAR_Q + BIAS,
  LAND_E: FREE_LAND + BIAS,
  LAND_ELEVATION: FREE_LAND_ELEV + BIAS,
};

export const SHADER_HEADER = `#version 300 es
precision highp float;
precision highp int;
precision highp isampler2D;
precision highp usampler2D;
${Object.entries(CONSTANTS)
  .map(([name, value]) => `const int ${name} = int(${value >>> 0}u);`)
  .join("\n")}
int least(ivec4 v) { return min(min(v.x, v.y), min(v.z, v.w)); }
int greatest(ivec4 v) { return max(max(v.x, v.y), max(v.z, v.w)); }
int total(ivec4 v) { return v.x + v.y + v.z + v.w; }
int untagged(int value) {
  return value >= CLEAR_MIN ? value - FREE_OFF - CLEAR_OFF : value >= FREE_MIN ? value - FREE_OFF : value;
}
`;
