// What a phone's own program and the loop that steps the watch core in its script engine say to each other.
import type { GpsWatchCarry } from "../watch/host/gps/gpsWatch.ts";
import type { HostShellCarry } from "../watch/host/shell/hostShell.ts";
import type { FailingStores } from "../watch/host/shell/storageEdges.ts";
import type { CoreLogRow } from "../watch/request.ts";
import type { WatchState } from "../watch/watchState.ts";
import type { SystemCallsState } from "./systemCalls.ts";

/**
 * The program's side. Every text is JSON where nothing else is said. All calls answer at once, and none of them may call
 * back into the loop.
 */
export interface NativeLoopIo {
  /** `flush`: the row is to be written at once. */
  log(row: string, flush: boolean): void;
  /** Nothing, or the empty text: done or under way. "?": the program knows no such request. Else why it failed. */
  perform(request: string): string | null | undefined;
  random(count: number): ArrayLike<number>;
  kvGet(key: string): string | null | undefined;
  /** `latest`: the write may wait, and only the newest value need be written. Answers whether the value was accepted. */
  kvPut(key: string, value: string | null, latest: boolean): boolean;
  /** Wall-clock milliseconds. */
  wall(): number;
  /** Monotonic milliseconds, which go on while the phone sleeps. */
  mono(): number;
  /** The local time's offset from UTC in minutes, east positive. */
  zone(): number;
  /** One step for the watch's tape. */
  tape(input: string, output: string | null, error: string | null): void;
  /**
   * "1": what was written since the last call is safe, and so is all that the store had refused before. Another text: why
   * it is not. Nothing: no news.
   */
  durable(): string | null | undefined;
  /** The whole state. */
  state(state: string): void;
  /** One step's output. `news`: its state is news to a service. `present`: what sounds or is shown changed. */
  output(output: string, news: boolean, present: boolean): void;
  /** A `HoldWindow`, or the empty text for none. */
  hold?(window: string): void;
  /** What of the state changed for the page. */
  page(delta: string): void;
  /** The milliseconds to the next deadline, or -1 for none. Replaces what was set before. */
  timer(delayMs: number): void;
}

/** One input as the program received it: with both clocks at its receipt, and the bytes of its JSON text. */
export type RawEntry = readonly [raw: unknown, wallMs: number, monotonicMs: number, bytes: number];

/** Every deadline that is due runs. */
export const TURN_TICK = 1;
/** The sentences that wait together go now. */
export const TURN_FLUSH = 2;
/** A loop's first turn: the core judges what came due meanwhile, and the inputs wait for the next turn. */
export const TURN_START = 4;
/** Inputs are only taken in. */
export const TURN_RECEIVE = 8;
/** The loop's own: was the last step in time, and is its snapshot kept? */
export const TURN_CHECK = 16;
/** The loop's own: the whole state after the last step. */
export const TURN_ACCEPT = 32;

export interface StepFacts {
  readonly kind: string;
  readonly persist: "durable" | "lazy" | null;
  readonly news: boolean;
  readonly present: boolean;
}

/** While it is open, a sentence that the pattern matches changes nothing before `until`, and may wait outside. */
export interface HoldWindow {
  /** Monotonic. */
  readonly until: number;
  /** How many more lines fit. */
  readonly room: number;
  /** A regular expression. */
  readonly sentence: string;
}

/** The first line of a turn's text. The others are the step's input, its output and the page's delta, or empty. */
export interface TurnHead {
  readonly stepped: StepFacts | null;
  /** The earliest deadline, monotonic. */
  readonly timer: number | null;
  readonly depth: number;
  readonly wakes: number;
  readonly hold: HoldWindow | null;
  readonly log: readonly CoreLogRow[];
  /** Rows to write at once. */
  readonly flush: readonly CoreLogRow[];
  /** What the instrument streams ask and tell. */
  readonly io: readonly object[];
  /** In the first turn alone: what the core was started with. */
  readonly tape?: string;
  readonly requests?: readonly object[];
}

/** The answer of a check. */
export interface CheckHead {
  /** Why the engine must be replaced. */
  readonly watchdog: { readonly reason: "budget"; readonly error: string } | null;
  /** The bytes of the snapshot, when one was written. */
  readonly snapshot?: number;
}

/** What the program knows of the engine that died before this one. */
export interface EngineDeath {
  readonly reason?: string;
  readonly error?: string;
  readonly elapsedMs?: number;
  /** Why the old loop could not be carried over. */
  readonly shellLost?: string;
  /** The JSON text of the input that it was stepping. */
  readonly failed?: string;
}

/** What a loop in a new engine goes on from. */
export interface NativeCarry extends HostShellCarry {
  readonly execution: { readonly calls: SystemCallsState };
  readonly gps: GpsWatchCarry;
  readonly storage: FailingStores;
  readonly serviceState: WatchState | null;
  readonly holds: boolean;
  /** Inputs that the loop held back. */
  readonly own?: readonly RawEntry[];
}

/** Where the core's restart record is stored. */
export const SNAPSHOT_KV = "watch.snapshot";
