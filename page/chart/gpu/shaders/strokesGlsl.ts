// Lines of exact width in whole numbers, step for step as the workers' painters draw them: how far a pixel lies from a
// level's lines, and what ink over a colour gives. Lengths are in 1/256 pixel.
import { MAX_LEVELS } from "../../../../src/chart/field/sharedNumbers.ts";
import type { HalfWidths } from "../../../../src/chart/style/paintRecord.ts";
import type { Uniforms } from "../passProgram.ts";

/** Which lines are drawn, from which field, and how wide. */
export const LINES = `
uniform isampler2D uLineField;
/** The levels of the contours, and 1 beside each major one. */
uniform ivec2 uLines[MAX_LEVELS];
uniform int uNLines;
/** Half widths of coast, major and minor contours. */
uniform ivec3 uHw8;
`;

/**
 * Level and mark are laid side by side, as uLines takes pairs: levels 10, 20, 30 with marks 0, 1
 * become 10, 0, 20, 1, 30, 0. A level without a mark counts as minor. The levels should come in
 * ascending order, because COLOUR stops at the first one beyond a pixel's range.
 */
export function bindLines(levels: readonly number[], majors: readonly number[], halfWidths: HalfWidths): Uniforms {
  // The shader's array has a fixed length, so levels past MAX_LEVELS are dropped from the end. The
  // count is taken from the cut list too, which keeps the loop over uLines within the array.
  const drawn = levels.slice(0, MAX_LEVELS);
  return {
    uLines: drawn.flatMap((level, k) => [level, majors[k] ?? 0]),
    uNLines: drawn.length,
    uHw8: halfWidths,
  };
}

export const STROKES = `
/** How far along from one corner to the next the level lies. */
int partOf(int from, int to, int level) {
  int a = clamp(from, -ISO_CLAMP, ISO_CLAMP);
  return abs(a - level) * 256 / max(1, abs(a - clamp(to, -ISO_CLAMP, ISO_CLAMP)));
}

int segmentD2(ivec2 from, ivec2 to) {
  ivec2 d = to - from;
  int length2 = d.x * d.x + d.y * d.y;
  int along = -(from.x * d.x + from.y * d.y);
  if (length2 > 0 && along >= length2) from = to;
  else if (length2 > 0 && along > 0) from += sign(d) * (abs(d) * along / length2);
  return from.x * from.x + from.y * from.y;
}

/** The squared distance to where a level crosses a cell whose first corner lies at a place from the pixel. */
int cellD2(ivec4 corners, int level, ivec2 place) {
  // Corners go round: north-west, north-east, south-east, south-west.
  bvec4 isHigh = greaterThanEqual(corners, ivec4(level));
  bvec4 isCrossed = notEqual(isHigh, isHigh.yzwx);
  if (!any(isCrossed)) return NO_LINE;
  ivec2 top = place + ivec2(partOf(corners.x, corners.y, level), 0);
  ivec2 right = place + ivec2(256, partOf(corners.y, corners.z, level));
  ivec2 bottom = place + ivec2(256 - partOf(corners.z, corners.w, level), 256);
  ivec2 left = place + ivec2(0, 256 - partOf(corners.w, corners.x, level));
  if (all(isCrossed)) return min(segmentD2(top, right), segmentD2(bottom, left));
  return segmentD2(
    isCrossed.x ? top : isCrossed.y ? right : bottom, isCrossed.w ? left : isCrossed.z ? bottom : right);
}

/** Which cells have lines: all for the coast, surveyed ones for contours, unsurveyed ones for the engraver's lines. */
const int COASTS = 0;
const int CONTOURS = 1;
const int WATER_LINES = 2;

/** The squared distance from a pixel of the field to the nearest line of a level. */
int lineD2(isampler2D field, ivec2 at, int level, int kind, int reach) {
  int nearest = NO_LINE;
  for (int row = -reach; row < reach; row += 1) {
    ivec2 west = ivec2(
      texelFetch(field, at + ivec2(-reach, row), 0).r, texelFetch(field, at + ivec2(-reach, row + 1), 0).r);
    for (int col = -reach; col < reach; col += 1) {
      ivec2 east = ivec2(
        texelFetch(field, at + ivec2(col + 1, row), 0).r, texelFetch(field, at + ivec2(col + 1, row + 1), 0).r);
      ivec4 corners = ivec4(west.x, east.x, east.y, west.y);
      west = east;
      int lowest = least(corners);
      int highest = greatest(corners);
      if (lowest < SENTINEL || (kind == CONTOURS && highest >= FREE_MIN)) continue;
      if (kind == WATER_LINES && (lowest < FREE_MIN || highest >= CLEAR_MIN)) continue;
      if (kind != CONTOURS) {
        corners = ivec4(untagged(corners.x), untagged(corners.y), untagged(corners.z), untagged(corners.w));
      }
      nearest = min(nearest, cellD2(corners, level, 256 * ivec2(col, row)));
    }
  }
  return nearest;
}

/** The whole part of the root: a float's may be off by one. */
int isqrt(int n) {
  int root = int(sqrt(float(n)));
  if (root * root > n) root -= 1;
  if ((root + 1) * (root + 1) <= n) root += 1;
  return root;
}

/** 0 to 256, by the squared distance. */
int coverageAt(int distance2, int halfWidth) {
  return distance2 == NO_LINE ? 0 : clamp(halfWidth + 128 - isqrt(distance2), 0, 256);
}

/** Both with straight alpha. */
ivec4 strokeOver(ivec4 ink, int coverage, ivec4 base) {
  int a = (ink.a * coverage + 128) >> 8;
  if (a == 0) return base;
  if (base.a == 0) return ivec4(ink.rgb, a);
  int rest = 255 - a;
  if (base.a == 255) return ivec4((ink.rgb * a + base.rgb * rest + 127) / 255, 255);
  int alpha = a + (base.a * rest + 127) / 255;
  return ivec4((ink.rgb * a * 255 + base.rgb * base.a * rest + alpha * 255 / 2) / (alpha * 255), alpha);
}
`;
