// Drives the watch core as a phone's program does: its clock, its one timer, its store, and a new engine for a sick one.
import { randomBytes } from "node:crypto";
import type { Script } from "node:vm";
import { errorMessage } from "../../src/errorMessage.ts";
import { type JsonRecord, parseJson, recordOf } from "../../src/json.ts";
import {
  type EngineDeath,
  type NativeLoopIo,
  type RawEntry,
  TURN_START,
  TURN_TICK,
} from "../../src/native/phone/nativeLoopIo.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import type { HostClock, HostTimers } from "../../src/watch/host/shell/hostClock.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { PhoneEngine } from "./phoneEngine.ts";
import type { PhoneStore } from "./phoneStore.ts";

/** A turn that runs longer is cut off. */
const TURN_MAX_MS = GUARDS.stepBudgetMs + 1000;
/** After so many engines that died in a row the next one waits. */
const QUICK_DEATHS = 4;
const START_AGAIN_MS = 5000;

export interface PhoneHostOptions {
  /** The built core. */
  readonly script: Script;
  readonly clock: HostClock;
  readonly timers: HostTimers;
  readonly store: Pick<PhoneStore, "get" | "put">;
  /** As `NativeLoopIo` has it. */
  readonly perform: (request: JsonRecord) => string | null;
  readonly row: (row: JsonRecord) => void;
  /** A step as the loop hands it over: input, output and error. */
  readonly tape: NativeLoopIo["tape"];
  readonly output: (output: CoreOutput) => void;
  /** What changed of the state for the page. */
  readonly page: (delta: JsonRecord) => void;
  /** What only the engine knew, and each new one must be told again. */
  readonly retell: () => readonly object[];
}

/** Steps that fail when they are asked to, for trying out what follows. */
const SICK_CORE = `(config, snapshot, host) => {
  const core = QuillomarnWatchCore.create(config, snapshot, host);
  const step = (input) => {
    if (input.cmd?.type === "phone.hang") for (;;);
    if (input.cmd?.type === "phone.throw") throw new Error("made to fail");
    return core.step(input);
  };
  return { step, snapshot: () => core.snapshot() };
}`;

export class PhoneHost {
  /** The whole watch state as a text. */
  state = "null";
  private readonly options: PhoneHostOptions;
  private engine: PhoneEngine | undefined;
  private waiting: RawEntry[] = [];
  private isTurning = false;
  private deaths = 0;
  private isClosed = false;
  private timer: number | undefined;
  private soon: number | undefined;
  /** Since the loop last asked, by what came of the writes. */
  private written: "1" | "not written" | null = null;

  constructor(options: PhoneHostOptions) {
    this.options = options;
  }

  start(): void {
    this.open(null, null);
  }

  /** Something happened on the phone. May be called at any time, also while the core runs. */
  receive(raw: object): void {
    const { clock } = this.options;
    const bytes = Buffer.byteLength(JSON.stringify(raw));
    const taken = bytes <= GUARDS.inputMaxBytes ? raw : { kind: "rejected", inputKind: recordOf(raw).kind, bytes };
    this.waiting.push([taken, clock.now(), clock.mono(), bytes]);
    this.turnSoon();
  }

  /** The engine is gone at once, with all that it had not stored. */
  killEngine(): void {
    this.open(null, { reason: "killed", error: "the engine was killed", shellLost: "the engine was killed" });
  }

  close(): void {
    this.isClosed = true;
    this.setTimer(-1);
    this.engine = undefined;
  }

  private open(carry: string | null, death: EngineDeath | null): void {
    const { script, retell } = this.options;
    try {
      const engine = new PhoneEngine(script);
      const given = { io: this.io(), carry, death: death && JSON.stringify(death) };
      engine.run(
        `globalThis.loop = QuillomarnWatchCore.nativeLoop(io, carry, death, ${SICK_CORE})`,
        given,
        TURN_MAX_MS,
      );
      this.engine = engine;
    } catch (error) {
      this.engine = undefined;
      this.options.row({ kind: "phone-engine-failed", error: errorMessage(error) });
      this.options.timers.set(() => this.isClosed || this.open(null, death), START_AGAIN_MS);
      return;
    }
    const { clock } = this.options;
    const told = retell().map((raw): RawEntry => {
      return [raw, clock.now(), clock.mono(), Buffer.byteLength(JSON.stringify(raw))];
    });
    this.waiting.unshift(...told);
    this.turn(TURN_START);
  }

  private turnSoon(): void {
    if (this.soon !== undefined || this.isTurning || this.isClosed) return;
    this.soon = this.options.timers.set(() => {
      this.soon = undefined;
      this.turn(0);
    }, 0);
  }

  /** Until there is nothing more to do. */
  private turn(flags: number): void {
    const { engine } = this;
    if (engine === undefined || this.isTurning || this.isClosed) return;
    const startedM = this.options.clock.mono();
    this.isTurning = true;
    let death: EngineDeath | null = null;
    try {
      let answer: unknown = 1;
      while (answer === 1 || (answer === 0 && this.waiting.length > 0)) {
        answer = engine.run("loop.drain(raws, flags)", { raws: this.takeWaiting(), flags }, TURN_MAX_MS);
        flags = 0;
      }
      // The loop itself has said why.
      if (answer === 2) death = {};
      else this.deaths = 0;
    } catch (error) {
      const elapsedMs = this.options.clock.mono() - startedM;
      death = { reason: "throw", error: String(error), elapsedMs };
    }
    this.isTurning = false;
    if (death !== null) this.replace(engine, death);
  }

  /** At most as much as one turn takes, and at least one input. */
  private takeWaiting(): string {
    let bytes = 0;
    const count = this.waiting.findIndex((entry, i) => {
      bytes += entry[3];
      return i > 0 && bytes > GUARDS.turnMaxBytes;
    });
    return JSON.stringify(this.waiting.splice(0, count < 0 ? this.waiting.length : count));
  }

  /** With what the old engine still tells: a step that was cut off leaves the rest of it whole. */
  private replace(engine: PhoneEngine, death: EngineDeath): void {
    this.engine = undefined;
    this.deaths += 1;
    let carry: string | null = null;
    let told: EngineDeath;
    try {
      carry = String(engine.run("loop.carry()", {}, TURN_MAX_MS));
      told = { ...death, failed: String(engine.run("loop.failed()", {}, TURN_MAX_MS)) };
    } catch (error) {
      told = { ...death, shellLost: String(error) };
    }
    if (this.deaths < QUICK_DEATHS) this.open(carry, told);
    else this.options.timers.set(() => this.isClosed || this.open(carry, told), START_AGAIN_MS);
  }

  private io(): NativeLoopIo {
    const { clock, store, perform, row, tape, output, page } = this.options;
    return {
      log: (text) => row(recordOf(parseJson(text))),
      perform: (text) => perform(recordOf(parseJson(text))),
      random: (count) => randomBytes(count),
      kvGet: (key) => store.get(key),
      kvPut: (key, value) => {
        const isKept = store.put(key, value);
        if (this.written !== "not written") this.written = isKept ? "1" : "not written";
        return isKept;
      },
      wall: () => clock.now(),
      mono: () => clock.mono(),
      zone: () => clock.zone?.() ?? -new Date(clock.now()).getTimezoneOffset(),
      tape,
      durable: () => {
        const { written } = this;
        this.written = null;
        return written;
      },
      state: (text) => {
        this.state = text;
      },
      output: (text) => output(JSON.parse(text)),
      page: (text) => page(recordOf(parseJson(text))),
      timer: (delayMs) => this.setTimer(delayMs),
    };
  }

  /** The loop has no other. */
  private setTimer(delayMs: number): void {
    const { timers } = this.options;
    if (this.timer !== undefined) timers.clear(this.timer);
    this.timer = undefined;
    if (delayMs < 0 || this.isClosed) return;
    this.timer = timers.set(
      () => {
        this.timer = undefined;
        this.turn(TURN_TICK);
      },
      Math.min(delayMs, 2 ** 31 - 1),
    );
  }
}
