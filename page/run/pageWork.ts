// Long work on the page's own thread: each piece waits until the page has nothing better to do.
import type { WorkRunner } from "../../src/workRunner.ts";

/** A page that is busy all the time still gets its work done. */
const LONGEST_WAIT_MS = 50;

export interface WorkFigures {
  readonly runs: number;
  readonly size: number;
  readonly totalMs: number;
  readonly longestMs: number;
}

/** What the runner needs of the browser. Each calls back once. */
interface PageTurns {
  isHidden(): boolean;
  onSight(hear: () => void): void;
  painted(run: () => void): void;
  idle(run: () => void): void;
  /** After the messages that wait by now. */
  nextTurn(run: () => void): void;
  nowMs(): number;
}

const browserTurns: PageTurns = {
  isHidden: () => document.hidden,
  onSight: (hear) => document.addEventListener("visibilitychange", hear),
  painted: (run) => requestAnimationFrame(() => setTimeout(run)),
  idle: (run) => {
    if ("requestIdleCallback" in globalThis) requestIdleCallback(run, { timeout: LONGEST_WAIT_MS });
    else setTimeout(run);
  },
  nextTurn: (run) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      run();
    };
    port2.postMessage(null);
  },
  nowMs: () => performance.now(),
};

export class PageWork implements WorkRunner {
  /** What each kind of work has cost so far. */
  readonly figures = new Map<string, WorkFigures>();
  private readonly turns: PageTurns;
  /** Whoever looks at the page again sees it before anything else is done. */
  private isReturning = false;
  private waiting: (() => void)[] = [];

  constructor(turns: PageTurns = browserTurns) {
    this.turns = turns;
    turns.onSight(() => this.sightChanged());
  }

  async yield(): Promise<void> {
    const { turns } = this;
    while (this.isReturning) await new Promise<void>((resolve) => this.waiting.push(resolve));
    // A hidden page has no frames, and its timers may take a minute.
    await new Promise<void>((resolve) => (turns.isHidden() ? turns.nextTurn(resolve) : turns.idle(resolve)));
  }

  async work<Result>(kind: string, size: number, task: () => Result | Promise<Result>): Promise<Result> {
    await this.yield();
    const startMs = this.turns.nowMs();
    try {
      return await task();
    } finally {
      this.count(kind, size, this.turns.nowMs() - startMs);
    }
  }

  private count(kind: string, size: number, ms: number): void {
    const before = this.figures.get(kind) ?? { runs: 0, size: 0, totalMs: 0, longestMs: 0 };
    this.figures.set(kind, {
      runs: before.runs + 1,
      size: before.size + size,
      totalMs: before.totalMs + ms,
      longestMs: Math.max(before.longestMs, ms),
    });
  }

  private sightChanged(): void {
    this.isReturning = !this.turns.isHidden();
    if (this.isReturning) this.turns.painted(() => this.returned());
    else this.returned();
  }

  private returned(): void {
    this.isReturning = false;
    for (const goOn of this.waiting.splice(0)) goOn();
  }
}
