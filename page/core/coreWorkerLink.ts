// The watch core in a worker of this page: started, fed, guarded, and started anew when it died.
import { backoffMs } from "../../src/backoff.ts";
import type { CoreToPage, GuardFrame, LeftWatch, PageToCore } from "../../src/coreHost/hostMessages.ts";
import { DeadCoreGuard } from "../../src/watch/host/guards.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import { classifyHostInput } from "../../src/watch/host/shell/inputClass.ts";
import { shedIndex } from "../../src/watch/host/shell/inputQueue.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { LinkedCore } from "./linkedCore.ts";
import { silentOutput } from "./silentCore.ts";
import { ASLEEP_MS, type OtherTab } from "./watchLock.ts";

const RESTART_MS = 1000;
const RESTART_MAX_MS = 60_000;
/** A worker that has lived for this long had no trouble of its start. */
const SOUND_LIFE_MS = 60_000;
/** A worker without any word for this long hangs: no step takes so long. */
const HUNG_MS = 60_000;
/** After so many failed starts in a row another tab may try. */
const GIVE_UP_STARTS = 3;
/** What the page may say before its core runs. */
const HELD_MAX = 500;

/** What the link uses of a worker. */
export interface CoreWorker {
  onmessage: ((event: MessageEvent<CoreToPage>) => void) | null;
  onerror: ((event: ErrorEvent) => void) | null;
  postMessage(message: PageToCore): void;
  terminate(): void;
}

export interface CoreWorkerOptions {
  readonly newWorker: () => CoreWorker;
  /** Resolves when this tab is the one that watches, with what gives that up; calls back while another one is. */
  readonly holdWatch: (others: (tab: OtherTab) => void) => Promise<() => void>;
  /** What another page or tab left; nothing where no watch was set. */
  readonly leftBefore: () => LeftWatch | undefined;
}

export class CoreWorkerLink {
  readonly core = new LinkedCore("page", (message) => this.send(message));
  private readonly options: CoreWorkerOptions;
  private readonly guard = new DeadCoreGuard<CoreOutput>();
  private worker: CoreWorker | undefined;
  private startedM = 0;
  private heardM = 0;
  private polledM = performance.now();
  private failures = 0;
  private failedStarts = 0;
  private giveUpWatch = () => {};
  /** For a core that does not run yet. The first of this page is told that the application was started. */
  private held: PageToCore[] = [{ type: "input", input: { kind: "watch", op: "started" } }];
  private isRunning = false;
  /** The core's last word, while the guard speaks in its place. */
  private replaced: CoreOutput | undefined;
  private last: CoreOutput | undefined;

  constructor(options: CoreWorkerOptions) {
    this.options = options;
    this.hold(0);
    setInterval(() => this.poll(), GUARDS.pollMs);
  }

  private hold(waitMs: number): void {
    const others = (tab: OtherTab) => {
      this.held = [];
      // The other tab goes on from the store, and may raise the anchor.
      this.core.left = undefined;
      this.core.stand({ state: tab === "silent" ? "silent-tab" : "other-tab" });
    };
    this.options.holdWatch(others).then(
      (giveUp) => {
        this.giveUpWatch = giveUp;
        if (waitMs === 0) this.start();
        else setTimeout(() => this.start(), waitMs);
      },
      (error) => this.core.stand({ state: "failed", error: String(error) }),
    );
  }

  private get isLeftToOther(): boolean {
    const { state } = this.core.standing;
    return state === "other-tab" || state === "silent-tab";
  }

  private start(): void {
    const worker = this.options.newWorker();
    this.worker = worker;
    this.startedM = performance.now();
    this.heardM = this.startedM;
    if (this.failures > 0) this.guard.replaced(this.startedM);
    worker.onmessage = ({ data }) => this.hear(data);
    worker.onerror = (event) => {
      console.error("watch core worker:", event.message);
      // A script that did not load has no message.
      if (!this.isRunning) this.core.stand({ state: "failed", error: event.message || "no script" });
      this.restart();
    };
    const left = this.core.left ?? this.options.leftBefore();
    worker.postMessage({ type: "init", ...(left && { left }) });
    if (this.isLeftToOther) this.core.stand({ state: "starting" });
  }

  /** The next worker goes on from what the last one stored. */
  private restart(): void {
    if (this.worker === undefined) return;
    this.worker.onmessage = null;
    this.worker.onerror = null;
    this.worker.terminate();
    this.worker = undefined;
    this.failedStarts = this.isRunning ? 0 : this.failedStarts + 1;
    this.isRunning = false;
    // Whoever gave the core its settings and instruments gives them again once it runs.
    if (this.core.standing.state === "running") this.core.stand({ state: "starting" });
    this.failures = performance.now() - this.startedM > SOUND_LIFE_MS ? 1 : this.failures + 1;
    const waitMs = backoffMs(this.failures, RESTART_MS, RESTART_MAX_MS);
    if (this.failedStarts < GIVE_UP_STARTS) setTimeout(() => this.start(), waitMs);
    else {
      this.failedStarts = 0;
      this.giveUpWatch();
      this.hold(waitMs);
    }
  }

  private send(message: PageToCore): void {
    if (this.isRunning) {
      this.worker?.postMessage(message);
      return;
    }
    if (this.isLeftToOther) return;
    this.held.push(message);
    if (this.held.length > HELD_MAX) this.held.splice(this.leastWanted(), 1);
  }

  /** Readings give way, a dropped anchor does not: as in the core's own queue. */
  private leastWanted(): number {
    const classes = this.held.map((held) =>
      held.type === "input" ? classifyHostInput(held.input).inputClass : undefined,
    );
    return Math.max(0, shedIndex(classes, true, -1));
  }

  private hear(message: CoreToPage): void {
    this.heardM = performance.now();
    switch (message.type) {
      case "out":
        this.replaced = undefined;
        this.last = this.core.heard(message.out);
        this.guard.answered(this.last, this.heardM);
        if (!this.isRunning) this.running();
        break;
      case "guard":
        this.guard.heard(this.heardM, message.frame.deadman);
        this.giveBack(message.frame);
        break;
      case "slept":
        this.restart();
        break;
      case "left":
        this.core.left = message.left;
        break;
      case "failed":
        this.core.stand({ state: "failed", error: message.error || null });
        this.restart();
    }
  }

  private running(): void {
    this.isRunning = true;
    const { held } = this;
    this.held = [];
    for (const message of held) this.worker?.postMessage(message);
  }

  /** The core speaks again, though it has no news. */
  private giveBack({ alarm, sound, watchLine }: GuardFrame): void {
    if (this.replaced === undefined) return;
    this.core.present({ ...this.replaced, alarm, sound, watchLine, requests: [], log: [] });
    this.replaced = undefined;
  }

  private poll(): void {
    const m = performance.now();
    if (m - this.polledM > ASLEEP_MS) {
      this.guard.resumed(m);
      this.heardM = m;
    }
    this.polledM = m;
    // The watch is another tab's, and so is its silence.
    if (this.isLeftToOther) this.guard.resumed(m);
    const out = this.guard.poll(m);
    if (out !== null) {
      this.replaced = this.last;
      this.core.present(silentOutput(out, out.watchLine));
    }
    if (m - this.heardM > this.mayBeSilentMs) this.endHung();
    else if (this.isRunning) this.send({ type: "ping", id: Math.round(m) });
  }

  /** Over a slow link the script of a first start takes its time: each try has more of it. */
  private get mayBeSilentMs(): number {
    return this.isRunning ? HUNG_MS : HUNG_MS * (1 + this.failedStarts);
  }

  private endHung(): void {
    if (this.worker === undefined) return;
    console.error("watch core worker: no answer");
    if (!this.isRunning) this.core.stand({ state: "failed", error: "no answer" });
    this.restart();
  }
}
