// What lies under the lines in both looks: a fill for each class of depth, hatching where there is no data, and a faint
// ruling over water.
import { hatchPhase, rulePhase } from "../../../../src/chart/field/cameraGeometry.ts";
import type { ChartFrame } from "../../../../src/chart/field/chartFrame.ts";
import { marginOf } from "../../../../src/chart/frame/frameGeometry.ts";
import { groundFills } from "../../../../src/chart/paint/groundFill.ts";
import type { Uniforms } from "../passProgram.ts";

/**
 * Turns a depth of the field into the colour beneath the lines: groundAt picks hatching, the
 * loading colour or nothing for the codes, and otherwise a fill by depthClass with the ruling laid
 * over it. The text calls strokeOver and reads uLineField, so it must follow STROKES and LINES in
 * a program. A pixel also counts as shallow if the line field does: with uShallow 30, a depth of
 * 31 over a line depth of 29 gets class 2. The hatch adds 65536 periods to keep the remainder's
 * operand positive: for a period of 8, phase 0 and x - y = -3 it gives 5.
 */
export const GROUND = `
uniform isampler2D uField;
uniform usampler2D uAreas;
uniform bool uAreasOn;
/** The mask's row of the field's first one, and the target's pixel of the frame's first one. */
uniform int uAreasRow;
uniform ivec2 uOrigin;
uniform int uMargin, uVs, uShallow;
uniform ivec4 uFills[7];
uniform int uHatchP, uHatchS, uHatchPhase;
uniform ivec4 uHatchBase, uHatchStripe, uLoading;
uniform int uRuleP, uRuleS, uRulePhase;
uniform ivec4 uRule;

/** Shallow water reaches as far as its contour. */
int depthClass(int depth, ivec2 pixel) {
  if (depth <= 0) return 0;
  if (depth >= CLEAR_MIN) return 6;
  if (depth >= FREE_MIN) return depth - FREE_OFF >= FREE_OCEAN_V ? 5 : 4;
  if (depth < uVs) return 1;
  return depth < uShallow || texelFetch(uLineField, pixel + uMargin, 0).r < uShallow ? 2 : 3;
}

ivec4 ruled(ivec4 base, int depth, ivec2 pixel) {
  if (uRule.a == 0 || base.a != 255 || depth <= 0 || depth >= CLEAR_MIN) return base;
  if ((pixel.x + pixel.y + uRulePhase) % uRuleP >= uRuleS) return base;
  // Official charts cover their surveyed water themselves.
  ivec2 here = pixel + uMargin + ivec2(0, uAreasRow);
  bool isCleared = uAreasOn && depth < FREE_MIN && (int(texelFetch(uAreas, here, 0).r) & IN_CLEAR) != 0;
  return isCleared ? base : strokeOver(uRule, 256, base);
}

ivec4 groundAt(int depth, ivec2 pixel) {
  if (depth == UNKNOWN) {
    return (uHatchP * 65536 + uHatchPhase + pixel.x - pixel.y) % uHatchP < uHatchS ? uHatchStripe : uHatchBase;
  }
  if (depth < SENTINEL) return depth == LOADING ? uLoading : ivec4(0);
  return ruled(uFills[depthClass(depth, pixel)], depth, pixel);
}
`;

/**
 * groundFills must yield its seven colours in the order of depthClass, since that number is the
 * index into uFills. A fill without alpha becomes opaque, which matters beyond its look: ruled
 * leaves any base whose alpha is not 255 without a ruling. Both phases are worked out from the
 * same periods that are bound here.
 */
export function bindGround({ geo, paint }: ChartFrame): Uniforms {
  const { hatchP, hatchS, hatchBase, hatchStripe, loading, ruleP, ruleS, rule, vs, shallow } = paint;
  return {
    uMargin: marginOf(geo),
    uVs: vs,
    uShallow: shallow,
    uFills: groundFills(paint).flatMap(([red, green, blue, alpha = 255]) => [red, green, blue, alpha]),
    uHatchP: hatchP,
    uHatchS: hatchS,
    uHatchPhase: hatchPhase(geo, hatchP),
    uHatchBase: hatchBase,
    uHatchStripe: hatchStripe,
    uLoading: loading,
    uRuleP: ruleP,
    uRuleS: ruleS,
    uRulePhase: rulePhase(geo, ruleP),
    uRule: rule,
  };
}
