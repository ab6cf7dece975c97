// The engraved look's pixels, equal to the workers', and its mask of the land.
import type { ChartFrame } from "../../../../src/chart/field/chartFrame.ts";
import { waterLevels } from "../../../../src/chart/paint/waterLines.ts";
import type { Uniforms } from "../passProgram.ts";
import { bindGround, GROUND } from "./groundGlsl.ts";
import { SHADER_HEADER } from "./shaderHeader.ts";
import { bindLines, LINES, STROKES } from "./strokesGlsl.ts";

/**
 * Pairs of column and row, so the ring comes as 24 numbers.
 */
const RING_POINTS = 12;
const WATER_LEVELS = 5;

/**
 * Each kind of line is narrowed down before it is measured. `rangeAbout` gives the least and
 * greatest depth nearby, and only a level above the one and not above the other can pass: with 3
 * to 12 about a pixel, levels 5 and 10 are tried and 15 is not. The contour loops stop at the
 * first level too deep, so `uLines` must ascend; the water levels are each tested and need no
 * order. `isParted` reads twelve texels more, so it is asked only where the coverage would beat
 * what was found.
 */
export const ENGRAVED = `${SHADER_HEADER}${STROKES}${LINES}${GROUND}
uniform ivec2 uRing[${RING_POINTS}];
uniform ivec4 uInkCoast, uInkMajor, uInkMinor, uInkWater;
uniform int uHwWater;
/** The levels of the water lines, and the strength of each. */
uniform ivec2 uWater[${WATER_LEVELS}];
out uvec4 colour;

/** A line reaches the pixels so many columns and rows about its cell. */
const int REACH = 2;

/** Whether the line parts deeper from shoaler water in the ring about a pixel, or meets the end of the data there. */
bool isParted(isampler2D field, ivec2 at, int level, bool untag) {
  bool isAbove = false;
  bool isBelow = false;
  bool isEnd = false;
  for (int k = 0; k < ${RING_POINTS}; k += 1) {
    int depth = texelFetch(field, at + uRing[k], 0).r;
    bool isDeeper = (untag ? untagged(depth) : depth) >= level;
    isEnd = isEnd || depth < SENTINEL;
    isAbove = isAbove || isDeeper;
    isBelow = isBelow || !isDeeper;
  }
  return isEnd || (isAbove && isBelow);
}

/** The least and the greatest depth that a line near the pixel could pass between. */
ivec2 rangeAbout(isampler2D field, ivec2 at, bool isFree) {
  ivec2 range = ivec2(NONE_MIN, NONE_MAX);
  for (int row = -REACH; row <= REACH; row += 1) {
    for (int col = -REACH; col <= REACH; col += 1) {
      int depth = texelFetch(field, at + ivec2(col, row), 0).r;
      if (depth < SENTINEL || (isFree && (depth < FREE_MIN || depth >= CLEAR_MIN))) continue;
      // To the coast and the contours unsurveyed water is water without a depth.
      int counted = isFree ? depth - FREE_OFF : depth >= FREE_MIN ? 1 : depth;
      range = ivec2(min(range.x, counted), max(range.y, counted));
    }
  }
  return range;
}

void main() {
  ivec2 pixel = ivec2(gl_FragCoord.xy) - uOrigin;
  ivec2 at = pixel + uMargin;
  int depth = texelFetch(uField, at, 0).r;
  ivec4 ground = groundAt(depth, pixel);
  colour = uvec4(ground);
  if (depth < SENTINEL) return;

  int coast = 0;
  ivec2 range = rangeAbout(uField, at, false);
  if (range.x < 1 && range.y >= 1) coast = coverageAt(lineD2(uField, at, 1, COASTS, REACH), uHw8.x);

  int major = 0;
  int minor = 0;
  range = rangeAbout(uLineField, at, false);
  int k = 0;
  while (k < uNLines && uLines[k].x <= range.x) k += 1;
  for (; k < uNLines && uLines[k].x <= range.y; k += 1) {
    int level = uLines[k].x;
    int distance2 = lineD2(uLineField, at, level, CONTOURS, REACH);
    int asMajor = uLines[k].y == 1 ? coverageAt(distance2, uHw8.y) : 0;
    int asMinor = coverageAt(distance2, uHw8.z);
    if ((asMajor <= major && asMinor <= minor) || !isParted(uLineField, at, level, false)) continue;
    major = max(major, asMajor);
    minor = max(minor, asMinor);
  }

  int water = 0;
  range = rangeAbout(uField, at, true);
  for (int k = 0; k < ${WATER_LEVELS}; k += 1) {
    int level = uWater[k].x;
    if (level <= range.x || level > range.y) continue;
    int coverage = (coverageAt(lineD2(uField, at, level, WATER_LINES, REACH), uHwWater) * uWater[k].y + 128) >> 8;
    if (coverage > water && isParted(uField, at, level, true)) water = coverage;
  }

  // Of several lines over a pixel the first one is drawn.
  if (coast > 0) ground = strokeOver(uInkCoast, coast, ground);
  else if (water > 0) ground = strokeOver(uInkWater, water, ground);
  else if (major > 0) ground = strokeOver(uInkMajor, major, ground);
  else if (minor > 0) ground = strokeOver(uInkMinor, minor, ground);
  colour = uvec4(ground);
}`;

/** The land under the hachures. */
export const LAND = `${SHADER_HEADER}
uniform isampler2D uField;
uniform int uMargin;
uniform ivec2 uOrigin;
out uint land;
void main() {
  int depth = texelFetch(uField, ivec2(gl_FragCoord.xy) - uOrigin + uMargin, 0).r;
  land = depth >= SENTINEL && depth <= 0 ? uint(LAND_BYTE) : 0u;
}`;

/**
 * Gathers the values for ENGRAVED. The frame must carry engraved paint, with its levels in
 * ascending order, as the shader's loops rely on it.
 */
export function bindEngraved(frame: ChartFrame): Uniforms {
  const { eng } = frame.paint;
  if (!eng) throw new Error("an engraved chart frame without its paint");
  const water = waterLevels(frame.geo, eng);
  // The program's text fixes the lengths of `uRing` and `uWater`, and its loops run over all their
  // elements. Other counts would leave points or levels unset or undrawn, so they throw here.
  if (eng.ring.length !== 2 * RING_POINTS || water.length !== WATER_LEVELS) {
    throw new Error("an engraved chart frame with other lines than its program draws");
  }
  // Each water level is paired with its strength in 256ths: a coverage of 200 at strength 128
  // becomes (200 * 128 + 128) >> 8 = 100. A level without a strength gets 0, which makes its
  // coverage 0, so its line is not drawn.
  return {
    ...bindGround(frame),
    ...bindLines(eng.levels, eng.major, eng.hw8),
    uRing: eng.ring,
    uInkCoast: eng.inkCoast,
    uInkMajor: eng.inkMajor,
    uInkMinor: eng.inkMinor,
    uInkWater: eng.inkWater,
    uHwWater: eng.hwWater,
    uWater: water.flatMap((level, k) => [level, eng.waterFade[k] ?? 0]),
  };
}
