// How deep the water is at low water in each cell of a search: blocks of the charts, built when they are first needed.
import { letArraysGo } from "../../../src/chart/depth/spareArrays.ts";
import type { EncFrame } from "../../../src/chart/frame/framePlan.ts";
import { planGrid } from "../../../src/compute/depthWindow/gridPlan.ts";
import { depthBelowDatum } from "../../../src/compute/tideDatum.ts";
import type { Pause } from "../../../src/compute/workSteps.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { tileBoundsAt } from "../../../src/geo.ts";
import { type ReadTilePixels, readGridLayer } from "../../compute/gridLayer.ts";
import { routeCounts } from "../routeCounts.ts";

/** Cells to a block's side: a block is a tile of its zoom. */
const SIDE = 256;
/** Kept from one request to the next. */
const BLOCKS_KEPT = 64;
/** One search holds no more: 128 MiB. */
const BLOCKS_MAX = 512;

/** Metres for each cell, row by row: -infinity on land, not a number where nothing is known. */
type Block = Float32Array;

/** Whole blocks, the oldest first. They hold for one release and one level of the water. */
export type DepthBlocks = Map<string, Block>;

/** A search came to a cell whose block was not built yet. */
export class NotLoaded extends Error {
  readonly z: number;
  readonly column: number;
  readonly row: number;

  constructor(z: number, column: number, row: number) {
    super(`depths not loaded at ${z}/${column}/${row}`);
    this.z = z;
    this.column = column;
    this.row = row;
  }
}

/** A search would need more of the chart than there is room for. */
export class TooWide extends Error {}

export interface CellBox {
  readonly x0: number;
  readonly y0: number;
  /** Not included. */
  readonly x1: number;
  readonly y1: number;
}

export interface RouteDepthsOptions {
  readonly registry: BathyRegistry;
  readonly readTile: ReadTilePixels;
  /** How far mean water stands above the datum, which official depths are brought from. */
  readonly datum: EncFrame;
  /** The user's correction, metres. */
  readonly waterLevel: number;
  readonly blocks: DepthBlocks;
  readonly signal: AbortSignal;
  readonly pause: Pause;
}

export class RouteDepths {
  private readonly options: RouteDepthsOptions;
  /** Some of their tiles could not be read: they serve this request alone. */
  private readonly holed: DepthBlocks = new Map();
  private readonly building = new Map<string, Promise<void>>();
  /** Tiles that could not be read. */
  failedTiles = 0;
  // Searches stay in one block for long.
  private lastZ = -1;
  private lastX = 0;
  private lastY = 0;
  private last: Block = new Float32Array(0);

  constructor(options: RouteDepthsOptions) {
    this.options = options;
  }

  /** Throws `NotLoaded` where the block is to be built first. */
  at(z: number, column: number, row: number): number {
    // A column of the finest zoom keeps within 31 bits.
    const x = column >> 8;
    const y = row >> 8;
    if (z !== this.lastZ || x !== this.lastX || y !== this.lastY) {
      if (y < 0 || y >= 2 ** z) return Number.NaN;
      const key = keyOf(z, x, y);
      const block = this.options.blocks.get(key) ?? this.holed.get(key);
      if (!block) throw new NotLoaded(z, column, row);
      this.last = block;
      this.lastZ = z;
      this.lastX = x;
      this.lastY = y;
    }
    return this.last[(row & 255) * SIDE + (column & 255)] as number;
  }

  /** Builds every block that meets the box, all at once. */
  async load(z: number, { x0, y0, x1, y1 }: CellBox): Promise<void> {
    const { signal, blocks } = this.options;
    signal.throwIfAborted();
    const loads: Promise<void>[] = [];
    for (let y = Math.max(0, y0 >> 8); y <= Math.min(2 ** z - 1, (y1 - 1) >> 8); y++) {
      for (let x = x0 >> 8; x <= (x1 - 1) >> 8; x++) {
        const key = keyOf(z, x, y);
        if (blocks.has(key) || this.holed.has(key)) continue;
        let load = this.building.get(key);
        if (!load) {
          if (blocks.size + this.holed.size + this.building.size >= BLOCKS_MAX) throw new TooWide();
          load = this.build(key, z, wrapTileX(x, z), y).finally(() => this.building.delete(key));
          this.building.set(key, load);
        }
        loads.push(load);
      }
    }
    await Promise.all(loads);
  }

  /** Runs work that asks for depths, and builds what it lacks. The work begins anew each time. */
  async whole<Result>(work: () => Result): Promise<Result> {
    for (;;) {
      try {
        return work();
      } catch (error) {
        await this.loadMissing(error);
      }
    }
  }

  /** Throws on what is another error. */
  async loadMissing(error: unknown): Promise<void> {
    if (!(error instanceof NotLoaded)) throw error;
    const { z, column, row } = error;
    await this.load(z, { x0: column, y0: row, x1: column + 1, y1: row + 1 });
  }

  /** Between two searches: lets the oldest blocks go. */
  trim(): void {
    const { blocks } = this.options;
    for (const key of blocks.keys()) {
      if (blocks.size <= BLOCKS_KEPT) break;
      blocks.delete(key);
      routeCounts["route.sampleBlocksEvicted"] += 1;
    }
    this.lastZ = -1;
  }

  private async build(key: string, z: number, x: number, y: number): Promise<void> {
    const { registry, readTile, datum, waterLevel, blocks, signal, pause } = this.options;
    const plan = planGrid(registry, { bbox: tileBoundsAt(z, x, y), width: SIDE, height: SIDE }, datum);
    const read = await readGridLayer(registry, plan, "depth", readTile, { signal, pause });
    signal.throwIfAborted();
    // The arrays of a reading are larger than they need be, and are wanted for the next one.
    const depths = new Float32Array(SIDE * SIDE);
    for (let i = 0; i < depths.length; i++) {
      const elevation = read.values[i] as number;
      depths[i] = elevation >= 0 ? Number.NEGATIVE_INFINITY : depthBelowDatum(elevation, datum, waterLevel);
    }
    letArraysGo([read.values, ...read.mosaics, ...(read.sourceMosaics ?? [])]);
    this.failedTiles += read.failedTiles;
    (read.failedTiles > 0 ? this.holed : blocks).set(key, depths);
    routeCounts["route.blocksLoaded"] += 1;
    routeCounts["route.tileFailures"] += read.failedTiles;
    if (read.failedTiles === 0) routeCounts["route.sampleBlocksNew"] += 1;
  }
}

const keyOf = (z: number, x: number, y: number): string => `${z}/${x}/${y}`;
