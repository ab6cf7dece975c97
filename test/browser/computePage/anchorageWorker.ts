// The compute worker as a page of tests talks to it.
import type {
  ComputeRequest,
  ComputeWorkerAnswer,
  ComputeWorkerMessage,
} from "../../../src/compute/computeMessages.ts";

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

  /** The first answer that passes. */
  hear<Type extends ComputeWorkerAnswer["type"]>(
    type: Type,
    test: (answer: Extract<ComputeWorkerAnswer, { type: Type }>) => boolean = () => true,
  ): Promise<Extract<ComputeWorkerAnswer, { type: Type }>> {
    return new Promise((resolve) => {
      const look = () => {
        const found = this.heard.find(
          (answer): answer is Extract<ComputeWorkerAnswer, { type: Type }> =>
            answer.type === type && test(answer as Extract<ComputeWorkerAnswer, { type: Type }>),
        );
        if (!found) return;
        this.waiting.delete(look);
        resolve(found);
      };
      this.waiting.add(look);
      look();
    });
  }

  /** Asks until the hazards are in, and answers with the heat map, its stages, and the milliseconds of the last request. */
  async heatMap(view: AnchorageView) {
    for (;;) {
      this.requests += 1;
      const id = this.requests;
      this.heard.length = 0;
      const startedAt = performance.now();
      this.post({ type: "compute", id, ...view });
      const result = await this.hear("chart-result", (answer) => answer.id === id);
      if (result.willHeat) {
        const { heatImage, perf: stages } = await this.hear("heat-result", (answer) => answer.id === id);
        return { heatImage, stages, ms: performance.now() - startedAt };
      }
      // They may have come in before the result.
      await this.hear("hazards-updated");
    }
  }

  /** How long another worker waits at most for the tiles that this one holds, while some work runs. */
  async longestWait(work: Promise<unknown>): Promise<number> {
    const { port1, port2 } = new MessageChannel();
    this.post({ type: "chart-data-port", port: port1, client: "test" }, [port1]);
    let isRunning = true;
    void work.finally(() => {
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
    return longest;
  }
}
