// A page with the compute worker and the data blocks, and no screen.
import type { ComputeWorkerAnswer, ComputeWorkerMessage } from "../../../src/compute/computeMessages.ts";

type Request = ComputeWorkerMessage<MessagePort>;

const host = new Worker(new URL("../storagePage/hostWorker.ts", import.meta.url), { type: "module" });
const worker = new Worker(new URL("../../../workers/compute/computeWorker.ts", import.meta.url), {
  type: "module",
  name: "compute",
});
const heard: ComputeWorkerAnswer[] = [];
const waiting = new Set<() => void>();
worker.addEventListener("message", ({ data }: MessageEvent<ComputeWorkerAnswer>) => {
  heard.push(data);
  for (const look of waiting) look();
});

let requests = 0;

const anchorages = {
  startHost: (manifestUrl: string): void => host.postMessage(manifestUrl),
  post: (request: Request): void => worker.postMessage(request),
  /** The first answer that passes. */
  hear<Type extends ComputeWorkerAnswer["type"]>(
    type: Type,
    test: (answer: Extract<ComputeWorkerAnswer, { type: Type }>) => boolean = () => true,
  ): Promise<Extract<ComputeWorkerAnswer, { type: Type }>> {
    return new Promise((resolve) => {
      const look = () => {
        const found = heard.find(
          (answer): answer is Extract<ComputeWorkerAnswer, { type: Type }> =>
            answer.type === type && test(answer as Extract<ComputeWorkerAnswer, { type: Type }>),
        );
        if (!found) return;
        waiting.delete(look);
        resolve(found);
      };
      waiting.add(look);
      look();
    });
  },
  /** Asks until the hazards are in, and answers with the heat map, its stages, and the milliseconds of the last request. */
  async heatMap(request: Omit<Extract<Request, { type: "compute" }>, "type" | "id">) {
    for (;;) {
      requests += 1;
      const id = requests;
      const startedAt = performance.now();
      this.post({ type: "compute", id, ...request });
      const result = await this.hear("chart-result", (answer) => answer.id === id);
      if (result.willHeat) {
        const { heatImage, perf } = await this.hear("heat-result", (answer) => answer.id === id);
        return { heatImage, stages: perf.stages, ms: performance.now() - startedAt };
      }
      heard.length = 0;
      await this.hear("hazards-updated");
    }
  },
};

declare global {
  interface Window {
    anchorages: typeof anchorages;
  }
}
window.anchorages = anchorages;
