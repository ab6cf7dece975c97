// All that the relief host does for the page: it makes the hachures of the land, and gives way to the chart worker.
import type {
  ChartFrameRequest,
  ChartWorkerAnswer,
  ChartWorkerMessage,
  GateMessage,
} from "../../src/chart/chartMessages.ts";
import { LEVELS } from "../../src/chart/hachure/reliefGate.ts";
import { frameErrorAnswer } from "../chart/chartFrameJobs.ts";
import { GateHold } from "../chart/gateHold.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { collectGarbage, memoryShort } from "../run/releaseMemory.ts";
import type { Focus } from "./reliefPool.ts";
import { answerRelief, type ReliefSources } from "./reliefRequest.ts";

type Post = (answer: ChartWorkerAnswer, transfer?: Transferable[]) => void;

/** So long strokes wait for the coverage that stands in for them. */
const LEVEL_FIRST_MS = 300;

interface ReliefServiceOptions {
  readonly post: Post;
  readonly openClient: (port: MessagePort, room: number | undefined) => ChartDataClient;
  /** Made once, when the page has told of the device, with what the service knows of the screen. */
  readonly sources: (screen: ReliefScreen) => ReliefSources;
}

export interface ReliefScreen {
  /** What the user looks at, by the last request that told. */
  readonly focus: () => Focus | undefined;
  /** Nothing while the screen does not need the processor. */
  readonly busy: () => Promise<void> | undefined;
  /** Memory of the device, in GiB. */
  readonly room: number | undefined;
}

/** What requests are answered from. */
interface ReliefData {
  readonly client: ChartDataClient;
  readonly sources: ReliefSources;
}

export class ReliefService {
  private readonly options: ReliefServiceOptions;
  private sources: ReliefSources | undefined;
  private readonly running = new Map<number, AbortController>();
  /** Coarse tiles that are being read. */
  private readonly levels = new Set<Promise<void>>();
  private data: Promise<ReliefData>;
  private giveData: (data: ReliefData) => void = () => undefined;
  private focus: Focus | undefined;
  /** As the chart worker tells of them. */
  private gates = freeGates();

  constructor(options: ReliefServiceOptions) {
    this.options = options;
    this.data = new Promise((resolve) => {
      this.giveData = resolve;
    });
  }

  take(message: ChartWorkerMessage<MessagePort>): void {
    switch (message.type) {
      case "chart-data-port":
        this.joinData(message.port, message.room);
        break;
      case "relief-gate-port":
        this.followGates(message.port);
        break;
      case "chart-frame":
        this.begin(message);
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

  private joinData(port: MessagePort, room: number | undefined): void {
    const busy = () => this.gates.cores.wait();
    this.sources ??= this.options.sources({ focus: () => this.focus, busy, room });
    const data = { client: this.options.openClient(port, room), sources: this.sources };
    this.giveData(data);
    this.data = Promise.resolve(data);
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

  private begin(request: ChartFrameRequest): void {
    const answered = this.run(request);
    if (!isLevel(request)) return;
    this.levels.add(answered);
    void answered.finally(() => this.levels.delete(answered));
  }

  private async run(request: ChartFrameRequest): Promise<void> {
    const { post } = this.options;
    const control = new AbortController();
    this.running.set(request.id, control);
    this.focus = request.reliefFocus ?? this.focus;
    try {
      if (request.want !== "relief") throw new Error("the relief host makes hachures alone");
      const { client, sources } = await this.data;
      // One coarse tile shows the hills of a whole view, and takes a moment; plates keep this thread busy for seconds.
      if (!isLevel(request) && this.levels.size > 0) {
        const late = new Promise((resolve) => setTimeout(resolve, LEVEL_FIRST_MS));
        await Promise.race([Promise.all(this.levels), late]);
      }
      control.signal.throwIfAborted();
      await answerRelief(request, control.signal, client, post, sources);
    } catch (error) {
      if (!control.signal.aborted) post(frameErrorAnswer(request, error));
    } finally {
      this.running.delete(request.id);
    }
  }
}

const isLevel = ({ relief }: ChartFrameRequest): boolean => relief !== undefined && relief.zr <= LEVELS.top;

const freeGates = () => ({ cores: new GateHold(() => undefined), link: new GateHold(() => undefined) });
