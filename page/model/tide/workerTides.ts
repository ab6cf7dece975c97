// Tides as the compute worker reads them: while the page starts it is too busy to read any itself.
import type { TideAnswer, TideRequest } from "../../../src/compute/computeMessages.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";

/** Null where no tide applies. `keep`: its blocks stay on the device under this name. */
export type TideLook = (lon: number, lat: number, signal?: AbortSignal, keep?: string) => Promise<TideModel | null>;

interface AskedTide {
  readonly request: TideRequest;
  readonly hear: (answer: TideAnswer) => void;
}

export class WorkerTides {
  private readonly port: { post(request: TideRequest): void };
  private readonly asked = new Map<number, AskedTide>();
  private id = 0;

  constructor(port: { post(request: TideRequest): void }) {
    this.port = port;
  }

  readonly modelAt: TideLook = async (lon, lat, signal, keep) => {
    this.id += 1;
    const request: TideRequest = { type: "tide", id: this.id, lon, lat, ...(keep !== undefined && { keep }) };
    const { model, failure } = await new Promise<TideAnswer>((hear) => {
      this.asked.set(request.id, { request, hear });
      this.port.post(request);
    });
    signal?.throwIfAborted();
    if (failure !== undefined) throw new Error(failure);
    return model;
  };

  take(answer: TideAnswer): void {
    this.asked.get(answer.id)?.hear(answer);
    this.asked.delete(answer.id);
  }

  /** What the worker before was asked is lost. */
  workerRestarted(): void {
    for (const { request } of this.asked.values()) this.port.post(request);
  }
}
