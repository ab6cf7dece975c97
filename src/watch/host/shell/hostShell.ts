// The one driver through which every host steps the watch core, one settled step at a time.

import { utf8Length } from "../../../bytes.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { CoreInput, HostFacts } from "../../input.ts";
import type { CoreLogRow } from "../../request.ts";
import type { CoreOutput, WatchCore } from "../../watchState.ts";
import type { Deadline, HostClock, HostTimers } from "./hostClock.ts";
import { BULK_WAKE_KEY, HOST_INPUT_MAX_BYTES, hostInputKind, isHostInput } from "./inputClass.ts";
import { type CarriedEntry, InputQueue, type TakenEntry } from "./inputQueue.ts";
import { KindNumbers } from "./kindNumbers.ts";
import { type CarriedReplays, LiveReplay } from "./liveReplay.ts";
import { NMEA_BATCH_LINES, NmeaBatch, type NmeaLine } from "./nmeaBatch.ts";
import { WakeTimers } from "./wakes.ts";

export type { HostClock, HostTimers } from "./hostClock.ts";

/** A host takes the rows after every step; a flood of refused inputs between two steps may not pile up. */
const ROWS_MAX = 256;

export interface HostShellOptions {
  readonly core: WatchCore;
  readonly clock: HostClock;
  readonly timers: HostTimers;
  /** An input entered the queue, maybe from inside a step: the host drains now, unless it already does. */
  readonly queued?: () => void;
  /** For a host that may put a new script engine in place and go on: live facts are then told to the new core again. */
  readonly keepsLive?: boolean;
}

export interface HostStepRecord {
  /** The input as the core was given it. */
  readonly input: CoreInput;
  readonly out: CoreOutput;
  readonly kind: string;
  /** The input was told before, to an engine that died. */
  readonly replay: boolean;
}

/** What a shell in a new script engine goes on from. Its times are on the host's monotonic clock. */
export interface HostShellCarry extends CarriedReplays {
  readonly queue: readonly CarriedEntry[];
  readonly lines: readonly NmeaLine[];
  readonly lineBytes: number;
  readonly batchAt: number | null;
  readonly wakeAt: number | null;
  readonly dropped: Readonly<Record<string, number>>;
  readonly coalesced: Readonly<Record<string, number>>;
  readonly lastStepMs: number;
  readonly lastStepKind: string;
  readonly maxStepMs: Readonly<Record<string, number>>;
  readonly immediateWakes: number;
  readonly stepping: { readonly replay: string | null; readonly kind: string | null } | null;
}

/** The step in hand, from its start until the host settles it. */
interface Stepping {
  readonly input: CoreInput | undefined;
  /** The kind under which its time is counted; the first wake and replays are not counted. */
  readonly kind: string | null;
  readonly replay: string | null;
  /** What the core asked for; nothing when it threw or its engine died. */
  asked: Pick<CoreOutput, "wakeAt" | "bulk"> | undefined;
  settles: boolean;
}

export class HostShell {
  private readonly core: WatchCore;
  private readonly clock: HostClock;
  private readonly keepsLive: boolean;
  private readonly queue: InputQueue;
  private readonly batch: NmeaBatch;
  private readonly wakeTimers: WakeTimers;
  private readonly replays = new LiveReplay();
  private stepping: Stepping | undefined;
  private lastStepMs = 0;
  private lastStepKind = "";
  private maxStepMs = new KindNumbers();
  private rows: CoreLogRow[] = [];
  private flushRows: CoreLogRow[] = [];

  constructor({ core, clock, timers, queued = () => {}, keepsLive = false }: HostShellOptions) {
    this.core = core;
    this.clock = clock;
    this.keepsLive = keepsLive;
    this.queue = new InputQueue(clock, queued);
    this.batch = new NmeaBatch(timers, (lines, bytes) => this.enqueue({ kind: "nmea-batch", lines }, bytes));
    this.wakeTimers = new WakeTimers(clock, timers, {
      wake: () => this.receive({ kind: "wake" }),
      bulkWake: () => this.enqueue({ kind: "wake", bulk: true }),
      bulkWakeWaits: () => this.queue.holds(BULK_WAKE_KEY),
      yielded: (count) => this.yielded(count),
    });
  }

  /** How many inputs wait. */
  get depth(): number {
    return this.queue.depth;
  }

  /** How many wakes were queued since the last call. */
  takeWakes(): number {
    const { wakes } = this.queue;
    this.queue.wakes = 0;
    return wakes;
  }

  /** The size in bytes of an input from outside, or nothing when it may not enter; a log row then says why. */
  accepts(input: CoreInput, text?: string): number | undefined {
    const known = isHostInput(input) ? (text ?? jsonText(input)) : undefined;
    if (known === undefined) {
      this.log({ kind: "watch-core-input-rejected", reason: "malformed" });
      return undefined;
    }
    const bytes = utf8Length(known);
    if (bytes <= HOST_INPUT_MAX_BYTES) return bytes;
    const inputKind = hostInputKind(input);
    this.log({ kind: "watch-core-input-rejected", inputKind, bytes, limitBytes: HOST_INPUT_MAX_BYTES });
    return undefined;
  }

  /** One input arrives now; `bytes` is its size when the host has measured it. */
  receive(input: CoreInput, bytes?: number): void {
    const now = this.clock.now();
    if (input.kind === "nmea") {
      this.batch.add(nmeaLine(input, now), bytes);
      return;
    }
    const { time } = input;
    const stamped = input.kind === "n2k-bytes" && typeof time === "number" && time > now;
    const sent = this.batch.flush();
    // The batch's step judges every deadline that is due.
    if (sent && input.kind === "wake") return;
    this.enqueue(stamped ? { ...input, time: now } : input, bytes);
  }

  /** Puts an input straight into its lane. */
  enqueue(input: CoreInput, bytes?: number): void {
    this.queue.enqueue(input, bytes);
  }

  /** Queues the waiting batch of sentences now. */
  flush(): void {
    this.batch.flush();
  }

  /** Until when the waiting batch is held, on the monotonic clock, and how many lines it still takes. */
  batching(deadline: Deadline): { until: number; room: number } | undefined {
    const until = this.batch.sentAt(deadline);
    return until === null ? undefined : { until, room: NMEA_BATCH_LINES - this.batch.held.lines.length };
  }

  /** The first step of a core: whatever came due while nothing ran is judged before anything that waits. */
  start(): HostStepRecord {
    const { clock } = this;
    const zone = clock.zone?.();
    const input = { kind: "wake", t: clock.now(), ...(zone !== undefined && { z: zone }), m: clock.mono() };
    return this.step(input, null, null);
  }

  /** Steps the next input that waits, or answers nothing. */
  next(): HostStepRecord | undefined {
    for (let head = this.queue.head(); head !== undefined; head = this.queue.head()) {
      const replay = this.replays.before(head, this.clock.mono());
      if (replay !== undefined) return this.step(replay.input, null, replay.kind);
      const entry = this.queue.take(head);
      if (entry === undefined) return undefined;
      const input = this.stamp(entry);
      // Only a large input can outgrow the limit by its stamp, so that only those are measured again.
      if (entry.bytes > HOST_INPUT_MAX_BYTES / 2 && this.accepts(input) === undefined) continue;
      if (this.keepsLive) this.replays.stepping(entry.kind, input);
      return this.step(input, entry.kind, null);
    }
    return undefined;
  }

  /** The host is done with the last step, which took that long. */
  settle(elapsedMs: number): void {
    const settled = this.stepping;
    if (settled === undefined || !settled.settles) return;
    this.stepping = undefined;
    if (settled.replay !== null) this.replays.told(settled.replay);
    if (settled.kind !== null) {
      this.lastStepMs = elapsedMs;
      this.lastStepKind = settled.kind;
      this.maxStepMs.raise(settled.kind, elapsedMs);
    }
    if (settled.asked !== undefined) this.wakeTimers.schedule(settled.asked);
  }

  /** The shell's own log rows since the last call; those of `flush` are to be written at once. */
  takeLog(): { rows: CoreLogRow[]; flush: CoreLogRow[] } {
    const taken = { rows: this.rows, flush: this.flushRows };
    this.rows = [];
    this.flushRows = [];
    return taken;
  }

  /** The JSON text of the input in hand, or the empty text. */
  failed(): string {
    return this.stepping?.input === undefined ? "" : JSON.stringify(this.stepping.input);
  }

  carry(deadline: Deadline): HostShellCarry {
    const { stepping, batch } = this;
    return {
      queue: this.queue.carry(),
      lines: batch.held.lines,
      lineBytes: batch.held.bytes,
      batchAt: batch.sentAt(deadline),
      wakeAt: this.wakeTimers.wakeAt(deadline),
      dropped: this.queue.dropped.record(),
      coalesced: this.queue.coalesced.record(),
      lastStepMs: this.lastStepMs,
      lastStepKind: this.lastStepKind,
      maxStepMs: this.maxStepMs.record(),
      immediateWakes: this.wakeTimers.immediateWakes,
      ...this.replays.carry(),
      stepping: stepping === undefined ? null : { replay: stepping.replay, kind: stepping.kind },
    };
  }

  /** Goes on in a new script engine, before anything else is asked of this shell. */
  restore(carry: HostShellCarry): void {
    const m = this.clock.mono();
    this.queue.restore(carry.queue);
    this.queue.dropped = new KindNumbers(carry.dropped);
    this.queue.coalesced = new KindNumbers(carry.coalesced);
    const batchIn = carry.batchAt === null ? null : Math.max(0, carry.batchAt - m);
    this.batch.hold({ lines: carry.lines, bytes: carry.lineBytes }, batchIn);
    this.wakeTimers.restore(carry.wakeAt, carry.immediateWakes);
    this.lastStepMs = carry.lastStepMs;
    this.lastStepKind = carry.lastStepKind;
    this.maxStepMs = new KindNumbers(carry.maxStepMs);
    this.replays.restore(carry);
    const { kind = null, replay = null } = carry.stepping ?? {};
    if (kind !== null) this.stepping = { input: undefined, kind, replay: null, asked: undefined, settles: true };
    if (replay !== null) {
      const retryMs = this.replays.killedEngine(replay, m);
      this.flushRows.push({ kind: "watch-core-replay-deferred", inputKind: replay, retryMs });
    }
  }

  private step(input: CoreInput, kind: string | null, replay: string | null): HostStepRecord {
    const stepping: Stepping = { input, kind, replay, asked: undefined, settles: false };
    this.stepping = stepping;
    const out = this.core.step(input);
    stepping.asked = { wakeAt: out.wakeAt, ...(out.bulk && { bulk: out.bulk }) };
    stepping.settles = true;
    return { input, out, kind: kind ?? hostInputKind(input), replay: replay !== null };
  }

  /** The input as the core gets it: with its receipt times and what the queue knows. */
  private stamp(entry: TakenEntry): CoreInput {
    const { clock, queue } = this;
    const isBulk = entry.inputClass === "bulk";
    const host: HostFacts = {
      receiptWallMs: entry.receiptWallMs,
      receiptMonotonicMs: entry.receiptMonotonicMs,
      inputClass: entry.inputClass,
      coreLagMs: Math.max(0, clock.mono() - entry.receiptMonotonicMs),
      queueDepth: queue.liveDepth + (isBulk ? 0 : 1),
      bulkDepth: queue.bulkDepth + (isBulk ? 1 : 0),
      oldestKind: entry.kind,
      droppedByKind: queue.dropped.record(),
      coalescedByKind: queue.coalesced.record(),
      lastStepMs: this.lastStepMs,
      lastStepKind: this.lastStepKind,
      maxStepMsByKind: this.maxStepMs.record(),
    };
    const zone = clock.zone?.();
    return {
      ...entry.input,
      host,
      t: entry.receiptWallMs,
      ...(zone !== undefined && { z: zone }),
      m: entry.receiptMonotonicMs,
    };
  }

  private yielded(count: number): void {
    this.log({ kind: "watch-core-immediate-wake", count, action: "yield" });
    const message = `yielded after ${count} immediate wakes`;
    this.receive({ kind: "host", event: "immediate-wake", count, message });
  }

  private log(row: CoreLogRow): void {
    if (this.rows.length < ROWS_MAX) this.rows.push(row);
  }
}

/** Messages of a page may hold what has no JSON text: a cycle, a big integer. */
function jsonText(input: CoreInput): string | undefined {
  try {
    return JSON.stringify(input);
  } catch {
    return undefined;
  }
}

function nmeaLine(input: CoreInput, now: number): NmeaLine {
  const { sentence, source, time, receivedAt } = input;
  const at = [time, receivedAt].find(isFiniteNumber) ?? now;
  return {
    sentence: typeof sentence === "string" ? sentence : "",
    source: typeof source === "string" && source !== "" ? source : "instrument",
    time: Math.min(now, at),
  };
}
