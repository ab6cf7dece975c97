// The loop that a phone's program drives its watch core by: one call a turn, and nothing but texts cross.
import { utf8Length } from "../bytes.ts";
import { asText, isRecord, type JsonRecord, listOf, parseJson, recordOf, recordsOf } from "../json.ts";
import { clamp, isFiniteNumber } from "../numbers.ts";
import { create, type MakeCore, version } from "../watch/core/idleWatchCore.ts";
import {
  type NativeCarry,
  type NativeLoopIo,
  type RawEntry,
  SNAPSHOT_KV,
  TURN_CHECK,
  TURN_RECEIVE,
  TURN_START,
} from "./nativeLoopIo.ts";
import type { NativeCoreHost, NativeTurns } from "./nativeTurns.ts";
import { openNativeTurns } from "./openNativeTurns.ts";

const RANDOM_MAX = 4096;

export interface NativeLoop {
  /**
   * One turn with a list of `RawEntry` and the `TURN_` flags. 0: call again at the timer or with the next input. 1: call
   * again soon. 2: the engine must be replaced. An error thrown here means the same as 2.
   */
  drain(raws: string, flags: number): 0 | 1 | 2;
  /** What a loop in a new engine goes on from. */
  carry(): string;
  /** The input that the core was stepping and that is not settled yet, or the empty text. */
  failed(): string;
}

/** `carry` and `death`: of the engine before this one, or null. What of them cannot be read is left out. */
export function nativeLoop(
  io: NativeLoopIo,
  carry: string | null,
  death: string | null,
  make: MakeCore = create,
): NativeLoop {
  return new Loop(io, carry, death, make);
}

class Loop implements NativeLoop {
  private readonly io: NativeLoopIo;
  private readonly turns: NativeTurns;
  /** Inputs that wait for the next turn. */
  private own: readonly unknown[];
  private lastMs = 0;

  constructor(io: NativeLoopIo, carryText: string | null, deathText: string | null, make: MakeCore) {
    this.io = io;
    const death = deathText === null ? undefined : recordOf(parseJson(deathText));
    if (death !== undefined) this.logDeath(death);
    const snapshot = this.readSnapshot();
    const carry = carryText ? parseJson(carryText) : null;
    if (carryText && !isRecord(carry)) this.log("watch-core-shell-lost", { error: "the carry is not readable" }, true);
    const { own, ...rest } = recordOf(carry);
    this.own = listOf(own);
    this.turns = openNativeTurns({
      config: { version },
      snapshot,
      host: coreHost(io),
      // Its fields are tried in the opening, which begins anew without it when they do not hold.
      carry: isRecord(carry) ? (rest as unknown as NativeCarry) : null,
      t: io.wall(),
      m: io.mono(),
      z: io.zone(),
      make,
    });
    const found = { snapshot: snapshot !== null };
    this.log("watch-core-start", found);
    if (death === undefined) return;
    this.log("watch-core-restart", found, true);
    const failed = asText(death.failed);
    if (failed) io.tape(failed, null, asText(death.error));
  }

  drain(raws: string, flags: number): 0 | 1 | 2 {
    const { io, turns } = this;
    const startM = io.mono();
    const handed = this.readEntries(raws);
    const isStart = (flags & TURN_START) !== 0;
    const entries = isStart ? [] : [...this.own, ...handed];
    this.own = isStart ? [...this.own, ...handed] : [];
    const given = isStart ? flags & ~TURN_RECEIVE : flags;
    const clocks = { t: io.wall(), m: io.mono(), z: io.zone() };
    const text = turns.turn(entries as RawEntry[], clocks, this.lastMs, given);
    const [headText = "", input = "", output = "", page = ""] = text.split("\n");
    const head = recordOf(parseJson(headText));
    if (typeof head.tape === "string") io.tape(head.tape, null, null);
    io.hold?.(isRecord(head.hold) ? JSON.stringify(head.hold) : "");
    this.logRows(head.log, false);
    this.logRows(head.flush, true);
    this.performAll(head.io);
    const isOver = isRecord(head.stepped) && !this.release(head.stepped, input, output, startM);
    this.performAll(head.requests);
    if (page !== "") io.page(page);
    io.timer(isFiniteNumber(head.timer) ? Math.max(0, head.timer - io.mono()) : -1);
    if (isOver) return 2;
    const goesOn = isRecord(head.stepped) || (given & TURN_RECEIVE) !== 0 || this.own.length > 0;
    return goesOn ? 1 : 0;
  }

  carry(): string {
    const carry = this.turns.carry();
    if (this.own.length === 0) return carry;
    return `${carry.slice(0, -1)},"own":${JSON.stringify(this.own)}}`;
  }

  failed(): string {
    return this.turns.failed();
  }

  /** One that cannot be read counts as none: without a core nobody would watch. */
  private readSnapshot(): JsonRecord | null {
    let error = "the snapshot is not readable";
    try {
      const stored = this.io.kvGet(SNAPSHOT_KV);
      if (!stored) return null;
      const snapshot = parseJson(stored);
      if (isRecord(snapshot)) return snapshot;
    } catch (thrown) {
      error = String(thrown);
    }
    this.log("watch-core-shell-lost", { error }, true);
    return null;
  }

  private readEntries(raws: string): readonly unknown[] {
    const entries = parseJson(raws);
    if (Array.isArray(entries)) return entries;
    this.log("watch-core-input-rejected", { reason: "malformed" });
    return [];
  }

  /** Hands on what a step brought. Answers false when the engine must be replaced instead. */
  private release(stepped: JsonRecord, input: string, output: string, startM: number): boolean {
    const { io, turns } = this;
    const elapsedMs = Math.max(0, io.mono() - startM);
    let error: string | null = null;
    let isInTime = false;
    try {
      const [checked] = turns.turn([], { t: 0, m: 0, z: 0 }, elapsedMs, TURN_CHECK).split("\n");
      const { watchdog } = recordOf(parseJson(checked));
      isInTime = !isRecord(watchdog);
      if (isRecord(watchdog)) this.logWatchdog(watchdog, elapsedMs);
      else this.handOn(stepped, input, output);
    } catch (thrown) {
      error = String(thrown);
      this.logWatchdog({ reason: "throw", error }, elapsedMs);
    }
    io.tape(input, output, error);
    this.lastMs = Math.max(0, io.mono() - startM);
    return isInTime && error === null;
  }

  private handOn({ news, present }: JsonRecord, input: string, output: string): void {
    const { io } = this;
    this.heedWrites(io.durable(), input);
    const { state, log, requests } = recordOf(parseJson(output));
    if (state) io.state(this.turns.accept());
    io.output(output, news === true, present === true);
    this.logRows(log, false);
    this.performAll(requests);
  }

  /**
   * `durable`: as `NativeLoopIo` has it. A core that writes in each step would, on a full phone, step for ever on the
   * failures of those steps, and drain the battery.
   */
  private heedWrites(durable: ReturnType<NativeLoopIo["durable"]>, input: string): void {
    if (!durable) return;
    const ok = durable === "1";
    if (!ok && recordOf(parseJson(input)).event === "storage-failed") return;
    this.holdBack({ kind: "storage", store: "kv", ok, message: durable });
  }

  /** For the next turn. */
  private holdBack(raw: object): void {
    const { io } = this;
    this.own = [...this.own, [raw, io.wall(), io.mono(), utf8Length(JSON.stringify(raw))]];
  }

  private performAll(requests: unknown): void {
    for (const request of recordsOf(requests)) {
      const answer = this.io.perform(JSON.stringify(request));
      const kind = asText(request.kind) ?? "";
      if (answer === "?") this.log("watch-core-request-unknown", { request: kind });
      else if (answer) this.log("watch-core-request-failed", { request: kind, error: answer });
    }
  }

  private logDeath({ reason, error, elapsedMs, shellLost }: JsonRecord): void {
    const spent = isFiniteNumber(elapsedMs) ? elapsedMs : 0;
    if (asText(reason)) this.logWatchdog({ reason, error: asText(error) ?? "" }, spent);
    if (asText(shellLost)) this.log("watch-core-shell-lost", { error: shellLost }, true);
  }

  private logWatchdog({ reason, error }: JsonRecord, elapsedMs: number): void {
    this.log("watch-core-watchdog", { reason, elapsedMs, error, action: "restart" }, true);
  }

  private logRows(rows: unknown, flush: boolean): void {
    for (const { kind, ...fields } of recordsOf(rows)) this.log(asText(kind) ?? "watch-core-log", fields, flush);
  }

  private log(kind: string, fields: object, flush = false): void {
    this.io.log(JSON.stringify({ kind, ...fields }), flush);
  }
}

function coreHost(io: NativeLoopIo): NativeCoreHost {
  return {
    random: (count) => io.random(isFiniteNumber(count) ? clamp(Math.floor(count), 0, RANDOM_MAX) : 0),
    kvGet: (key) => io.kvGet(key),
    kvPut: (key, value, latest) => io.kvPut(key, value ?? null, latest === true),
  };
}
