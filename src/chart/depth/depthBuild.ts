// Builds a planned frame's depth mosaics in stages, between which a worker may answer others. The alarms' builds read
// depths alone; the chart's also draw on the land map.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { lineDilate } from "../contourBand.ts";
import { UNKNOWN } from "../depthCodes.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { type CoarseLevels, smoothCoarseCells } from "./coarseCells.ts";
import { addBands } from "./contourBands.ts";
import { depthPorts, type FreeGateWant, type TexelMask } from "./depthPorts.ts";
import { gateOfficialHoles, type OfficialTexels, overlayOfficial, type SourceMosaic } from "./officialOverlay.ts";
import { buildRoutedMosaics, type TilePick, type TilesByUrl } from "./routedMosaics.ts";

/** "safety": the alarms and the heat map. */
export type DepthReader = "chart" | "safety";

/** On a public release land stands at least so high; it is read for mosaics from this zoom on. */
export const REFUSED_LAND_CM = 100;
export const REFUSED_ZS = 15;

export interface DepthBuild {
  /** One for each planned mosaic, then as many with the contour lines where the frame has a contour band. */
  readonly mosaics: readonly Mosaic[];
  /** Null where no official chart meets the frame. */
  readonly sourceMosaics: readonly SourceMosaic[] | null;
  /** For each mosaic whether every texel has a depth. Told for the chart only. */
  readonly allKnown: readonly boolean[];
}

type Wants = readonly FreeGateWant[];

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
): Generator<Wants, DepthBuild> {
  const isChart = reader === "chart";
  const allKnown: boolean[] = [];
  const levels: CoarseLevels[] = [];
  const mosaics = buildRoutedMosaics(registry, frame, tiles, { standIn, ...(isChart && { allKnown, levels }) });
  yield [];

  const official = overlayOfficial(registry, frame, mosaics, tiles, { standIn, strict: !isChart, levels });
  const sourceMosaics = official.some(Boolean) ? sourcesOf(official, mosaics) : null;
  if (registry.public) sketchPublic(registry.public, frame, mosaics);
  if (!isChart) return { mosaics, sourceMosaics, allKnown };
  frame.mosaics.forEach((mosaic, k) => {
    smoothCoarseCells(frame, mosaic, mosaics[k] as Mosaic, levels[k] as CoarseLevels);
  });

  const holes = gateOfficialHoles(registry, frame, official);
  yield wantsOf(frame, holes, true);
  const lines = frame.contourBand ? mosaics.map((mosaic) => mosaic.slice()) : null;
  if (coastPass) {
    levels.forEach((coarse, k) => {
      if (coarse.some((level) => level > 0)) depthPorts().coarseCoast(frame, mosaics, lines, k, coarse, null);
    });
  }
  for (const set of lines ? [mosaics, lines] : [mosaics]) {
    holes.forEach((marks, k) => {
      if (marks) depthPorts().freeGate(frame, set, k, marks);
    });
  }

  const blanks = official.map((texels, k) => texels && noDepth(texels, mosaics[k] as Mosaic));
  const wants = wantsOf(frame, blanks, false);
  if (wants.length > 0) yield wants;
  blanks.forEach((mask, k) => {
    if (!mask) return;
    depthPorts().freeLand(frame, mosaics, k, mask);
    const line = lines?.[k];
    if (line) copyKnown(mosaics[k] as Mosaic, line, mask);
  });

  if (sourceMosaics) allKnown.fill(false);
  if (!lines) return { mosaics, sourceMosaics, allKnown };
  addBands(registry, frame, lines, tiles);
  const dilated = lines.map((line, k) => {
    const { w = 0, h = 0 } = frame.mosaics[k] ?? {};
    return lineDilate(line, w, h);
  });
  return { mosaics: [...mosaics, ...dilated], sourceMosaics, allKnown };
}

function sourcesOf(official: readonly (OfficialTexels | undefined)[], mosaics: readonly Mosaic[]): SourceMosaic[] {
  return mosaics.map((mosaic, k) => official[k]?.sources ?? new Uint16Array(mosaic.length));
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

function wantsOf(frame: PlannedFrame, masks: readonly (TexelMask | undefined)[], gate: boolean): FreeGateWant[] {
  return masks.flatMap((mask, k) => (mask && depthPorts().freeGateWant(frame, k, mask, gate)) ?? []);
}

/** Where a chart covers the ground and says no depth; nothing where there is no such texel. */
function noDepth({ covered }: OfficialTexels, mosaic: Mosaic): TexelMask | undefined {
  const mask = covered.map((isCovered, at) => (isCovered === 1 && mosaic[at] === UNKNOWN ? 1 : 0));
  return mask.includes(1) ? mask : undefined;
}

function copyKnown(from: Mosaic, to: Mosaic, mask: TexelMask): void {
  for (let at = 0; at < mask.length; at += 1) {
    if (mask[at] === 1 && from[at] !== UNKNOWN) to[at] = from[at] as number;
  }
}

/** Runs a build in one piece. Its ports work out by themselves what nobody worked out ahead. */
export function finished(build: Generator<Wants, DepthBuild>): DepthBuild {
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
export function buildMosaics(
  registry: BathyRegistry,
  frame: PlannedFrame,
  tiles: TilesByUrl,
  layer: "uncertainty",
): Mosaic[] {
  const mosaics = buildRoutedMosaics(registry, frame, tiles, { layer });
  overlayOfficial(registry, frame, mosaics, tiles, { layer, strict: true });
  return mosaics;
}
