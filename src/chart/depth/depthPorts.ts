// What a depth build for the chart needs to know of land and open water. Only page workers hold a land map: each installs
// its ports once, when it starts. Builds for the alarms need none.
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { Mosaic, MosaicLayout } from "../frame/plannedFrame.ts";
import type { CoarseLevels } from "./coarseCells.ts";

/** 1 for each texel that is meant. */
export type TexelMask = Uint8Array;

/** The distances to land that a stage is about to need: whoever drives the build may work them out ahead. */
export interface FreeGateWant {
  readonly d: PlannedFrame;
  readonly m: MosaicLayout;
  /** The coast tiles of the mosaic that are needed. */
  readonly want: TexelMask;
  readonly gate: boolean;
}

/** 1 for each texel that is land; null where none is. */
export type LandRaster = Uint8Array | null;

export interface DepthPorts {
  /** Reshapes coarse depths near the shore. `wet` gives the depth of the open water off a texel, or `UNKNOWN`. */
  coarseCoast(
    d: PlannedFrame,
    mosaics: readonly Mosaic[],
    lines: readonly Mosaic[] | null,
    k: number,
    levels: CoarseLevels,
    wet: ((texel: number) => number) | null,
  ): void;
  /** Turns marked texels into codes of free water or land. */
  freeGate(d: PlannedFrame, mosaics: readonly Mosaic[], k: number, marks: TexelMask): void;
  freeGateWant(d: PlannedFrame, k: number, mask: TexelMask, gate: boolean): FreeGateWant | null;
  /** Fills marked texels that have no depth from the land map. */
  freeLand(d: PlannedFrame, mosaics: readonly Mosaic[], k: number, noDepth: TexelMask): void;
  /** Changes with what the land map knows of a tile of a mosaic, and of the shores that reach into it. */
  landKey(d: PlannedFrame, mosaic: MosaicLayout, tx: number, ty: number): string;
  landRaster(d: PlannedFrame, mosaic: MosaicLayout): LandRaster;
  /** Whether land lies within a radius of a place, both in the land map's cells; null where it is not known. */
  landWithin(x: number, y: number, radius: number): boolean | null;
  /** Smooths the depths of a public release, whose native zoom and step are given. */
  sketchPublicDepth(
    d: PlannedFrame,
    mosaics: readonly Mosaic[],
    nativeMaxzoom: number,
    stepCm: number,
    landFloorCm: number,
    land: (mosaic: MosaicLayout) => LandRaster,
  ): void;
  /** Milliseconds, for the times of a build's stages. */
  now(): number;
  /** Runs heavy work under the worker's slow-down measure. */
  slowed<Result>(work: () => Result): Result;
}

let installed: DepthPorts | undefined;

export function installDepthPorts(ports: DepthPorts): void {
  installed = ports;
}

export function depthPorts(): DepthPorts {
  if (!installed) throw new Error("chart definition: the chart image's ports were not given (chart/reference)");
  return installed;
}
