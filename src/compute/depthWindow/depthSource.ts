// Which official chart or survey gave the depth at a point of a frame.
import type { SourceMosaic } from "../../chart/depth/officialOverlay.ts";
import { gridPointCoordinates, inCore } from "../../chart/depthSample.ts";
import { frameTileAt, texelBefore } from "../../chart/frame/framePlaces.ts";
import type { SampledFrame } from "../../chart/frame/plannedFrame.ts";
import type { GridPlan } from "./gridPlan.ts";

type SourceMosaics = readonly SourceMosaic[] | null;

/** The greatest source number of the four texels about the point; 0 where none of them is official. */
function indexIn(frame: SampledFrame, sources: SourceMosaics, mosaic: number, x: number, y: number): number {
  const layout = frame.mosaics[mosaic];
  const texels = sources?.[mosaic];
  if (!layout || !texels) return 0;
  const up = frame.z - layout.zs;
  const i = texelBefore(x, up) - layout.x0;
  const j = texelBefore(y, up) - layout.y0;
  if (i < 0 || j < 0 || i + 1 >= layout.w || j + 1 >= layout.h) return 0;
  const at = j * layout.w + i;
  return Math.max(
    texels[at] as number,
    texels[at + 1] as number,
    texels[at + layout.w] as number,
    texels[at + layout.w + 1] as number,
  );
}

/** 0: no official source. */
export function sourceIndexAt(frame: SampledFrame, sources: SourceMosaics, x: number, y: number): number {
  if (!sources || y < frame.worldY[0] || y >= frame.worldY[1]) return 0;
  const mosaic = frame.tileMosaic[frameTileAt(frame, x, y)] ?? frame.base;
  const index = indexIn(frame, sources, mosaic, x, y);
  return index > 0 || inCore(frame, x, y) ? index : indexIn(frame, sources, frame.base, x, y);
}

/** At a fractional position of the grid. Nothing where no official source gave the depth. */
export function sourceLabelAt(frame: GridPlan, sources: SourceMosaics, col: number, row: number): string | undefined {
  const index = sourceIndexAt(frame.data, sources, ...gridPointCoordinates(frame, col, row));
  return index > 0 ? frame.data.sourceLabels?.[index] : undefined;
}
