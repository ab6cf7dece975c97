// Which tiles a planned frame reads, and which part of the frame each of them covers.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { BathyLayer, SourceTile, TileRoute } from "../../data/bathymetry/tileRouting.ts";
import { TILE, wrapTileX } from "../../data/tiles/tileGrid.ts";
import { Q } from "../depthCodes.ts";
import { inSpan } from "./frameCores.ts";
import type { PlannedFrame } from "./framePlan.ts";
import { forEachEncMosaicTile, forEachMosaicTile } from "./mosaicWalk.ts";
import type { MosaicLayout, RectTable } from "./plannedFrame.ts";

export type ReadLayer = Exclude<BathyLayer, "coverage">;

export interface ChartRead {
  readonly absentOk: boolean;
  readonly fallback: Pick<TileRoute, "url" | "absentOk" | "src"> | null;
  /** The tile that it was routed for. */
  readonly z: number;
  readonly x: number;
  readonly y: number;
  readonly src: SourceTile;
}

type VisitRoute = (route: TileRoute, tx: number, ty: number) => void;

/** All that one mosaic reads for a layer: official charts' coverage tells where their depths hold. */
function forEachRead(
  registry: BathyRegistry,
  frame: PlannedFrame,
  mosaic: MosaicLayout,
  layer: ReadLayer,
  visit: VisitRoute,
): void {
  forEachMosaicTile(registry, frame, mosaic, layer, visit);
  forEachEncMosaicTile(registry, frame, mosaic, (official, tx, ty) => {
    if (layer !== "contour") visit(official.coverage, tx, ty);
    const route = official[layer];
    if (route) visit(route, tx, ty);
  });
}

/** By address. */
export function chartReads(
  registry: BathyRegistry,
  frame: PlannedFrame,
  layer: ReadLayer = "depth",
): Map<string, ChartRead> {
  const reads = new Map<string, ChartRead>();
  for (const mosaic of frame.mosaics) {
    forEachRead(registry, frame, mosaic, layer, ({ url, absentOk, fallback, src }, tx, y) => {
      const x = wrapTileX(tx, mosaic.zs);
      reads.set(url, { absentOk, fallback, z: mosaic.zs, x, y, src });
    });
  }
  return reads;
}

/**
 * What the tiles cover for which `hit` is true: of a mosaic only where it serves the frame. An absent tile counts with
 * its fallback.
 */
export function readRects(
  registry: BathyRegistry,
  frame: PlannedFrame,
  layer: ReadLayer,
  hit: (url: string) => boolean,
  absent: (url: string) => boolean,
): RectTable {
  const rects: number[] = [];
  for (const [k, mosaic] of frame.mosaics.entries()) {
    const seen = new Set<string>();
    forEachRead(registry, frame, mosaic, layer, (route, tx, ty) => {
      const read = absent(route.url) && route.fallback ? route.fallback : route;
      if (!hit(read.url)) return;
      const up = Math.max(0, mosaic.zs - read.src.z);
      const [x, y] = [tx >> up, ty >> up];
      const place = `${read.src.z}/${x}/${y}`;
      if (seen.has(place)) return;
      seen.add(place);
      addCovered(rects, frame, k, { z: read.src.z, x, y });
    });
  }
  return Int32Array.from(rects, inSpan);
}

/** Texels of the frame's own zoom. */
interface TexelBox {
  readonly x0: number;
  readonly x1: number;
  readonly y0: number;
  readonly y1: number;
}

function addCovered(rects: number[], frame: PlannedFrame, k: number, tile: Pick<SourceTile, "z" | "x" | "y">): void {
  const { vx, vy, ftx0, fty0, ftw, fth, tileMosaic, base } = frame;
  const scale = 2 ** (frame.z - tile.z);
  // Points near its edge are interpolated from texels beyond it.
  const pad = Math.max(1, scale);
  const box: TexelBox = {
    x0: tile.x * TILE * scale - vx - pad,
    x1: (tile.x + 1) * TILE * scale - vx + pad,
    y0: tile.y * TILE * scale - vy - pad,
    y1: (tile.y + 1) * TILE * scale - vy + pad,
  };
  const routed: TexelBox[] = [];
  let touched = 0;
  const last = (from: number, size: number, end: number) => Math.min(from + size - 1, Math.floor((end + 1) / TILE));
  for (let y = Math.max(fty0, Math.floor((box.y0 - 1) / TILE)); y <= last(fty0, fth, box.y1); y += 1) {
    for (let x = Math.max(ftx0, Math.floor((box.x0 - 1) / TILE)); x <= last(ftx0, ftw, box.x1); x += 1) {
      touched += 1;
      if (k !== base && tileMosaic[(y - fty0) * ftw + x - ftx0] !== k) continue;
      routed.push({ x0: x * TILE - 1, x1: (x + 1) * TILE + 1, y0: y * TILE - 1, y1: (y + 1) * TILE + 1 });
    }
  }
  if (routed.length === 0) return;
  for (const clip of routed.length === touched ? [box] : routed) {
    const [x0, x1] = [Math.max(box.x0, clip.x0), Math.min(box.x1, clip.x1)];
    const [y0, y1] = [Math.max(box.y0, clip.y0), Math.min(box.y1, clip.y1)];
    // A rectangle holds its south edge and not its north one.
    if (x0 < x1 && y0 < y1) rects.push(x0 * Q, x1 * Q, y0 * Q, y1 * Q);
  }
}
