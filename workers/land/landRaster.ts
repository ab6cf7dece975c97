// Land and water over a box of texels, from the land map and the coast polygons that a worker holds.
import type { PlannedFrame } from "../../src/chart/frame/framePlan.ts";
import type { MosaicLayout } from "../../src/chart/frame/plannedFrame.ts";
import { scanlineFill } from "../../src/compute/anchoring/scanlineFill.ts";
import {
  codeAt,
  DETAIL_Z,
  LAND,
  type LandTileDetail,
  SIDE,
  SPLIT,
  splitsBefore,
  UNKNOWN,
  WATER,
} from "../../src/data/land/landTile.ts";
import { TILE, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import { type CoastTiles, coastLevel } from "./coastTiles.ts";
import { LAND_GATE_Z, type LandTiles } from "./landTiles.ts";
import { fillCentres, mosaicBox, type TexelBox, tilesOverBox } from "./texelBox.ts";

/** What the land map of a worker is made of. */
export interface HeldLand {
  readonly tiles: LandTiles;
  readonly coast: CoastTiles;
}

/** Classes of texels; 0 where nothing answers. */
export const WATER_CLASS = 1;
export const LAND_CLASS = 2;
const SEVERAL = WATER_CLASS | LAND_CLASS;

/** An undetermined square as narrow as this counts as water. */
const SMALL_UNKNOWN = 16;

/** Writes the classes that the land tiles know, and into `errors` how many metres their shore may be off. */
export function landClassRaster(tiles: LandTiles, box: TexelBox, out: Uint8Array, errors?: Uint8Array): void {
  const side = TILE * 2 ** (box.zs - DETAIL_Z);
  const range = tilesOverBox(box);
  for (let ty = range.y0; ty <= range.y1; ty += 1) {
    for (let tx = range.x0; tx <= range.x1; tx += 1) {
      const x = wrapTileX(tx, DETAIL_Z);
      const code = tiles.codeAt(x, ty);
      const [left, top] = [tx * side - box.x0, ty * side - box.y0];
      if (code === WATER || code === LAND) {
        fillCentres(out, box, left, left + side, top, top + side, code === LAND ? LAND_CLASS : WATER_CLASS);
        continue;
      }
      const detail = code === SPLIT ? tiles.detail(x, ty) : undefined;
      if (!detail) continue;
      if (errors) {
        fillCentres(errors, box, left, left + side, top, top + side, errorOf(detail));
      }
      walk({ detail, out, w: box.w, h: box.h, scale: side / SIDE }, 0, SIDE, left, top);
    }
  }
}

const errorOf = ({ errM }: LandTileDetail): number => Math.min(255, Math.round(errM));

/** The least and the most that the shore may be off under a box, in metres. */
export function shoreErrors(tiles: LandTiles, box: TexelBox): { readonly least: number; readonly most: number } {
  const { x0, x1, y0, y1 } = tilesOverBox(box);
  const errors: number[] = [];
  for (let ty = y0; ty <= y1; ty += 1) {
    for (let tx = x0; tx <= x1; tx += 1) {
      const x = wrapTileX(tx, DETAIL_Z);
      const detail = tiles.codeAt(x, ty) === SPLIT ? tiles.detail(x, ty) : undefined;
      errors.push(detail ? errorOf(detail) : 0);
    }
  }
  // Beyond the edge of the world there is no shore.
  return errors.length === 0 ? { least: 0, most: 0 } : { least: Math.min(...errors), most: Math.max(...errors) };
}

interface Walk {
  readonly detail: LandTileDetail;
  readonly out: Uint8Array;
  readonly w: number;
  readonly h: number;
  /** Texels to a cell of the quadtree. */
  readonly scale: number;
}

/** One node, `cells` wide, with its north-west corner at a texel of the raster. */
function walk(on: Walk, node: number, cells: number, left: number, top: number): void {
  const size = cells * on.scale;
  const from = Math.max(0, Math.ceil(left - 0.5));
  const to = Math.min(on.w, Math.ceil(left + size - 0.5));
  const first = Math.max(0, Math.ceil(top - 0.5));
  const end = Math.min(on.h, Math.ceil(top + size - 0.5));
  if (from >= to || first >= end) return;
  const code = codeAt(on.detail.bytes, node);
  if (code === SPLIT && cells > 1) {
    const child = 1 + 4 * splitsBefore(on.detail, node);
    const half = size / 2;
    walk(on, child, cells / 2, left, top);
    walk(on, child + 1, cells / 2, left + half, top);
    walk(on, child + 2, cells / 2, left, top + half);
    walk(on, child + 3, cells / 2, left + half, top + half);
    return;
  }
  if (code === UNKNOWN && cells >= SMALL_UNKNOWN) return;
  const value = code === LAND ? LAND_CLASS : WATER_CLASS;
  for (let j = first; j < end; j += 1) on.out.fill(value, j * on.w + from, j * on.w + to);
}

/** The class that every texel of a box has in the land tiles; nothing where there are several, or some has none. */
export function soleClass(tiles: LandTiles, box: TexelBox): number | undefined {
  if (box.y0 < 0 || box.y0 + box.h > TILE * 2 ** box.zs) return undefined;
  const side = TILE * 2 ** (box.zs - DETAIL_Z);
  const range = tilesOverBox(box);
  let seen = 0;
  for (let ty = range.y0; ty <= range.y1; ty += 1) {
    for (let tx = range.x0; tx <= range.x1; tx += 1) {
      const x = wrapTileX(tx, DETAIL_Z);
      const code = tiles.codeAt(x, ty);
      const detail = code === SPLIT ? tiles.detail(x, ty) : undefined;
      if (detail) seen |= seenIn(detail, box, 0, SIDE, side / SIDE, tx * side - box.x0, ty * side - box.y0);
      else seen |= code === WATER ? WATER_CLASS : code === LAND ? LAND_CLASS : SEVERAL;
      if (seen === SEVERAL) return undefined;
    }
  }
  return seen === WATER_CLASS || seen === LAND_CLASS ? seen : undefined;
}

/** The classes within the part of a node that lies in the box, joined. */
function seenIn(
  detail: LandTileDetail,
  box: TexelBox,
  node: number,
  cells: number,
  scale: number,
  left: number,
  top: number,
): number {
  const size = cells * scale;
  if (left >= box.w || top >= box.h || left + size <= 0 || top + size <= 0) return 0;
  const code = codeAt(detail.bytes, node);
  if (code === UNKNOWN && cells >= SMALL_UNKNOWN) return SEVERAL;
  if (code !== SPLIT || cells === 1) return code === LAND ? LAND_CLASS : WATER_CLASS;
  const child = 1 + 4 * splitsBefore(detail, node);
  const half = size / 2;
  let seen = 0;
  for (let part = 0; part < 4 && seen !== SEVERAL; part += 1) {
    const [x, y] = [left + (part & 1) * half, top + (part >> 1) * half];
    seen |= seenIn(detail, box, child + part, cells / 2, scale, x, y);
  }
  return seen;
}

/** 1 for each texel inside a coast polygon; nothing where no coast is held. */
export function coastRaster(coast: CoastTiles, box: TexelBox): Uint8Array | undefined {
  const { zs, x0, y0, w, h } = box;
  const level = coastLevel(zs);
  const world = TILE * 2 ** zs;
  const side = TILE * 2 ** (zs - level);
  const range = tilesOverBox(box, level);
  let raster: Uint8Array | undefined;
  for (let ty = range.y0; ty <= range.y1; ty += 1) {
    for (let tx = range.x0; tx <= range.x1; tx += 1) {
      const x = wrapTileX(tx, level);
      const rings = coast.rings({ level, x, y: ty });
      if (!rings || rings.length === 0) continue;
      raster ??= new Uint8Array(w * h);
      const land = raster;
      // Each tile draws its own square of the world copy that its column lies in.
      const lattice = {
        originX: (x0 + 0.5) / world - (tx - x) / 2 ** level,
        originY: (y0 + 0.5) / world,
        stepX: 1 / world,
        stepY: 1 / world,
        columnMin: Math.max(0, tx * side - x0),
        columnMax: Math.min(w, (tx + 1) * side - x0),
        rowMin: Math.max(0, ty * side - y0),
        rowMax: Math.min(h, (ty + 1) * side - y0),
      };
      for (const ring of rings) {
        scanlineFill(ring, lattice, (row, start, end) => {
          for (let at = row * w + start; at < row * w + end; at += 1) land[at] = 1 - (land[at] as number);
        });
      }
    }
  }
  return raster;
}

/** 1 for each texel of a mosaic that is land; null where none is. */
export function landRaster({ tiles, coast }: HeldLand, frame: PlannedFrame, mosaic: MosaicLayout): Uint8Array | null {
  const box = mosaicBox(frame, mosaic);
  const land = coastRaster(coast, box) ?? new Uint8Array(box.w * box.h);
  if (frame.z >= LAND_GATE_Z) {
    const classes = new Uint8Array(land.length);
    landClassRaster(tiles, box, classes);
    for (let at = 0; at < land.length; at += 1) if (classes[at] !== 0) land[at] = (classes[at] as number) >> 1;
  }
  return land.includes(1) ? land : null;
}
