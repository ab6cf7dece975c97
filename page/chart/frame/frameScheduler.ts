// The page's one drawing loop: it runs while something moves, wakes when something is due, and else sleeps.

/** What the loop drives. Times are monotonic milliseconds. */
export interface FrameHost {
  /** `input`: new readings are to be taken in. Answers whether anything was drawn. */
  frame(timeMs: number, input: boolean): boolean;
  /** When something shown changes by itself next; infinity: never. */
  due(nowMs: number): number;
  /** Something is to be looked at again and again. */
  polled(nowMs: number): boolean;
}

interface FrameClock {
  now(): number;
  nextFrame(run: (timeMs: number) => void): void;
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
}

const POLL_MS = 250;
/** After a drawing the next one mostly follows soon. */
const HOT_MS = 300;
/** Timers cannot wait longer. */
const LONGEST_MS = 2 ** 31 - 1;

const pageClock: FrameClock = {
  now: () => performance.now(),
  nextFrame: (run) => requestAnimationFrame(run),
  setTimer: (run, ms) => setTimeout(run, ms),
  clearTimer: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

export class FrameScheduler {
  /** How many frames ran, and how many of them took in new readings. */
  readonly passes = { frames: 0, inputs: 0 };
  private readonly host: FrameHost;
  private readonly clock: FrameClock;
  private inputs = true;
  private dueAt = Number.NEGATIVE_INFINITY;
  private lastDrawMs = Number.NEGATIVE_INFINITY;
  private sleep: unknown = null;
  private isAsked = false;

  constructor(host: FrameHost, clock: FrameClock = pageClock) {
    this.host = host;
    this.clock = clock;
  }

  start(): void {
    this.wake();
  }

  /** Asks for a frame soon; with `inputs`, for one that takes in what came. */
  wake(inputs = true): void {
    if (inputs) this.inputs = true;
    this.cancelSleep();
    this.askFrame();
  }

  run(timeMs: number): void {
    const { host, clock } = this;
    const now = clock.now();
    const isInput = this.inputs || now >= this.dueAt;
    this.inputs = false;
    this.passes.frames += 1;
    if (isInput) this.passes.inputs += 1;
    const drew = attempt("frame", () => host.frame(timeMs, isInput), false);
    if (drew) this.lastDrawMs = timeMs;
    if (isInput) {
      const after = clock.now();
      this.dueAt = attempt("next due time", () => host.due(after), after + POLL_MS);
    }
    this.cancelSleep();
    if (timeMs - this.lastDrawMs < HOT_MS) this.askFrame();
    else this.fallAsleep();
  }

  private cancelSleep(): void {
    if (this.sleep !== null) this.clock.clearTimer(this.sleep);
    this.sleep = null;
  }

  private fallAsleep(): void {
    const now = this.clock.now();
    const isPolled = attempt("polling", () => this.host.polled(now), true);
    const delay = isPolled ? POLL_MS : this.dueAt - now;
    if (delay === Number.POSITIVE_INFINITY) return;
    const wait = Math.min(LONGEST_MS, Math.max(0, delay));
    this.sleep = this.clock.setTimer(() => {
      this.sleep = null;
      this.askFrame();
    }, wait);
  }

  /** However often it is asked for, the next frame comes once. */
  private askFrame(): void {
    if (this.isAsked) return;
    this.isAsked = true;
    this.clock.nextFrame((timeMs) => {
      this.isAsked = false;
      this.run(timeMs);
    });
  }
}

function attempt<Answer>(what: string, ask: () => Answer, otherwise: Answer): Answer {
  try {
    return ask();
  } catch (error) {
    console.error(`${what}:`, error);
    return otherwise;
  }
}
