// The dashed border between surveyed and unsurveyed water.
import { wrap } from "../../geo.ts";
import { Q } from "../depthCodes.ts";
import { CLEAR_MIN, FREE_MIN } from "../field/fieldCodes.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { FrameGeo } from "../frame/plannedFrame.ts";
import type { PaintRecord } from "../style/paintRecord.ts";

/** Quanta: a dash lies where (position + phase) % period < on. */
export interface SeamDashes {
  readonly period: number;
  readonly on: number;
  readonly phaseX: number;
  readonly phaseY: number;
}

/** The dashes are counted from the world's corner, so that they keep their place while the view moves. */
export function seamDashes(
  { a, c }: FrameGeo,
  { vx, vy }: Pick<PlannedFrame, "vx" | "vy">,
  { seamR, seamDash: [on, off] }: PaintRecord,
): SeamDashes {
  if (seamR === 0) return { period: 1, on: 0, phaseX: 0, phaseY: 0 };
  const pixel = Math.sqrt(a * a + c * c);
  const period = Math.max(1, Math.round((on + off) * pixel));
  const phase = (origin: number) => wrap(origin * Q, period);
  return { period, on: Math.round(on * pixel), phaseX: phase(vx), phaseY: phase(vy) };
}

/** Unsurveyed water that is painted as such. */
export const isFree = (value: number): boolean => value >= FREE_MIN && value < CLEAR_MIN;

/** Whether unsurveyed water lies above or below a pixel, or only beside it; `across` is the field's width. */
export const NO_SEAM = 0;
export const SEAM_BELOW = 1;
const SEAM_BESIDE = 2;

export function seamAt(field: Int32Array, at: number, across: number, reach: number): number {
  for (let step = 1; step <= reach; step += 1) {
    if (isFree(field[at - step * across] as number) || isFree(field[at + step * across] as number)) return SEAM_BELOW;
  }
  for (let step = 1; step <= reach; step += 1) {
    if (isFree(field[at - step] as number) || isFree(field[at + step] as number)) return SEAM_BESIDE;
  }
  return NO_SEAM;
}
