// How far a rode reaches over the ground, and the circle that it gives the boat.

import { clamp } from "../numbers.ts";
import type { BoatParams } from "../settings/boatParams.ts";
import { hullLoaM } from "../settings/boatParams.ts";
import { type LengthUnit, M_PER_FT, units } from "../units.ts";
import { MAX_ANCHOR_RADIUS_M, radiusMeters } from "../watch/anchor/anchorCircle.ts";

/** The rode is taken as straight, from the anchor to the bow roller so high above it. */
export function chainReachM(rodeM: number, heightM: number): number {
  return Math.sqrt(Math.max(0, rodeM * rodeM - heightM * heightM));
}

/** The length that reaches so far over the ground. */
export function chainForRodeM(rodeM: number, heightM: number): number {
  return Math.hypot(rodeM, heightM);
}

/** How high the bow roller stands above the ground. An unknown depth counts as none: the rode then reaches furthest. */
export const rollerOverGroundM = (depthM: number | null, rollerM: number): number =>
  Math.max(0, depthM ?? 0) + Math.max(0, rollerM);

/**
 * The drag alarm's circle about the anchor for a bow that lies so far from it. Whatever GPS is judged stands somewhere
 * aboard: at most a boat's length further out.
 */
export function circleRadiusM(reachM: number, params: Pick<BoatParams, "loa" | "swingBuffer">): number {
  const radius = clamp(reachM + hullLoaM(params) + params.swingBuffer, 1, MAX_ANCHOR_RADIUS_M);
  return radiusMeters(radius) ?? radius;
}

/** Where nothing tells the depth. */
const USUAL_DEPTH_M = 5;

/** The same for whoever lets out the usual scope in that depth. */
export function usualCircleM(
  depthM: number | null,
  params: Pick<BoatParams, "loa" | "maxRode" | "rollerHeight" | "scope" | "swingBuffer">,
): number {
  const rodeM = params.scope * rollerOverGroundM(depthM ?? USUAL_DEPTH_M, params.rollerHeight);
  return circleRadiusM(Math.min(params.maxRode, rodeM), params);
}

/** Chain is counted by its marks. */
const STEP_M: Readonly<Record<LengthUnit, number>> = { m: 5, ft: 20 * M_PER_FT, fm: 18 * M_PER_FT };

/** The next whole step of chain below or above a length, within what the boat carries. */
export function nextChainStep(chainM: number, direction: -1 | 1, maxRodeM: number): number {
  const step = STEP_M[units().length];
  const steps = chainM / step;
  const next = direction > 0 ? Math.floor(steps + 1e-6) + 1 : Math.ceil(steps - 1e-6) - 1;
  return clamp(next * step, Math.min(step, maxRodeM), maxRodeM);
}
