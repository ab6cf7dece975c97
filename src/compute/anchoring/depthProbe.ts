// What anchoring at one point would be like: answered from the analysis of the chart's view, or from a boat's window.
import type { OfficialArea } from "../../data/bathymetry/officialAreas.ts";
import { type Bbox, cellIndexAt, type LatLon } from "../../geo.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { TideState, TideStatus } from "../../tide/tideModel.ts";
import type { LowConfidenceAnswer, LowConfidenceRequest } from "../computeMessages.ts";
import type { AnchoringParams } from "./anchoringGeometry.ts";
import type { BoatWindowState, FixFingerprint, WaterAnalysis } from "./boatWindow.ts";
import type { CellEvaluation } from "./cellVerdict.ts";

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

export const statusOf = (tide: TideState | undefined): TideStatus =>
  tide?.state === "unknown" ? tide.why : (tide?.state ?? "none");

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
