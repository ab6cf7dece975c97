// The page's side of the trail worker, which reads recorded positions so that the page never decodes them.
import type { TrackFix } from "../../src/track/trackFix.ts";

/** Whose positions make the line. */
export interface TrailContext {
  /** The vessel's, put together from all devices aboard her; without one this device's own recording. */
  readonly vessel?: string;
  /** Raised when older positions were added or taken away: what was drawn of them is made anew. */
  readonly version?: number;
}

/** Points as longitude, latitude and wall time by turns. A new stretch begins at each point that `breaks` counts. */
export interface TrailDrawing {
  readonly xyt: Float64Array<ArrayBuffer>;
  readonly breaks: Uint32Array<ArrayBuffer>;
  /** Time was short: the oldest part is missing, and comes with the same question asked again. */
  readonly isCut: boolean;
}

export interface TrailOptions {
  readonly now: number;
  /** How long the drawing may take. */
  readonly maxMs?: number;
}

export interface CrewDrawing {
  readonly line: TrailDrawing;
  /** What each device recorded by itself. */
  readonly own: readonly { readonly id: string; readonly draw: TrailDrawing }[];
}

/** Whether a source was last judged aboard a vessel, and when; null where nothing tells. */
export type AboardState = { readonly t: number; readonly aboard: boolean } | null;

/** Each operation's arguments and answer. */
export interface TrailOperations {
  draw: [{ ctx: TrailContext; from: number; to: number; o: TrailOptions }, TrailDrawing];
  drawCrew: [{ ctx: TrailContext; from: number; to: number; o: TrailOptions }, CrewDrawing];
  /** `line`: "own", "crew", or a source such as "device:" and its id. */
  extend: [{ ctx: TrailContext; after: number; to: number; now: number; line: string }, TrailDrawing];
  open: [{ ctx: TrailContext; from: number; to: number; now: number }, number];
  next: [{ stream: number }, readonly TrackFix[] | null];
  close: [{ stream: number }, null];
  slots: [{ ctx: TrailContext; from: number; to: number; slotMs: number; now: number }, readonly number[]];
  aboard: [{ src: string; vessel: string; from: number; now: number }, AboardState];
}
export type TrailOperation = keyof TrailOperations;

export type TrailRequest = {
  [Op in TrailOperation]: { readonly id: number; readonly op: Op } & TrailOperations[Op][0];
}[TrailOperation];
export type TrailAnswer =
  { readonly id: number; readonly value: unknown } | { readonly id: number; readonly error: string };

/** A worker, as far as the client needs it. */
export interface TrailPort {
  postMessage(message: TrailRequest): void;
  addEventListener(type: "message", hear: (event: MessageEvent<TrailAnswer>) => void): void;
}

interface Waiting {
  readonly resolve: (value: never) => void;
  readonly reject: (error: Error) => void;
}

export class TrailClient {
  private readonly port: TrailPort;
  private readonly waiting = new Map<number, Waiting>();
  private lastId = 0;

  constructor(port: TrailPort) {
    this.port = port;
    port.addEventListener("message", ({ data }) => {
      const waiting = this.waiting.get(data.id);
      this.waiting.delete(data.id);
      if ("error" in data) waiting?.reject(new Error(data.error));
      else waiting?.resolve(data.value as never);
    });
  }

  ask<Op extends TrailOperation>(op: Op, fields: TrailOperations[Op][0]): Promise<TrailOperations[Op][1]> {
    this.lastId += 1;
    const id = this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.port.postMessage({ id, op, ...fields } as TrailRequest);
    });
  }

  /** All positions between two times, in batches. */
  async *fixes(ctx: TrailContext, from: number, to: number, now = Date.now()): AsyncGenerator<readonly TrackFix[]> {
    const stream = await this.ask("open", { ctx, from, to, now });
    try {
      for (;;) {
        const batch = await this.ask("next", { stream });
        if (!batch) return;
        yield batch;
      }
    } finally {
      await this.ask("close", { stream });
    }
  }
}
