// Where the engraver's lines along the shore lie.
import { FREE_Q_MAX, FREE_STEP, Q } from "../depthCodes.ts";
import type { FrameGeo } from "../frame/plannedFrame.ts";
import type { EngravedPaint } from "../style/paintRecord.ts";

/**
 * For each water line its level among the nominal depths of unsurveyed water, which tell the distance to land plus one;
 * 0, which none of them crosses, for a line further out than they tell.
 */
export function waterLevels({ a, c }: FrameGeo, { waterPx }: EngravedPaint): number[] {
  const stepsPerPixel = (Math.sqrt(a * a + c * c) * FREE_STEP) / Q;
  return waterPx.map((pixels) => {
    const level = 1 + Math.round(pixels * stepsPerPixel);
    return level <= FREE_Q_MAX ? level : 0;
  });
}
