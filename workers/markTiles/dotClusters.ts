// Joins points that would cover each other on the screen, and tells from which zoom on they stand apart.

import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import { toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";

const JOIN_PX = 14;
const PART_PX = 22;
const ROW = 2 ** 26;

/** For each point the number of the one that stands for it. Who comes first stands for those about it. */
export function gridCluster(points: readonly (readonly [lon: number, lat: number])[], zoom: number): Int32Array {
  const placed = points.map(([lon, lat]) => toWorldPixels(lon, lat, zoom));
  const cells = new Map<number, number[]>();
  const heads = new Int32Array(points.length);
  for (const [i, [x, y]] of placed.entries()) {
    const column = Math.floor(x / JOIN_PX);
    const row = Math.floor(y / JOIN_PX);
    let [nearest, least] = [i, JOIN_PX];
    for (let r = row - 1; r <= row + 1; r += 1) {
      for (let c = column - 1; c <= column + 1; c += 1) {
        for (const head of cells.get(r * ROW + c) ?? []) {
          const [hx, hy] = placed[head] as readonly [number, number];
          const apart = Math.hypot(hx - x, hy - y);
          if (apart < least) [nearest, least] = [head, apart];
        }
      }
    }
    heads[i] = nearest;
    if (nearest !== i) continue;
    const key = row * ROW + column;
    const cell = cells.get(key);
    if (cell) cell.push(i);
    else cells.set(key, [i]);
  }
  return heads;
}

export interface Separation {
  readonly zoom: number;
  /** Two of them lie at one place: no zoom parts them. */
  readonly coincident: boolean;
}

/** When the closest two can be told apart; null for a single point. */
export function separationZoom(
  points: readonly (readonly [lon: number, lat: number])[],
  zoom: number,
): Separation | null {
  if (points.length < 2) return null;
  const placed = points.map(([lon, lat]) => toWorldPixels(lon, lat, zoom)).sort(([a], [b]) => a - b);
  let closest = Number.POSITIVE_INFINITY;
  for (const [i, [x, y]] of placed.entries()) {
    for (let j = i - 1; j >= 0; j -= 1) {
      const [otherX, otherY] = placed[j] as readonly [number, number];
      if (x - otherX >= closest) break;
      closest = Math.min(closest, Math.hypot(x - otherX, y - otherY));
    }
  }
  if (closest === 0) return { zoom: MARK_ZOOMS.marksMax, coincident: true };
  return { zoom: Math.min(MARK_ZOOMS.marksMax, zoom + Math.log2(PART_PX / closest)), coincident: false };
}
