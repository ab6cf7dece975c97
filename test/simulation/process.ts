// A process that hosts the core: it drains the host shell, keeps what must be kept and only then acts on an output.
import type { MakeCore } from "../../src/watch/core/idleWatchCore.ts";
import { HostShell, type HostShellCarry } from "../../src/watch/host/shell/hostShell.ts";
import { StorageEdges, type StoreName } from "../../src/watch/host/shell/storageEdges.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import type { CoreOutput, WatchCore, WatchState } from "../../src/watch/watchState.ts";
import { mergeWatchState } from "../../src/watch/watchStateChanges.ts";
import type { MadeClock } from "../made/madeClock.ts";
import type { SeededRandom } from "../made/seededRandom.ts";
import type { SimulatedStore } from "./store.ts";
import type { SimulatedStep } from "./world.ts";

/** The device's clock: its timers run on the world's time. */
export type ProcessClock = Pick<MadeClock, "m" | "now" | "set" | "clear" | "deadline">;

export interface ProcessSurroundings {
  readonly makeCore: MakeCore;
  readonly clock: ProcessClock;
  readonly store: SimulatedStore;
  readonly random: SeededRandom;
  /** The device's monotonic clock. */
  mono(): number;
  whenAwake(run: () => void): void;
  /** How long the host does not come to its queue now. */
  busyMs(): number;
  /** The core was stepped; nothing was written and nobody told yet. Answers false when the process dies here. */
  stepped(step: SimulatedStep): boolean;
  snapshot(snapshot: object): void;
  released(step: SimulatedStep, isKept: boolean): void;
  perform(request: CoreRequest): void;
}

const SNAPSHOT_KEY = "watch-core.snapshot";

export class SimulatedProcess {
  private alive = true;
  private draining = false;
  private drainTimer: number | undefined;
  private readonly timers = new Set<number>();
  private state: WatchState | undefined;
  private readonly edges = new StorageEdges();
  /** Whether the newest restart record was taken by the store, and whether what it took reached the disk. */
  private isTaken = true;
  private isOnDisk = true;
  private readonly core: WatchCore;
  private readonly shell: HostShell;
  private readonly around: ProcessSurroundings;

  constructor(around: ProcessSurroundings, carry?: HostShellCarry) {
    this.around = around;
    const { clock, store, random } = around;
    const snapshot = store.get(SNAPSHOT_KEY);
    this.core = around.makeCore({ version: "simulated" }, snapshot === null ? null : JSON.parse(snapshot), {
      kvGet: (key) => store.ask(key),
      kvPut: (key, value) => store.put(key, value),
      random: (count) => random.bytes(count),
    });
    this.shell = new HostShell({
      core: this.core,
      clock: { now: clock.now, mono: around.mono, zone: () => 120 },
      timers: {
        set: (run, delayMs) => this.setTimer(run, delayMs),
        clear: (id) => {
          this.timers.delete(id);
          clock.clear(id);
        },
      },
      queued: () => this.queued(),
      keepsLive: true,
    });
    if (carry !== undefined) this.shell.restore(carry);
  }

  start(): void {
    this.draining = true;
    const goesOn = this.finish(this.shell.start());
    this.draining = false;
    if (goesOn) this.drain();
  }

  receive(input: CoreInput): void {
    if (!this.alive) return;
    const bytes = this.shell.accepts(input);
    if (bytes === undefined) throw new Error(`the host refuses a ${input.kind} input`);
    this.shell.receive(input, bytes);
  }

  /** Ends it at once. */
  kill(): void {
    this.alive = false;
  }

  /** Ends it as a phone's host does that puts another script engine in its place. */
  carryOver(): HostShellCarry {
    this.alive = false;
    const { clock } = this.around;
    const deadline = (id: number) => {
      const at = clock.deadline(id);
      return at === null ? null : at - clock.m + this.around.mono();
    };
    return JSON.parse(JSON.stringify(this.shell.carry(deadline)));
  }

  /** One that is due while the machine sleeps runs when it wakes. */
  private setTimer(run: () => void, delayMs: number): number {
    const due = () => {
      if (this.alive && this.timers.delete(id)) run();
    };
    const id = this.around.clock.set(() => this.around.whenAwake(due), delayMs);
    this.timers.add(id);
    return id;
  }

  private queued(): void {
    if (this.draining || this.drainTimer !== undefined) return;
    const busyMs = this.around.busyMs();
    if (busyMs === 0) {
      this.drain();
      return;
    }
    this.drainTimer = this.setTimer(() => {
      this.drainTimer = undefined;
      this.drain();
    }, busyMs);
  }

  private drain(): void {
    if (this.draining || !this.alive) return;
    this.draining = true;
    for (let step = this.shell.next(); step !== undefined; step = this.shell.next()) {
      if (!this.finish(step)) return;
    }
    this.draining = false;
  }

  /** Answers false when the process died in the step. */
  private finish({ input, out: stepOut }: { input: CoreInput; out: CoreOutput }): boolean {
    const { around } = this;
    const { rows, flush } = this.shell.takeLog();
    const out = { ...stepOut, log: [...stepOut.log, ...rows, ...flush] };
    this.state = mergeWatchState(this.state, out.state);
    const step = { input, out, state: this.state };
    if (!around.stepped(step)) return false;
    if (out.persist !== false) this.keepSnapshot();
    // A step that wrote nothing learns nothing of the store, or its failure would be told without end.
    const hasWritten = around.store.takeNews();
    const { isTaken } = this;
    around.store.whenDurable((kept) => {
      around.whenAwake(() => {
        if (hasWritten) this.isOnDisk = kept;
        if (this.alive && hasWritten) this.outcome("kv", kept);
        this.release(step, isTaken && this.isOnDisk);
      });
    });
    this.shell.settle(0);
    return true;
  }

  private keepSnapshot(): void {
    const snapshot = this.core.snapshot();
    this.around.snapshot(snapshot);
    this.isTaken = this.around.store.put(SNAPSHOT_KEY, JSON.stringify(snapshot));
    this.outcome("snapshot", this.isTaken);
  }

  /** What could not be kept is acted on too, but nobody may count on it after a restart. */
  private release(step: SimulatedStep, isKept: boolean): void {
    if (!this.alive) return;
    this.around.released(step, isKept);
    for (const request of step.out.requests) this.around.perform(request);
  }

  private outcome(store: StoreName, ok: boolean): void {
    const outcome = { kind: "storage", store, ok, ...(!ok && { message: "disk full" }) } as const;
    this.edges.outcome(outcome, (input) => this.shell.receive(input), [], []);
  }
}
