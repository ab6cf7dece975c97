// A page with the product's chart workers, and no screen.
import { pictureArrays } from "../../../page/chart/depth/receivedBuffers.ts";
import type {
  ChartFrameAnswer,
  ChartFrameRequest,
  ChartStageMs,
  ChartWorkerAnswer,
  ChartWorkerMessage,
} from "../../../src/chart/chartMessages.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { paintHere } from "../../../workers/pool/frameBands.ts";
import { AnchorageWorker } from "../computePage/anchorageWorker.ts";

export interface Timed {
  /** From the request to the answer with all there is. */
  readonly ms: number;
  readonly stages: ChartStageMs | undefined;
  readonly failed: number;
}

/**
 * Two workers joined by a channel of their own: the page speaks to the chart worker through send
 * and hear, while chart data passes between the workers without it. The last answer is kept so
 * that compare can read its picture, and the next draw hands its buffers back first.
 */
class Workers {
  last: ChartFrameAnswer | undefined;
  readonly anchorages = new AnchorageWorker();
  private readonly chart = new Worker(new URL("../../../workers/chart/chartWorker.ts", import.meta.url), {
    type: "module",
    name: "chart",
  });
  private ids = 0;

  constructor() {
    // A port can't be copied, only moved, so each end also stands in the transfer list of its
    // message.
    const { port1, port2 } = new MessageChannel();
    this.anchorages.post({ type: "chart-data-port", port: port1, client: "chart" }, [port1]);
    this.send({ type: "chart-data-port", port: port2 }, [port2]);
  }

  end(): void {
    this.anchorages.worker.terminate();
    this.chart.terminate();
  }

  async ready(): Promise<void> {
    // The listener goes on before the ping is sent. A false from the comparison is turned into
    // undefined, since hear takes every other value, false included, as found.
    const answered = this.hear((message) => message.type === "chart-pong" || undefined);
    this.send({ type: "chart-ping", id: 0 });
    await answered;
  }

  async draw(want: ChartFrameRequest["want"], cam: ChartCamera, style: ChartStyle, ext: number): Promise<Timed> {
    this.ids += 1;
    const id = this.ids;
    // Done before the clock starts, so that handing the old buffers back isn't counted in ms.
    this.giveBack();
    const startedAt = performance.now();
    // Answers to other requests, and answers that still have something pending, are passed over.
    // An error message of whatever frame ends the wait, as hear turns the throw into a rejection.
    const answered = this.hear((message) => {
      if (message.type === "chart-frame-error") throw new Error(message.message);
      return message.type === "chart-frame" && message.id === id && message.pending === 0 ? message : undefined;
    });
    this.send({ type: "chart-frame", id, want, cam, style, ext, sentAt: Date.now() });
    const answer = await answered;
    this.last = answer;
    return { ms: performance.now() - startedAt, stages: answer.stages, failed: answer.failed };
  }

  /** As the product's page does with what it shows no more. */
  private giveBack(): void {
    const { last } = this;
    if (!last || !("mosaics" in last)) return;
    const pixels = last.want === "image" ? pictureArrays(last) : [];
    const arrays = [...last.mosaics, ...last.sourceMosaics, ...pixels];
    // Several arrays may be views of one buffer, and a transfer list that names a buffer twice is
    // refused. The set keeps each once.
    const buffers = [...new Set(arrays.map(({ buffer }) => buffer as ArrayBuffer))];
    // Forgotten before the transfer, which leaves the arrays of this answer empty. Until the next
    // answer comes, compare finds no picture.
    this.last = undefined;
    this.send({ type: "chart-spent", buffers }, buffers);
  }

  private send(message: ChartWorkerMessage<MessagePort>, transfer: Transferable[] = []): void {
    this.chart.postMessage(message, transfer);
  }

  /**
   * Resolves with the first value that find gives, and rejects when find throws; in both cases the
   * listener is taken off. While find gives undefined it goes on listening, without a time limit.
   */
  private hear<Found>(find: (message: ChartWorkerAnswer) => Found | undefined): Promise<Found> {
    return new Promise((resolve, reject) => {
      const hear = ({ data }: MessageEvent<ChartWorkerAnswer>) => {
        try {
          const found = find(data);
          if (found === undefined) return;
          resolve(found);
        } catch (error) {
          reject(error);
        }
        this.chart.removeEventListener("message", hear);
      };
      this.chart.addEventListener("message", hear);
    });
  }
}

const charts = {
  started: [] as Workers[],
  host: undefined as Worker | undefined,
  startHost(manifestUrl: string): void {
    this.host = new Worker(new URL("../storagePage/hostWorker.ts", import.meta.url), { type: "module" });
    this.host.postMessage(manifestUrl);
  },
  /** Gives the number of a new pair of workers. */
  async open(): Promise<number> {
    const workers = new Workers();
    await workers.ready();
    // push gives the new length, so the first pair gets number 0.
    return this.started.push(workers) - 1;
  },
  workers(index: number): Workers {
    const workers = this.started[index];
    if (!workers) throw new Error(`no workers ${index}`);
    return workers;
  },
  /** The share of the last picture's pixels that one thread paints in the same colour, and that of the land's colour. */
  async compare(index: number): Promise<readonly [same: number, land: number]> {
    const { last } = this.workers(index);
    if (last?.want !== "image" || !last.rgba) throw new Error("no whole picture");
    const painted = await paintHere(last.frame, last.mosaics, false, () => true);
    // Each pixel's four bytes are read as one number, so that one comparison covers the whole
    // colour. The land's colour goes through the same byte order below, so the numbers match on
    // every machine.
    const [own, other] = [last.rgba, painted?.rgba ?? last.rgba].map((pixels) => new Uint32Array(pixels.buffer));
    const [land] = new Uint32Array(Uint8Array.from(last.frame.paint.land).buffer);
    // Three matching pixels of four give 0.75.
    const share = (test: (pixel: number, at: number) => boolean) =>
      (own?.filter(test).length ?? 0) / (own?.length ?? 1);
    return [share((pixel, at) => pixel === other?.[at]), share((pixel) => pixel === land)];
  },
};

declare global {
  interface Window {
    charts: typeof charts;
  }
}
window.charts = charts;
