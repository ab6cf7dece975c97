// How much rode a boat pays out over a depth and a slope, and how wide she then swings.

import { chainReachM } from "../../anchoring/rodeReach.ts";
import { type BoatParams, hullLoaM } from "../../settings/boatParams.ts";

/** What the boat's settings say about anchoring. */
export type AnchoringParams = Pick<
  BoatParams,
  "loa" | "draft" | "maxRode" | "rollerHeight" | "scope" | "safetyMargin" | "dangerClearance" | "waterLevel"
>;

interface AnchoringGeometry {
  /** Paid out. */
  readonly rode: number;
  /** The rode for each metre of height at high water. */
  readonly flatScope: number;
  /** The scope that it gives on the slope. */
  readonly effScope: number;
  /** From the anchor to the stern, as far out as the boat can lie. */
  readonly sternRadius: number;
  /** With the clearance wanted beyond the stern. */
  readonly swingRadius: number;
}

const LEAST_ANGLE = 1e-4;

/** The angle between a rode and a flat bed. */
const rodeAngle = (scope: number): number => Math.asin(Math.min(1, 1 / scope));

/** Up to the bow roller. The rode must hold where the bed falls away from the anchor, and pulls at a flatter angle there. */
export function rodeNeeded(
  highDepthM: number,
  slope: number,
  { scope, rollerHeight }: Pick<AnchoringParams, "scope" | "rollerHeight">,
): number {
  const height = highDepthM + rollerHeight;
  if (!(height > 0)) return 0;
  if (!(slope > 0)) return height * Math.max(1, scope);
  const angle = rodeAngle(scope) - slope;
  return angle <= LEAST_ANGLE ? Number.POSITIVE_INFINITY : height / Math.sin(angle);
}

export function effectiveScope(flatScope: number, slope: number): number {
  if (flatScope <= 1) return 0;
  const angle = rodeAngle(flatScope) + Math.max(0, slope);
  return angle >= Math.PI / 2 ? 0 : 1 / Math.sin(angle);
}

/** From the anchor to the stern, with the chain drawn out at low water. */
export function sternRadiusM(rode: number, lowDepthM: number, params: AnchoringParams): number {
  return chainReachM(rode, lowDepthM + params.rollerHeight) + hullLoaM(params);
}

/** The rode is paid out for high water; the boat swings widest at low water. */
export function anchoringGeometry(
  highDepthM: number,
  lowDepthM: number,
  slope: number,
  params: AnchoringParams,
): AnchoringGeometry {
  const high = highDepthM + params.rollerHeight;
  const low = lowDepthM + params.rollerHeight;
  const rode = high > 0 && low > 0 ? Math.min(rodeNeeded(highDepthM, slope, params), params.maxRode) : 0;
  const flatScope = high > 0 ? rode / high : 0;
  const sternRadius = sternRadiusM(rode, lowDepthM, params);
  return {
    rode,
    flatScope,
    effScope: effectiveScope(flatScope, slope),
    sternRadius,
    swingRadius: sternRadius + params.dangerClearance,
  };
}
