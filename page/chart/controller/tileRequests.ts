// Single tiles that the map's engraved layers ask of the workers: what is known under the paper, and hachures.
import type {
  ChartFrameAnswer,
  ChartFrameError,
  ChartFrameRequest,
  ChartWorkerMessage,
  PaperTile,
  ReliefAnswer,
  ReliefPlate,
} from "../../../src/chart/chartMessages.ts";
import type { ReliefTileSpec } from "../../../src/chart/hachure/reliefTile.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";

type Post = (message: ChartWorkerMessage<MessagePort>) => void;

interface ReliefOptions {
  readonly focus: NonNullable<ChartFrameRequest["reliefFocus"]>;
  readonly have: NonNullable<ChartFrameRequest["reliefHave"]>;
  readonly onPlate: (plate: ReliefPlate) => void;
}

interface ReliefSummary {
  readonly ms: number;
  readonly stages: ReliefAnswer["reliefStages"];
  readonly level: ReliefAnswer["reliefLevel"];
}

/**
 * What is kept for a request until its last answer, its failure or its cancellation.
 */
interface Pending {
  /** Answers whether more is to come. */
  readonly answered: (answer: ChartFrameAnswer) => boolean;
  readonly failed: (error: Error) => void;
}

const aborted = () => new DOMException("aborted", "AbortError");

/**
 * Ties answers to promises by id. A request stays in the map until it is finished, and an answer
 * whose id is no longer there is dropped, so late answers to cancelled tiles do no harm.
 */
export class TileRequests {
  private readonly nextId: () => number;
  private readonly post: Post;
  private readonly pending = new Map<number, Pending>();

  constructor(nextId: () => number, post: Post) {
    this.nextId = nextId;
    this.post = post;
  }

  /** Resolves with 1 for each pixel of the tile where the chart is known. */
  paper(paper: PaperTile, cam: ChartCamera, style: ChartStyle, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
    return this.ask(this.post, { want: "paper", paper, cam, style, ext: 0 }, signal, (answer, resolve) => {
      // Thrown inside receive, which turns it into a rejection of this tile's promise.
      if (answer.want !== "paper") throw new Error("a paper tile without its mask");
      resolve(answer.paper.known);
      return false;
    });
  }

  /** Hands over each plate as it comes. */
  relief(
    relief: ReliefTileSpec,
    cam: ChartCamera,
    style: ChartStyle,
    signal: AbortSignal,
    { focus, have, onPlate }: ReliefOptions,
  ): Promise<ReliefSummary> {
    const what = { want: "relief", relief, reliefFocus: focus, reliefHave: have, cam, style, ext: 0 } as const;
    return this.ask(this.post, { ...what, sentAt: Date.now() }, signal, (answer, resolve) => {
      if (answer.want !== "relief") throw new Error("a relief tile without its hachures");
      if (answer.reliefPlate) onPlate(answer.reliefPlate);
      else resolve({ ms: answer.cpuMs ?? 0, stages: answer.reliefStages, level: answer.reliefLevel });
      // A plate keeps the request open; the first answer without one resolves it and ends it.
      return answer.reliefPlate !== undefined;
    });
  }

  private ask<Result>(
    post: Post,
    request: Omit<ChartFrameRequest, "id" | "debug">,
    signal: AbortSignal,
    take: (answer: ChartFrameAnswer, resolve: (result: Result) => void) => boolean,
  ): Promise<Result> {
    const id = this.nextId();
    return new Promise((resolve, reject) => {
      // Removes the entry before rejecting, so that an answer already on its way finds nobody.
      const cancel = () => {
        this.pending.delete(id);
        post({ type: "chart-frame-cancel", id });
        reject(aborted());
      };
      // A signal that is already aborted fires no event any more, so it has to be looked at before
      // listening.
      if (signal.aborted) {
        cancel();
        return;
      }
      signal.addEventListener("abort", cancel, { once: true });
      // A signal may outlive its tile. Without this, a later abort would post a cancellation for a
      // tile that is done.
      const end = () => signal.removeEventListener("abort", cancel);
      // Entered before the request is posted, so that even an immediate answer finds it.
      this.pending.set(id, {
        answered: (answer) => {
          const isMore = take(answer, resolve);
          if (!isMore) end();
          return isMore;
        },
        failed: (error) => {
          end();
          reject(error);
        },
      });
      post({ type: "chart-frame", id, ...request, debug: true });
    });
  }

  receive(answer: ChartFrameAnswer | ChartFrameError): void {
    const pending = this.pending.get(answer.id);
    if (!pending) return;
    // Also catches what onPlate throws: the tile then fails instead of the error reaching whoever
    // delivered the message.
    try {
      if (answer.type === "chart-frame" && pending.answered(answer)) return;
      if (answer.type === "chart-frame-error") pending.failed(new Error(answer.message));
    } catch (error) {
      pending.failed(error instanceof Error ? error : new Error(String(error)));
    }
    // Reached when the tile is finished, failed or threw; only an answer with more to follow
    // returns earlier.
    this.pending.delete(answer.id);
  }

  /** The workers know of none of them any more. */
  lost(): void {
    // Each failure also stops listening to its signal, so a later abort cancels nothing. Callers
    // see an ordinary Error here, not an AbortError.
    for (const { failed } of this.pending.values()) failed(new Error("the chart worker was ended"));
    this.pending.clear();
  }
}
