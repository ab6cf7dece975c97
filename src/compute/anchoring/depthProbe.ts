// What anchoring at one point would be like: answered from the analysis of the chart's view, or from a boat's window.
import { gridPointElevationAt } from "../../chart/depthSample.ts";
import type { OfficialArea } from "../../data/bathymetry/officialAreas.ts";
import { isOfficialSource } from "../../data/bathymetry/registryRow.ts";
import { type Bbox, cellIndexAt, inGrid, type LatLon, lonLatToCell, seesAt } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { TideState, TideStatus } from "../../tide/tideModel.ts";
import { sourceLabelAt } from "../depthWindow/depthSource.ts";
import { depthBelowDatum, onDatum, tideLevels, tideStatusOf } from "../tideDatum.ts";
import type { AnchoringParams } from "./anchoringGeometry.ts";
import { type AreaObstacle, structureDistanceM } from "./areaObstacles.ts";
import {
  type BoatWindow,
  type BoatWindowState,
  type FixFingerprint,
  isNear,
  maskKey,
  type WaterAnalysis,
} from "./boatWindow.ts";
import {
  type CellEvaluation,
  confidentClass,
  evaluateCell,
  keelWithinSigma,
  NO_ROOM,
  verdictWords,
} from "./cellVerdict.ts";
import { boatWindowWarning, isHere, missingWindowWords, retryingWords, tideWords } from "./probeWords.ts";
import { noRoomWords } from "./structureKinds.ts";

export interface ProbeRequest extends LatLon {
  readonly type: "probe";
  readonly id: number;
  /** Whose window answers: "self", "anchor", "hud" or another boat's id. None: the view's analysis. */
  readonly boat?: string;
  /** A boat's; the view's when absent. */
  readonly params?: AnchoringParams;
  readonly tide?: TideState;
  /** Of the fix, metres. */
  readonly accuracy?: number | null;
}

export interface ProbeAnswer extends LatLon, CellEvaluation {
  readonly type: "probeResult";
  readonly id: number;
  readonly inGrid: boolean;
  readonly tideStatus: TideStatus;
  /** No chart covers the point. */
  readonly noChart?: true;
  /** Why the boat has no window yet. */
  readonly winState?: "loading" | "failed";
  readonly warning?: string;
  /** Who measured the depth. */
  readonly depthSource?: string;
  /** What keeps a verdict from being given: the depth is not sure, or charted hazards are missing. */
  readonly unconfirmed?: "depth" | "checking" | "incomplete";
  readonly nativeResM?: number;
  /** At low water: within its uncertainty the depth may not float the keel. */
  readonly uncertain?: { readonly depth: number; readonly sigma: number; readonly draft: number };
  readonly tilesComplete?: boolean;
  readonly hazards?: "complete" | "checking" | "incomplete";
}

/** The depth at a point of the view, and how certain it is. */
export interface LowConfidenceRequest extends LatLon {
  readonly type: "lowconf-at";
  readonly id: number;
}

export interface LowConfidenceAnswer {
  readonly type: "lowconf-at";
  readonly id: number;
  readonly sigma?: number;
  readonly surface?: { readonly depthCD: number; readonly z0: number };
}

/** What probes are answered from. */
export interface ProbeContext {
  /** Of the depth charts that hold now. */
  readonly version: string | null;
  /** The boxes that the charts cover; none: everywhere. */
  readonly seen?: readonly Bbox[] | null;
  readonly official: readonly Pick<OfficialArea, "bounds">[];
  fix(boat: string): BoatWindowState;
  /** Keeps a window about the place from now on. */
  keep(boat: string, lon: number, lat: number, fp: FixFingerprint): void;
  readonly view: WaterAnalysis | null;
}

/** Of a request that may have no tide. */
const statusOf = (tide: TideState = { state: "none" }): TideStatus => tideStatusOf(tide);

/** The answer where nothing can be judged. */
export function emptyProbeResult(
  { id, lon, lat }: Pick<ProbeRequest, "id" | "lon" | "lat">,
  reason: string,
  tideStatus: TideStatus,
  inGrid = false,
  extra: Partial<ProbeAnswer> = {},
): ProbeAnswer {
  return {
    type: "probeResult",
    id,
    lon,
    lat,
    inGrid,
    known: false,
    water: false,
    depth: Number.NaN,
    currentDepth: Number.NaN,
    feasible: false,
    reason,
    effectiveScope: 0,
    flatScope: 0,
    slopeDeg: 0,
    rodeDeployed: 0,
    sternRadius: 0,
    swingRadius: 0,
    underKeel: 0,
    shortfall: 0,
    highDepth: 0,
    lowDepth: 0,
    clearanceBuffer: 0,
    tideNow: 0,
    tideStatus,
    ...extra,
  };
}

/** The answer where judging itself failed: it is tried again. */
export function failedProbeResult(request: ProbeRequest): ProbeAnswer {
  const { boat, tide } = request;
  const here = isHere(boat);
  return emptyProbeResult(
    request,
    t(here ? "compute.depth.notReadHere" : "compute.depth.notReadBoat"),
    statusOf(tide),
    false,
    {
      ...(boat !== undefined && { winState: "failed" as const }),
      warning: t(here ? "compute.depth.notReadHereRetrying" : "compute.depth.notReadBoatRetrying"),
    },
  );
}

/** The words for a tide that cannot be judged with, if it is one. */
const unknownTide = (status: TideStatus): "pending" | "failed" | null =>
  status === "pending" || status === "failed" ? status : null;

/** What a probe is answered from, or the answer where there is nothing to answer from. */
type Found =
  | { readonly analysis: WaterAnalysis; readonly win?: BoatWindow; readonly answer?: never }
  | { readonly answer: ProbeAnswer };

export function probeCell(request: ProbeRequest, context: ProbeContext): ProbeAnswer {
  const { lon, lat, boat } = request;
  if (!seesAt(context.seen, lon, lat)) return noChart(request);
  const found = boat === undefined ? viewAnalysis(request, context) : boatAnalysis(request, boat, context);
  if (found.answer) return found.answer;
  const { analysis, win } = found;

  const cell = lonLatToCell(analysis.grid, lon, lat);
  const isInGrid = inGrid(analysis.grid, cell);
  const why = unknownTide(analysis.tideStatus);
  if (why) return emptyProbeResult(request, tideWords(why), why, isInGrid);
  const ownWhy = boat === undefined ? unknownTide(statusOf(request.tide)) : null;
  if (ownWhy) return emptyProbeResult(request, tideWords(ownWhy), ownWhy);
  if (!isInGrid) return emptyProbeResult(request, t("compute.outsideArea"), statusOf(request.tide));
  const tide = boat === undefined && request.tide ? onDatum(tideLevels(request.tide), analysis.tide.z0) : analysis.tide;
  return judgePoint(request, context, { ...analysis, tide }, cell, win);
}

const noChart = (request: ProbeRequest): ProbeAnswer =>
  emptyProbeResult(request, t("data.noChart"), statusOf(request.tide), true, { noChart: true });

function viewAnalysis(request: ProbeRequest, { view, version }: ProbeContext): Found {
  if (view && view.version === version) return { analysis: view };
  return { answer: emptyProbeResult(request, missingWindowWords({ chartUpdated: !!view }), statusOf(request.tide)) };
}

function boatAnalysis(request: ProbeRequest, boat: string, context: ProbeContext): Found {
  const { lon, lat, tide = { state: "unknown", why: "pending" } } = request;
  const tideStatus = tideStatusOf(tide);
  const why = unknownTide(tideStatus);
  if (why) return { answer: emptyProbeResult(request, tideWords(why), why) };
  const params = request.params ?? context.view?.params;
  if (params) context.keep(boat, lon, lat, { params, tide: tideLevels(tide), tideStatus });

  const { win, failed } = context.fix(boat);
  const isHeld = !!win && !!params && cellIndexAt(win.grid, lon, lat) >= 0;
  if (isHeld && win.maskKey === maskKey(params)) {
    const own = { ...win, params, tide: onDatum(tideLevels(tide), win.tide.z0), tideStatus };
    return { analysis: own, win: own };
  }
  const failure = failed && isNear(failed, { lon, lat }) ? failed : null;
  const reason = missingWindowWords({ boat, failed: failure, newParams: isHeld });
  return {
    answer: emptyProbeResult(request, reason, tideStatus, false, {
      winState: failure ? "failed" : "loading",
      ...(failure && { warning: retryingWords(boat, failure) }),
    }),
  };
}

/** `analysis`: with the tide that the point is judged for. */
function judgePoint(
  request: ProbeRequest,
  context: ProbeContext,
  analysis: WaterAnalysis,
  { col, row }: { readonly col: number; readonly row: number },
  win: BoatWindow | undefined,
): ProbeAnswer {
  const { lon, lat } = request;
  const { grid, sampler, tide, params, lowConf } = analysis;
  const elevation = gridPointElevationAt(sampler.frame, sampler.mosaics, col, row);
  const label = sourceLabelAt(sampler.frame, sampler.sourceMosaics, col, row);
  const known = !Number.isNaN(elevation);
  const isOfficialArea = () =>
    seesAt(
      context.official.map(({ bounds }) => bounds),
      lon,
      lat,
    );
  if (!known && context.seen && !isOfficialSource(label) && isOfficialArea()) return noChart(request);

  const cell = Math.floor(row) * grid.width + Math.floor(col);
  const record = analysis.dist();
  const distM = record.distM[cell] ?? 0;
  const slope = record.slope[cell] ?? 0;
  const depth = depthBelowDatum(elevation, tide, params.waterLevel);
  const sigma = lowConf?.sigma[cell];
  const judged = evaluateCell(depth, tide, known, distM, slope, params);
  const isSure =
    !judged.water || confidentClass(depth, known, tide.low, tide.high, distM, slope, params, sigma) !== null;
  const refusal = refusalOf(judged, analysis, isSure, isOfficialSource(label) && !isFiniteNumber(sigma));
  const reason = refusal?.reason ?? judged.reason;
  const structure = reason === verdictWords(NO_ROOM) ? structureInWay(analysis, judged.swingRadius, lon, lat) : null;
  return {
    type: "probeResult",
    id: request.id,
    lon,
    lat,
    inGrid: true,
    ...judged,
    ...refusal,
    ...(structure && { reason: noRoomWords(structure) }),
    tideStatus: analysis.tideStatus,
    nativeResM: analysis.nativeResM,
    ...(label !== undefined && { depthSource: label }),
    ...uncertainKeel(analysis, cell),
    ...(win && windowFacts(win)),
  };
}

/** Why there is no verdict, though the depths alone would give one. */
function refusalOf(
  { feasible }: CellEvaluation,
  { hazardsOk, hazardNote = t("compute.hazards.notLoaded") }: WaterAnalysis,
  isSure: boolean,
  isUnassessed: boolean,
): Pick<ProbeAnswer, "feasible" | "reason" | "unconfirmed"> | null {
  if (!isSure) {
    const reason = t(isUnassessed ? "compute.verdict.surveyQuality" : "compute.verdict.depthUncertain");
    return { feasible: false, reason, unconfirmed: "depth" };
  }
  if (!feasible || hazardsOk) return null;
  const reason = t("compute.verdict.unconfirmed", { note: hazardNote });
  return { feasible: false, reason, unconfirmed: hazardState(hazardNote) };
}

const hazardState = (note: string | undefined) =>
  note === t("compute.hazards.checking") ? ("checking" as const) : ("incomplete" as const);

const STRUCTURE_REACH_CELLS = 1.5;

/** The nearest structure that the swing circle may meet. */
function structureInWay({ grid, structures }: WaterAnalysis, swingM: number, lon: number, lat: number) {
  let nearest: AreaObstacle | null = null;
  let least = swingM + STRUCTURE_REACH_CELLS * grid.cellSize;
  for (const structure of structures) {
    const distance = structureDistanceM(structure, lon, lat);
    if (distance > least) continue;
    nearest = structure;
    least = distance;
  }
  return nearest;
}

function uncertainKeel({ known, depthCD, tide, lowConf }: WaterAnalysis, cell: number): Pick<ProbeAnswer, "uncertain"> {
  const depth = depthCD[cell] ?? Number.NaN;
  const sigma = lowConf?.sigma[cell] ?? Number.NaN;
  if (!lowConf || known[cell] !== 1 || !keelWithinSigma(depth, sigma, lowConf.draftAtCD)) return {};
  return { uncertain: { depth: depth + tide.low, sigma, draft: lowConf.draftAtCD + tide.low } };
}

function windowFacts(win: BoatWindow): Pick<ProbeAnswer, "warning" | "tilesComplete" | "hazards"> {
  const warning = boatWindowWarning(win);
  return {
    tilesComplete: win.failures.length === 0,
    hazards: win.hazardsOk ? "complete" : hazardState(win.hazardNote),
    ...(warning !== undefined && { warning }),
  };
}

/** The depth of a cell of the view and its uncertainty, as far as they are known. */
export function lowconfAt(view: WaterAnalysis | null, { id, lon, lat }: LowConfidenceRequest): LowConfidenceAnswer {
  const answer = { type: "lowconf-at", id } as const;
  if (!view || view.tideStatus === "pending" || view.tideStatus === "failed") return answer;
  const cell = cellIndexAt(view.grid, lon, lat);
  const depthCD = view.depthCD[cell];
  if (depthCD === undefined || view.known[cell] !== 1) return answer;
  const sigma = view.lowConf?.sigma[cell];
  return { ...answer, surface: { depthCD, z0: view.tide.z0 }, ...(isFiniteNumber(sigma) && { sigma }) };
}
