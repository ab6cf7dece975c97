// Tides as the compute worker reads them: while the page starts it is too busy to read any itself.
import type { TideAnswer, TideRequest } from "../../../src/compute/computeMessages.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { Listeners } from "../../../storage/listeners.ts";

/** Null where no tide applies. `keep`: its blocks stay on the device under this name. */
export type TideLook = (lon: number, lat: number, signal?: AbortSignal, keep?: string) => Promise<TideModel | null>;

interface TidePort {
  post(request: TideRequest): void;
  /** The worker could not be started. */
  readonly isLost: boolean;
  onLost(hear: () => void): unknown;
  onRestart(hear: () => void): unknown;
}

interface AskedTide {
  readonly request: TideRequest;
  readonly hear: (answer: TideAnswer) => void;
}

export class WorkerTides {
  /** What failed with the worker before may be had now. */
  readonly restarted = new Listeners<void>();
  private readonly port: TidePort;
  private readonly asked = new Map<number, AskedTide>();
  private id = 0;

  constructor(port: TidePort) {
    this.port = port;
    port.onLost(() => this.workerLost());
    port.onRestart(() => this.workerRestarted());
  }

  readonly modelAt: TideLook = async (lon, lat, signal, keep) => {
    this.id += 1;
    const request: TideRequest = { type: "tide", id: this.id, lon, lat, ...(keep !== undefined && { keep }) };
    const { model, failure } = await new Promise<TideAnswer>((hear) => {
      this.asked.set(request.id, { request, hear });
      if (this.port.isLost) this.workerLost();
      else this.port.post(request);
    });
    signal?.throwIfAborted();
    if (failure !== undefined) throw new Error(failure);
    return model;
  };

  take(answer: TideAnswer): void {
    this.asked.get(answer.id)?.hear(answer);
    this.asked.delete(answer.id);
  }

  /** Nobody waits for a worker that could not be started. */
  private workerLost(): void {
    for (const id of [...this.asked.keys()]) {
      this.take({ type: "tide", id, model: null, failure: "the compute worker did not start" });
    }
  }

  /** What the worker before was asked is lost. */
  private workerRestarted(): void {
    for (const { request } of this.asked.values()) this.port.post(request);
    this.restarted.tell();
  }
}
