// Where plates and blocks lie, which of them need which, and the windows of heights that a block is traced from.

import { EQUATOR_M } from "../../data/tiles/tileGrid.ts";
import { wrap } from "../../geo.ts";
import { clamp } from "../../numbers.ts";
import { HACHURE } from "./pencil.ts";
import { PLATE_PX, PLATE_ZOOM, plateKey } from "./plate.ts";
import type { ReliefTileSpec } from "./reliefTile.ts";

/** Hachures are traced in squares of this many plate pixels: the tiles of the zoom before the plates'. */
export const BLOCK_ZOOM = 12;
export const BLOCK_PX = 512;
const BLOCKS = 2 ** BLOCK_ZOOM;
const PLATES = 2 ** PLATE_ZOOM;
/** Lines of a block may run this far beyond it. */
export const BORDER_PX = 160;
/** The field of slopes has a point for each plate pixel, from this far up and left of the block on. */
export const FIELD_ORIGIN = BORDER_PX + 4;
export const FIELD_SIDE = BLOCK_PX + 2 * FIELD_ORIGIN + 1;
/** Strokes reach this far out of the plate in which they begin. */
const STROKE_REACH = 1.5 * HACHURE.ROW * HACHURE.SEP + HACHURE.LINE_W;

export interface Place {
  readonly x: number;
  readonly y: number;
}

/** A square of texels at a tile zoom. Its corner may lie beyond the world's west or north edge. */
export interface FieldSquare {
  readonly zoom: number;
  readonly x0: number;
  readonly y0: number;
  readonly side: number;
  /** Plate pixels to a texel. */
  readonly px: number;
  /** Texels from the square's corner to the block's. */
  readonly margin: number;
}

/** Ground length of a plate pixel, by its distance from the north edge of the world in plate pixels. */
export function platePixelM(y: number): number {
  const side = PLATE_PX * PLATES;
  return EQUATOR_M / Math.cosh(Math.PI * (1 - (2 * y) / side)) / side;
}

/** Tiles that meet a square grown on each side; columns wrapped, rows within the world. */
function meeting(x: number, y: number, side: number, grown: number, cell: number, count: number): Place[] {
  const from = (at: number) => Math.floor((at - grown) / cell);
  const to = (at: number) => Math.ceil((at + side + grown) / cell) - 1;
  const met: Place[] = [];
  for (let ty = Math.max(0, from(y)); ty <= Math.min(count - 1, to(y)); ty += 1) {
    for (let tx = from(x); tx <= to(x); tx += 1) met.push({ x: wrap(tx, count), y: ty });
  }
  return met;
}

/** The plates whose strokes reach into a relief tile. */
export function platesOf({ zr, tx, ty }: ReliefTileSpec): Place[] {
  const side = BLOCK_PX / 2 ** (zr - BLOCK_ZOOM);
  return meeting(tx * side, ty * side, side, STROKE_REACH, PLATE_PX, PLATES);
}

/** The blocks whose strokes may begin in a plate. */
export function blocksOf({ x, y }: Place): Place[] {
  return meeting(x * PLATE_PX, y * PLATE_PX, PLATE_PX, BORDER_PX, BLOCK_PX, BLOCKS);
}

const parity = ({ x, y }: Place): number => (x % 2) + 2 * (y % 2);

/** The neighbours that are traced before a block, which then keeps clear of their strokes. */
export function priorBlocks(block: Place): Place[] {
  return meeting(block.x * BLOCK_PX, block.y * BLOCK_PX, BLOCK_PX, 1, BLOCK_PX, BLOCKS).filter(
    (near) => parity(near) < parity(block),
  );
}

/** All blocks that plates need, each once and after those it keeps clear of. `skip`: known already. */
export function blocksNeeded(plates: Iterable<Place>, skip: (key: string) => boolean): Place[] {
  const seen = new Set<string>();
  const needed: Place[] = [];
  const add = (block: Place) => {
    const key = plateKey(block.x, block.y);
    if (seen.has(key) || skip(key)) return;
    seen.add(key);
    for (const prior of priorBlocks(block)) add(prior);
    needed.push(block);
  };
  for (const plate of plates) for (const block of blocksOf(plate)) add(block);
  return needed;
}

/** The heights around a block that slopes are taken from. */
export function fineSquare({ x, y }: Place): FieldSquare {
  const px = 2;
  const margin = (FIELD_ORIGIN + 2 + HACHURE.CAP_R + 6) / px;
  const texels = BLOCK_PX / px;
  return { zoom: 12, x0: x * texels - margin, y0: y * texels - margin, side: texels + 2 * margin, px, margin };
}

/** Coarser heights, wide enough to find the sea. */
export function seaSquare({ x, y }: Place): FieldSquare {
  const px = 16;
  const texels = BLOCK_PX / px;
  const isNorth = y < BLOCKS / 2;
  const reach = HACHURE.SEA_REACH_M / platePixelM((isNorth ? y : y + 1) * BLOCK_PX);
  const margin = Math.ceil((FIELD_ORIGIN + reach) / px) + 2;
  return { zoom: 9, x0: x * texels - margin, y0: y * texels - margin, side: texels + 2 * margin, px, margin };
}

/** The distance of a block from a place, both in the world's width, the short way round. */
export function blockDistance({ x, y }: Place, [toX, toY]: readonly [x: number, y: number]): number {
  const apart = Math.abs((x + 0.5) / BLOCKS - toX);
  return Math.hypot(Math.min(apart, 1 - apart), (y + 0.5) / BLOCKS - clamp(toY, 0, 1));
}
