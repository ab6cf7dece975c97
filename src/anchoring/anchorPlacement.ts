// The anchor, its circle and its chain, from where the anchor was dropped and where the boat lay back on it.

import { bearing, distanceM, type LatLon, localDestination, wrapLon } from "../geo.ts";
import { clamp } from "../numbers.ts";
import type { BoatParams } from "../settings/boatParams.ts";
import { applyChainReach, type ReachedAnchor } from "./chainReach.ts";
import { rollerOverGroundM } from "./rodeReach.ts";

export interface MeasuredPlace extends LatLon {
  /** Metres; null when the source told none. */
  readonly accuracy: number | null;
}

/** How deep it is where the anchor went down. */
export interface DropDepth {
  readonly depthM: number;
  readonly from: "chart" | "sounder";
}

/** What is kept of one anchoring, so that the anchor can be placed again. Times wall ms, distances metres. */
export interface SetRecord {
  /** When Drop was pressed. */
  readonly tapT: number;
  /** When the anchor went down. */
  readonly dropT: number;
  /** Where the measuring device was when the anchor landed, and when the boat had backed down. */
  readonly a: MeasuredPlace;
  readonly b: MeasuredPlace;
  /** How far aft of the bow the device was then. */
  readonly fromBowA: number;
  readonly fromBowB: number;
  readonly depth: DropDepth | null;
  readonly dropRateMps: number | null;
}

export interface SetAnchor {
  readonly set: SetRecord;
  readonly anchor: LatLon;
  readonly rode: number;
  /** How far the measuring device has moved back from the drop. */
  readonly backed: number;
}

/** Positions are never better, nor so bad that a boat's way back tells nothing. */
const LEAST_ERROR_M = 4;
const MOST_ERROR_M = 15;
const UNKNOWN_ERROR_M = 10;

const errorM = ({ accuracy }: MeasuredPlace): number => accuracy ?? UNKNOWN_ERROR_M;

/** How far two positions can seem apart that are one. */
export const jointErrorM = (a: MeasuredPlace, b: MeasuredPlace): number => Math.hypot(errorM(a), errorM(b));

/** What a boat will lie back on: her usual scope, or all she carries where the depth is not known. */
function chainToComeM(depthM: number | null, { scope, maxRode, rollerHeight }: BoatParams): number {
  return depthM === null ? maxRode : Math.min(maxRode, Math.max(1, scope) * rollerOverGroundM(depthM, rollerHeight));
}

/**
 * The boat backs down in one line: her bow points at the anchor at the drop and afterwards, and the anchor went down
 * from the bow. Before she has moved further than positions err nobody can tell which way she lies: her anchor is then
 * where it was dropped, and its circle has room for the way back that is still to come.
 * @param chainM as the user says; null to work it out
 */
export function placeFrom(set: SetRecord, params: BoatParams, chainM: number | null): ReachedAnchor<SetAnchor> {
  const { a, b, fromBowA, fromBowB } = set;
  const depthM = set.depth?.depthM ?? null;
  const backed = distanceM(a, b);
  const error = jointErrorM(a, b);
  const spec = { chainM, maxRodeM: params.maxRode, rollerM: params.rollerHeight };
  if (backed < clamp(error, LEAST_ERROR_M, MOST_ERROR_M)) {
    const placed: SetAnchor = { set, anchor: { lat: a.lat, lon: a.lon }, rode: 0, backed };
    const toCome = { ...spec, chainM: chainM ?? chainToComeM(depthM, params) };
    const reached = applyChainReach(placed, error, b, params, depthM, toCome);
    return { ...reached, chain: { ...reached.chain, given: chainM !== null } };
  }
  const { lat, lon } = localDestination(a.lat, a.lon, fromBowA, bearing(b.lat, b.lon, a.lat, a.lon));
  const anchor = { lat, lon: wrapLon(lon) };
  const rode = Math.max(0, backed + fromBowA - fromBowB);
  return applyChainReach({ set, anchor, rode, backed }, error, b, params, depthM, spec);
}
