// The anchor, its circle and its chain, from where the anchor was dropped and where the boat lay back on it.
import type { BoatParams } from "../../config.ts";
import { bearing, distanceM, type LatLon, localDestination, wrapLon } from "../../geo.ts";
import { clamp } from "../../numbers.ts";
import { applyChainReach, type ReachedAnchor } from "./chainReach.ts";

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
  readonly ok: true;
  readonly set: SetRecord;
  readonly anchor: LatLon;
  readonly rode: number;
  /** How far the measuring device has moved back from the drop. */
  readonly backed: number;
}

export type Placement =
  | ReachedAnchor<SetAnchor>
  /** "not-backed": the boat has not moved enough to tell where she lies from her anchor. */
  | { readonly ok: false; readonly why: "not-backed"; readonly backed: number; readonly neededM: number };

/** Positions are never better, nor worse than a boat must back down for them. */
const LEAST_ERROR_M = 4;
const MOST_ERROR_M = 15;
const UNKNOWN_ERROR_M = 10;

const errorM = ({ accuracy }: MeasuredPlace): number => accuracy ?? UNKNOWN_ERROR_M;

/** How far two positions can seem apart that are one. */
export const jointErrorM = (a: MeasuredPlace, b: MeasuredPlace): number => Math.hypot(errorM(a), errorM(b));

/**
 * The boat backs down in one line: her bow points at the anchor at the drop and afterwards, and the anchor went down
 * from the bow.
 * @param chainM as the user says; null to work it out
 */
export function placeFrom(set: SetRecord, params: BoatParams, chainM: number | null): Placement {
  const { a, b, fromBowA, fromBowB } = set;
  const backed = distanceM(a, b);
  const error = jointErrorM(a, b);
  const neededM = clamp(error, LEAST_ERROR_M, MOST_ERROR_M);
  if (backed < neededM) return { ok: false, why: "not-backed", backed, neededM };
  const { lat, lon } = localDestination(a.lat, a.lon, fromBowA, bearing(b.lat, b.lon, a.lat, a.lon));
  const anchor = { lat, lon: wrapLon(lon) };
  const rode = Math.max(0, backed + fromBowA - fromBowB);
  const spec = { chainM, maxRodeM: params.maxRode, rollerM: params.rollerHeight };
  const placed: SetAnchor = { ok: true, set, anchor, rode, backed };
  return applyChainReach(placed, error, b, params, set.depth?.depthM ?? null, spec);
}
