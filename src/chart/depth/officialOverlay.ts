// Lays official chart depths over the survey depths. Where a chart covers the ground its word holds, also when it has no
// depth there; where several do, the shoalest.
import type { Steps } from "../../compute/workSteps.ts";
import type { EncRoute } from "../../data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { UNKNOWN } from "../depthCodes.ts";
import { officialOutlines } from "../frame/frameCores.ts";
import type { EncFrame, PlannedFrame } from "../frame/framePlan.ts";
import { forEachEncMosaicTile } from "../frame/mosaicWalk.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { clearedTexels } from "./clearedTexels.ts";
import type { CoarseLevels } from "./coarseCells.ts";
import type { TexelMask } from "./depthPorts.ts";
import { routeBytes, type SourceOffset, sourceOffset, type TilePick, type TilesByUrl } from "./routedMosaics.ts";
import { emptyBytes, emptyUint16 } from "./spareArrays.ts";
import { decodeTileCm, E_MIN, intervalCm, type TileBytes } from "./terrainTiles.ts";
import type { TileTest } from "./tilePart.ts";
import { type TilePart, tilePart } from "./tilePart.ts";

/** For each texel the source index of the chart, or of the survey under it, that gave the depth; 0 for any other. */
export type SourceMosaic = Uint16Array;

export interface OfficialTexels {
  readonly sources: SourceMosaic;
  /** 1 where some chart covers the ground. */
  readonly covered: Uint8Array;
}

interface OverlayOptions {
  readonly layer?: "depth" | "uncertainty";
  readonly standIn?: TilePick | null;
  /** Ground under a chart whose coverage could not be read counts as covered: a survey may miss what the chart shows. */
  readonly strict?: boolean;
  /** Of the survey tiles; official texels get their own. */
  readonly levels?: readonly CoarseLevels[];
  /** Tiles whose texels are not needed. */
  readonly skips?: TileTest;
}

/** Writes into the mosaics, and pauses after every tile. Nothing for a mosaic that no chart meets. */
export function* overlaySteps(
  registry: BathyRegistry,
  frame: PlannedFrame,
  mosaics: readonly Mosaic[],
  tiles: TilesByUrl,
  { layer = "depth", standIn = null, strict = false, levels, skips }: OverlayOptions = {},
): Steps<(OfficialTexels | undefined)[]> {
  const overlaid: (OfficialTexels | undefined)[] = [];
  for (const [k, mosaic] of frame.mosaics.entries()) {
    const out = mosaics[k];
    let texels: OfficialTexels | undefined;
    const routed: (readonly [EncRoute, tx: number, ty: number])[] = [];
    forEachEncMosaicTile(registry, frame, mosaic, (...tile) => routed.push(tile));
    for (const [official, tx, ty] of routed) {
      if (!out) break;
      const coverage = routeBytes(tiles, official.coverage, standIn);
      const depth = routeBytes(tiles, official[layer], standIn);
      const isCovered = !coverage && strict && tiles.get(official.coverage.url) === "failed";
      if (!coverage && !depth && !isCovered) continue;
      texels ??= { sources: emptyUint16(out.length), covered: emptyBytes(out.length) };
      if (skips?.(k, tx, ty)) continue;

      const part = tilePart(frame, mosaic, tx, ty);
      const depthAt = sourceOffset(frame, mosaic, depth?.src.z ?? mosaic.zs, tx, ty);
      levels?.[k]?.mix(part, depthAt.up);
      overlayTile(out, texels, levels?.[k], mosaic.w, part, {
        official,
        cover: coverage?.bytes ?? null,
        coverAt: sourceOffset(frame, mosaic, coverage?.src.z ?? mosaic.zs, tx, ty),
        isCovered,
        values: depth && decodeTileCm(depth.bytes, intervalCm(depth.interval)).values,
        depthAt,
        lowered: layer === "depth" ? loweringCm(official, frame.encFrame) : 0,
      });
      yield;
    }
    overlaid.push(texels);
  }
  return overlaid;
}

/** One chart over one tile. */
interface ChartedTile {
  readonly official: Pick<EncRoute, "sourceIndex" | "surveyIndex">;
  /** Red is 1 where the chart covers the ground. */
  readonly cover: TileBytes | null;
  readonly coverAt: SourceOffset;
  /** All of it, where the tile has no coverage to tell. */
  readonly isCovered: boolean;
  readonly values: Int32Array | null;
  readonly depthAt: SourceOffset;
  readonly lowered: number;
}

function overlayTile(
  out: Mosaic,
  texels: OfficialTexels,
  levels: CoarseLevels | undefined,
  w: number,
  { i0, i1, j0, j1 }: TilePart,
  chart: ChartedTile,
): void {
  for (let j = j0; j < j1; j += 1) overlayRow(out, texels, levels, w, i0, i1, j, chart);
}

function overlayRow(
  out: Mosaic,
  { sources, covered }: OfficialTexels,
  levels: CoarseLevels | undefined,
  w: number,
  i0: number,
  i1: number,
  j: number,
  { official, cover, coverAt, isCovered, values, depthAt, lowered }: ChartedTile,
): void {
  const coverRow = ((coverAt.top + j) >> coverAt.up) * TILE;
  const depthRow = ((depthAt.top + j) >> depthAt.up) * TILE;
  for (let i = i0; i < i1; i += 1) {
    const covers = cover ? cover[4 * (coverRow + ((coverAt.left + i) >> coverAt.up))] === 1 : isCovered;
    const value = values ? (values[depthRow + ((depthAt.left + i) >> depthAt.up)] as number) : UNKNOWN;
    // Most of a tile at a chart's edge lies outside it.
    if (!covers && value === UNKNOWN) continue;
    const at = j * w + i;
    if (covers && covered[at] === 0) {
      covered[at] = 1;
      sources[at] = 0;
      out[at] = UNKNOWN;
    }
    if (value === UNKNOWN) continue;
    const height = Math.max(E_MIN, value - lowered);
    if (sources[at] !== 0 && height <= (out[at] as number)) continue;
    out[at] = height;
    sources[at] = covers ? official.sourceIndex : official.surveyIndex;
    if (levels) levels.texels[at] = depthAt.up;
  }
}

/**
 * Official depths stand below their chart's sounding datum, survey heights above mean water. On another datum than the
 * tide's they stay as they are, which reads shoaler.
 */
export function loweringCm({ row }: EncRoute, encFrame: EncFrame | undefined): number {
  return encFrame && encFrame.datum !== null && row.enc?.soundingDatum === encFrame.datum
    ? Math.round(encFrame.z0 * 100)
    : 0;
}

/**
 * The texels inside official charts for which no chart has a word, at this zoom or at all: a display shows free water or
 * land there, for coarse depths beside charted ones would look as good. Nothing for a mosaic outside them all.
 */
export function gateOfficialHoles(
  registry: BathyRegistry,
  frame: PlannedFrame,
  official: readonly (OfficialTexels | undefined)[],
): (TexelMask | undefined)[] {
  const outlines = officialOutlines(registry, frame, true).clears;
  return frame.mosaics.map((mosaic, k) => {
    const { sources, covered } = official[k] ?? {};
    let marks: TexelMask | undefined;
    for (const [i0, i1, j0, j1] of clearedTexels({ ...frame, clears: outlines }, mosaic, 0)) {
      for (let j = j0; j < j1; j += 1) {
        for (let at = j * mosaic.w + i0; at < j * mosaic.w + i1; at += 1) {
          if (covered?.[at] === 1 || (sources?.[at] ?? 0) !== 0) continue;
          marks ??= emptyBytes(mosaic.w * mosaic.h);
          marks[at] = 1;
        }
      }
    }
    return marks;
  });
}
