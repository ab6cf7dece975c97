// Fills a frame's mosaics from the survey and base tiles that are routed to them.
import { finish, type Steps } from "../../compute/workSteps.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { BathyLayer, SourceTile, TileRoute } from "../../data/bathymetry/tileRouting.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { UNKNOWN } from "../depthCodes.ts";
import { mosaicOrigin } from "../depthSample.ts";
import { forEachMosaicTile } from "../frame/mosaicWalk.ts";
import type { Mosaic, MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";
import { clearedTexels, rowSpans, type TexelRect } from "./clearedTexels.ts";
import { CoarseLevels } from "./coarseCells.ts";
import { usedInt32 } from "./spareArrays.ts";
import { decodeTileCm, intervalCm, isAllKnown, type TileBytes } from "./terrainTiles.ts";
import { type TilePart, tilePart } from "./tilePart.ts";

/** The tiles at hand, by address. "absent": the release has none there. */
export type TilesByUrl = ReadonlyMap<string, TileBytes | "absent" | "failed">;

export interface PickedTile {
  readonly bytes: TileBytes;
  readonly url: string;
  readonly src: Pick<SourceTile, "z" | "x" | "y">;
  readonly interval: number;
}

/** Gives another tile in place of one that is not read yet. */
export type TilePick = (route: TileRoute) => PickedTile | null;

/** The tile of a route, the fallback of an absent one, or what stands in for one that is not at hand. */
export function routeBytes(tiles: TilesByUrl, route: TileRoute, standIn: TilePick | null = null): PickedTile | null {
  const own = tiles.get(route.url);
  const read = own === "absent" && route.fallback ? route.fallback : route;
  const bytes = read === route ? own : tiles.get(read.url);
  if (bytes === undefined) return standIn?.(route) ?? null;
  return typeof bytes === "string" ? null : { bytes, url: read.url, src: read.src, interval: read.interval };
}

const meetsPart = ([i0, i1, j0, j1]: TexelRect, part: TilePart): boolean =>
  i0 < part.i1 && i1 > part.i0 && j0 < part.j1 && j1 > part.j0;

/** Where a source tile's texels lie under a mosaic's: column i reads column (left + i) >> up, and rows alike. */
export interface SourceOffset {
  readonly up: number;
  readonly left: number;
  readonly top: number;
}

export function sourceOffset(frame: SampledFrame, mosaic: MosaicLayout, srcZ: number, tx: number, ty: number) {
  const up = mosaic.zs - srcZ;
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  const within = (tile: number) => (tile & (2 ** up - 1)) * TILE;
  return { up, left: within(tx) - (tx * TILE - gx0), top: within(ty) - (ty * TILE - gy0) };
}

interface RoutedOptions {
  readonly layer?: Exclude<BathyLayer, "coverage">;
  readonly standIn?: TilePick | null;
  /** Filled for each mosaic, where given. */
  readonly levels?: CoarseLevels[];
  /** Tiles whose texels are not needed. */
  readonly skips?: (k: number, tx: number, ty: number) => boolean;
}

export function buildRoutedMosaics(
  registry: BathyRegistry,
  frame: SampledFrame,
  tiles: TilesByUrl,
  options: RoutedOptions = {},
): Mosaic[] {
  return finish(routedMosaicSteps(registry, frame, tiles, options));
}

/** Pauses after every tile. */
export function* routedMosaicSteps(
  registry: BathyRegistry,
  frame: SampledFrame,
  tiles: TilesByUrl,
  { layer = "depth", standIn = null, levels, skips }: RoutedOptions = {},
): Steps<Mosaic[]> {
  const mosaics: Mosaic[] = [];
  for (const [k, mosaic] of frame.mosaics.entries()) {
    const { w, h } = mosaic;
    const out = usedInt32(w * h).fill(UNKNOWN);
    const coarse = levels && new CoarseLevels(w * h);
    const rects = clearedTexels(frame, mosaic);
    const cleared = rowSpans(rects, h);
    const routed: (readonly [TileRoute, tx: number, ty: number])[] = [];
    forEachMosaicTile(registry, frame, mosaic, layer, (...tile) => routed.push(tile));
    for (const [route, tx, ty] of routed) {
      if (skips?.(k, tx, ty)) continue;
      const tile = routeBytes(tiles, route, standIn);
      if (!tile) continue;
      const decoded = decodeTileCm(tile.bytes, intervalCm(tile.interval));
      const part = tilePart(frame, mosaic, tx, ty);
      const offset = sourceOffset(frame, mosaic, tile.src.z, tx, ty);
      copyTile(out, w, decoded.values, part, offset, cleared);
      // A public release's depths are softened first, and then differ within a cell.
      const isWhole = decoded.allKnown && !registry.public && !rects.some((rect) => meetsPart(rect, part));
      coarse?.fill(part, w, offset.up, isWhole);
      yield;
    }
    if (coarse) levels.push(coarse);
    mosaics.push(out);
  }
  return mosaics;
}

/** For each mosaic whether all of its texels have a depth in their tiles. */
export function wholeMosaics(
  registry: BathyRegistry,
  frame: SampledFrame,
  tiles: TilesByUrl,
  standIn: TilePick | null,
): boolean[] {
  return frame.mosaics.map((mosaic) => {
    let known = 0;
    forEachMosaicTile(registry, frame, mosaic, "depth", (route, tx, ty) => {
      const tile = routeBytes(tiles, route, standIn);
      if (!tile || !isAllKnown(tile.bytes)) return;
      const { i0, i1, j0, j1 } = tilePart(frame, mosaic, tx, ty);
      known += (i1 - i0) * (j1 - j0);
    });
    return known === mosaic.w * mosaic.h && frame.clears.length === 0;
  });
}

function copyTile(
  out: Mosaic,
  w: number,
  values: Int32Array,
  { i0, i1, j0, j1 }: TilePart,
  { up, left, top }: SourceOffset,
  cleared: readonly (readonly number[])[],
): void {
  let copied = -1;
  for (let j = j0; j < j1; j += 1) {
    const spans = cleared[j] ?? [];
    const to = j * w;
    const row = (top + j) >> up;
    if (row === copied && spans.length === 0) {
      out.copyWithin(to + i0, to - w + i0, to - w + i1);
      continue;
    }
    copied = spans.length === 0 ? row : -1;
    const from = row * TILE;
    let start = i0;
    // Up to each cleared span and from the last one on.
    for (let s = 0; s <= spans.length; s += 2) {
      const end = Math.min(i1, spans[s] ?? i1);
      if (up === 0) {
        if (start < end) out.set(values.subarray(from + left + start, from + left + end), to + start);
      } else {
        repeatTexels(values, from, left, up, out, to, start, end);
      }
      start = Math.max(start, spans[s + 1] ?? i1);
    }
  }
}

function repeatTexels(
  values: Int32Array,
  from: number,
  left: number,
  up: number,
  out: Mosaic,
  to: number,
  start: number,
  end: number,
): void {
  for (let i = start; i < end; i += 1) out[to + i] = values[from + ((left + i) >> up)] as number;
}
