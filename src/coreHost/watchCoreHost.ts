// Drives one watch core in a host with an event loop: an output leaves only when what was written up to it is durable.
import { errorMessage } from "../errorMessage.ts";
import { type HostClock, HostShell, type HostStepRecord, type HostTimers } from "../watch/host/shell/hostShell.ts";
import type { CoreInput } from "../watch/input.ts";
import { DEADMAN, type DeadmanRecord } from "../watch/present/deadman.ts";
import type { CoreRequest } from "../watch/request.ts";
import type { CoreOutput, CoreSnapshot, WatchCore } from "../watch/watchState.ts";
import type { LeftWatch, SetWatches } from "./hostMessages.ts";
import type { StoreDamage } from "./hostStore.ts";
import { isArmed, isEmpty, LOST_CHIME_EVERY_MS, type LostWatch, lostBefore } from "./lostWatch.ts";

/** Takes an answer. It reaches the core when the current work has returned. */
export type Feed = (answer: CoreInput) => void;

export interface WatchCoreHostOptions {
  readonly core: WatchCore;
  readonly clock: HostClock;
  readonly timers: HostTimers;
  /** The host's `queueMicrotask`: an error in it is the whole host's, which then starts anew. */
  readonly soon: (run: () => void) => void;
  /** A released output, with the snapshot when it is to be kept. */
  readonly emit: (output: CoreOutput, snapshot: CoreSnapshot | undefined) => void;
  /** Answers the requests that it leaves to the output. */
  readonly perform?: (requests: readonly CoreRequest[], feed: Feed) => readonly CoreRequest[];
  /** A wait for the writes in flight, which fails when one did; nothing when there are none. */
  readonly durable?: () => Promise<void> | undefined;
  /**
   * Runs the work once the thread has seen to whatever else came. Without it every input is stepped as it comes, and
   * in a flood of them nobody else is heard.
   */
  readonly nextTurn?: (run: () => void) => void;
  /** Of the store that the core began from. */
  readonly damage: StoreDamage | null;
  /** What the host before this one left, if one is known to have run. */
  readonly left?: LeftWatch;
  /** The host's error log. */
  readonly complain: (text: string) => void;
}

/** How long the core may step in one turn of the thread. */
const TURN_MS = 10;

export class WatchCoreHost {
  private readonly options: WatchCoreHostOptions;
  private readonly shell: HostShell;
  private draining = false;
  /** Of the turn in which the core steps now. */
  private turnEndsM: number | undefined;
  private released: Promise<unknown> = Promise.resolve();
  private outputsQueued = 0;
  private kvFailing = false;
  private lost: LostWatch | undefined;
  private set: SetWatches = { watching: false, anchor: false };
  /** What the core last had others say should it end, and whether they were given it for a lost watch. */
  private deadman: DeadmanRecord | undefined;
  private isLossGuarded = false;
  /** The battery is empty: the chime of a lost watch sounds once, while it still can. */
  private battery: "lasts" | "empty" | "told" = "lasts";

  constructor(options: WatchCoreHostOptions) {
    this.options = options;
    const { core, clock, timers, left, damage } = options;
    this.lost = lostBefore(left, damage);
    this.shell = new HostShell({ core, clock, timers, queued: () => this.drain() });
  }

  /** The first step judges whatever came due while nothing ran. */
  start(): void {
    this.draining = true;
    try {
      const { clock } = this.options;
      const began = clock.mono();
      this.finish(this.shell.start(), began);
    } finally {
      this.draining = false;
    }
    this.drain();
    this.remindOfLost();
    const { damage } = this.options;
    if (damage) this.input(damage.input);
  }

  private remindOfLost(): void {
    if (this.lost === undefined) return;
    this.options.timers.set(() => {
      this.lost?.remind();
      this.input({ kind: "wake" });
      this.remindOfLost();
    }, LOST_CHIME_EVERY_MS);
  }

  get watches(): SetWatches {
    const { set, lost } = this;
    return lost ? { watching: true, anchor: set.anchor || lost.wasAnchor } : set;
  }

  /** An input that is malformed or too large is not stepped; the log says so. */
  input(input: CoreInput): void {
    if (this.lost?.isAnsweredBy(input)) this.lost = undefined;
    if (input.kind === "battery" && isEmpty(input) !== (this.battery !== "lasts")) {
      this.battery = this.battery === "lasts" ? "empty" : "lasts";
    }
    const bytes = this.shell.accepts(input);
    if (bytes !== undefined) this.shell.receive(input, bytes);
  }

  /** Steps the sentences that still wait for more. */
  flush(): void {
    this.shell.flush();
  }

  /** How many inputs wait. */
  get depth(): number {
    return this.shell.depth;
  }

  /** Steps until nothing waits, or until others must be heard. */
  drain(): void {
    if (this.draining) return;
    this.draining = true;
    try {
      while (this.shell.depth > 0 && !this.isTurnOver()) {
        const began = this.options.clock.mono();
        const step = this.shell.next();
        if (step === undefined) return;
        this.finish(step, began);
      }
    } finally {
      this.draining = false;
    }
  }

  private isTurnOver(): boolean {
    const { clock, nextTurn } = this.options;
    if (nextTurn === undefined) return false;
    const m = clock.mono();
    if (this.turnEndsM === undefined) {
      this.turnEndsM = m + TURN_MS;
      nextTurn(() => {
        this.turnEndsM = undefined;
        this.drain();
      });
    }
    return m >= this.turnEndsM;
  }

  private finish({ input, out }: HostStepRecord, began: number): void {
    const elapsedMs = Math.max(0, this.options.clock.mono() - began);
    const { rows, flush } = this.shell.takeLog();
    const output = rows.length + flush.length === 0 ? out : { ...out, log: [...out.log, ...rows, ...flush] };
    const snapshot = out.persist === false ? undefined : this.options.core.snapshot();
    this.release(output, snapshot, input.event === "storage-failed");
    this.shell.settle(elapsedMs);
  }

  private release(output: CoreOutput, snapshot: CoreSnapshot | undefined, heardOfFailure: boolean): void {
    const writes = this.options.durable?.();
    if (writes === undefined && this.outputsQueued === 0) {
      this.emit(output, snapshot);
      return;
    }
    this.outputsQueued += 1;
    // Heard at once: a wait that fails before its turn comes would else count as unheard.
    const kept = writes?.then(
      () => true as const,
      (error: unknown) => errorMessage(error),
    );
    this.released = this.released
      .then(async () => {
        const outcome = await kept;
        try {
          if (outcome !== undefined) this.heedWrites(outcome, heardOfFailure);
        } finally {
          this.emit(output, snapshot);
        }
      })
      .catch((error) => this.options.complain(`background process output release failed: ${errorMessage(error)}`))
      .then(() => {
        this.outputsQueued -= 1;
      });
  }

  /**
   * `outcome`: true, or why they failed. A core that writes in each step would, on a full disk, step for ever on the
   * failures of those steps, and hear neither instruments nor the user.
   */
  private heedWrites(outcome: true | string, heardOfFailure: boolean): void {
    if (outcome !== true) {
      this.kvFailing = true;
      if (!heardOfFailure) this.feed({ kind: "host", event: "storage-failed", store: "kv", message: outcome });
    } else if (this.kvFailing) {
      this.kvFailing = false;
      this.feed({ kind: "host", event: "storage-kept", store: "kv" });
    }
  }

  private emit(judged: CoreOutput, snapshot: CoreSnapshot | undefined): void {
    const { perform, emit } = this.options;
    const { armed } = judged.state;
    if (armed) this.set = { watching: isArmed(judged.state), anchor: armed.anchor };
    if (this.lost?.isBack(this.set)) this.lost = undefined;
    const output = this.lastWord(this.guarded(this.lost?.over(judged) ?? judged));
    const { requests } = output;
    const left = requests.length === 0 ? requests : (perform?.(requests, this.feed) ?? requests);
    emit(left === requests ? output : { ...output, requests: left }, snapshot);
  }

  private lastWord(output: CoreOutput): CoreOutput {
    if (this.battery !== "empty" || output.sound !== null || !this.set.watching) return output;
    this.battery = "told";
    return { ...output, sound: DEADMAN.sound };
  }

  /** While a watch is lost this host is missed as one that watches. */
  private guarded(output: CoreOutput): CoreOutput {
    this.deadman = output.deadman ?? this.deadman;
    const isLost = this.lost !== undefined;
    if (this.deadman === undefined || (!isLost && !this.isLossGuarded)) return output;
    this.isLossGuarded = isLost;
    return { ...output, deadman: isLost ? { ...this.deadman, watching: true, armed: true } : this.deadman };
  }

  /** Not within a promise, which would swallow the error of a step and leave a core that is half changed. */
  private readonly feed: Feed = (answer) => {
    this.options.soon(() => this.input(answer));
  };
}
