// The standard look's pixels, equal to the workers'.
import type { ChartFrame } from "../../../../src/chart/field/chartFrame.ts";
import { seamDashes } from "../../../../src/chart/paint/seamDashes.ts";
import type { Uniforms } from "../passProgram.ts";
import { bindGround, GROUND } from "./groundGlsl.ts";
import { bindPlaces, PLACES } from "./placesGlsl.ts";
import { SHADER_HEADER } from "./shaderHeader.ts";
import { bindLines, LINES, STROKES } from "./strokesGlsl.ts";

/**
 * The least and the greatest depth within a line's reach to the left and right of each pixel, so that few pixels have to
 * look for lines. Unsurveyed water counts as water that no contour crosses.
 */
export const ROWS = `${SHADER_HEADER}
uniform isampler2D uField;
uniform int uRadius, uMargin;
out ivec2 range;
void main() {
  ivec2 here = ivec2(gl_FragCoord.xy) + ivec2(uMargin, 0);
  range = ivec2(NONE_MIN, NONE_MAX);
  if (uRadius == 0) return;
  for (int o = -uRadius; o <= uRadius; o += 1) {
    int depth = texelFetch(uField, here + ivec2(o, 0), 0).r;
    if (depth < SENTINEL) continue;
    int counted = depth >= FREE_MIN ? 1 : depth;
    range = ivec2(min(range.x, counted), max(range.y, counted));
  }
}`;

/**
 * Most pixels are settled by the ranges alone: a level has a line in reach only if it is above the
 * least depth and not above the greatest. The levels must ascend for this walk. For a range of 20
 * to 45 and levels 10, 20, 30 and 50, it skips 10 and 20, measures 30 and stops at 50. An empty
 * range runs from NONE_MIN to NONE_MAX, so nothing is measured. The casing goes beneath all lines;
 * then the first of coast, major and minor with any coverage is laid on alone, and a dash shows
 * just where none of them does.
 */
export const COLOUR = `${SHADER_HEADER}${STROKES}${LINES}${GROUND}${PLACES}
uniform isampler2D uR0, uR1;
uniform int uIsoR, uCasing8;
uniform ivec4 uCoast, uMajor, uMinor, uCasing;
uniform int uSeamR;
/** Period, length of a dash, and the two phases. */
uniform ivec4 uSeamDash;
out uvec4 colour;

ivec2 rangeAbout(isampler2D rows, ivec2 pixel) {
  ivec2 range = ivec2(NONE_MIN, NONE_MAX);
  for (int o = -uIsoR; o <= uIsoR; o += 1) {
    ivec2 row = texelFetch(rows, pixel + ivec2(0, uMargin + o), 0).xy;
    range = ivec2(min(range.x, row.x), max(range.y, row.y));
  }
  return range;
}

bool isFree(ivec2 at) {
  int depth = texelFetch(uField, at, 0).r;
  return depth >= FREE_MIN && depth < CLEAR_MIN;
}

/** Whether a dash of the border to unsurveyed water lies on a pixel. */
bool isDash(int depth, ivec2 pixel) {
  if (depth <= 0 || depth >= FREE_MIN) return false;
  ivec2 at = pixel + uMargin;
  bool isBeyond = false;
  bool isBeside = false;
  for (int step = 1; step <= uSeamR; step += 1) {
    isBeyond = isBeyond || isFree(at - ivec2(0, step)) || isFree(at + ivec2(0, step));
    isBeside = isBeside || isFree(at - ivec2(step, 0)) || isFree(at + ivec2(step, 0));
  }
  if (!isBeyond && !isBeside) return false;
  ivec2 place = placeOf(pixel) + uSeamDash.zw;
  bool runsAlongX = isBeyond ? abs(uM.x) >= abs(uM.z) : abs(uM.y) >= abs(uM.w);
  return (runsAlongX ? place.x : place.y) % uSeamDash.x < uSeamDash.y;
}

ivec4 inked(ivec4 base, int coast2, int major2, int contour2, bool isDashed) {
  if (uCasing8 > 0) {
    int coverage = max(
      coverageAt(coast2, uHw8.x + uCasing8),
      max(coverageAt(major2, uHw8.y + uCasing8), coverageAt(contour2, uHw8.z + uCasing8)));
    base = strokeOver(uCasing, coverage, base);
  }
  int coast = coverageAt(coast2, uHw8.x);
  if (coast > 0) return strokeOver(uCoast, coast, base);
  int major = coverageAt(major2, uHw8.y);
  if (major > 0) return strokeOver(uMajor, major, base);
  int minor = coverageAt(contour2, uHw8.z);
  if (minor > 0) return strokeOver(uMinor, minor, base);
  return isDashed ? strokeOver(uMajor, SEAM_COVERAGE, base) : base;
}

void main() {
  ivec2 pixel = ivec2(gl_FragCoord.xy) - uOrigin;
  ivec2 at = pixel + uMargin;
  int depth = texelFetch(uField, at, 0).r;
  ivec4 ground = groundAt(depth, pixel);
  colour = uvec4(ground);
  if (depth < SENTINEL) return;

  int coast2 = NO_LINE;
  int major2 = NO_LINE;
  int contour2 = NO_LINE;
  ivec2 range = rangeAbout(uR0, pixel);
  if (range.x < 1 && range.y >= 1) coast2 = lineD2(uField, at, 1, COASTS, uIsoR);
  range = rangeAbout(uR1, pixel);
  int k = 0;
  while (k < uNLines && uLines[k].x <= range.x) k += 1;
  for (; k < uNLines && uLines[k].x <= range.y; k += 1) {
    int distance2 = lineD2(uLineField, at, uLines[k].x, CONTOURS, uIsoR);
    contour2 = min(contour2, distance2);
    if (uLines[k].y == 1) major2 = min(major2, distance2);
  }
  colour = uvec4(inked(ground, coast2, major2, contour2, isDash(depth, pixel)));
}`;

/**
 * Joins the uniforms of all the parts that COLOUR is put together from. The places are needed for
 * the dashes: isDash calls placeOf, and compares entries of uM to choose the axis of the world
 * along which a border's dashes are counted in a turned frame.
 */
export function bindColour(frame: ChartFrame): Uniforms {
  const { geo, data, paint } = frame;
  // The phases are added to a place before the remainder is taken, so they have to bring it to 0
  // or more, and the period must be above 0. With a period of 100 and dashes of 60, remainders 0
  // to 59 are inked.
  const { period, on, phaseX, phaseY } = seamDashes(geo, data, paint);
  // The ranges in uR0 and uR1 must have been gathered with a radius of at least isoR, or lines
  // within reach would be missed. The field's margin must be no less than isoR and seamR, as both
  // are stepped off from pixels at the frame's edge. A casing8 of 0 leaves the casing out.
  return {
    ...bindGround(frame),
    ...bindPlaces(geo),
    ...bindLines(paint.lines, paint.linesMajor, paint.hw8),
    uIsoR: paint.isoR,
    uCasing8: paint.casing8,
    uCoast: paint.coast,
    uMajor: paint.major,
    uMinor: paint.minor,
    uCasing: paint.casing,
    uSeamR: paint.seamR,
    uSeamDash: [period, on, phaseX, phaseY],
  };
}
