// The page's side of the worker that finds a way through charted depth: one request at a time, the newest.
import type {
  AutoRouteAnswer,
  AutoRouteRequest,
  RouteParams,
  RoutePoint,
  RouteProgress,
  RouteResult,
} from "../../../src/route/autoRouteMessages.ts";

/** Without a request for so long the worker is ended. */
const AUTO_ROUTE_IDLE_MS = 60_000;
const NO_DEPTH = "Auto route: depth data unavailable";

export type RouteWorker = Pick<Worker, "postMessage" | "terminate" | "onmessage" | "onerror">;

export interface AutoRouteClientOptions {
  readonly start: () => RouteWorker;
  /** Joins a port to the chart data; called without one when the worker ends. */
  readonly data: (port: MessagePort | null) => void;
}

export type RouteStats = Readonly<Record<string, number>>;

interface Job {
  readonly id: number;
  readonly resolve: (result: RouteResult) => void;
  readonly reject: (error: Error) => void;
  readonly progress: (progress: RouteProgress) => void;
}

export interface LegsProgress extends RouteProgress {
  /** The list that is being routed, from 1. */
  readonly list: number;
  readonly lists: number;
}

const cancelled = () => new DOMException("Cancelled", "AbortError");

export class AutoRouteClient {
  private readonly options: AutoRouteClientOptions;
  private worker: RouteWorker | null = null;
  private sequence = 0;
  private job: Job | null = null;
  private idleTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly counted = new Set<(stats: RouteStats) => void>();

  constructor(options: AutoRouteClientOptions) {
    this.options = options;
  }

  /** One list of stops. Takes the place of what is being routed, which fails with an "AbortError". */
  run(
    points: readonly RoutePoint[],
    params: RouteParams,
    preview = false,
    progress: (progress: RouteProgress) => void = () => {},
  ): Promise<RouteResult> {
    this.cancel();
    this.warm();
    this.sequence += 1;
    const id = this.sequence;
    return new Promise((resolve, reject) => {
      this.job = { id, resolve, reject, progress };
      this.post({ type: "start", id, points, params, preview });
    });
  }

  /** Several lists in turn. One that fails fails them all. */
  async runLegs(
    lists: readonly (readonly RoutePoint[])[],
    params: RouteParams,
    preview = false,
    progress: (progress: LegsProgress) => void = () => {},
  ): Promise<RouteResult> {
    const joined = { paths: [] as RouteResult["paths"][number][], legs: [] as RouteResult["legs"][number][] };
    for (const [i, points] of lists.entries()) {
      const running = this.run(points, params, preview, (part) =>
        progress({ ...part, list: i + 1, lists: lists.length }),
      );
      const { sequence } = this;
      const { paths, legs } = await running;
      if (this.sequence !== sequence) throw cancelled();
      joined.paths.push(...paths);
      joined.legs.push(...legs);
    }
    return joined;
  }

  cancel(): void {
    this.sequence += 1;
    const { job } = this;
    if (!job) return;
    this.job = null;
    this.post({ type: "cancel" });
    this.idleSoon();
    job.reject(cancelled());
  }

  /** Has the worker ready before it is asked. */
  warm(): void {
    this.idleSoon();
    if (this.worker) return;
    const worker = this.options.start();
    this.worker = worker;
    const { port1, port2 } = new MessageChannel();
    this.options.data(port1);
    worker.onmessage = ({ data }: MessageEvent<AutoRouteAnswer>) => this.hear(data);
    worker.onerror = (event) => {
      if (event instanceof Event) event.preventDefault();
      if (this.worker === worker) this.lose();
    };
    worker.postMessage({ type: "init", port: port2 } satisfies AutoRouteRequest, [port2]);
  }

  /** What the worker has read of the charts, for diagnostics: nothing while there is none. */
  stats(): Promise<RouteStats> {
    if (!this.worker) return Promise.resolve({});
    this.post({ type: "debug-mem" });
    return new Promise((resolve) => this.counted.add(resolve));
  }

  /** The worker, or the chart data that it reads, is gone: the next request starts another one. */
  lose(): void {
    const { job } = this;
    this.job = null;
    this.end();
    job?.reject(new Error(NO_DEPTH));
  }

  private tellStats(stats: RouteStats): void {
    for (const tell of this.counted) tell(stats);
    this.counted.clear();
  }

  private hear(answer: AutoRouteAnswer): void {
    const { job } = this;
    if (answer.type === "debug-mem") {
      this.tellStats(answer.stats);
      return;
    }
    if (!job || answer.id !== job.id) return;
    if (answer.type === "progress") {
      job.progress(answer.progress);
      return;
    }
    this.job = null;
    this.idleSoon();
    if (answer.type === "done") job.resolve(answer.result);
    else job.reject(new Error(answer.message));
  }

  private idleSoon(): void {
    clearTimeout(this.idleTimer);
    this.idleTimer = setTimeout(() => {
      if (this.job) this.idleSoon();
      else this.end();
    }, AUTO_ROUTE_IDLE_MS);
  }

  private end(): void {
    clearTimeout(this.idleTimer);
    if (!this.worker) return;
    this.worker.terminate();
    this.worker = null;
    this.tellStats({});
    this.options.data(null);
  }

  private post(request: AutoRouteRequest): void {
    this.worker?.postMessage(request);
  }
}
