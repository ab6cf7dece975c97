// All that the chart worker does for the page: frames of the depth chart, and masks of what is known.
import type { ChartFrameRequest, ChartWorkerMessage } from "../../src/chart/chartMessages.ts";
import { keepSpareArrays, letBuffersGo } from "../../src/chart/depth/spareArrays.ts";
import type { BandPainter } from "../../src/chart/paint/bandPainter.ts";
import { DataShiftMemo } from "../../src/chart/shift/dataShift.ts";
import { work } from "../../src/chart/work.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import type { WorkedLand } from "../land/coastTileMemo.ts";
import { REHEARSES } from "../run/rehearses.ts";
import { collectGarbage, memoryShort } from "../run/releaseMemory.ts";
import { BuildLog } from "./build/buildLog.ts";
import type { BuildHooks, ChartMemory, Post } from "./build/frameBuild.ts";
import { earlyChartRead } from "./build/framePlanning.ts";
import { firstSeq, KeptFrames } from "./build/keptFrames.ts";
import { ChartFrameJobs } from "./chartFrameJobs.ts";
import { scheduleChartFrames } from "./frameSchedule.ts";
import type { ChartGates } from "./gateHold.ts";
import { Rehearsal } from "./rehearsal.ts";

const MIB = 2 ** 20;
/** Two sets of mosaics of a large screen. */
const SPARE_SHARE = 4;

/** Bytes of decoded tiles that may be kept, by how much room the device has: 4 and more is plenty. */
export const chartDataBudget = (room = 4): number => Math.round(Math.min(48, 12 * room) * MIB);

export interface ChartServiceOptions {
  readonly post: Post;
  readonly land: WorkedLand;
  readonly gates: ChartGates;
  readonly render: BandPainter;
  /**
   * The cacheBytes come from chartDataBudget: 24 MiB for a room of 2, and 48 MiB from 4 up.
   */
  readonly openClient: (port: MessagePort, cacheBytes: number) => ChartDataClient;
  /**
   * When left out, watchers are accepted and never called.
   */
  readonly onOnline?: BuildHooks["onOnline"];
  /** 0 to 1. */
  readonly random?: () => number;
}

/**
 * Sorts the page's messages in take() and hands them to the jobs, the gates or the rehearsal. A
 * frame request goes through the schedule to the jobs, which share one memory, and after the frame
 * the rehearsal may go on. Requests may come before the data port: they wait for the client.
 */
export class ChartService {
  private readonly options: ChartServiceOptions;
  private readonly memory: ChartMemory;
  private readonly jobs: ChartFrameJobs;
  private readonly rehearsal: Rehearsal;
  private readonly schedule: (request: ChartFrameRequest) => void;
  private client: Promise<ChartDataClient>;
  private giveClient: (client: ChartDataClient) => void = () => undefined;

  constructor(options: ChartServiceOptions) {
    const { post, land, gates, render, onOnline = () => () => undefined, random = Math.random } = options;
    this.options = options;
    this.client = new Promise((resolve) => {
      this.giveClient = resolve;
    });
    this.memory = {
      land,
      kept: new KeptFrames(firstSeq(random())),
      shift: new DataShiftMemo(firstSeq(random())),
      pictured: new DataShiftMemo(0),
      log: new BuildLog(land.memo),
      builds: new Set(),
    };
    // Looked up at each call, since a later port puts another client in place.
    const client = () => this.client;
    // The callback reads jobs, which the next line sets, so Rehearsal must not call it from its
    // constructor.
    this.rehearsal = new Rehearsal(() => !this.jobs.busy, render);
    this.jobs = new ChartFrameJobs({ client, post, memory: this.memory, gates, render, onOnline });
    this.schedule = scheduleChartFrames(async (request) => {
      await this.jobs.runChartFrame(request);
      // Only a picture's style is passed on, as it starts the rehearsal of the painters. After
      // other frames just the steps that are left go on.
      this.rehearsal.goOnLater(request.want === "image" ? request.style : undefined);
    });
  }

  take(message: ChartWorkerMessage<MessagePort>): void {
    const { post, gates } = this.options;
    switch (message.type) {
      case "chart-data-port":
        this.joinData(message.port, chartDataBudget(message.room));
        break;
      case "relief-gate-port":
        gates.join(message.port);
        break;
      case "chart-frame":
        this.schedule(message);
        break;
      case "chart-frame-cancel":
        this.jobs.cancel(message.id);
        break;
      case "chart-ping":
        post({ type: "chart-pong", id: message.id });
        break;
      case "chart-early":
        // This only reads ahead, so a failure is dropped without an answer.
        void this.client.then((client) => earlyChartRead(client, message.cam)).catch(() => undefined);
        break;
      case "chart-spent":
        letBuffersGo(message.buffers);
        break;
      case "debug-mem":
        void this.tellMemory(message.id);
        break;
      case "memory-short":
        this.memoryShort();
        break;
      case "collect-garbage":
        collectGarbage();
        break;
      // A page of another build may ask for more.
    }
  }

  private joinData(port: MessagePort, cacheBytes: number): void {
    const client = this.options.openClient(port, cacheBytes);
    // With the full budget of 48 MiB this is 4 * 48 = 192 MiB.
    keepSpareArrays(SPARE_SHARE * cacheBytes);
    // Settles the promise that requests before the first port are waiting on. At a second port it
    // is settled already and this does nothing; later calls get the new client from the promise
    // set below.
    this.giveClient(client);
    this.client = Promise.resolve(client);
    if (REHEARSES) void this.rehearsal.begin(client).catch(() => undefined);
  }

  private memoryShort(): void {
    const { busy } = this.jobs;
    this.rehearsal.end();
    // Frames under way may still build on the kept pictures and mosaics, so these go only when no
    // job is busy.
    if (!busy) {
      this.memory.kept.forget();
      this.memory.shift.reset();
      this.memory.pictured.reset();
    }
    // This calls the imported function, not the method itself.
    memoryShort(busy);
  }

  private async tellMemory(id: number): Promise<void> {
    // Waits for the first data port. If the client or its stats fail, the page still gets an
    // answer to its id, with empty stats.
    const stats = await this.client
      .then((client) => ({ ...client.stats(), ...chartWorkerStats(this.memory), ...workDone() }))
      .catch(() => ({}));
    this.options.post({ type: "debug-mem", id, stats });
  }
}

/**
 * A count named built becomes work.built, which keeps it apart from the other stats.
 */
const workDone = () => Object.fromEntries(Object.entries(work).map(([name, count]) => [`work.${name}`, count]));

/** Frames that are being built, and the tiles that they hold. */
export function chartWorkerStats({ builds }: Pick<ChartMemory, "builds">): Readonly<Record<string, number>> {
  // A set, so that an array held by two builds is weighed once: 65,536 bytes in both make 2 tiles
  // but 65,536 tileBytes.
  const arrays = new Set<ArrayBufferView>();
  let tiles = 0;
  for (const build of builds) {
    for (const value of [...build.tiles.values.values(), ...build.standIns.coarser.values()]) {
      tiles += 1;
      // Values that are not arrays count as tiles without bytes.
      if (typeof value === "object") arrays.add(value);
    }
  }
  const tileBytes = [...arrays].reduce((sum, { byteLength }) => sum + byteLength, 0);
  return { "streams.streams": builds.size, "streams.tiles": tiles, "streams.tileBytes": tileBytes };
}
