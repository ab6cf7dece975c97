// One request to the server at a time, with a pause after failures, and which work comes next.
import { backoffMs } from "../../../backoff.ts";
import { keepRecent } from "../../../keepRecent.ts";

export const RETRY_FIRST_MS = 30_000;
export const RETRY_CAP_MS = 300_000;
/** A request without an answer has failed by then. */
export const ANSWER_WAIT_MS = 30_000;

/** Work that failed and was never asked for again is forgotten. */
const FAILED_KEPT = 200;

/** Messages before this one are wanted. */
export interface OlderAsk {
  readonly thread: string;
  readonly before: number;
  readonly beforeId: string | null;
}

/** What is asked, as far as the answer's reader must know. */
export type ServerAsk =
  | { readonly rpc: "chat_put"; readonly ids: readonly string[] }
  | { readonly rpc: "chat_read"; readonly thread: string; readonly ids: readonly string[] }
  | { readonly rpc: "chat_send"; readonly id: string; readonly thread: string }
  | { readonly rpc: "chat_threads" | "chat_since"; readonly rows: number }
  | { readonly rpc: "chat_history"; readonly older: OlderAsk }
  | { readonly rpc: "profile_card"; readonly account: string }
  | { readonly rpc: "chat_left"; readonly thread: string };

export interface ServerWork {
  readonly ask: ServerAsk;
  readonly args: object;
}

export interface WorkOffer {
  /** The same for the same work at its next try. */
  readonly key: string;
  /** Not before. */
  readonly fromM: number;
  /** Null: there was nothing to it. */
  make(): ServerWork | null;
}

interface Call {
  readonly id: string;
  readonly key: string;
  readonly ask: ServerAsk;
  readonly untilM: number;
}

interface Failed {
  readonly m: number;
  readonly times: number;
  /** The server refused this very work: it waits by itself. */
  readonly untilM: number;
}

export class Lane {
  call: Call | null = null;
  private fails = 0;
  private pausedUntilM = 0;
  private readonly failed = new Map<string, Failed>();

  get nextM(): number {
    return this.pausedUntilM;
  }

  ok(): void {
    this.fails = 0;
    this.pausedUntilM = 0;
  }

  /** The lane pauses; other work comes first then. */
  fail(m: number, key: string): void {
    this.fails += 1;
    this.pausedUntilM = m + backoffMs(this.fails, RETRY_FIRST_MS, RETRY_CAP_MS);
    this.note(key, { m, times: this.timesOf(key) + 1, untilM: m });
  }

  /** Only this work pauses: the server answers, and takes others. */
  refuse(m: number, key: string): void {
    const times = this.timesOf(key) + 1;
    this.note(key, { m, times, untilM: m + backoffMs(times, RETRY_FIRST_MS, RETRY_CAP_MS) });
  }

  done(key: string): void {
    this.failed.delete(key);
  }

  /** What failed comes after everything else, the longest ago first. */
  choose(offers: readonly WorkOffer[], m: number): WorkOffer | null {
    let best: WorkOffer | null = null;
    let bestM = Number.POSITIVE_INFINITY;
    for (const offer of offers) {
      const failedM = this.failed.get(offer.key)?.m ?? Number.NEGATIVE_INFINITY;
      if (this.dueOf(offer) > m || (best && failedM >= bestM)) continue;
      best = offer;
      bestM = failedM;
    }
    return best;
  }

  /** When there is something to do: an answer is overdue, or work may go. */
  due(offers: readonly WorkOffer[], m: number): number | null {
    if (this.call) return this.call.untilM;
    const first = Math.min(...offers.map((offer) => this.dueOf(offer)));
    return first === Number.POSITIVE_INFINITY ? null : Math.max(first, this.pausedUntilM, m + 1);
  }

  private timesOf(key: string): number {
    return this.failed.get(key)?.times ?? 0;
  }

  private note(key: string, failed: Failed): void {
    keepRecent(this.failed, key, failed, FAILED_KEPT);
  }

  private dueOf({ key, fromM }: WorkOffer): number {
    return Math.max(fromM, this.failed.get(key)?.untilM ?? Number.NEGATIVE_INFINITY);
  }
}
