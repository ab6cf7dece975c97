// What scenarios and invariants are written against.
import type { CoreCommand, CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import type { CoreOutput, WatchState } from "../../src/watch/watchState.ts";
import type { MadeBoat } from "../made/madeBoat.ts";
import type { MadeClock } from "../made/madeClock.ts";
import type { SeededRandom } from "../made/seededRandom.ts";
import type { Reception } from "./reception.ts";

/** What the GPS receivers and their networks need. Nights of phones and crews have it, too. */
export interface Air {
  /** Its timers run whatever happens to the core's process, and its monotonic time never jumps. */
  readonly clock: MadeClock;
  readonly random: SeededRandom;
  readonly boat: Pick<MadeBoat, "at">;
  /** Of the boat's own receivers. */
  readonly reception: Pick<Reception, "seen" | "newAddress">;
  /** GPS time, whatever the device's own clock says. */
  gpsTime(): number;
  /** An instrument or the network speaks: the input may be lost, late or doubled, and nobody hears it while the process is down. */
  hear(input: CoreInput): void;
  /** A scenario's own fault begins or ends, for which the core may need a moment. */
  disturb(): void;
}

export interface World extends Air {
  readonly boat: MadeBoat;
  /** Good until all other faults are long over. */
  readonly reception: Reception;
  /** The host answers a request after a while. It is lost only with the process. */
  answer(input: CoreInput, afterMs: number): void;
  /** The page sends a command. It answers whether a process was there to take it. */
  command(cmd: CoreCommand): boolean;
  /** How long nothing has gone wrong: no fault, no restart, no jump of a clock, no GPS without reception. */
  calmMs(): number;
}

/** Something that goes on around the core. It sets its timers on the world's clock. */
export interface Scenario {
  readonly name: string;
  start(world: World): ScenarioLife;
}

export interface ScenarioLife {
  /** Answers a request of a released output and says whether it was this scenario's. Others fail like without a network. */
  perform?(request: CoreRequest): boolean;
  /** What must hold in this scenario, beside what always must. */
  readonly invariants?: readonly Invariant[];
}

export interface SimulatedStep {
  readonly input: CoreInput;
  readonly out: CoreOutput;
  /** The whole state of this run of the core, its output laid over. */
  readonly state: WatchState;
}

/** Looks on and throws when what it stands for is broken. */
export interface Invariant {
  readonly name: string;
  afterStep?(step: SimulatedStep): void;
  /** The host acts on the output. `isKept`: everything that was written until its step is on the disk. */
  released?(step: SimulatedStep, isKept: boolean): void;
  /** The record that a restarted core will go on from. */
  snapshot?(snapshot: object): void;
  /** Another process goes on, from what was on the disk. */
  restarted?(): void;
  atEnd?(): void;
}

export type MakeInvariant = (world: World) => Invariant;
