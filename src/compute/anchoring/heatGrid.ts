// The arrays that every anchoring answer is judged on: depths, what is known, and how far the nearest obstacle is.
import { emptyBytes, letArraysGo, usedFloat32, usedFloat64 } from "../../chart/depth/spareArrays.ts";
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { lonLatToCell, type MapGrid } from "../../geo.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { keelDraftM } from "../../settings/boatParams.ts";
import type { TideLevels } from "../../tide/tideModel.ts";
import { squaredDistanceSteps } from "../squaredDistance.ts";
import { depthBelowDatum } from "../tideDatum.ts";
import { finish, finishWithPauses, type Pause, type StageClock, type Steps } from "../workSteps.ts";
import type { AnchoringParams } from "./anchoringGeometry.ts";
import type { AreaObstacle } from "./areaObstacles.ts";
import { fillRing, stampDisc, stampGeometry, stampLine } from "./obstacleMask.ts";
import { slopeSteps } from "./seabedSlope.ts";

export interface DistanceRecord {
  /** Metres to the nearest obstacle, from the edge of the cell beside. */
  readonly distM: Float32Array;
  /** Of the sea bed, in radians. */
  readonly slope: Float32Array;
}

export interface HeatGrid {
  /** What it was made from. */
  readonly key: string;
  /** Metres below the chart datum; not a number where there is no depth. */
  readonly depthCD: Float32Array;
  /** 1 where the depth is known. */
  readonly known: Uint8Array;
  readonly tide: TideLevels;
  /** Worked out when first asked for, then kept. */
  dist(): DistanceRecord;
  distAsync(pause: Pause): Promise<DistanceRecord>;
  /** Nobody reads it any more: the next one is worked out in its memory. */
  letGo(): void;
}

/** Everything charted that a boat keeps clear of. */
export interface ChartedObstacles {
  readonly hazards: readonly Pick<ChartedHazard, "lon" | "lat" | "depth" | "geometry">[];
  readonly noAnchor: readonly AreaObstacle[];
  readonly structures: readonly AreaObstacle[];
}

export interface HeatInputs extends ChartedObstacles {
  readonly key: string;
  readonly grid: MapGrid;
  /** For each cell, metres, positive up; not a number where nothing is known. */
  readonly elev: Float32Array;
  readonly params: Pick<AnchoringParams, "draft" | "safetyMargin" | "waterLevel">;
  readonly tide: TideLevels;
  readonly clock?: StageClock;
}

const CELLS_PER_PAUSE = 32_768;
const HAZARD_RADIUS_M = 8;
/** Stands for no obstacle anywhere, in squared distances. */
const NONE = 1e20;

/** `eager`: the distances are worked out at once. */
export async function buildHeatGrid(inputs: HeatInputs, pause: Pause, eager = false): Promise<HeatGrid> {
  const heat = await finishWithPauses(heatGridSteps(inputs), pause);
  if (eager) await heat.distAsync(pause);
  return heat;
}

export function* heatGridSteps(inputs: HeatInputs): Steps<HeatGrid> {
  const { key, grid, tide } = inputs;
  const cells = grid.width * grid.height;
  const depthCD = usedFloat32(cells);
  const known = emptyBytes(cells);
  const obstacles = emptyBytes(cells);
  yield* depthSteps(inputs, depthCD, known, obstacles);
  yield* hazardSteps(inputs, obstacles);
  yield* areaSteps(inputs, obstacles);
  return { key, depthCD, known, tide, ...lazyDistances(inputs, depthCD, known, obstacles) };
}

function* depthSteps(
  { grid, elev, params, tide }: HeatInputs,
  depthCD: Float32Array,
  known: Uint8Array,
  obstacles: Uint8Array,
): Steps<void> {
  const surface = depthBelowDatum(0, tide, params.waterLevel);
  const leastDepth = keelDraftM(params) + params.safetyMargin - tide.low;
  const slice = rowsPerPause(grid) * grid.width;
  for (let at = 0; at < elev.length; at += 1) {
    if (at > 0 && at % slice === 0) yield;
    const depth = surface - (elev[at] as number);
    // Nothing that is not a number is deep enough.
    const isKnown = depth - depth === 0;
    depthCD[at] = isKnown ? depth : Number.NaN;
    known[at] = isKnown ? 1 : 0;
    obstacles[at] = depth >= leastDepth && isKnown ? 0 : 1;
  }
}

const rowsPerPause = ({ width }: MapGrid): number => Math.max(1, Math.floor(CELLS_PER_PAUSE / width));

function* hazardSteps({ grid, hazards, params, tide }: HeatInputs, obstacles: Uint8Array): Steps<void> {
  const radius = Math.max(1, Math.round(HAZARD_RADIUS_M / grid.cellSize));
  const wanted = keelDraftM(params) + params.safetyMargin;
  for (const { lon, lat, depth, geometry } of hazards) {
    const { col, row } = lonLatToCell(grid, lon, lat);
    stampDisc(obstacles, grid, col, row, radius);
    const isDeep = isFiniteNumber(depth) && depthBelowDatum(-depth, tide, params.waterLevel) + tide.low >= wanted;
    if (geometry && !isDeep) stampGeometry(obstacles, grid, geometry, radius);
  }
  if (hazards.length > 0) yield;
}

function* areaSteps({ grid, noAnchor, structures }: HeatInputs, obstacles: Uint8Array): Steps<void> {
  for (const { rings, lines, bufferM } of [...noAnchor, ...structures]) {
    for (const ring of rings) {
      fillRing(obstacles, grid, ring);
      yield;
    }
    for (const line of lines) {
      stampLine(obstacles, grid, line, Math.max(1, Math.round(bufferM / grid.cellSize)));
      yield;
    }
  }
}

function lazyDistances(
  { grid, tide, clock }: HeatInputs,
  depthCD: Float32Array,
  known: Uint8Array,
  obstacles: Uint8Array,
): Pick<HeatGrid, "dist" | "distAsync" | "letGo"> {
  let made: DistanceRecord | undefined;
  const timed = (startedAt: number, record: DistanceRecord): DistanceRecord => {
    clock?.add("distances", clock.now() - startedAt);
    // Whoever was first while both forms ran keeps its place, so that all read the same arrays.
    made ??= record;
    return made;
  };
  const start = () => distanceSteps(grid, tide, depthCD, known, obstacles);
  return {
    dist: () => made ?? timed(clock?.now() ?? 0, finish(start())),
    distAsync: async (pause) => made ?? timed(clock?.now() ?? 0, await finishWithPauses(start(), pause)),
    letGo: () => letArraysGo([depthCD, known, obstacles, made?.distM, made?.slope]),
  };
}

function* distanceSteps(
  grid: MapGrid,
  tide: TideLevels,
  depthCD: Float32Array,
  known: Uint8Array,
  obstacles: Uint8Array,
): Steps<DistanceRecord> {
  const { width, height, cellSize } = grid;
  const squared = yield* squaredDistanceSteps(obstacles, width, height, 1, NONE, usedFloat64(obstacles.length));
  const distM = usedFloat32(obstacles.length);
  for (let at = 0; at < distM.length; at += 1) {
    if (at > 0 && at % CELLS_PER_PAUSE === 0) yield;
    distM[at] = Math.max(0, (Math.sqrt(squared[at] as number) - 1) * cellSize);
  }
  letArraysGo([squared]);
  const slope = usedFloat32(obstacles.length).fill(0);
  yield* slopeSteps({ grid, depths: depthCD, known, thresholdM: -tide.low }, rowsPerPause(grid), slope);
  return { distM, slope };
}
