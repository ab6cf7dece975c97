// Drives the watch core as a phone's program does: its clock, its one timer, its store, and a new engine for a sick one.
import { randomBytes } from "node:crypto";
import { errorMessage } from "../../src/errorMessage.ts";
import { type JsonRecord, parseJson, recordOf } from "../../src/json.ts";
import type { NativeLoop } from "../../src/phone/nativeLoop.ts";
import {
  type EngineDeath,
  type NativeLoopIo,
  type RawEntry,
  TURN_START,
  TURN_TICK,
} from "../../src/phone/nativeLoopIo.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import type { HostClock, HostTimers } from "../../src/watch/host/shell/hostClock.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import type { PhonePrograms } from "./phoneEngine.ts";
import type { PhoneStore } from "./phoneStore.ts";

/** After so many engines that died in a row the next one waits. */
const QUICK_DEATHS = 4;
const START_AGAIN_MS = 5000;

export interface PhoneHostOptions {
  readonly loop: PhonePrograms["loop"];
  readonly clock: HostClock;
  readonly timers: HostTimers;
  readonly store: Pick<PhoneStore, "get" | "put" | "takeNews">;
  /** As `NativeLoopIo` has it. */
  readonly perform: (request: JsonRecord) => string | null;
  readonly row: (row: JsonRecord) => void;
  /** A step as the loop hands it over: input, output and error. */
  readonly tape: NativeLoopIo["tape"];
  /** A step with that input cost so much of the processor's time, with all that followed from it. */
  readonly took: (input: string, ms: number) => void;
  /** `isNews`: what sounds or is shown changed. */
  readonly output: (output: CoreOutput, isNews: boolean) => void;
  /** What changed of the state for the page. */
  readonly page: (delta: JsonRecord) => void;
  /** An engine died, and another one takes its place. */
  readonly replaced: () => void;
  /** What each new engine must be told, and more where nothing could be carried over from the one before. */
  readonly retell: (isAnew: boolean) => readonly object[];
}

/** What is told anew to each engine, or belongs to one that is gone. */
const RETOLD: ReadonlySet<unknown> = new Set(["stream", "power", "gps-watch", "storage"]);
/** What is told anew to one that nothing could be carried over to. */
const FACTS: ReadonlySet<unknown> = new Set(["net", "battery", "gps", "ui"]);

export class PhoneHost {
  /** The whole watch state as a text. */
  state = "null";
  private readonly options: PhoneHostOptions;
  private loop: NativeLoop | undefined;
  private waiting: RawEntry[] = [];
  /** Handed over since the loop last had nothing more to do, and what of it was stepped. */
  private handed: RawEntry[] = [];
  private stepped: string[] = [];
  /** An engine died of one of these without a word: they are handed over one by one. */
  private doubted: RawEntry[] = [];
  /** What was handed over once more, though an engine had ended with it. */
  private triedAgain = "";
  private isTurning = false;
  private deaths = 0;
  private isClosed = false;
  private timer: number | undefined;
  private again: number | undefined;
  private soon: number | undefined;

  constructor(options: PhoneHostOptions) {
    this.options = options;
  }

  get runs(): boolean {
    return this.loop !== undefined;
  }

  start(): void {
    this.open(null, null);
  }

  /** Something happened on the phone. May be called at any time, also while the core runs. */
  receive(raw: object): void {
    const entry = this.entry(raw);
    const [, , , bytes] = entry;
    const isTaken = bytes <= GUARDS.inputMaxBytes;
    this.waiting.push(isTaken ? entry : this.entry({ kind: "rejected", inputKind: recordOf(raw).kind, bytes }));
    this.turnSoon();
  }

  /** The engine is gone at once, with all that it had not stored. */
  killEngine(): void {
    this.replace({ reason: "killed", error: "the engine was killed" }, true);
  }

  close(): void {
    this.isClosed = true;
    this.setTimer(-1);
    this.loop = undefined;
  }

  private entry(raw: object): RawEntry {
    const { clock } = this.options;
    return [raw, clock.now(), clock.mono(), Buffer.byteLength(JSON.stringify(raw))];
  }

  private open(carry: string | null, death: EngineDeath | null): void {
    const { loop, retell, row } = this.options;
    try {
      this.loop = loop(this.io(), carry, death && JSON.stringify(death));
    } catch (error) {
      this.loop = undefined;
      row({ kind: "phone-engine-failed", error: errorMessage(error) });
      // Without the carry, in case that was the reason.
      this.openLater(null, death);
      return;
    }
    // An engine that died at once has left what it was told.
    const isOld = ({ kind }: JsonRecord) => RETOLD.has(kind) || (carry === null && FACTS.has(kind));
    const told = retell(carry === null).map((raw) => this.entry(raw));
    this.waiting = [...told, ...this.waiting.filter(([raw]) => !isOld(recordOf(raw)))];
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
    const { loop } = this;
    if (loop === undefined || this.isTurning || this.isClosed) return;
    const startedM = this.options.clock.mono();
    this.isTurning = true;
    let death: EngineDeath | null = null;
    try {
      let answer: 0 | 1 | 2 = 1;
      while (answer === 1 || (answer === 0 && this.waits)) {
        const raws = this.takeWaiting(answer === 0);
        const [steps, from] = [this.stepped.length, performance.now()];
        answer = loop.drain(raws, flags);
        flags = 0;
        const step = this.stepped[steps];
        if (step !== undefined) this.options.took(step, performance.now() - from);
      }
      // The loop itself has said why.
      if (answer === 2) death = {};
      else this.settled();
    } catch (error) {
      const elapsedMs = this.options.clock.mono() - startedM;
      death = { reason: "throw", error: String(error), elapsedMs };
    }
    this.isTurning = false;
    if (death !== null) this.replace(death);
  }

  private get waits(): boolean {
    return this.waiting.length > 0 || this.doubted.length > 0;
  }

  /** The loop has nothing left of what it was handed. */
  private settled(): void {
    this.deaths = 0;
    this.handed = [];
    this.stepped = [];
  }

  /** At most as much as one turn takes, and at least one input. */
  private takeWaiting(isIdle: boolean): string {
    if (isIdle) this.settled();
    let taken: RawEntry[];
    if (this.doubted.length > 0) {
      taken = isIdle ? this.doubted.splice(0, 1) : [];
    } else {
      let bytes = 0;
      const count = this.waiting.findIndex((entry, i) => {
        bytes += entry[3];
        return i > 0 && bytes > GUARDS.turnMaxBytes;
      });
      taken = this.waiting.splice(0, count < 0 ? this.waiting.length : count);
    }
    this.handed.push(...taken);
    return JSON.stringify(taken);
  }

  /** With what the old engine still tells: a step that was cut off leaves the rest of it whole. */
  private replace(death: EngineDeath, isGone = false): void {
    const { loop } = this;
    this.loop = undefined;
    this.deaths += 1;
    this.options.replaced();
    let carry: string | null = null;
    let told: EngineDeath;
    try {
      if (loop === undefined || isGone) throw new Error("the engine is gone");
      carry = loop.carry();
      const failed = loop.failed();
      told = { ...death, failed };
      const entry = entryOf(failed);
      if (this.mayTryAgain(entry)) this.doubted = [entry, ...this.doubted];
    } catch (error) {
      carry = null;
      told = { ...death, shellLost: errorMessage(error) };
      this.doubt();
    }
    if (this.deaths < QUICK_DEATHS) this.open(carry, told);
    else this.openLater(carry, told);
  }

  private openLater(carry: string | null, death: EngineDeath | null): void {
    const { timers } = this.options;
    if (this.again !== undefined) timers.clear(this.again);
    this.again = timers.set(() => {
      this.again = undefined;
      if (!this.isClosed) this.open(carry, death);
    }, START_AGAIN_MS);
  }

  /** What the lost engine had not stepped is handed over again, but for the input that it died of. */
  private doubt(): void {
    const steps = this.stepped.map((text) => recordOf(parseJson(text)));
    const left = this.handed.filter((entry) => {
      const { kind } = recordOf(entry[0]);
      if (RETOLD.has(kind) || FACTS.has(kind)) return false;
      const step = steps.findIndex((input) => isStepOf(input, entry));
      if (step >= 0) steps.splice(step, 1);
      return step < 0;
    });
    const [guilty] = left;
    if (left.length === 1 && guilty !== undefined && !this.mayTryAgain(guilty)) {
      this.options.row({ kind: "phone-input-lost", input: guilty[0] });
    } else {
      this.doubted = [...left, ...this.doubted];
    }
    this.handed = [];
    this.stepped = [];
  }

  /** A word about the anchor is lost only when a second engine ends with it: the first may have ended of anything. */
  private mayTryAgain([raw, , receivedM]: RawEntry): boolean {
    const { kind, input, cmd } = recordOf(raw);
    const { type } = recordOf(kind === "page" ? recordOf(input).cmd : cmd);
    const word = `${type} ${receivedM}`;
    if (!word.startsWith("anchor.") || word === this.triedAgain) return false;
    this.triedAgain = word;
    return true;
  }

  private io(): NativeLoopIo {
    const { clock, store, perform, row, tape, output, page } = this.options;
    return {
      log: (text) => row(recordOf(parseJson(text))),
      perform: (text) => perform(recordOf(parseJson(text))),
      random: (count) => randomBytes(count),
      kvGet: (key) => store.get(key),
      kvPut: (key, value, latest) => store.put(key, value, latest),
      wall: () => clock.now(),
      mono: () => clock.mono(),
      zone: () => clock.zone?.() ?? -new Date(clock.now()).getTimezoneOffset(),
      tape: (input, output, error) => {
        this.stepped.push(input);
        tape(input, output, error);
      },
      durable: () => store.takeNews(),
      state: (text) => {
        this.state = text;
      },
      output: (text, _news, present) => output(JSON.parse(text), present),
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

/** As the program handed it over; `failed`: as `NativeLoop` has it. */
function entryOf(failed: string): RawEntry {
  const { t, m, kind, cmd } = recordOf(parseJson(failed));
  return [{ kind, cmd }, Number(t), Number(m), Buffer.byteLength(failed)];
}

/** A step has its input's kind and the time of its receipt. */
function isStepOf(step: JsonRecord, [raw, , receivedM]: RawEntry): boolean {
  const { kind, input, cmd } = recordOf(raw);
  const told = kind === "page" ? recordOf(input) : { kind: kind === "location" ? "fix" : kind, cmd };
  return step.m === receivedM && step.kind === told.kind && recordOf(step.cmd).type === recordOf(told.cmd).type;
}
