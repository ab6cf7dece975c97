// Slows a worker's heavy work down by a factor in its name, so that tests see the page on a slow device.

const LEAST_MS = 4;

export function slowFactor(workerName: unknown = Reflect.get(globalThis, "name")): number {
  const given = typeof workerName === "string" ? /;workerSlow=(\d+(?:\.\d+)?)(?:;|$)/.exec(workerName)?.[1] : undefined;
  return Math.max(1, Number(given ?? 1));
}

/** Measures one worker's work. Work within work counts once. */
export class SlowDown {
  private readonly factor: number;
  private readonly now: () => number;
  private owedMs = 0;
  private measuring = false;

  constructor(factor: number, now: () => number = () => performance.now()) {
    this.factor = factor;
    this.now = now;
  }

  run<Result>(work: () => Result): Result {
    if (this.factor === 1 || this.measuring) return work();
    const startedAt = this.now();
    this.measuring = true;
    try {
      return work();
    } finally {
      this.measuring = false;
      this.owedMs += (this.factor - 1) * (this.now() - startedAt);
      this.pay();
    }
  }

  private pay(): void {
    if (this.owedMs < LEAST_MS) return;
    const until = this.now() + Math.floor(this.owedMs);
    this.owedMs %= 1;
    while (this.now() < until);
  }
}

let own: SlowDown | undefined;

export function slowed<Result>(work: () => Result): Result {
  own ??= new SlowDown(slowFactor());
  return own.run(work);
}
