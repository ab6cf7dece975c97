// Builds a planned frame's depth mosaics in stages, between which a worker may answer others. The alarms' builds read
// depths alone; the chart's also draw on the land map.
import { finish, type Steps } from "../../compute/workSteps.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { BuildMemo, type BuiltTiles, type MemoFrom, type ReuseCounts } from "./buildMemo.ts";
import { type ChartStages, chartStages } from "./chartStages.ts";
import type { CoarseLevels } from "./coarseCells.ts";
import { depthPorts, type FreeGateWant } from "./depthPorts.ts";
import { type OfficialTexels, overlaySteps, type SourceMosaic } from "./officialOverlay.ts";
import { routedMosaicSteps, type TilePick, type TilesByUrl, wholeMosaics } from "./routedMosaics.ts";
import { emptyUint16, letArraysGo } from "./spareArrays.ts";
import type { TileTest } from "./tilePart.ts";

/** "safety": the alarms and the heat map. */
type DepthReader = "chart" | "safety";

/** On a public release land stands at least so high; it is read for mosaics from this zoom on. */
const REFUSED_LAND_CM = 100;
const REFUSED_ZS = 15;

export interface DepthBuild {
  /** One for each planned mosaic, then as many with the contour lines where the frame has a contour band. */
  readonly mosaics: readonly Mosaic[];
  /** Null where no official chart meets the frame. */
  readonly sourceMosaics: readonly SourceMosaic[] | null;
  /** For each mosaic whether every texel has a depth. Told for the chart only. */
  readonly allKnown: readonly boolean[];
  /** With a memo: what the next build may take from this one, and what this one took. */
  readonly built?: BuiltTiles;
  readonly reuse?: ReuseCounts;
  readonly sameAsLast?: TileTest;
}

interface ReuseOptions {
  readonly from: MemoFrom | null;
  /** The next build may take from this one. */
  readonly keep: boolean;
}

/** Of the last build for the chart, in whole milliseconds. */
export const stageMs = { routed: 0, overlay: 0, gates: 0, bands: 0 };

/**
 * Each pause gives the distances to land that come next, mostly none. `coastPass`: coarse depths are shaped along the
 * shore, which a build with stand-ins leaves for the next one.
 */
export function* depthBuild(
  registry: BathyRegistry,
  frame: PlannedFrame,
  tiles: TilesByUrl,
  reader: DepthReader,
  standIn: TilePick | null = null,
  coastPass = standIn === null,
  reuse: ReuseOptions | null = null,
): Generator<readonly FreeGateWant[], DepthBuild> {
  const isChart = reader === "chart";
  const ports = isChart ? depthPorts() : null;
  const memo =
    reuse && ports && frame.contourBand && !registry.public
      ? new BuildMemo(registry, frame, tiles, standIn, coastPass, ports, reuse.from)
      : null;
  let startedAt = ports?.now() ?? 0;
  const lap = (stage: keyof typeof stageMs) => {
    const now = ports?.now() ?? 0;
    stageMs[stage] = Math.round(now - startedAt);
    startedAt = now;
  };

  // With a memo only some of each mosaic is made.
  const work = memo?.work ?? frame;
  const skips = memo ? { skips: memo.skips } : {};
  const levels: CoarseLevels[] = [];
  const routed = routedMosaicSteps(registry, work, tiles, { standIn, ...(isChart && { levels }), ...skips });
  const mosaics = yield* withoutWants(routed);
  if (isChart) lap("routed");
  yield [];

  startedAt = ports?.now() ?? 0;
  const overlay = overlaySteps(registry, work, mosaics, tiles, { standIn, strict: !isChart, levels, ...skips });
  const official = yield* withoutWants(overlay);
  const hasOfficial = official.some(Boolean);
  if (registry.public) sketchPublic(registry.public, work, mosaics);
  if (!ports) {
    letArraysGo(official.map((texels) => texels?.covered));
    return { mosaics, sourceMosaics: hasOfficial ? sourcesOf(official, mosaics) : null, allKnown: [] };
  }

  const stages: ChartStages = { registry, frame: work, tiles, ports, mosaics, levels, official, coastPass, memo, lap };
  const lines = yield* chartStages(stages);
  const made = [...mosaics, ...lines];
  const sources = hasOfficial || memo ? sourcesOf(official, mosaics) : null;
  const sourceMosaics = memo && sources ? memo.wholeSources(sources) : sources;
  const allKnown = sourceMosaics ? frame.mosaics.map(() => false) : wholeMosaics(registry, frame, tiles, standIn);
  const build = { mosaics: made, sourceMosaics, allKnown };
  const whole = memo ? { ...build, ...memo.whole(made), sameAsLast: memo.sameAsLast } : build;
  letArraysGo([...levels.map(({ texels }) => texels), ...official.map((texels) => texels?.covered)]);
  lap("bands");
  return memo && reuse?.keep ? { ...whole, built: memo.built } : whole;
}

const NO_WANTS: readonly FreeGateWant[] = [];

function* withoutWants<Result>(steps: Steps<Result>): Generator<readonly FreeGateWant[], Result> {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    yield NO_WANTS;
  }
}

function sourcesOf(official: readonly (OfficialTexels | undefined)[], mosaics: readonly Mosaic[]): SourceMosaic[] {
  return mosaics.map((mosaic, k) => official[k]?.sources ?? emptyUint16(mosaic.length));
}

function sketchPublic(
  { nativeMaxzoom, stepM }: NonNullable<BathyRegistry["public"]>,
  frame: PlannedFrame,
  mosaics: readonly Mosaic[],
): void {
  const ports = depthPorts();
  ports.sketchPublicDepth(frame, mosaics, nativeMaxzoom, Math.round(stepM * 100), REFUSED_LAND_CM, (mosaic) =>
    mosaic.zs >= Math.min(frame.z, REFUSED_ZS) ? ports.landRaster(frame, mosaic) : null,
  );
}

/** Runs a build in one piece. Its ports work out by themselves what nobody worked out ahead. */
export function finished(build: Generator<readonly FreeGateWant[], DepthBuild>): DepthBuild {
  for (;;) {
    const { done, value } = build.next();
    if (done) return value;
  }
}

/** The depths of a grid, for the alarms and the heat map. */
export function buildDepthMosaics(registry: BathyRegistry, frame: PlannedFrame, tiles: TilesByUrl): DepthBuild {
  return finished(depthBuild(registry, frame, tiles, "safety"));
}

/** The uncertainty of a grid's depths. */
export function buildUncertaintyMosaics(registry: BathyRegistry, frame: PlannedFrame, tiles: TilesByUrl): Mosaic[] {
  return finish(uncertaintySteps(registry, frame, tiles));
}

export function* uncertaintySteps(registry: BathyRegistry, frame: PlannedFrame, tiles: TilesByUrl): Steps<Mosaic[]> {
  const layer = "uncertainty";
  const mosaics = yield* routedMosaicSteps(registry, frame, tiles, { layer });
  const official = yield* overlaySteps(registry, frame, mosaics, tiles, { layer, strict: true });
  letArraysGo(official.flatMap((texels) => [texels?.sources, texels?.covered]));
  return mosaics;
}
