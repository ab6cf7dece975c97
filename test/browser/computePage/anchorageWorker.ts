// The compute worker as a page of tests talks to it.
import type { FixFingerprint } from "../../../src/compute/anchoring/boatWindow.ts";
import type {
  ComputeRequest,
  ComputeWorkerAnswer,
  ComputeWorkerMessage,
} from "../../../src/compute/computeMessages.ts";
import type { LatLon } from "../../../src/geo.ts";

const MOST_REQUESTS = 5;
const RETRY_MS = 5000;
/** Nothing takes so long: whoever waits is told instead. */
const ANSWER_MS = 60_000;

export type AnchorageView = Omit<ComputeRequest, "type" | "id">;

export class AnchorageWorker {
  readonly worker = new Worker(new URL("../../../workers/compute/computeWorker.ts", import.meta.url), {
    type: "module",
    name: "compute",
  });
  private readonly heard: ComputeWorkerAnswer[] = [];
  private readonly waiting = new Set<() => void>();
  private requests = 0;

  constructor() {
    this.worker.addEventListener("message", ({ data }: MessageEvent<ComputeWorkerAnswer>) => {
      this.heard.push(data);
      for (const look of this.waiting) look();
    });
  }

  post(request: ComputeWorkerMessage<MessagePort>, transfer: Transferable[] = []): void {
    this.worker.postMessage(request, transfer);
  }

  /** The first answer that passes, also of those that came since the last request. */
  private hear(test: (answer: ComputeWorkerAnswer) => boolean): Promise<ComputeWorkerAnswer> {
    return new Promise((resolve, reject) => {
      const end = () => {
        clearTimeout(late);
        this.waiting.delete(look);
      };
      const look = () => {
        const found = this.heard.find(test);
        if (!found) return;
        end();
        resolve(found);
      };
      const late = setTimeout(() => {
        end();
        reject(new Error(`the compute worker said only: ${this.heard.map(({ type }) => type).join()}`));
      }, ANSWER_MS);
      this.waiting.add(look);
      look();
    });
  }

  /**
   * Asks as the page does, again whenever what was missing came in, and answers with the heat map, its stages, and the
   * milliseconds of the last request. Throws what the worker said when no heat map comes of it.
   */
  async heatMap(view: AnchorageView) {
    const refusals: string[] = [];
    while (refusals.length < MOST_REQUESTS) {
      this.requests += 1;
      const id = this.requests;
      this.heard.length = 0;
      const startedAt = performance.now();
      this.post({ type: "compute", id, ...view });
      const answer = await this.hear(
        (heard) =>
          (heard.type === "heat-result" ||
            heard.type === "error" ||
            (heard.type === "chart-result" && !heard.willHeat)) &&
          heard.id === id,
      );
      if (answer.type === "heat-result") {
        return { heatImage: answer.heatImage, stages: answer.perf, ms: performance.now() - startedAt };
      }
      refusals.push(answer.type === "error" ? answer.message : JSON.stringify(answer));
      // It may have come in before the answer.
      const cameIn = this.hear(({ type }) => type === "hazards-updated" || type === "tiles-reachable");
      await Promise.race([cameIn, new Promise((resolve) => setTimeout(resolve, RETRY_MS))]);
    }
    throw new Error(`no heat map: ${refusals.join("; ")}`);
  }

  async ready(): Promise<void> {
    this.post({ type: "ping", id: 0 });
    await this.hear(({ type }) => type === "pong");
  }

  /** The milliseconds from a boat's fix to the depths about her. */
  async boatWindow({ lon, lat }: LatLon, fp: FixFingerprint): Promise<number> {
    const startedAt = performance.now();
    this.post({ type: "boat-fix", id: 1, lon, lat, fp });
    await this.hear((answer) => answer.type === "fix-window" && !!answer.win);
    return performance.now() - startedAt;
  }

  /** How long another worker waits at most for the tiles that this one holds, while some work runs. */
  async longestWait(work: Promise<unknown>): Promise<number> {
    const { port1, port2 } = new MessageChannel();
    this.post({ type: "chart-data-port", port: port1, client: "test" }, [port1]);
    let isRunning = true;
    const ended = work.finally(() => {
      isRunning = false;
    });
    let longest = 0;
    for (let id = 1; isRunning; id += 1) {
      const askedAt = performance.now();
      await new Promise((resolve) => {
        port2.onmessage = resolve;
        port2.postMessage({ t: "held", id, urls: [] });
      });
      longest = Math.max(longest, performance.now() - askedAt);
    }
    port2.close();
    await ended;
    return longest;
  }
}
