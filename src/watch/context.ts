// What the parts of the watch core are handed in a step: the clock, the host's store, requests and log rows.
import type { CrewFact } from "./crew/crewFacts.ts";
import type { CrewNews } from "./crew/crewNews.ts";
import type { CoreLogRow, CoreRequest } from "./request.ts";

/** The one object a host gives the core for its whole life. */
export interface CoreHost {
  /** The JSON text stored under a key, or nothing. */
  kvGet(key: string): string | null | undefined;
  /** Stores a JSON text, or deletes the key when none is given. Answers whether the store kept it. */
  kvPut(key: string, value?: string | null): boolean;
  /** That many random bytes. */
  random(count: number): ArrayLike<number>;
}

export interface StepClock {
  /** Wall-clock milliseconds. */
  readonly t: number;
  /** Monotonic milliseconds. */
  readonly m: number;
  /** The local time's offset from UTC in minutes, east positive; absent where the host gives none. */
  readonly z?: number | undefined;
}

export interface IoContext {
  kvGet(key: string): string | null | undefined;
  kvPut(key: string, value?: string | null): boolean;
  /** Adds a request to the step's output. */
  request(request: CoreRequest): void;
  /** Adds a log row of that kind to the step's output. */
  log(kind: string, fields?: Omit<CoreLogRow, "kind">): void;
}

export interface CrewStepContext extends IoContext, StepClock {
  rand(count: number): Uint8Array;
  /** GPS time, or the wall clock's while nobody knows it: when something was, for devices whose clocks differ. */
  now(): number;
  /** Tells this device's judges what the crew said. They read it in the same step, and the host gets it as a request. */
  crewFact(fact: CrewFact): void;
  /** Hands on what came over the crew link for another part, which takes it in the same step. */
  crewNews(news: CrewNews): void;
}

/** What a part gets that reads, fetches and keeps by the clock. */
export type PartContext = IoContext & StepClock;
