// Answers one relief tile: its coverage at coarse zooms, and else each plate of strokes as soon as it is there.
import type { ChartFrameRequest, ReliefAnswer } from "../../src/chart/chartMessages.ts";
import { packPlate } from "../../src/chart/hachure/packPlate.ts";
import { TRACER_VERSION } from "../../src/chart/hachure/pencil.ts";
import { type Plate, plateKey } from "../../src/chart/hachure/plate.ts";
import { blocksNeeded, fineSquare, type Place, platesOf, seaSquare } from "../../src/chart/hachure/plateGrid.ts";
import { LEVELS } from "../../src/chart/hachure/reliefGate.ts";
import type { ReliefTileSpec } from "../../src/chart/hachure/reliefTile.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { FieldTiles } from "./fieldTiles.ts";
import { windowReads } from "./fieldWindow.ts";
import type { LandOver } from "./land/landOver.ts";
import type { ReliefPlates, TracedGround } from "./reliefPlates.ts";

type Coverage = Uint8Array<ArrayBuffer>;

/**
 * What answerRelief reads from and reports to; the service passes it in, so tests can put plain
 * functions in its place.
 */
export interface ReliefSources {
  readonly plates: ReliefPlates;
  readonly reliefRoot: string;
  /** Coverage of a coarse tile, or undefined where there is none. */
  readonly level: (tile: ReliefTileSpec, signal: AbortSignal) => Promise<Coverage | undefined>;
  /** Plates that were made before, by their key. */
  readonly held: (
    version: string,
    wanted: readonly Place[],
    signal: AbortSignal,
  ) => Promise<ReadonlyMap<string, Plate>>;
  readonly made: (version: string, plate: Plate) => void;
  readonly land: (plates: readonly Place[], signal: AbortSignal) => Promise<LandOver>;
  /** Waits while the screen needs the processor. */
  readonly busy: () => Promise<void> | undefined;
}

export type PostRelief = (answer: ReliefAnswer, transfer?: Transferable[]) => void;

/**
 * Goes into the keys of plates and blocks, so a new manifest or a new tracer leaves the old ones
 * unfound.
 */
export const reliefVersion = (registry: BathyRegistry): string => `${manifestVersion(registry)}.${TRACER_VERSION}`;

/**
 * A coarse tile ends with a single answer that carries its coverage. A finer one posts a message
 * for each plate the page lacks, first those made before and then new ones as they are finished,
 * and closes with a message of timings. Errors and aborts are thrown to the caller.
 */
export async function answerRelief(
  request: ChartFrameRequest,
  signal: AbortSignal,
  client: ChartDataClient,
  post: PostRelief,
  sources: ReliefSources,
): Promise<void> {
  const startedAt = performance.now();
  const { relief: tile, sentAt } = request;
  if (!tile) throw new Error("a relief request without its tile");
  // Wall clock, because performance.now() counts from a different start in each thread. A clock
  // that was set back would give a negative time, hence the floor of 0.
  const inbox = sentAt === undefined ? 0 : Math.max(0, Date.now() - sentAt);
  const since = (from: number) => Math.round(performance.now() - from);
  const registry = await client.manifest(signal);
  const version = reliefVersion(registry);
  const header = headerOf(request, version);

  if (tile.zr <= LEVELS.top) {
    // Null is posted too, so the page learns that there is no coverage and the request still ends.
    const cov = (await sources.level(tile, signal)) ?? null;
    signal.throwIfAborted();
    const total = since(startedAt);
    const answer = { ...header, reliefLevel: { cov }, cpuMs: total, reliefStages: { inbox, total, level: total } };
    post(answer, cov ? [cov.buffer] : []);
    return;
  }

  const { reliefHave: have } = request;
  // Plates of another version count as not had and are sent again. A list without a version is
  // taken to be of the current one.
  const isHad = new Set((have?.version ?? version) === version ? have?.plates : []);
  const wanted = platesOf(tile).filter(({ x, y }) => !isHad.has(plateKey(x, y)));
  // Begun before the lookup of held plates, so that both run at the same time; tell waits for the
  // result.
  const landOver = sources.land(wanted, signal);
  // It may fail while nobody waits for it yet.
  landOver.catch(() => undefined);
  const tell = async (plate: Plate) => {
    const over = await landOver;
    signal.throwIfAborted();
    const { hachures, lines } = over(plate);
    const { segs, cells, box } = packPlate(hachures, lines);
    post({ ...header, reliefPlate: { version, tx: plate.tx, ty: plate.ty, segs, cells, box } }, [segs.buffer]);
  };
  const held = await sources.held(version, wanted, signal);
  const preload = since(startedAt);
  for (const plate of held.values()) await tell(plate);

  const open = wanted.filter(({ x, y }) => !held.has(plateKey(x, y)));
  // The stages from reads onward, netWait aside, are filled in only when plates have to be made;
  // plan and netWait stay 0.
  const stages = { inbox, plan: 0, preload, preloadIdb: preload, netWait: 0, reads: 0, busyWait: 0, wait: 0, gen: 0 };
  if (open.length > 0) {
    const readsAt = performance.now();
    const tiles = new FieldTiles(client, signal);
    // Blocks that are still in memory need no field tiles, so their squares are left out of the
    // read.
    const blocks = blocksNeeded(open, (key) => sources.plates.hasBlock(version, key));
    const squares = blocks.flatMap((block) => [fineSquare(block), seaSquare(block)]);
    // Every tile is asked for before the first trace. The blocks later take their windows from
    // this same tiles object, through ground.
    await tiles.read(squares.flatMap((square) => windowReads(registry, sources.reliefRoot, square)));
    stages.reads = since(readsAt);
    const waitAt = performance.now();
    // The wait can be long, so the signal is looked at again before the costly part.
    await sources.busy();
    signal.throwIfAborted();
    stages.busyWait = since(waitAt);
    stages.wait = stages.busyWait;
    const madeAt = performance.now();
    const ground: TracedGround = { version, registry, reliefRoot: sources.reliefRoot, tiles, signal };
    await allEnded(
      open.map(async (place) => {
        // The plate is handed to made before tell, so it is passed on even if the land fails or
        // the request is called off meanwhile.
        const plate = await sources.plates.plate(ground, place);
        sources.made(version, plate);
        await tell(plate);
      }),
    );
    stages.gen = since(madeAt);
  }
  const total = since(startedAt);
  // Comes after the last plate and carries none. If a plate failed, allEnded has thrown and this
  // message is not sent.
  post({ ...header, cpuMs: stages.gen, reliefStages: { ...stages, total, raster: 0, generated: open.length } });
}

/** One plate that fails does not keep the others from the page. */
async function allEnded(works: readonly Promise<void>[]): Promise<void> {
  const ended = await Promise.allSettled(works);
  for (const end of ended) if (end.status === "rejected") throw end.reason;
}

/**
 * Fills the fields that a chart frame answer shares with relief; those about tiles and failures
 * are fixed at zero, false or empty.
 */
function headerOf({ id, cam, style, debug, readAhead }: ChartFrameRequest, version: string): ReliefAnswer {
  return {
    type: "chart-frame",
    want: "relief",
    id,
    cam,
    style,
    ...(debug && { debug }),
    ...(readAhead && { readAhead }),
    version,
    ext: 0,
    pending: 0,
    pendingOwn: 0,
    loadingOnScreen: false,
    failed: 0,
    failureReasons: {},
    unread: false,
    tiles: 0,
    olderTiles: false,
    unknownOnScreen: false,
    unknownMask: { block: 8, cols: 0, rows: 0, bits: new Uint8Array() },
    maskExt: 0,
  };
}
