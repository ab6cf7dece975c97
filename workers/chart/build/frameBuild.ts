// What the stages of one frame build share.
import type { ChartFrameRequest, ChartStageMs, ChartWorkerAnswer } from "../../../src/chart/chartMessages.ts";
import type { BandPainter } from "../../../src/chart/paint/bandPainter.ts";
import type { DataShiftMemo } from "../../../src/chart/shift/dataShift.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { ChartDataClient } from "../../chartData/chartDataClient.ts";
import type { WorkedLand } from "../../land/coastTileMemo.ts";
import type { BuildLog } from "./buildLog.ts";
import type { RequestPlan } from "./framePlanning.ts";
import type { FrameTiles } from "./frameTiles.ts";
import type { KeptFrames } from "./keptFrames.ts";
import type { LandReadAhead } from "./landReadAhead.ts";
import type { StandInTiles } from "./standInTiles.ts";
import type { Wake } from "./wake.ts";

export type Post = (message: ChartWorkerAnswer, transfer?: Transferable[]) => void;

/** What a worker keeps from one frame to the next. */
export interface ChartMemory {
  readonly land: WorkedLand;
  readonly kept: KeptFrames;
  readonly shift: DataShiftMemo;
  /** What the last picture of the view was painted from. */
  readonly pictured: DataShiftMemo;
  readonly log: BuildLog;
  /** The builds that run. */
  readonly builds: Set<Pick<FrameBuild, "tiles" | "standIns">>;
}

/** How a build stands to the others of its worker. */
export interface BuildHooks {
  /** Its answers still count. */
  live(): boolean;
  /** What it has begun to paint is still wanted. */
  finish(): boolean;
  /** All its reads have been asked for. */
  issued(): void;
  /** Whether it has reads in flight. */
  reading(busy: boolean): void;
  /** Resolve once pictures on the screen leave it the processor, and the network. */
  busy(): Promise<void> | undefined;
  netBusy(): Promise<void> | undefined;
  /** The network is there again. Gives a function that ends it. */
  onOnline(watcher: () => void): () => void;
  noFrameYet(): void;
  readsLanded(): void;
  /** The first whole frame is out. */
  drawn(): void;
  readonly render: BandPainter;
}

export interface FrameBuild {
  readonly request: ChartFrameRequest;
  readonly registry: BathyRegistry;
  readonly plan: RequestPlan;
  readonly client: ChartDataClient;
  readonly signal: AbortSignal;
  readonly post: Post;
  readonly memory: ChartMemory;
  readonly hooks: BuildHooks;
  readonly wake: Wake;
  readonly tiles: FrameTiles;
  readonly standIns: StandInTiles;
  readonly land: LandReadAhead;
  readonly startedAt: number;
  readonly stages: ChartStageMs;
}
