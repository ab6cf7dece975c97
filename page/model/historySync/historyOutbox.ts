// Frames that wait for other devices. The core lets one a second through and drops the others without a word.
import { frameFits, type HistoryFrame } from "./historyFrames.ts";

const EVERY_MS = 1050;
const LEAST_APART_MS = 1000;
const WAITING_MAX = 600;

interface Waiting {
  readonly to: string;
  readonly text: string;
  readonly rank: number;
}

export class HistoryOutbox {
  private readonly send: (to: string, text: string) => void;
  private waiting: Waiting[] = [];
  private timer: ReturnType<typeof setInterval> | undefined;
  private sentAtMs = 0;

  constructor(send: (to: string, text: string) => void) {
    this.send = send;
  }

  isWaitingFor(member: string): boolean {
    return this.waiting.some(({ to }) => to === member);
  }

  /** `rank`: the highest is sent first, and where there is no room the lowest is dropped. */
  queue(to: string, frame: HistoryFrame, rank = Number.POSITIVE_INFINITY): void {
    const text = JSON.stringify(frame);
    if (!frameFits(frame)) {
      console.warn(`source history: a ${text.length}-character message does not fit one frame and was not sent`);
      return;
    }
    if (this.waiting.some((one) => one.to === to && one.text === text)) return;
    if (this.waiting.length >= WAITING_MAX) {
      const lowest = this.waiting.reduce((low, one) => (one.rank < low.rank ? one : low));
      if (rank <= lowest.rank) return;
      this.waiting.splice(this.waiting.indexOf(lowest), 1);
    }
    this.waiting.push({ to, text, rank });
    if (this.timer !== undefined) return;
    this.timer = setInterval(() => this.pump(), EVERY_MS);
    this.pump();
  }

  /** For whoever hears something every second: the timers of a hidden page may take a minute. */
  pump(): void {
    if (Math.abs(Date.now() - this.sentAtMs) < LEAST_APART_MS) return;
    if (this.waiting.length === 0) {
      this.clear();
      return;
    }
    const next = this.waiting.reduce((high, one) => (one.rank > high.rank ? one : high));
    this.waiting.splice(this.waiting.indexOf(next), 1);
    this.sentAtMs = Date.now();
    this.send(next.to, next.text);
  }

  /** The crew was left. */
  clear(): void {
    this.waiting = [];
    clearInterval(this.timer);
    this.timer = undefined;
  }
}
