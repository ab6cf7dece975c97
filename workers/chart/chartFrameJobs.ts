// The requests that run: which one follows which, and when an older one is called off.
import type { ChartFrameError, ChartFrameRequest, ChartWant } from "../../src/chart/chartMessages.ts";
import type { BandPainter } from "../../src/chart/paint/bandPainter.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { buildChartFrame } from "./build/buildChartFrame.ts";
import type { BuildHooks, ChartMemory, Post } from "./build/frameBuild.ts";
import { isOnScreen, isPicture } from "./build/framePlanning.ts";
import type { ChartGates } from "./gateHold.ts";

/** One running request. */
interface FrameJob {
  readonly request: ChartFrameRequest;
  readonly control: AbortController;
  readonly startedAt: number;
  endedAt?: number;
  /** A newer request took its place. */
  superseded: boolean;
  /** Its answers are not wanted any more. */
  drop: boolean;
  /** Its reads have been asked for. */
  issued: boolean;
  /** Older jobs that are called off once this one has asked for its reads: those that both need go on. */
  owed: AbortController[];
  /** The superseded job whose picture may still come before this one's. */
  pred?: FrameJob;
}

export interface JobPorts {
  /** Resolves once the worker can read chart tiles. */
  client(): Promise<ChartDataClient>;
  readonly post: Post;
  readonly memory: ChartMemory;
  readonly gates: ChartGates;
  readonly render: BandPainter;
  readonly onOnline: BuildHooks["onOnline"];
}

/** A pan keeps the picture that is being painted, for most of it stays in view; anything else makes it wrong. */
export function keepsSupersededOutput(older: ChartFrameRequest, newer: ChartFrameRequest): boolean {
  // A changed longitude at the same zoom gives true. A changed zoom gives false, and so does an
  // unchanged camera, where the newer request must differ in something else.
  const [a, b] = [older.cam, newer.cam];
  const moved = (["lon", "lat", "bearing", "width", "height", "cssWidth", "cssHeight", "dpr"] as const).some(
    (field) => a[field] !== b[field],
  );
  return older.want === newer.want && a.zoom === b.zoom && moved;
}

export function frameErrorAnswer({ id, want, readAhead, debug }: ChartFrameRequest, error: unknown): ChartFrameError {
  const message = errorMessage(error);
  return { type: "chart-frame-error", id, want, ...(readAhead && { readAhead }), ...(debug && { debug }), message };
}

/**
 * A new request supersedes the running one of its kind, which is then either dropped or left to
 * deliver its picture. Its abort is often put off: the newer job owes it, and pays once its own
 * reads are asked for or it ends.
 */
export class ChartFrameJobs {
  private readonly ports: JobPorts;
  /** The newest of each kind. */
  private readonly current = new Map<ChartWant, FrameJob>();
  /**
   * By request id, and for "paper" alone: cancel does nothing for other kinds.
   */
  private readonly cancellable = new Map<number, FrameJob>();

  constructor(ports: JobPorts) {
    this.ports = ports;
  }

  get busy(): boolean {
    return this.current.size + this.cancellable.size > 0;
  }

  cancel(id: number): void {
    this.cancellable.get(id)?.control.abort();
  }

  /** Resolves when the request has ended, whichever way. */
  async runChartFrame(request: ChartFrameRequest): Promise<void> {
    const { want, debug, id } = request;
    const { gates, post } = this.ports;
    // Counted before this job joins them, so it does not count itself.
    const rivals = this.cancellable.size;
    const control = new AbortController();
    const startedAt = performance.now();
    const job: FrameJob = { request, control, startedAt, superseded: false, drop: false, issued: false, owed: [] };
    if (want === "paper") this.cancellable.set(id, job);
    // A debug request neither supersedes others nor can be superseded.
    if (!debug) {
      this.supersede(this.current.get(want), job);
      if (isPicture(request)) this.supersede(this.current.get("surround"), job);
      this.current.set(want, job);
    }

    const onScreen = isOnScreen(request);
    let holdsCores = onScreen && want === "image";
    if (holdsCores) gates.cores.hold(true);
    // Called by the build and again at the end. The flag sees to it that the one hold is released
    // just once.
    const drawn = () => {
      if (holdsCores) gates.cores.hold(false);
      holdsCores = false;
    };
    try {
      const client = await this.ports.client();
      // The request may have been cancelled or superseded while the client was awaited.
      control.signal.throwIfAborted();
      await buildChartFrame(request, control.signal, client, this.postOf(job, rivals), this.ports.memory, {
        ...this.hooksOf(job),
        drawn,
      });
    } catch (error) {
      // An abort ends the build by throwing too, and that is no error to tell the page.
      if (isLive(job)) post(frameErrorAnswer(request, error));
    } finally {
      job.endedAt = performance.now();
      drawn();
      // A job that ended before it asked for its reads still has to call off the older ones, or
      // they would run on.
      abortOwed(job);
      // A newer job may have taken the place already, and must keep it.
      if (this.current.get(want) === job) this.current.delete(want);
      if (this.cancellable.get(id) === job) this.cancellable.delete(id);
    }
  }

  private supersede(older: FrameJob | undefined, newer: FrameJob): void {
    if (!older || older.superseded) return;
    older.superseded = true;
    if (keepsSupersededOutput(older.request, newer.request)) newer.pred = older;
    else older.drop = true;
    // Its reads are under way, and the newer job may need the same ones. Aborting it now would
    // lose them.
    if (older.issued) {
      newer.owed.push(older.control);
    } else {
      // The newer job takes over the debts. Say A has asked for its reads and B has not when C
      // comes: C now owes A's abort, and B is aborted at once. The splice empties B's list, so
      // that B's own end does not call off A too early.
      newer.owed.push(...older.owed.splice(0));
      older.control.abort();
    }
  }

  private hooksOf(job: FrameJob): Partial<BuildHooks> {
    const { request } = job;
    const { gates, post, render, onOnline } = this.ports;
    const { id, want, cam } = request;
    return {
      live: () => isLive(job),
      // A superseded job may finish even after its abort, unless it is dropped. One that was
      // cancelled without a successor may not.
      finish: () => !job.drop && !(job.control.signal.aborted && !job.superseded),
      issued: () => {
        job.issued = true;
        abortOwed(job);
      },
      render,
      onOnline,
      busy: () => gates.cores.wait(),
      netBusy: () => gates.link.wait(),
      ...(isOnScreen(request) && { reading: (busy: boolean) => gates.link.hold(busy) }),
      ...(isPicture(request) && {
        noFrameYet: () => !job.drop && post({ type: "chart-loading", id, want }),
        readsLanded: () => !job.drop && post({ type: "chart-landed", id, want, cam }),
      }),
    };
  }

  private postOf(job: FrameJob, rivals: number): Post {
    const { post } = this.ports;
    // The drop is looked up at every message, since a newer request can set it in mid-build.
    return (message, transfer) => {
      if (job.drop) return;
      const { pred, startedAt } = job;
      // How long the older job ran on beside this one: started at 1000 with the older ended at
      // 1040, it is 40. While that one still runs, the time so far counts.
      const behindMs = pred ? Math.max(0, Math.round((pred.endedAt ?? performance.now()) - startedAt)) : 0;
      const isTimed = message.type === "chart-frame" && isOnScreen(job.request);
      post(isTimed ? { ...message, behindMs, rivals } : message, transfer);
    };
  }
}

/**
 * Stricter than the test for posting: a superseded job is no longer live, though its picture may
 * still be let through.
 */
const isLive = ({ superseded, control }: FrameJob): boolean => !superseded && !control.signal.aborted;

/**
 * The list is emptied as it is read, so the second call at the job's end finds only what was added
 * since.
 */
function abortOwed(job: FrameJob): void {
  for (const control of job.owed.splice(0)) control.abort();
}
