// All that the relief host does for the page: it makes the hachures of the land, and gives way to the chart worker.
import type {
  ChartFrameRequest,
  ChartWorkerAnswer,
  ChartWorkerMessage,
  GateMessage,
} from "../../src/chart/chartMessages.ts";
import { frameErrorAnswer } from "../chart/frameJobs.ts";
import { GateHold } from "../chart/gateHold.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { collectGarbage, memoryShort } from "../run/releaseMemory.ts";
import type { Focus } from "./reliefPool.ts";
import { answerRelief, type ReliefSources } from "./reliefRequest.ts";

type Post = (answer: ChartWorkerAnswer, transfer?: Transferable[]) => void;

interface ReliefServiceOptions {
  readonly post: Post;
  readonly openClient: (port: MessagePort, room: number | undefined) => ChartDataClient;
  /** Made once, with what the service knows of the screen. */
  readonly sources: (screen: ReliefScreen) => ReliefSources;
}

export interface ReliefScreen {
  /** What the user looks at, by the last request that told. */
  readonly focus: () => Focus | undefined;
  /** Nothing while the screen does not need the processor. */
  readonly busy: () => Promise<void> | undefined;
}

export class ReliefService {
  private readonly options: ReliefServiceOptions;
  private readonly sources: ReliefSources;
  private readonly running = new Map<number, AbortController>();
  private client: Promise<ChartDataClient>;
  private giveClient: (client: ChartDataClient) => void = () => undefined;
  private focus: Focus | undefined;
  /** As the chart worker tells of them. */
  private gates = freeGates();

  constructor(options: ReliefServiceOptions) {
    this.options = options;
    this.client = new Promise((resolve) => {
      this.giveClient = resolve;
    });
    this.sources = options.sources({ focus: () => this.focus, busy: () => this.gates.cores.wait() });
  }

  take(message: ChartWorkerMessage<MessagePort>): void {
    switch (message.type) {
      case "chart-data-port": {
        const client = this.options.openClient(message.port, message.room);
        this.giveClient(client);
        this.client = Promise.resolve(client);
        break;
      }
      case "relief-gate-port":
        this.followGates(message.port);
        break;
      case "chart-frame":
        void this.run(message);
        break;
      case "chart-frame-cancel":
        this.running.get(message.id)?.abort();
        break;
      case "chart-ping":
        this.options.post({ type: "chart-pong", id: message.id });
        break;
      case "memory-short":
        memoryShort(this.running.size > 0);
        break;
      case "collect-garbage":
        collectGarbage();
        break;
      // A page of another build may ask for more.
    }
  }

  private followGates(port: MessagePort): void {
    // Whoever still waits for the old ones waits no longer.
    for (const gate of Object.values(this.gates)) if (gate.held) gate.hold(false);
    const gates = freeGates();
    this.gates = gates;
    port.onmessage = ({ data: { gate, held } }: MessageEvent<GateMessage>) => {
      if (gates[gate].held !== held) gates[gate].hold(held);
    };
  }

  private async run(request: ChartFrameRequest): Promise<void> {
    const { post } = this.options;
    const control = new AbortController();
    this.running.set(request.id, control);
    this.focus = request.reliefFocus ?? this.focus;
    try {
      if (request.want !== "relief") throw new Error("the relief host makes hachures alone");
      const client = await this.client;
      control.signal.throwIfAborted();
      await answerRelief(request, control.signal, client, post, this.sources);
    } catch (error) {
      if (!control.signal.aborted) post(frameErrorAnswer(request, error));
    } finally {
      this.running.delete(request.id);
    }
  }
}

const freeGates = () => ({ cores: new GateHold(() => undefined), link: new GateHold(() => undefined) });
