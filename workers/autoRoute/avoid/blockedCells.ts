// The cells of one zoom that lie too close to an obstacle.
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { Ring } from "../../../src/rings.ts";
import type { CellBox } from "../depth/routeDepths.ts";
import type { CellScale } from "../search/cellScale.ts";
import { type CellPoint, corridorKey } from "../search/cellWalk.ts";
import type { RouteObstacle } from "./routeObstacles.ts";

/** Larger cells would close every passage: the finer search meets the obstacle. */
export const COARSEST_CELL_M = 60;
/** So near a stop only the obstacle itself is closed: a berth lies beside its pier. */
const STOP_M = 50;
/** Kept from a structure beyond half the beam. */
const STRUCTURE_MARGIN_M = 5;
/** An edge is walked in pieces of so many cells: the box of a long one would hold half the chart. */
const PIECE = 16;

export interface BlockedCellsOptions {
  readonly scale: CellScale;
  readonly box: CellBox;
  readonly stops: readonly LatLon[];
  readonly halfBeamM: number;
}

/** By `corridorKey`. */
export function blockedCells(
  obstacles: readonly RouteObstacle[],
  { scale, box, stops, halfBeamM }: BlockedCellsOptions,
): ReadonlySet<number> {
  const blocked = new Set<number>();
  const cellM = scale.cellM((box.y0 + box.y1) / 2);
  if (cellM > COARSEST_CELL_M) return blocked;
  for (const { rings, lines, bufferM, hazardClearanceM } of obstacles) {
    const clearanceM = hazardClearanceM ?? halfBeamM + STRUCTURE_MARGIN_M;
    const reach = (clearanceM + bufferM) / cellM + 0.5;
    const bare = bufferM / cellM + 0.5;
    const block = (column: number, row: number, away: number) => {
      if (away <= bare || (away <= reach && !isNearStop(column, row))) blocked.add(corridorKey(column, row));
    };
    for (const edge of [...rings.map(closed), ...lines]) {
      const points = edge.map(([lon, lat]) => scale.cellOf({ lon, lat }));
      for (let i = 1; i < points.length; i++) {
        blockAlong(points[i - 1] as CellPoint, points[i] as CellPoint, reach, box, block);
      }
    }
  }
  return blocked;

  function isNearStop(column: number, row: number): boolean {
    const at = scale.placeOf({ x: column + 0.5, y: row + 0.5 });
    return stops.some((stop) => distanceM(stop, at) <= STOP_M);
  }
}

const closed = (ring: Ring): Ring => [...ring, ...ring.slice(0, 1)];

function blockAlong(
  from: CellPoint,
  to: CellPoint,
  reach: number,
  box: CellBox,
  block: (column: number, row: number, away: number) => void,
): void {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const pieces = Math.max(1, Math.ceil(Math.hypot(dx, dy) / PIECE));
  for (let piece = 0; piece < pieces; piece++) {
    const a = { x: from.x + (dx * piece) / pieces, y: from.y + (dy * piece) / pieces };
    const b = { x: a.x + dx / pieces, y: a.y + dy / pieces };
    const x0 = Math.max(box.x0, Math.floor(Math.min(a.x, b.x) - reach));
    const x1 = Math.min(box.x1 - 1, Math.floor(Math.max(a.x, b.x) + reach));
    const y0 = Math.max(box.y0, Math.floor(Math.min(a.y, b.y) - reach));
    const y1 = Math.min(box.y1 - 1, Math.floor(Math.max(a.y, b.y) + reach));
    for (let row = y0; row <= y1; row++) {
      for (let column = x0; column <= x1; column++) {
        const away = distanceTo(a, b, column + 0.5, row + 0.5);
        if (away <= reach) block(column, row, away);
      }
    }
  }
}

/** From a point to a piece of a line, in cells. */
function distanceTo(a: CellPoint, b: CellPoint, x: number, y: number): number {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length2 = dx * dx + dy * dy;
  const along = length2 === 0 ? 0 : Math.min(1, Math.max(0, ((x - a.x) * dx + (y - a.y) * dy) / length2));
  return Math.hypot(a.x + along * dx - x, a.y + along * dy - y);
}
