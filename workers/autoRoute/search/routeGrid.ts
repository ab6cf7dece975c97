// The cells of one zoom as a search sees them: how deep they are, which are closed, and what a line through them costs.
import type { ShorePrices } from "../avoid/shorePrices.ts";
import type { TrafficPrices } from "../avoid/trafficLanes.ts";
import type { CellBox, RouteDepths } from "../depth/routeDepths.ts";
import type { CellScale } from "./cellScale.ts";
import { type CellPoint, type Corridor, cellsAlong, corridorKey, walkCells } from "./cellWalk.ts";

export interface LineCost {
  /** Length in cells, times what each costs. */
  readonly cost: number;
  /** The least depth on it. */
  readonly min: number;
}

/** Around a way that was found on coarser cells. */
export interface CoarseCorridor {
  readonly corridor: Corridor;
  /** Cells to a coarse cell's side. */
  readonly ratio: number;
}

export interface RouteGridOptions {
  readonly scale: CellScale;
  readonly depths: RouteDepths;
  readonly prices: ShorePrices;
  /** Null where no traffic scheme is charted. */
  readonly traffic: TrafficPrices | null;
  /** Cells too close to an obstacle, by `corridorKey`. */
  readonly blocked: ReadonlySet<number>;
  /** Where the search stays. */
  readonly box: CellBox;
  /** Metres that the boat needs at low water. */
  readonly keel: number;
  /** The least depth that a search accepts: below the keel where shallows may be crossed. */
  readonly gate: number;
  /** What a cell shallower than the keel costs, beside one that is deep enough. */
  readonly shallowPrice: number;
  readonly within?: CoarseCorridor | null;
  /** Only cells for which it holds. */
  readonly only?: ((column: number, row: number) => boolean) | undefined;
}

export class RouteGrid {
  readonly options: RouteGridOptions;
  readonly keel: number;
  readonly gate: number;
  readonly scale: CellScale;
  readonly depths: RouteDepths;

  constructor(options: RouteGridOptions) {
    this.options = options;
    this.keel = options.keel;
    this.gate = options.gate;
    this.scale = options.scale;
    this.depths = options.depths;
  }

  with(changes: Partial<RouteGridOptions>): RouteGrid {
    return new RouteGrid({ ...this.options, ...changes });
  }

  /** As charted. */
  chart(column: number, row: number): number {
    return this.depths.at(this.scale.z, column, row);
  }

  /** Not a number for a cell that is closed, whatever its depth. */
  at(column: number, row: number): number {
    const { box, within, blocked, only } = this.options;
    if (column < box.x0 || row < box.y0 || column >= box.x1 || row >= box.y1) return Number.NaN;
    if (within) {
      const { corridor, ratio } = within;
      if (!corridor.slots.has(corridorKey(Math.floor(column / ratio), Math.floor(row / ratio)))) return Number.NaN;
    }
    if (blocked.size > 0 && blocked.has(corridorKey(column, row))) return Number.NaN;
    if (only && !only(column, row)) return Number.NaN;
    return this.chart(column, row);
  }

  isOpen(column: number, row: number): boolean {
    return this.at(column, row) >= this.gate;
  }

  /** What the cell costs for its length, whichever way. */
  price(column: number, row: number): number {
    const { prices, shallowPrice } = this.options;
    const price = prices.at(column, row);
    return shallowPrice > 1 && this.chart(column, row) < this.keel ? price * shallowPrice : price;
  }

  /** How much more it costs to go that way through the cell. */
  flow(column: number, row: number, dx: number, dy: number): number {
    const { traffic } = this.options;
    return traffic ? traffic.at(column, row, dx, dy) : 1;
  }

  /** Null where the line crosses a closed cell. */
  line(from: CellPoint, to: CellPoint): LineCost | null {
    let min = Number.POSITIVE_INFINITY;
    const isPassable = (column: number, row: number): boolean => {
      const depth = this.at(column, row);
      if (!(depth >= this.gate)) return false;
      if (depth < min) min = depth;
      return true;
    };
    if (!walkCells(from, to, isPassable)) return null;
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    const length = Math.hypot(dx, dy);
    let cost = 0;
    cellsAlong(from, to, (column, row, enters, leaves) => {
      cost += (leaves - enters) * length * this.price(column, row) * this.flow(column, row, dx, dy);
    });
    return { cost, min };
  }
}
