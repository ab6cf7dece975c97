// What is said to other accounts of a call, in order: sent again while it fails, and never two of one call at once.
import { keepRecent } from "../../keepRecent.ts";

const RETRY_MS = 2000;
const TRIES = 3;
/** An answer that takes longer counts as none. */
export const ANSWER_MS = 15_000;
const LATE_KEPT = 16;

export interface QueuedSignal {
  /** The other account. */
  readonly to: string;
  /** The call's id. */
  readonly id: string;
  readonly event: "ring" | "accept" | "decline" | "cancel" | "hangup";
  readonly payload: { readonly device: string } | null;
}

export interface Queued {
  readonly signal: QueuedSignal;
  readonly tries: number;
  /** Monotonic ms. */
  readonly nextM: number;
}

interface Sent extends Queued {
  readonly untilM: number;
}

export class SignalQueue {
  private queue: readonly Queued[] = [];
  /** By the request's id. */
  private readonly sent = new Map<string, Sent>();
  /** Rings that were given up and go out again: what the first request says still counts. */
  private readonly late = new Map<string, QueuedSignal>();

  add(signal: QueuedSignal, m: number): void {
    this.queue = [...this.queue, { signal, tries: 0, nextM: m }];
  }

  clear(): void {
    this.queue = [];
    this.sent.clear();
    this.late.clear();
  }

  /** Takes a ring back that still waits. Answers whether it never went out. */
  dropRing(id: string): boolean {
    const isRing = ({ signal }: Queued) => signal.event === "ring" && signal.id === id;
    const ring = this.queue.find(isRing);
    this.queue = this.queue.filter((queued) => !isRing(queued));
    return ring?.tries === 0;
  }

  /** Gives up what got no answer in time. Answers those that are not tried again. */
  expire(m: number): QueuedSignal[] {
    const given: QueuedSignal[] = [];
    for (const [request, sent] of this.sent) {
      if (m < sent.untilM) continue;
      this.sent.delete(request);
      if (sent.signal.event === "ring") keepRecent(this.late, request, sent.signal, LATE_KEPT);
      if (!this.again(sent, m)) given.push(sent.signal);
    }
    return given;
  }

  /** Forgets late rings but those that somebody still waits for. */
  keepLate(isWaited: (signal: QueuedSignal) => boolean): void {
    for (const [request, signal] of this.late) if (!isWaited(signal)) this.late.delete(request);
  }

  /** Sends all that may go now. `send` answers the request's id. */
  send(m: number, send: (signal: QueuedSignal) => string): void {
    const held = new Set([...this.sent.values()].map(({ signal }) => signal.id));
    const left: Queued[] = [];
    for (const queued of this.queue) {
      const { signal, tries, nextM } = queued;
      if (held.has(signal.id) || nextM > m) left.push(queued);
      else this.sent.set(send(signal), { signal, nextM, tries: tries + 1, untilM: m + ANSWER_MS });
      held.add(signal.id);
    }
    this.queue = left;
  }

  /** Takes the answer to a request, a good one or none. Null: the request was none of these, or is forgotten. */
  answered(request: string, isGood: boolean): Queued | null {
    const sent = this.sent.get(request);
    if (sent) {
      this.sent.delete(request);
      return sent;
    }
    const late = this.late.get(request);
    this.late.delete(request);
    if (!late || !isGood) return null;
    // It had arrived: the retry is not needed, wherever it is.
    this.dropRing(late.id);
    for (const [other, { signal }] of this.sent) if (signal === late) this.sent.delete(other);
    return { signal: late, tries: TRIES, nextM: 0 };
  }

  /** Puts one that failed first in line. False: it was tried often enough. */
  again({ signal, tries }: Queued, m: number): boolean {
    // Nobody is rung for a call that is over.
    if (signal.event === "ring" && this.queue.some((queued) => queued.signal.id === signal.id)) return true;
    if (tries >= TRIES) return false;
    this.queue = [{ signal, tries, nextM: m + RETRY_MS }, ...this.queue];
    return true;
  }

  /** When something is to be given up or sent, monotonic ms; some of them may have passed. */
  get times(): readonly number[] {
    return [...[...this.sent.values()].map(({ untilM }) => untilM), ...this.queue.map(({ nextM }) => nextM)];
  }
}
