// Marks the cells of a grid that a swinging boat must stay clear of: 1 for each.
import type { Geometry } from "../../data/geojson.ts";
import { deltaLon, lat2mercY, lonLatToCell, type MapGrid } from "../../geo.ts";
import type { Ring } from "../../rings.ts";
import { collectShapes } from "./areaObstacles.ts";
import { scanlineFill } from "./scanlineFill.ts";

type Size = Pick<MapGrid, "width" | "height">;

/** The cell that holds the place, and those whose middle lies within the radius, in cells. */
export function stampDisc(mask: Uint8Array, { width, height }: Size, col: number, row: number, radius: number): void {
  const [holdingCol, holdingRow] = [Math.floor(col), Math.floor(row)];
  if (holdingCol >= 0 && holdingCol < width && holdingRow >= 0 && holdingRow < height) {
    mask[holdingRow * width + holdingCol] = 1;
  }
  const last = Math.min(height - 1, Math.floor(row + radius - 0.5));
  for (let r = Math.max(0, Math.ceil(row - radius - 0.5)); r <= last; r += 1) {
    const reach = Math.sqrt(radius * radius - (r + 0.5 - row) ** 2);
    const start = Math.max(0, Math.ceil(col - reach - 0.5));
    const end = Math.min(width, Math.floor(col + reach - 0.5) + 1);
    for (let at = r * width + start; at < r * width + end; at += 1) mask[at] = 1;
  }
}

/**
 * Columns and rows in turn, for each turn of the world in which the line may meet the grid. A line keeps together where
 * it crosses the antimeridian.
 */
function placed(grid: MapGrid, line: Ring, radius: number): Float64Array[] {
  const first = line[0];
  if (!first) return [];
  const [west, south, east, north] = grid.bbox;
  const perLon = grid.width / (east - west);
  const top = lat2mercY(north);
  const perOrdinate = grid.height / (top - lat2mercY(south));
  const cells = new Float64Array(2 * line.length);
  let { col } = lonLatToCell(grid, first[0], first[1]);
  let lon = first[0];
  let [left, right] = [col, col];
  for (const [i, place] of line.entries()) {
    col += deltaLon(lon, place[0]) * perLon;
    lon = place[0];
    left = Math.min(left, col);
    right = Math.max(right, col);
    cells[2 * i] = col;
    cells[2 * i + 1] = (top - lat2mercY(place[1])) * perOrdinate;
  }
  const turn = 360 * perLon;
  return [-turn, 0, turn]
    .filter((shift) => left + shift <= grid.width + radius && right + shift >= -radius)
    .map((shift) => (shift === 0 ? cells : cells.map((value, i) => (i % 2 === 0 ? value + shift : value))));
}

/** The part of a segment, from 0 to 1, whose coordinate lies between two bounds. */
function clipped(from: number, to: number, least: number, greatest: number): readonly [start: number, end: number] {
  if (from === to) return from < least || from > greatest ? [1, 0] : [0, 1];
  const [a, b] = [(least - from) / (to - from), (greatest - from) / (to - from)];
  return [Math.min(a, b), Math.max(a, b)];
}

/** A disc at least every cell along the line. */
export function stampLine(mask: Uint8Array, grid: MapGrid, line: Ring, radius: number): void {
  for (const cells of placed(grid, line, radius)) stampCells(mask, grid, cells, radius);
}

function stampCells(mask: Uint8Array, size: Size, cells: Float64Array, radius: number): void {
  for (let i = 0; i + 3 < cells.length; i += 2) {
    const [col, row, toCol, toRow] = cells.subarray(i, i + 4) as unknown as [number, number, number, number];
    const steps = Math.max(1, Math.ceil(Math.max(Math.abs(toCol - col), Math.abs(toRow - row))));
    // A cable may run on for a thousand miles beyond the grid.
    const [a, b] = clipped(col, toCol, -radius, size.width + radius);
    const [c, d] = clipped(row, toRow, -radius, size.height + radius);
    const end = Math.min(steps, Math.ceil(Math.min(b, d) * steps));
    for (let step = Math.max(0, Math.floor(Math.max(a, c) * steps)); step <= end; step += 1) {
      const along = step / steps;
      stampDisc(mask, size, col + along * (toCol - col), row + along * (toRow - row), radius);
    }
  }
}

/** Its outline too, or an area narrower than a cell would be lost. */
export function fillRing(mask: Uint8Array, grid: MapGrid, ring: Ring): void {
  const { width, height } = grid;
  const middles = { originX: 0.5, originY: 0.5, stepX: 1, stepY: 1 };
  const lattice = { ...middles, columnMin: 0, columnMax: width, rowMin: 0, rowMax: height };
  const closed = [...ring, ...ring.slice(0, 1)];
  for (const cells of placed(grid, closed, 0)) {
    scanlineFill(cells, lattice, (row, start, end) => mask.fill(1, row * width + start, row * width + end));
    stampCells(mask, grid, cells, 0);
  }
}

export function stampGeometry(mask: Uint8Array, grid: MapGrid, geometry: Geometry, radius: number): void {
  const { rings, lines } = collectShapes(geometry);
  for (const ring of rings) fillRing(mask, grid, ring);
  for (const line of lines) stampLine(mask, grid, line, radius);
}
