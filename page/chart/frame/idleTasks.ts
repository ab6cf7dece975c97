// Work for the chart's words and ornaments that can wait: one task at a time, between frames, while the chart lies still.
import { queueFrameJob } from "../../run/frameJobs.ts";

interface WaitingTask {
  readonly run: () => void;
  readonly rank: number;
}

/** After the next frame, and after whatever waits behind it. */
const afterFrame = (run: () => void): void => queueFrameJob(() => setTimeout(run));

export class IdleTaskQueue {
  private readonly busy: () => boolean;
  private readonly nextTurn: (run: () => void) => void;
  private readonly waiting = new Map<string, WaitingTask>();
  private armed = false;

  constructor(busy: () => boolean, nextTurn = afterFrame) {
    this.busy = busy;
    this.nextTurn = nextTurn;
  }

  get idle(): boolean {
    return !this.armed && this.waiting.size === 0;
  }

  /** Once, however often it is asked for; the last task asked for under a key is the one that runs. Lower ranks first. */
  soon(key: string, run: () => void, rank = 0): void {
    this.waiting.set(key, { run, rank });
    this.arm();
  }

  private arm(): void {
    if (this.armed || this.waiting.size === 0) return;
    this.armed = true;
    this.nextTurn(() => this.turn());
  }

  private turn(): void {
    this.armed = false;
    const next = this.busy() ? null : this.first();
    if (next) {
      this.waiting.delete(next.key);
      try {
        next.run();
      } catch (error) {
        console.error(`${next.key}:`, error);
      }
    }
    this.arm();
  }

  private first(): (WaitingTask & { readonly key: string }) | null {
    let first: (WaitingTask & { readonly key: string }) | null = null;
    for (const [key, task] of this.waiting) if (!first || task.rank < first.rank) first = { key, ...task };
    return first;
  }
}
