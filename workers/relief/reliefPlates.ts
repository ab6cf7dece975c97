// Traces each block once, and keeps blocks and plates for whoever asks next.
import { cutPlate } from "../../src/chart/hachure/cutPlate.ts";
import { type Plate, plateBytes, plateKey } from "../../src/chart/hachure/plate.ts";
import {
  BLOCK_PX,
  BLOCK_ZOOM,
  BORDER_PX,
  blocksOf,
  fineSquare,
  type Place,
  priorBlocks,
  seaSquare,
} from "../../src/chart/hachure/plateGrid.ts";
import type { BlockResult } from "../../src/chart/hachure/traceBlock.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { type FieldTileReads, fieldWindow } from "./fieldWindow.ts";
import type { TraceBlocks } from "./reliefPool.ts";

/**
 * Applied to each cache on its own, so plates and blocks can together come to about 96 MiB.
 */
const KEPT_BYTES = 48 * 2 ** 20;
/** Points of neighbours farther out than this touch no line of a block. */
const PRIOR_REACH_PX = BORDER_PX + 8;
/**
 * Width of the whole world in block pixels, one full turn, by which priorPoints wraps offsets.
 */
const WORLD_PX = BLOCK_PX * 2 ** BLOCK_ZOOM;

/** What one request traces from. */
export interface TracedGround {
  /** Of the relief: what was made from one version is not used for another. */
  readonly version: string;
  readonly registry: BathyRegistry;
  readonly reliefRoot: string;
  readonly tiles: FieldTileReads;
  readonly signal: AbortSignal;
}

/**
 * A plate is cut from several blocks, and a block is traced only after its prior blocks, whose
 * lines it takes into account. Finished work sits in two caches and running work in two maps,
 * under the same "version|place" keys. So requests that overlap trace a common block once.
 */
export class ReliefPlates {
  private readonly trace: TraceBlocks;
  private readonly plates = new TileLru<Plate>(plateBytes);
  private readonly blocks = new TileLru<BlockResult>(({ line, seg }) => line.byteLength + seg.byteLength);
  private readonly making = new Map<string, Promise<Plate>>();
  private readonly tracing = new Map<string, Promise<BlockResult>>();

  constructor(trace: TraceBlocks) {
    this.trace = trace;
    whenMemoryShort(() => this.plates.clear(), true);
    whenMemoryShort(() => this.blocks.clear());
  }

  held(version: string, { x, y }: Place): Plate | undefined {
    return this.plates.touch(`${version}|${plateKey(x, y)}`);
  }

  keep(version: string, plate: Plate): void {
    this.plates.set(`${version}|${plateKey(plate.tx, plate.ty)}`, plate);
    this.plates.trim(KEPT_BYTES);
  }

  hasBlock(version: string, blockKey: string): boolean {
    return this.blocks.has(`${version}|${blockKey}`);
  }

  /** Shared by all who ask for it now. */
  async plate(ground: TracedGround, place: Place): Promise<Plate> {
    const held = this.held(ground.version, place);
    if (held) return held;
    // The work runs with the ground of whoever began it, its signal and tiles included; those who
    // join bring only their own signal.
    return shared(this.making, `${ground.version}|${plateKey(place.x, place.y)}`, ground.signal, async () => {
      const blocks = await Promise.all(blocksOf(place).map((block) => this.block(ground, block)));
      const plate = cutPlate(place, blocks);
      this.keep(ground.version, plate);
      return plate;
    });
  }

  private async block(ground: TracedGround, place: Place): Promise<BlockResult> {
    const key = `${ground.version}|${plateKey(place.x, place.y)}`;
    const held = this.blocks.touch(key);
    if (held) return held;
    return shared(this.tracing, key, ground.signal, async () => {
      // This calls itself for each prior block, so priorBlocks must never lead back to this place:
      // the two promises in the tracing map would wait for each other without end.
      const before = await Promise.all(priorBlocks(place).map((block) => this.block(ground, block)));
      ground.signal.throwIfAborted();
      const { registry, reliefRoot, tiles } = ground;
      const win = await fieldWindow(registry, reliefRoot, fineSquare(place), tiles);
      const sea = await fieldWindow(registry, reliefRoot, seaSquare(place), tiles);
      const job = { bx: place.x, by: place.y, win, sea, prior: priorPoints(place, before) };
      // The pool transfers the buffers of win, sea and prior to a worker, so job must not be read
      // after this call.
      const block = await this.trace(job, ground.signal);
      this.blocks.set(key, block);
      this.blocks.trim(KEPT_BYTES);
      return block;
    });
  }
}

/** Joins the work that runs for a key. When whoever began it was called off, the next one begins anew. */
async function shared<Value>(
  running: Map<string, Promise<Value>>,
  key: string,
  signal: AbortSignal,
  begin: () => Promise<Value>,
): Promise<Value> {
  // Several may wake here when the work they joined was called off. The first to find the key free
  // begins again and the rest join that, because nothing is awaited between the look and the set
  // below.
  for (;;) {
    const other = running.get(key);
    if (!other) break;
    try {
      return await other;
    } catch (error) {
      // A caller who was itself called off leaves with its own reason; any error other than an
      // abort goes to all who joined.
      signal.throwIfAborted();
      if (!(error instanceof DOMException && error.name === "AbortError")) throw error;
    }
  }
  const own = begin().finally(() => running.delete(key));
  // The finally callback runs in a later microtask, so even work that fails at once is removed
  // after this set, not before it.
  running.set(key, own);
  return own;
}

/** Moved into the block's own pixels. */
function priorPoints(place: Place, before: readonly BlockResult[]): Float32Array<ArrayBuffer> {
  const found: number[] = [];
  for (const { bx, by, line } of before) {
    let left = (bx - place.x) * BLOCK_PX;
    // Takes the short way round the date line. With n blocks around the world, place.x = 0 and bx
    // = n - 1, left is nearly WORLD_PX; the quotient rounds to 1 and left becomes -BLOCK_PX, the
    // neighbour to the west.
    left -= Math.round(left / WORLD_PX) * WORLD_PX;
    const top = (by - place.y) * BLOCK_PX;
    for (let i = 0; i < line.length; i += 2) {
      const x = (line[i] as number) + left;
      const y = (line[i + 1] as number) + top;
      const isNear = Math.min(x, y) > -PRIOR_REACH_PX && Math.max(x, y) < BLOCK_PX + PRIOR_REACH_PX;
      if (isNear) found.push(x, y);
    }
  }
  return Float32Array.from(found);
}
