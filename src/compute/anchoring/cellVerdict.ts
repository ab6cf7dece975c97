// Whether a boat can anchor at a place, and why not.

import { t } from "../../i18n/index.ts";
import { keelDraftM } from "../../settings/boatParams.ts";
import type { TideLevels } from "../../tide/tideModel.ts";
import { type AnchoringParams, anchoringGeometry, rodeNeeded, sternRadiusM } from "./anchoringGeometry.ts";

/** Codes of refusals. Where there is room the code is the scope, above 0. */
const NO_DATA = -1;
export const LAND = -2;
export const SHALLOW = -3;
export const NO_ROOM = -4;
const TOO_TIGHT = -5;

type RefusalKey = `compute.verdict.${"noData" | "land" | "shallow" | "noRoom" | "tooTight"}`;

const REFUSALS: ReadonlyMap<number, RefusalKey> = new Map([
  [NO_DATA, "compute.verdict.noData"],
  [LAND, "compute.verdict.land"],
  [SHALLOW, "compute.verdict.shallow"],
  [NO_ROOM, "compute.verdict.noRoom"],
  [TOO_TIGHT, "compute.verdict.tooTight"],
] as const);

export const verdictWords = (code: number): string => t(REFUSALS.get(code) ?? "compute.verdict.room");

/** `distM`: to the nearest obstacle. `slope` in radians. */
export function anchorVerdict(
  highDepthM: number,
  lowDepthM: number,
  known: boolean,
  distM: number,
  slope: number,
  params: AnchoringParams,
): number {
  if (!known) return NO_DATA;
  if (!(highDepthM > 0)) return LAND;
  if (lowDepthM < keelDraftM(params) + params.safetyMargin) return SHALLOW;
  const rode = rodeNeeded(highDepthM, slope, params);
  if (rode > params.maxRode) return TOO_TIGHT;
  const swing = sternRadiusM(rode, lowDepthM, params) + params.dangerClearance;
  return distM - swing >= 0 ? params.scope : NO_ROOM;
}

/** What anchoring at a place would be like. Metres unless said; depths are 0 where none is known. */
export interface CellEvaluation {
  readonly known: boolean;
  /** Afloat at high water. */
  readonly water: boolean;
  /** Below the chart datum. */
  readonly depth: number;
  readonly currentDepth: number;
  readonly feasible: boolean;
  /** Words for the verdict. */
  readonly reason: string;
  readonly effectiveScope: number;
  readonly flatScope: number;
  readonly slopeDeg: number;
  readonly rodeDeployed: number;
  readonly sternRadius: number;
  readonly swingRadius: number;
  /** At low water. */
  readonly underKeel: number;
  /** What the water lacks at low water. */
  readonly shortfall: number;
  readonly highDepth: number;
  readonly lowDepth: number;
  /** Between the swing circle and the nearest obstacle. */
  readonly clearanceBuffer: number;
  readonly tideNow: number;
}

export function evaluateCell(
  depthM: number,
  tide: TideLevels,
  known: boolean,
  distM: number,
  slope: number,
  params: AnchoringParams,
): CellEvaluation {
  const low = depthM + tide.low;
  const high = depthM + tide.high;
  const code = anchorVerdict(high, low, known, distM, slope, params);
  const water = code !== NO_DATA && code !== LAND;
  const swing = water ? anchoringGeometry(high, low, slope, params) : null;
  const draft = keelDraftM(params);
  return {
    known,
    water,
    depth: depthM,
    currentDepth: depthM + tide.now,
    feasible: code >= 0,
    reason: verdictWords(code),
    effectiveScope: swing?.effScope ?? 0,
    flatScope: swing?.flatScope ?? 0,
    slopeDeg: (slope * 180) / Math.PI,
    rodeDeployed: swing?.rode ?? 0,
    sternRadius: swing?.sternRadius ?? 0,
    swingRadius: swing?.swingRadius ?? 0,
    underKeel: known ? low - draft : 0,
    shortfall: known ? Math.max(0, draft + params.safetyMargin - low) : 0,
    highDepth: known ? high : 0,
    lowDepth: known ? low : 0,
    clearanceBuffer: swing ? distM - swing.swingRadius : 0,
    tideNow: tide.now,
  };
}

/**
 * 1 for room, or the code of a refusal, when that holds for the depth less and more its uncertainty; null when it is not
 * sure, or the depth is greater than `deepestM`.
 */
export function confidentClass(
  depthM: number,
  known: boolean,
  tideLow: number,
  tideHigh: number,
  distM: number,
  slope: number,
  params: AnchoringParams,
  sigmaM: number | undefined,
  deepestM = Number.POSITIVE_INFINITY,
): number | null {
  if (!known || !Number.isFinite(depthM) || depthM > deepestM) return null;
  if (sigmaM === undefined || !Number.isFinite(sigmaM)) return null;
  const classAt = (depth: number) => {
    const code = anchorVerdict(depth + tideHigh, depth + tideLow, true, distM, slope, params);
    return code >= 0 ? 1 : code;
  };
  const shallower = classAt(depthM - sigmaM);
  return shallower === classAt(depthM + sigmaM) ? shallower : null;
}

const POOR_SIGMA_M = 0.5;

/** Whether a depth that floats the keel may, within its uncertainty, not do so. */
export function keelWithinSigma(depthM: number, sigmaM: number, draftAtDatumM: number): boolean {
  return sigmaM > POOR_SIGMA_M && depthM >= draftAtDatumM && depthM - sigmaM < draftAtDatumM;
}
