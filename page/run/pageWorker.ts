// One of the page's workers: what it says before anybody listens is kept, and it can be started anew.
import { backoffMs } from "../../src/backoff.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

const RETRY_MS = { first: 2000, cap: 60_000 } as const;
/** Whoever listens comes soon: more than this can only be a fault. */
const KEPT_MAX = 1000;

export class PageWorker<Message, Answer> {
  private readonly start: () => Worker;
  private worker: Worker;
  private kept: Answer[] | null = [];
  private readonly hearers = new Listeners<Answer>();
  private readonly restarts = new Listeners<void>();
  private readonly losses = new Listeners<void>();
  /** In a row: the worker's script could not be fetched. */
  private failures = 0;
  /** It could not be started: nobody answers until it is started anew. */
  isLost = false;

  constructor(start: () => Worker) {
    this.start = start;
    this.worker = this.open();
  }

  post(message: Message, transfer: Transferable[] = []): void {
    this.worker.postMessage(message, transfer);
  }

  /** All who begin to listen with the first hear what was kept. */
  onMessage(hear: (answer: Answer) => void): Release {
    queueMicrotask(() => {
      const { kept } = this;
      this.kept = null;
      for (const answer of kept ?? []) this.hearers.tell(answer);
    });
    return this.hearers.add(hear);
  }

  /** The worker before took everything with it that was asked and told. */
  onRestart(hear: () => void): Release {
    return this.restarts.add(hear);
  }

  onLost(hear: () => void): Release {
    return this.losses.add(hear);
  }

  restart(): void {
    this.worker.terminate();
    this.worker = this.open();
    this.restarts.tell();
  }

  private open(): Worker {
    const worker = this.start();
    this.isLost = false;
    worker.onmessage = ({ data }: MessageEvent<Answer>) => {
      this.failures = 0;
      if (!this.kept) this.hearers.tell(data);
      else if (this.kept.length < KEPT_MAX) this.kept.push(data);
    };
    worker.onerror = (event) => {
      // What a running worker throws has a message; a script that could not be fetched has none.
      if (worker !== this.worker || (event instanceof ErrorEvent && event.message)) return;
      this.failures += 1;
      this.isLost = true;
      this.losses.tell();
      setTimeout(
        () => {
          if (this.worker === worker) this.restart();
        },
        backoffMs(this.failures, RETRY_MS.first, RETRY_MS.cap),
      );
    };
    return worker;
  }
}
