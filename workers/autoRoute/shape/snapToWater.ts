// Moves a stop that lies ashore or in shallows to the nearest water that leads on to the open.

import type { Pause } from "../../../src/compute/workSteps.ts";
import { MinHeap } from "../../../src/data/minHeap.ts";
import { distanceM } from "../../../src/geo.ts";
import type { RoutePoint } from "../../../src/route/autoRouteMessages.ts";
import { type Cell, cellAt, centreOf, STEP_X, STEP_Y } from "../search/cellSearch.ts";
import { type CellPoint, corridorKey } from "../search/cellWalk.ts";
import type { RouteGrid } from "../search/routeGrid.ts";

/** No stop is moved farther. */
const REACH_M = 1500;
const CELLS_PER_PAUSE = 512;

export interface SnappedStop {
  readonly point: CellPoint;
  /** How far it was moved. */
  readonly hopM: number;
}

/** A leg has no way, for a reason that is told. */
export class NoWay extends Error {}

/** `openM`: so far from the stop its water must lead. */
export async function snapToWater(
  grid: RouteGrid,
  stop: RoutePoint,
  openM: number,
  pause: Pause,
): Promise<SnappedStop> {
  const { scale, depths, gate } = grid;
  const at = scale.cellOf(stop);
  const own = cellAt(at);
  const awayM = (cell: Cell) => distanceM(stop, scale.placeOf(centreOf(cell)));
  /** Cells whose water leads nowhere. */
  const ponds = new Set<number>();
  const isDeep = (column: number, row: number) => grid.at(column, row) >= gate;

  async function leadsOn(from: Cell): Promise<boolean> {
    const cells = [from];
    const seen = new Set([corridorKey(from.column, from.row)]);
    const open = new MinHeap();
    open.push(0, 0);
    for (let met = 1; open.length > 0; met++) {
      if (met % CELLS_PER_PAUSE === 0) await pause();
      const cell = cells[open.pop()[1]] as Cell;
      if (awayM(cell) >= openM) return true;
      const deep = await depths.whole(() =>
        Array.from(STEP_X, (dx, i) => isDeep(cell.column + dx, cell.row + (STEP_Y[i] as number))),
      );
      for (const [i, dx] of STEP_X.entries()) {
        if (!deep[i] || (i % 2 === 1 && !(deep[i - 1] && deep[(i + 1) % 8]))) continue;
        const next = { column: cell.column + dx, row: cell.row + (STEP_Y[i] as number) };
        const key = corridorKey(next.column, next.row);
        if (seen.has(key)) continue;
        seen.add(key);
        // The farthest first: open water is reached by the shortest way.
        open.push(-awayM(next), cells.push(next) - 1);
      }
    }
    for (const key of seen) ponds.add(key);
    return false;
  }

  if ((await depths.whole(() => isDeep(own.column, own.row))) && (await leadsOn(own))) return { point: at, hopM: 0 };
  const cellM = scale.cellM(own.row);
  for (;;) {
    const best = await depths.whole(() => nearest());
    if (!best) {
      throw new NoWay(`${stop.name || "stop"} has no connected navigable water within 1.5 km`);
    }
    if (await leadsOn(best)) return { point: centreOf(best), hopM: awayM(best) };
  }

  function nearest(): Cell | null {
    let best: Cell | null = null;
    let bestM = REACH_M;
    for (let ring = 0; (ring - 1) * cellM <= bestM; ring++) {
      for (const cell of ringAround(own, ring)) {
        if (ponds.has(corridorKey(cell.column, cell.row)) || !isDeep(cell.column, cell.row)) continue;
        const away = awayM(cell);
        if (away > bestM) continue;
        best = cell;
        bestM = away;
      }
    }
    return best;
  }
}

/** The square of cells that lie so many columns or rows away. */
export function* ringAround({ column, row }: Cell, ring: number): Generator<Cell> {
  if (ring === 0) {
    yield { column, row };
    return;
  }
  for (let i = -ring; i <= ring; i++) {
    yield { column: column + i, row: row - ring };
    yield { column: column + i, row: row + ring };
    if (Math.abs(i) === ring) continue;
    yield { column: column - ring, row: row + i };
    yield { column: column + ring, row: row + i };
  }
}
