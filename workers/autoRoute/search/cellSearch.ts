// Best-first search for the cheapest way over the cells of a grid.
import type { Pause } from "../../../src/compute/workSteps.ts";
import { type CellPoint, corridorKey } from "./cellWalk.ts";
import type { RouteGrid } from "./routeGrid.ts";
import { SearchNodes } from "./searchNodes.ts";

/** Cells that one search may meet. */
const NODES_MAX = 4_000_000;
const NODES_PER_PAUSE = 512;

export interface Cell {
  readonly column: number;
  readonly row: number;
}

export const cellAt = ({ x, y }: CellPoint): Cell => ({ column: Math.floor(x), row: Math.floor(y) });

export const centreOf = ({ column, row }: Cell): CellPoint => ({ x: column + 0.5, y: row + 0.5 });

/** The cells around one, clockwise from the north. Odd ones are diagonals, and lie between their neighbours here. */
export const STEP_X = [0, 1, 1, 1, 0, -1, -1, -1] as const;
export const STEP_Y = [-1, -1, 0, 1, 1, 1, 0, -1] as const;

const DIAGONAL = Math.SQRT2 - 1;

/** The centres of the cells on the way, both ends included; null where there is none. */
export async function searchCells(
  grid: RouteGrid,
  from: Cell,
  to: Cell,
  pause: Pause,
): Promise<readonly CellPoint[] | null> {
  const nodes = new SearchNodes();
  const { open } = nodes;
  const columns: number[] = [];
  const rows: number[] = [];
  /** No way is shorter than along rows, columns and diagonals. */
  const leastOn = (column: number, row: number): number => {
    const dx = Math.abs(column - to.column);
    const dy = Math.abs(row - to.row);
    return Math.max(dx, dy) + DIAGONAL * Math.min(dx, dy);
  };
  const meet = (column: number, row: number, cost: number, parent: number): void => {
    const id = corridorKey(column, row);
    let slot = nodes.find(id);
    if (slot < 0) {
      slot = nodes.add(id, cost, parent);
      columns.push(column);
      rows.push(row);
    } else if (nodes.closed[slot] === 0 && cost < (nodes.cost[slot] as number)) {
      nodes.cost[slot] = cost;
      nodes.parent[slot] = parent;
    } else return;
    open.push(cost + leastOn(column, row), slot);
  };
  const isOpen = new Uint8Array(8);
  /** May be run again after a block of depths was built. */
  const goOn = (slot: number): void => {
    const column = columns[slot] as number;
    const row = rows[slot] as number;
    for (let i = 0; i < 8; i++) {
      isOpen[i] = grid.isOpen(column + (STEP_X[i] as number), row + (STEP_Y[i] as number)) ? 1 : 0;
    }
    const price = grid.price(column, row);
    const cost = nodes.cost[slot] as number;
    for (let i = 0; i < 8; i++) {
      const isDiagonal = i % 2 === 1;
      // A boat has a width: both cells beside a corner must be open.
      if (isOpen[i] === 0 || (isDiagonal && (isOpen[i - 1] === 0 || isOpen[(i + 1) % 8] === 0))) continue;
      const [dx, dy] = [STEP_X[i] as number, STEP_Y[i] as number];
      const x = column + dx;
      const y = row + dy;
      const each = (price * grid.flow(column, row, dx, dy) + grid.price(x, y) * grid.flow(x, y, dx, dy)) / 2;
      meet(x, y, cost + each * (isDiagonal ? Math.SQRT2 : 1), slot);
    }
  };

  if (!(await grid.depths.whole(() => grid.isOpen(from.column, from.row) && grid.isOpen(to.column, to.row))))
    return null;
  meet(from.column, from.row, 0, -1);
  const goal = corridorKey(to.column, to.row);
  for (let met = 1; open.length > 0 && nodes.size < NODES_MAX; met++) {
    if (met % NODES_PER_PAUSE === 0) await pause();
    const [, slot] = open.pop();
    if (nodes.closed[slot] === 1) continue;
    if (nodes.ids[slot] === goal) return wayTo(slot);
    try {
      goOn(slot);
    } catch (error) {
      await grid.depths.loadMissing(error);
      await grid.depths.whole(() => goOn(slot));
    }
    nodes.closed[slot] = 1;
  }
  return null;

  function wayTo(end: number): readonly CellPoint[] {
    const way: CellPoint[] = [];
    for (let at = end; at >= 0; at = nodes.parent[at] as number) {
      way.push(centreOf({ column: columns[at] as number, row: rows[at] as number }));
    }
    return way.reverse();
  }
}
