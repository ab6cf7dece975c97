// The charted water about a fix, for a boat that may be or go anywhere near it.
import { gridPointElevationAt } from "../chart/depthSample.ts";
import {
  inGrid,
  type LatLon,
  lat2mercY,
  lonLatToCell,
  mercY2lat,
  metresPerDegLat,
  metresPerDegLon,
  seesAt,
} from "../geo.ts";
import type { DepthWindow } from "./depthWindowFact.ts";
import type { DiscCells } from "./keelTouch.ts";
import { depthBelowDatum } from "./tideDatum.ts";

export function readFailedAt(win: DepthWindow, lon: number, lat: number): boolean {
  return seesAt(win.failedAreas, lon, lat);
}

/** The points about the fix in steps of half a cell, row by row from the south, then those on the rim. */
export function pointDisc(
  win: DepthWindow,
  fix: LatLon,
  radiusM: number,
  correctionM: number,
  depthAtFix: number,
): { readonly cells: DiscCells; readonly covered: boolean } {
  const { grid, sampler, lowConf, tide } = win;
  const stepM = grid.cellSize / 2;
  const lonPerM = 1 / metresPerDegLon(fix.lat);
  const latPerM = 1 / metresPerDegLat(fix.lat);
  const steps = Math.floor(radiusM / stepM);
  // A wild speed gives a disc of any size: only its part inside the grid is walked.
  const columns = stepsInGrid(steps, grid.width, (i) => lonLatToCell(grid, fix.lon + i * stepM * lonPerM, fix.lat).col);
  const rows = stepsInGrid(steps, grid.height, (j) => lonLatToCell(grid, fix.lon, fix.lat + j * stepM * latPerM).row);
  const isRimNear = radiusM <= Math.hypot(grid.width, grid.height) * grid.cellSize;
  const rim = isRimNear ? Math.max(8, Math.ceil((2 * Math.PI * radiusM) / stepM)) : 0;
  let covered = isRimNear && columns.whole && rows.whole;

  const size = 1 + columns.at.length * rows.at.length + rim;
  const cells: DiscCells = {
    count: 0,
    r: new Float64Array(size),
    depth: new Float64Array(size),
    sigma: new Float64Array(size),
    failed: new Uint8Array(size),
  };
  const put = (r: number, depth: number, col: number, row: number, failed: boolean) => {
    const k = cells.count++;
    cells.r[k] = r;
    cells.depth[k] = depth;
    cells.sigma[k] = lowConf.sigma[Math.floor(row) * grid.width + Math.floor(col)] ?? Number.NaN;
    cells.failed[k] = failed ? 1 : 0;
  };
  const read = (r: number, col: number, row: number, east: number, north: number) => {
    const depth = depthBelowDatum(gridPointElevationAt(sampler.frame, sampler.mosaics, col, row), tide, correctionM);
    const isFailed = Number.isNaN(depth) && readFailedAt(win, fix.lon + east * lonPerM, fix.lat + north * latPerM);
    put(r, depth, col, row, isFailed);
  };

  const centre = lonLatToCell(grid, fix.lon, fix.lat);
  put(0, depthAtFix, centre.col, centre.row, false);
  for (let y = 0; y < rows.at.length; y++) {
    const j = rows.from + y;
    for (let x = 0; x < columns.at.length; x++) {
      const i = columns.from + x;
      const r = Math.sqrt(i * i + j * j) * stepM;
      if (r > radiusM || (i === 0 && j === 0)) continue;
      read(r, columns.at[x] as number, rows.at[y] as number, i * stepM, j * stepM);
    }
  }
  for (let a = 0; a < rim; a++) {
    const angle = (2 * Math.PI * a) / rim;
    const east = radiusM * Math.cos(angle);
    const north = radiusM * Math.sin(angle);
    const cell = lonLatToCell(grid, fix.lon + east * lonPerM, fix.lat + north * latPerM);
    if (inGrid(grid, cell)) read(radiusM, cell.col, cell.row, east, north);
    else covered = false;
  }
  return { cells, covered };
}

/** The grid's columns, or rows, at each step from the fix, as far as the grid goes. `whole`: that is all of them. */
function stepsInGrid(steps: number, size: number, cellAt: (step: number) => number) {
  const isInside = (step: number) => {
    const cell = cellAt(step);
    return cell >= 0 && cell < size;
  };
  let from = 0;
  let to = 0;
  while (from > -steps && isInside(from - 1)) from--;
  while (to < steps && isInside(to + 1)) to++;
  const at = Float64Array.from({ length: to - from + 1 }, (_, k) => cellAt(from + k));
  return { from, at, whole: from === -steps && to === steps };
}

/**
 * Whether every cell that a disc touches is deeper than that. "failure" when all that have a depth are, and the others
 * lack it because their reads failed.
 */
export function discClearance(
  win: DepthWindow,
  { lon, lat }: LatLon,
  radiusM: number,
  leastDepthM: number,
): "clear" | "failure" | "no" {
  const { grid, known, depthCD } = win;
  const { width, height, cellSize } = grid;
  const radius = Number.isFinite(radiusM) && radiusM > 0 ? radiusM : 0;
  const { col, row } = lonLatToCell(grid, lon, lat);
  const n = Math.ceil(radius / cellSize) + 1;
  const west = Math.floor(col) - n;
  const north = Math.floor(row) - n;
  const east = west + 2 * n;
  const south = north + 2 * n;
  if (!(west >= 0 && north >= 0 && east < width && south < height)) return "no";

  let isBlocked = false;
  for (let y = north; y <= south; y++) {
    const dy = Math.max(0, Math.abs(row - (y + 0.5)) - 0.5) * cellSize;
    if (dy > radius) continue;
    for (let x = west; x <= east; x++) {
      const dx = Math.max(0, Math.abs(col - (x + 0.5)) - 0.5) * cellSize;
      if (dx * dx + dy * dy > radius * radius) continue;
      const cell = y * width + x;
      if (known[cell] === 1) {
        if (!((depthCD[cell] as number) > leastDepthM)) return "no";
      } else {
        if (!isReadFailedIn(win, x, y)) return "no";
        isBlocked = true;
      }
    }
  }
  return isBlocked ? "failure" : "clear";
}

function isReadFailedIn(win: DepthWindow, x: number, y: number): boolean {
  if (win.failedAreas.length === 0) return false;
  const { bbox, width, height } = win.grid;
  const [w, s, e, n] = bbox;
  const top = lat2mercY(n);
  const lat = mercY2lat(top - ((y + 0.5) / height) * (top - lat2mercY(s)));
  return readFailedAt(win, w + ((x + 0.5) / width) * (e - w), lat);
}
