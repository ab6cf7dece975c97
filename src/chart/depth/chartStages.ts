// The stages that a build for the chart adds: shores, free water, and the mosaics that contour lines are drawn from.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { lineDilate } from "../contourBand.ts";
import { UNKNOWN } from "../depthCodes.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import type { BuildMemo } from "./buildMemo.ts";
import { type CoarseLevels, smoothCoarseCells } from "./coarseCells.ts";
import { addBands } from "./contourBands.ts";
import type { DepthPorts, FreeGateWant, TexelMask } from "./depthPorts.ts";
import { gateOfficialHoles, type OfficialTexels } from "./officialOverlay.ts";
import type { TilesByUrl } from "./routedMosaics.ts";
import { emptyBytes, letArraysGo, usedInt32 } from "./spareArrays.ts";

/**
 * The arrays mosaics, levels and official run along frame.mosaics: index k means the same mosaic
 * in each.
 */
export interface ChartStages {
  readonly registry: BathyRegistry;
  readonly frame: PlannedFrame;
  readonly tiles: TilesByUrl;
  readonly ports: DepthPorts;
  /** Written in place. */
  readonly mosaics: readonly Mosaic[];
  readonly levels: readonly CoarseLevels[];
  readonly official: readonly (OfficialTexels | undefined)[];
  readonly coastPass: boolean;
  readonly memo: BuildMemo | null;
  lap(stage: "overlay" | "gates"): void;
}

/** Gives the line mosaics; none where the frame has no contour band. */
export function* chartStages(stages: ChartStages): Generator<readonly FreeGateWant[], Mosaic[]> {
  const { registry, frame, tiles, ports, mosaics, levels, official, memo } = stages;
  frame.mosaics.forEach((mosaic, k) => {
    const [depths, coarse] = [mosaics[k], levels[k]];
    // Smoothing comes before the copy for the lines, so that both sets start from the same rounded
    // depths.
    if (depths && coarse) smoothCoarseCells(frame, mosaic, depths, coarse);
  });
  const holes = marked(gateOfficialHoles(registry, frame, official), memo);
  stages.lap("overlay");
  // The list may be empty here, while the second pause is left out when nothing is wanted.
  yield wantsOf(stages, holes, true);

  // From here on the two sets are separate arrays, so each later change has to be made to both or
  // carried over.
  const lines = frame.contourBand ? mosaics.map(copied) : null;
  if (stages.coastPass) {
    levels.forEach((coarse, k) => {
      if (coarse.parts.length > 0) ports.coarseCoast(frame, mosaics, lines, k, coarse, null);
    });
  }
  for (const set of lines ? [mosaics, lines] : [mosaics]) {
    holes.forEach((marks, k) => {
      if (marks) ports.freeGate(frame, set, k, marks);
    });
  }

  // This is read after freeGate has run: a texel that it gave a value is no longer UNKNOWN and so
  // is no blank.
  const blanks = marked(
    official.map((texels, k) => blanksOf(mosaics[k], texels)),
    memo,
  );
  const wants = wantsOf(stages, blanks, false);
  if (wants.length > 0) yield wants;
  blanks.forEach((mask, k) => {
    if (!mask) return;
    ports.freeLand(frame, mosaics, k, mask);
    // freeLand is given the depths alone. What it filled is carried to the lines here, and a texel
    // still UNKNOWN changes nothing there.
    copyKnown(mosaics[k], lines?.[k], mask);
  });
  stages.lap("gates");
  if (!lines) return [];

  // addBands leaves values from FREE_LAND up and from FREE_E0 down alone, so it can follow the
  // gates. It must precede the dilation, so that the corrected depths are what spreads.
  addBands(registry, frame, lines, tiles);
  frame.mosaics.forEach(({ w, h }, k) => {
    const line = lines[k];
    if (line) lineDilate(line, w, h, line);
  });
  letArraysGo([...holes, ...blanks]);
  return lines;
}

function copied(mosaic: Mosaic): Mosaic {
  // The array may hold old values, but set overwrites all of them.
  const copy = usedInt32(mosaic.length);
  copy.set(mosaic);
  return copy;
}

function wantsOf(
  { frame, ports }: ChartStages,
  masks: readonly (TexelMask | undefined)[],
  gate: boolean,
): FreeGateWant[] {
  // A missing mask and a port that wants nothing both become an empty list, which flatMap drops.
  return masks.flatMap((mask, k) => (mask && ports.freeGateWant(frame, k, mask, gate)) ?? []);
}

/** Without the tiles that the memo gives; nothing where no texel is left. */
function marked(masks: readonly (TexelMask | undefined)[], memo: BuildMemo | null): (TexelMask | undefined)[] {
  return masks.map((mask, k) => {
    // The caller's mask is changed in place, and the same array is handed back.
    if (mask) memo?.unmark(mask, k);
    return mask?.includes(1) ? mask : undefined;
  });
}

/** Where a chart covers the ground and says no depth. */
function blanksOf(depths: Mosaic | undefined, texels: OfficialTexels | undefined): TexelMask | undefined {
  if (!depths || !texels) return undefined;
  const { covered } = texels;
  let blanks: TexelMask | undefined;
  // indexOf leaps over uncovered ground and the inner loop walks one covered run. With 0, 1, 1, 0
  // it starts at 1, stops at 3, and the next search gives -1.
  for (let from = covered.indexOf(1); from >= 0; from = covered.indexOf(1, from)) {
    for (; covered[from] === 1; from += 1) {
      if (depths[from] !== UNKNOWN) continue;
      blanks ??= emptyBytes(covered.length);
      blanks[from] = 1;
    }
  }
  return blanks;
}

function copyKnown(from: Mosaic | undefined, to: Mosaic | undefined, mask: TexelMask): void {
  if (!from || !to) return;
  for (let at = mask.indexOf(1); at >= 0; at = mask.indexOf(1, at)) {
    for (; mask[at] === 1; at += 1) if (from[at] !== UNKNOWN) to[at] = from[at] as number;
  }
}
