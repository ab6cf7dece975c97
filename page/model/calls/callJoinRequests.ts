// Who asks to join a call that is on: the user is asked for one at a time, and none waits for ever.
import type { CallOffer } from "./callSignal.ts";

const WAITING_MAX = 8;

interface JoinRequest {
  readonly from: string;
  readonly name: string;
  readonly offer: CallOffer;
}

interface Waiting extends JoinRequest {
  readonly timer: ReturnType<typeof setTimeout>;
}

export class CallJoinRequests {
  private readonly waitMs: number;
  private readonly changed: () => void;
  private waiting: readonly Waiting[] = [];

  constructor(waitMs: number, changed: () => void) {
    this.waitMs = waitMs;
    this.changed = changed;
  }

  get first(): JoinRequest | null {
    return this.waiting[0] ?? null;
  }

  /** `late`: nobody answered the question in time. */
  add(from: string, name: string, offer: CallOffer, late: () => void): void {
    if (this.waiting.length === WAITING_MAX || this.waiting.some((known) => known.offer.pcid === offer.pcid)) return;
    const timer = setTimeout(() => {
      this.drop(offer.pcid);
      late();
    }, this.waitMs);
    this.waiting = [...this.waiting, { from, name, offer, timer }];
    this.changed();
  }

  take(): JoinRequest | null {
    const { first } = this;
    if (first) this.drop(first.offer.pcid);
    return first;
  }

  drop(pcid: string): void {
    const found = this.waiting.find(({ offer }) => offer.pcid === pcid);
    if (!found) return;
    clearTimeout(found.timer);
    this.waiting = this.waiting.filter((other) => other !== found);
    this.changed();
  }

  /** Answers who was still waiting. */
  clear(): readonly JoinRequest[] {
    const { waiting } = this;
    for (const { timer } of waiting) clearTimeout(timer);
    this.waiting = [];
    return waiting;
  }
}
