// Whether the last heat map still answers what the page asks for.
import type { ComputeRequest } from "../../src/compute/computeMessages.ts";
import { gridZoom } from "../../src/compute/depthWindow/gridPlan.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { bboxCovers } from "../../src/geo.ts";
import type { TideState } from "../../src/tide/tideModel.ts";

export interface ComputeRunRecord {
  /** Nothing failed. */
  readonly clean: boolean;
  /**
   * The page names what it shows by this key, in `shown` for the chart and `shownHeat` for the
   * heat map.
   */
  readonly key: string;
  /**
   * Where a heat map was due, it must also be done and shown; where none was, heatDone is not
   * looked at.
   */
  readonly willHeat: boolean;
  readonly heatDone: boolean;
  /** Of the charts, of the view's hazards, and of the depths that it was made from. */
  readonly version: string;
  readonly hazVersion: number;
  readonly demKey: string;
  readonly tileZ: number;
  readonly req: ComputeRequest;
}

/** What holds now. */
interface ComputeWorld {
  readonly registry: BathyRegistry | null;
  readonly hazVersion: number;
  readonly demKey: string | undefined;
}

/**
 * Relative: after cells of 20 m, a request for 20.1 m passes (0.005 off), and one for 20.5 m does
 * not (0.024 off).
 */
const CELL_TOLERANCE = 0.01;

/**
 * One failed condition is enough to compute anew. The null check on the registry must stay ahead
 * of the calls that read it. The new view may lie inside the old one, but may not need a finer
 * tile zoom than was used.
 */
export function computeRunCurrent(
  last: ComputeRunRecord,
  req: ComputeRequest,
  { registry, hazVersion, demKey }: ComputeWorld,
): boolean {
  const before = last.req;
  return (
    last.clean &&
    req.shown === last.key &&
    (!last.willHeat || (last.heatDone && req.shownHeat === last.key)) &&
    registry !== null &&
    manifestVersion(registry) === last.version &&
    hazVersion === last.hazVersion &&
    demKey === last.demKey &&
    req.includeHazards === before.includeHazards &&
    req.includeHeat === before.includeHeat &&
    tideEquals(before.tide, req.tide) &&
    JSON.stringify(req.params) === JSON.stringify(before.params) &&
    bboxCovers(before.grid.bbox, req.grid.bbox) &&
    Math.abs(before.grid.cellSize / req.grid.cellSize - 1) <= CELL_TOLERANCE &&
    gridZoom(registry, req.grid) <= last.tileZ
  );
}

/**
 * Small drift is let through: a level now of 2.000 and 2.004 counts as equal, 2.000 and 2.006 does
 * not. The comparison is with the tide of the recorded request.
 */
function tideEquals(a: TideState, b: TideState): boolean {
  if (a.state === "known" && b.state === "known") {
    return (
      Math.abs(a.now - b.now) < 0.005 &&
      Math.abs(a.low - b.low) < 0.001 &&
      Math.abs(a.high - b.high) < 0.001 &&
      Math.abs(a.z0 - b.z0) < 0.001 &&
      Math.abs(a.rate - b.rate) < 0.01
    );
  }
  // Two unknown tides are equal only for the same reason; a known and an unknown one never are.
  return a.state === "unknown" && b.state === "unknown" ? a.why === b.why : a.state === b.state;
}
