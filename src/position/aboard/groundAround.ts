// Whether charted depths show water, land or a coast about a point.
import { type Grid, lonLatToCell, metresPerDegLat, metresPerDegLon } from "../../geo.ts";

export type Ground = "water" | "land" | "coast";

/** What this needs of a depth window. */
export interface GroundWindow {
  readonly grid: Grid;
  /** Depth below the chart datum for each cell, metres. */
  readonly depthCD: ArrayLike<number>;
  /** 1 where the depth is known. */
  readonly known: ArrayLike<number>;
  /** High water above the chart datum, metres. */
  readonly tide: { readonly high: number };
}

/**
 * What the disc of that radius meets, as it is at high water. Null where the window does not tell: outside it, on a
 * cell of unknown depth, or when the disc reaches past its edge without a coast in sight.
 */
export function groundAround(
  window: GroundWindow | null | undefined,
  lon: number,
  lat: number,
  marginM: number,
): Ground | null {
  if (!window) return null;
  const { grid, depthCD, known, tide } = window;
  const { width, height } = grid;
  const [west, south, east, north] = grid.bbox;
  const cell = lonLatToCell(grid, lon, lat);
  const col = Math.floor(cell.col);
  const row = Math.floor(cell.row);
  if (!(col >= 0 && col < width && row >= 0 && row < height)) return null;

  const cellX = ((east - west) * metresPerDegLon(lat)) / width;
  const cellY = ((north - south) * metresPerDegLat(lat)) / height;
  const reachX = Math.ceil(marginM / cellX);
  const reachY = Math.ceil(marginM / cellY);
  const firstCol = Math.max(0, col - reachX);
  const lastCol = Math.min(width - 1, col + reachX);
  const firstRow = Math.max(0, row - reachY);
  const lastRow = Math.min(height - 1, row + reachY);

  let wet = false;
  let dry = false;
  for (let r = firstRow; r <= lastRow; r++) {
    const dy = (r - row) * cellY;
    for (let c = firstCol; c <= lastCol; c++) {
      const dx = (c - col) * cellX;
      const i = r * width + c;
      if (dx * dx + dy * dy > marginM * marginM || known[i] !== 1) continue;
      if ((depthCD[i] as number) + tide.high > 0) wet = true;
      else dry = true;
      if (wet && dry) return "coast";
    }
  }
  const whole = col - reachX >= 0 && col + reachX < width && row - reachY >= 0 && row + reachY < height;
  if (!whole || known[row * width + col] !== 1) return null;
  return wet ? "water" : "land";
}
