// A kept analysis of the water, about a boat or of the chart's view, and the keys it is compared by.
import type { SourceMosaic } from "../../chart/depth/officialOverlay.ts";
import type { Mosaic } from "../../chart/frame/plannedFrame.ts";
import { type LatLon, type MapGrid, metresFrom } from "../../geo.ts";
import { round } from "../../numbers.ts";
import { keelDraftM } from "../../settings/boatParams.ts";
import type { TideLevels, TideStatus } from "../../tide/tideModel.ts";
import type { GridPlan } from "../depthWindow/gridPlan.ts";
import type { AnchoringParams } from "./anchoringGeometry.ts";
import type { AreaObstacle } from "./areaObstacles.ts";
import type { DistanceRecord } from "./heatGrid.ts";

/** The boat of this device, among those that windows are kept for. */
export const OWN_BOAT = "self";

/** What any point of a depth read is told from. */
export interface DepthSampler {
  readonly frame: GridPlan;
  readonly mosaics: readonly Mosaic[];
  readonly sourceMosaics: readonly SourceMosaic[] | null;
}

/** How uncertain the depths are. */
interface LowConfidence {
  /** One sigma for each cell, metres; not a number where none is told. */
  readonly sigma: Float32Array;
  /** How deep the keel reaches below the chart datum at low water. */
  readonly draftAtCD: number;
}

/** The charted water of a grid as probes read it. */
export interface WaterAnalysis {
  readonly grid: MapGrid;
  readonly sampler: DepthSampler;
  readonly depthCD: Float32Array;
  readonly known: Uint8Array;
  dist(): DistanceRecord;
  readonly tide: TideLevels;
  readonly tideStatus: TideStatus;
  readonly params: AnchoringParams;
  /** All charted hazards were in. Else the note tells what is missing. */
  readonly hazardsOk: boolean;
  readonly hazardNote?: string;
  readonly structures: readonly AreaObstacle[];
  readonly lowConf?: LowConfidence;
  readonly nativeResM: number;
  /** Of the depth charts. */
  readonly version: string;
}

/** The water about a boat. */
export interface BoatWindow extends WaterAnalysis {
  readonly key: string;
  readonly maskKey: string;
  /** The fix that it was built around. */
  readonly cLon: number;
  readonly cLat: number;
  readonly halfM: number;
  /** Addresses of tiles that came from an older data release. */
  readonly olderTiles: readonly string[];
  /** Words for reads that failed, of depths and of their uncertainty. */
  readonly failures: readonly string[];
  readonly sigmaFailures: readonly string[];
  /** None of them is read again by itself. */
  readonly holesOnly: boolean;
  readonly builtAt: number;
  /** Builds in a row with failures. */
  readonly incomplete: number;
}

/** What a boat's window is built for. */
export interface FixFingerprint {
  readonly params: AnchoringParams;
  readonly tide: TideLevels;
  readonly tideStatus: TideStatus;
}

export interface WindowFailure {
  readonly at: number;
  readonly message: string;
  readonly cLon: number;
  readonly cLat: number;
  /** In a row. */
  readonly fails: number;
}

export interface BoatWindowState {
  readonly win: BoatWindow | null;
  readonly building: boolean;
  readonly failed: WindowFailure | null;
}

/** How far from it a failed build speaks for other places. */
const FAILURE_REACH_M = 1024;

/** Whether a centre lies no farther from the fix, east or west nor north or south, than so many metres. */
export const isWithin = (fix: LatLon, centre: LatLon, reachM: number): boolean =>
  metresFrom(fix, centre).every((metres) => Math.abs(metres) <= reachM);

export const isNear = ({ cLon, cLat }: WindowFailure, place: LatLon): boolean =>
  isWithin(place, { lon: cLon, lat: cLat }, FAILURE_REACH_M);

const rounded = (value: number): string => String(round(value, 4));

/** Windows with the same key have the same obstacles, as far as the boat's settings make them. */
export function maskKey({ draft, safetyMargin, waterLevel }: AnchoringParams): string {
  return `d${draft}|m${safetyMargin}|b${rounded(waterLevel)}`;
}

export function inputsKey({ params, tide }: Pick<FixFingerprint, "params" | "tide">): string {
  return `${maskKey(params)}|wl${rounded(tide.low)}|z${rounded(tide.z0)}${tide.datum ?? ""}`;
}

/** `hazards`: the version of the boat's charted hazards, 0 while they do not cover the window. */
export function windowKey(
  cLon: number,
  cLat: number,
  inputs: Pick<FixFingerprint, "params" | "tide">,
  hazards: number,
): string {
  return `${rounded(cLon)},${rounded(cLat)}|${inputsKey(inputs)}|h${hazards}`;
}

export const lowConfidence = (sigma: Float32Array, params: AnchoringParams, tide: TideLevels): LowConfidence => ({
  sigma,
  draftAtCD: keelDraftM(params) - tide.low,
});
