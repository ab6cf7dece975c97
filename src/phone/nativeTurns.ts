// One turn of the watch core on a phone: inputs in, at most one step, and as texts what came of it.
import { utf8Length } from "../bytes.ts";
import { StreamHub } from "../streams/streamHub.ts";
import type { StreamState } from "../streams/streamMessages.ts";
import type { CoreHost, StepClock } from "../watch/context.ts";
import type { CoreConfig } from "../watch/core/coreState.ts";
import type { MakeCore } from "../watch/core/idleWatchCore.ts";
import { GpsWatch } from "../watch/host/gps/gpsWatch.ts";
import { GUARDS } from "../watch/host/guardTimings.ts";
import { WatchPageOutput } from "../watch/host/pageOutput.ts";
import { ServiceNews } from "../watch/host/serviceNews.ts";
import { HostShell, type HostStepRecord } from "../watch/host/shell/hostShell.ts";
import { NMEA_BATCH_PATTERN } from "../watch/host/shell/nmeaBatch.ts";
import { StorageEdges, type StorageOutcome } from "../watch/host/shell/storageEdges.ts";
import type { CoreLogRow } from "../watch/request.ts";
import type { WatchState } from "../watch/watchState.ts";
import { coalesceWatchState, mergeWatchState } from "../watch/watchStateChanges.ts";
import { DeadlineTimers } from "./deadlineTimers.ts";
import {
  type CheckHead,
  type HoldWindow,
  type NativeCarry,
  type RawEntry,
  SNAPSHOT_KV,
  type StepFacts,
  TURN_ACCEPT,
  TURN_CHECK,
  TURN_FLUSH,
  TURN_RECEIVE,
  TURN_START,
  TURN_TICK,
  type TurnHead,
} from "./nativeLoopIo.ts";
import { PhoneCore } from "./phoneCore.ts";
import { type RawTakers, rawEntry, takeRaw } from "./rawInputs.ts";
import { SectionTexts } from "./sectionTexts.ts";

export interface NativeCoreHost extends CoreHost {
  /** `latest`: the write may wait, and only the newest value need be written. */
  kvPut(key: string, value?: string | null, latest?: boolean): boolean;
}

export interface NativeHostOptions {
  readonly config: CoreConfig;
  readonly snapshot: unknown;
  readonly host: NativeCoreHost;
  readonly carry: NativeCarry | null;
  readonly t: number;
  readonly m: number;
  readonly z: number;
  readonly make: MakeCore;
}

/**
 * A state that is not listed gets no comment in the archive.
 */
const STREAM_WORDS: Readonly<Partial<Record<StreamState, string>>> = {
  connected: "connected",
  disconnected: "disconnected",
  error: "connection error",
  "no-data": "no data",
};

/**
 * A turn settles the step before, takes the inputs, runs the timers if asked, and steps the core
 * at most once. The step is then judged by a turn with TURN_CHECK and its state merged by
 * `accept`, both before the next ordinary turn, which settles it and may replace its delta.
 */
export class NativeTurns {
  /**
   * One object shared with the timers, the GPS watch and the clocks handed out below. Change its
   * fields and never replace it, or they would go on with the old time.
   */
  private readonly clock: { t: number; m: number; z: number };
  private readonly timers: DeadlineTimers;
  private readonly core: PhoneCore;
  private readonly host: NativeCoreHost;
  private readonly shell: HostShell;
  private readonly gps: GpsWatch;
  private readonly storage: StorageEdges;
  private readonly takers: RawTakers;
  private readonly pageOutput: WatchPageOutput;
  private readonly news = new ServiceNews();
  private readonly texts = new SectionTexts();
  private coreStart: string | undefined;
  /**
   * Rows, requests and the page's delta gather here until `told` hands them out and starts afresh.
   * What a check adds waits for the next ordinary turn.
   */
  private rows: CoreLogRow[] = [];
  private flushRows: CoreLogRow[] = [];
  private io: object[] = [];
  private pageDelta: WatchState | undefined;
  /**
   * The state up to the last accepted step. A step that was not accepted is therefore missing from
   * the carry.
   */
  private serviceState: WatchState | null;
  /** Of the last step, until the program accepts it. */
  private delta: WatchState | undefined;
  private persist: StepFacts["persist"] = null;
  /** The kind of the last step's input, if that was told again to a core in a new engine. */
  private replayed: string | undefined;

  /** `shellLost`: why an earlier loop's carry could not be gone on from. */
  constructor({ config, snapshot, host, carry, t, m, z, make }: NativeHostOptions, shellLost?: string) {
    const clock = { t, m, z };
    this.clock = clock;
    this.host = host;
    this.timers = new DeadlineTimers(clock);
    const { timers } = this;
    // The shell is made only after the core, as it needs it. The function looks it up when called,
    // so the core must not enqueue anything while it is being made.
    this.core = new PhoneCore(make(config, snapshot, host), (input) => this.shell.enqueue(input));
    this.gps = new GpsWatch(clock, timers);
    this.shell = new HostShell({
      core: this.core,
      clock: { now: () => clock.t, mono: () => clock.m, zone: () => clock.z },
      timers,
      keepsLive: true,
    });
    this.storage = new StorageEdges(carry?.storage);
    this.serviceState = carry?.serviceState ?? null;
    this.takers = {
      shell: this.shell,
      gps: this.gps,
      streams: this.openStreams(),
      stored: (outcome) => this.stored(outcome),
      // Looks up `this.rows` at each call, because `told` puts a new array there.
      log: (row) => this.rows.push(row),
      holds: carry?.holds ?? false,
    };
    this.pageOutput = new WatchPageOutput({
      timers,
      now: () => clock.m,
      stateOnly: true,
      send: ({ state }) => {
        // What is sent more than once before a turn tells it becomes one delta.
        this.pageDelta = coalesceWatchState(this.pageDelta, state);
      },
    });
    if (carry !== null) {
      // Restored before the calls are saved below, so that the tape's first record has the calls
      // the core really goes on with.
      this.core.calls.restore(carry.execution.calls);
      this.shell.restore(carry);
      this.gps.restore(carry.gps);
    }
    const execution = { calls: this.core.calls.save() };
    const restart = carry !== null;
    this.coreStart = JSON.stringify({ kind: "core-start", t, m, z, config, snapshot, execution, restart });
    if (shellLost !== undefined) this.flushRows.push({ kind: "watch-core-shell-lost", error: shellLost });
  }

  /** `lastMs`: how long the step before took; in a check, how long the last one did. */
  turn(entries: readonly RawEntry[], clocks: Required<StepClock>, lastMs: number, flags: number): string {
    // A check and an accept leave before the clock is set and before the step is settled. The zero
    // clocks that the loop passes with a check thus do no harm, and `failed` can still name the
    // step.
    if (flags & TURN_CHECK) return alone(this.check(lastMs));
    if (flags & TURN_ACCEPT) return `{"stepped":null,"state":${this.accept()}}\n\n\n`;
    const { clock, shell } = this;
    const { t, m, z } = clocks;
    Object.assign(clock, { t, m, z });
    // Goes before the new inputs, since `lastMs` belongs to the step before.
    this.settle(lastMs);
    for (const entry of entries) {
      const [raw, wallMs, monotonicMs, bytes] = rawEntry(entry);
      // Each input is taken at the time of its receipt. In a turn at 1000, an input received at
      // 900 that sets a timer of 250 ms makes it due at 1150, not 1250.
      clock.t = wallMs ?? t;
      clock.m = monotonicMs ?? m;
      takeRaw(raw, bytes, this.takers);
    }
    // Back to the turn's own time, before timers run or the core steps.
    Object.assign(clock, { t, m });
    if (flags & TURN_FLUSH) shell.flush();
    // After the inputs, so that a deadline they set or cleared already counts.
    if (flags & TURN_TICK) this.timers.run(m);
    // TURN_RECEIVE wins over TURN_START, so a caller that wants the start stepped must leave it
    // out.
    const step = flags & TURN_RECEIVE ? undefined : flags & TURN_START ? shell.start() : shell.next();
    // `stepped` runs before `told` reads the page's delta, so a delta sent during the step goes
    // out in the same turn.
    return this.told(step, step && this.stepped(step));
  }

  /** The core's restart record. */
  snapshot(): string {
    return JSON.stringify(this.core.snapshot());
  }

  /** What a machine in a new engine goes on from. */
  carry(): string {
    const carry: NativeCarry = {
      execution: { calls: this.core.calls.save() },
      ...this.shell.carry((timer) => this.timers.deadline(timer)),
      gps: this.gps.carry(),
      storage: this.storage.carry(),
      serviceState: this.serviceState,
      holds: this.takers.holds,
    };
    return JSON.stringify(carry);
  }

  /** The input that the core was stepping and that is not settled yet, or the empty text. */
  failed(): string {
    return this.shell.failed();
  }

  /** The whole state, with what the last step changed. */
  accept(): string {
    // The delta is dropped once merged, so a second call gives the same state.
    if (this.delta !== undefined) this.serviceState = mergeWatchState(this.serviceState ?? undefined, this.delta);
    this.delta = undefined;
    return this.texts.of(this.serviceState);
  }

  private openStreams(): StreamHub {
    const { clock, shell } = this;
    // Must not keep the array itself, which `told` replaces.
    const io = (record: object) => this.io.push(record);
    return new StreamHub({
      clock: { now: () => clock.t, mono: () => clock.m },
      timers: this.timers,
      sinks: {
        request: io,
        // A sentence goes two ways: to the program as a record, and to the core as an input.
        line: (time, sentence, source) => {
          io({ kind: "instrument-line", time, sentence, source });
          shell.receive({ kind: "nmea", sentence, source, time });
        },
        binary: (time, data, source, stream) =>
          shell.receive({ kind: "n2k-bytes", time, data: [...data], source, stream }),
        state: (state, message, source) => {
          const comment = archiveComment(state, message);
          io({ kind: "instrument-state", state, message, source, ...(comment !== undefined && { comment }) });
          shell.receive({ kind: "command", cmd: { type: "instruments.state", state } });
        },
      },
    });
  }

  private settle(lastMs: number): void {
    // The check lets a slow input pass when it is told again, so this row is the only trace of it.
    // Cleared next, so that it holds for that one step.
    if (this.replayed !== undefined && lastMs > GUARDS.stepBudgetMs) {
      this.rows.push({ kind: "watch-core-replay-slow", inputKind: this.replayed, elapsedMs: lastMs });
    }
    this.replayed = undefined;
    this.shell.settle(lastMs);
  }

  private stepped({ out, kind, replay }: HostStepRecord): StepFacts {
    this.replayed = replay ? kind : undefined;
    this.delta = out.state;
    // A `persist` of false becomes null, which the check takes as nothing to write.
    this.persist = out.persist || null;
    this.pageOutput.push(out);
    this.gps.output(out);
    return { kind, persist: this.persist, news: this.news.state(out.state), present: this.news.presentation(out) };
  }

  private told(step: HostStepRecord | undefined, stepped: StepFacts | undefined): string {
    const { shell, timers, io, coreStart, pageDelta } = this;
    const ofShell = shell.takeLog();
    const ofGps = this.gps.take();
    const head: TurnHead = {
      stepped: stepped ?? null,
      timer: timers.next(),
      depth: shell.depth,
      wakes: shell.takeWakes(),
      hold: this.holdWindow(),
      log: [...ofShell.rows, ...this.rows, ...ofGps.rows],
      flush: [...ofShell.flush, ...this.flushRows],
      io,
      ...(coreStart !== undefined && { tape: coreStart }),
      ...(ofGps.requests.length > 0 && { requests: ofGps.requests }),
    };
    this.rows = [];
    this.flushRows = [];
    // A new array rather than an emptied one: `head` still holds the old one, which is turned into
    // text only below.
    this.io = [];
    this.coreStart = undefined;
    this.pageDelta = undefined;
    // Always four lines, with an empty one for a part that is absent. JSON escapes line breaks
    // within texts, so the reader can split at them.
    const texts = [head, step?.input, step?.out, pageDelta].map((part) => (part ? JSON.stringify(part) : ""));
    return texts.join("\n");
  }

  private holdWindow(): HoldWindow | null {
    const window = this.shell.batching((timer) => this.timers.deadline(timer));
    return window === undefined ? null : { ...window, sentence: NMEA_BATCH_PATTERN.source };
  }

  /** A step in time has its snapshot kept, if it asked for that. */
  private check(elapsedMs: number): CheckHead {
    // A step of exactly the budget passes. A late one returns before anything is written, so its
    // snapshot is not kept. An input told again is exempt, or it could end one engine after
    // another.
    if (this.replayed === undefined && elapsedMs > GUARDS.stepBudgetMs) {
      return { watchdog: { reason: "budget", error: `Failure: step ran ${elapsedMs} ms` } };
    }
    const { persist } = this;
    // Cleared so that a second check does not write the snapshot again.
    this.persist = null;
    return { watchdog: null, ...(persist !== null && { snapshot: this.keep(persist === "lazy") }) };
  }

  private keep(latest: boolean): number {
    const text = this.snapshot();
    const bytes = utf8Length(text);
    const ok = this.host.kvPut(SNAPSHOT_KV, text, latest);
    // Success is reported as well as failure, and the size is returned either way.
    this.stored({ kind: "storage", store: "snapshot", ok, ...(!ok && { message: `not kept (${bytes} bytes)` }) });
    return bytes;
  }

  private stored(outcome: StorageOutcome): void {
    this.storage.outcome(outcome, (input) => this.shell.receive(input), this.rows, this.flushRows);
  }
}

/**
 * Three empty lines after the head keep the four-line form of a turn's text.
 */
const alone = (head: object): string => `${JSON.stringify(head)}\n\n\n`;

/**
 * "connected" with " host " gives "connected: host", and with a blank message just "connected". A
 * state without a word gives nothing, whatever its message.
 */
function archiveComment(state: StreamState, message: string): string | undefined {
  const word = STREAM_WORDS[state];
  const said = message.trim();
  return word !== undefined && said !== "" ? `${word}: ${said}` : word;
}
