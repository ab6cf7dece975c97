// What a disc about a point meets: land, water or the unknown.
import { DEG, MERC_MAX_LAT, mercX, mercY, wrap } from "../../geo.ts";
import { EQUATOR_M } from "../tiles/tileGrid.ts";
import { codeAt, DEPTH, DETAIL_Z, LAND, type LandTileDetail, SIDE, SPLIT, splitsBefore, WATER } from "./landTile.ts";

const CELL_Z = DETAIL_Z + DEPTH;
export const WORLD_CELLS = 2 ** CELL_Z;
const TILES = 2 ** DETAIL_Z;

/** Bits of an answer. */
export const MEETS_WATER = 1;
export const MEETS_LAND = 2;
export const MEETS_UNKNOWN = 4;
const MEETS_SHORE = MEETS_WATER | MEETS_LAND;

export function meetsOf(code: number): number {
  return code === WATER ? MEETS_WATER : code === LAND ? MEETS_LAND : MEETS_UNKNOWN;
}

/** A point in cells from the world's north-west corner. */
export function cellOf(lat: number, lon: number): [cx: number, cy: number] {
  return [mercX(lon) * WORLD_CELLS, mercY(lat) * WORLD_CELLS];
}

/** The length of a cell's side. */
export function cellM(lat: number): number {
  return (EQUATOR_M * Math.cos(Math.min(Math.abs(lat), MERC_MAX_LAT) * DEG)) / WORLD_CELLS;
}

export interface DiscTile {
  readonly x: number;
  readonly y: number;
  /** The column before it was wrapped round the world: distances are measured with it. */
  readonly ox: number;
}

/** Every detail tile of the disc's bounding square, row by row. Centre and radius in cells. */
export function tilesOfDisc(cx: number, cy: number, r: number): DiscTile[] {
  const tiles: DiscTile[] = [];
  const last = Math.min(TILES - 1, Math.floor((cy + r) / SIDE));
  for (let y = Math.max(0, Math.floor((cy - r) / SIDE)); y <= last; y += 1) {
    for (let ox = Math.floor((cx - r) / SIDE); ox <= Math.floor((cx + r) / SIDE); ox += 1) {
      tiles.push({ x: wrap(ox, TILES), y, ox });
    }
  }
  return tiles;
}

/** What a disc meets in a detail tile. Its centre in cells from the tile's north-west corner. */
export function discInTile(tile: LandTileDetail, cx: number, cy: number, r: number): number {
  return walk(tile, 0, 0, 0, SIDE, cx, cy, r * r, 0);
}

/** How far a point lies outside a stretch; 0 within it. */
const beyond = (at: number, from: number, length: number): number => Math.max(from - at, 0, at - from - length);

/** Adds what the disc meets in one node's square. */
function walk(
  tile: LandTileDetail,
  node: number,
  x: number,
  y: number,
  size: number,
  cx: number,
  cy: number,
  r2: number,
  met: number,
): number {
  const dx = beyond(cx, x, size);
  const dy = beyond(cy, y, size);
  if (dx * dx + dy * dy > r2) return met;
  const code = codeAt(tile.bytes, node);
  if (code !== SPLIT || size === 1) return met | meetsOf(code);
  const half = size / 2;
  const first = 1 + 4 * splitsBefore(tile, node);
  for (let child = 0; child < 4; child += 1) {
    // Both are proof enough of a shore.
    if ((met & MEETS_SHORE) === MEETS_SHORE) return met;
    met = walk(tile, first + child, x + (child & 1) * half, y + (child >> 1) * half, half, cx, cy, r2, met);
  }
  return met;
}
