// Notices a worker that stopped answering. A page that slept does not count its own sleep as the worker's silence.

const TICK_GAP_MS = 10_000;
const STUCK_MS = 20_000;

export class WorkerPingWatch {
  private readonly post: (seq: number) => void;
  private readonly stuck: () => void;
  private seq = 0;
  private lastTick = Number.NEGATIVE_INFINITY;
  /** When the first ping of the present wait went out. */
  private since: number | null = null;
  private gone = false;

  constructor(post: (seq: number) => void, stuck: () => void) {
    this.post = post;
    this.stuck = stuck;
  }

  /** To be called every few seconds, with monotonic milliseconds. */
  tick(now: number): void {
    if (this.gone) return;
    if (now - this.lastTick > TICK_GAP_MS) this.since = null;
    this.lastTick = now;
    if (this.since !== null && now - this.since >= STUCK_MS) {
      this.since = null;
      this.stuck();
      return;
    }
    this.since ??= now;
    this.seq += 1;
    this.post(this.seq);
  }

  answered(seq: number): void {
    if (seq === this.seq) this.since = null;
  }

  /** There is no worker to wait for. */
  lost(): void {
    this.gone = true;
    this.since = null;
  }

  reset(): void {
    this.gone = false;
    this.since = null;
  }
}
