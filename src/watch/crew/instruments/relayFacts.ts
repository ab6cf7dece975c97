// What the relay of the boat's readings decides from, and what it decides.
import type { RelayGroup } from "../../../crew/relayGroups.ts";
import type { MemberWants, RelayAdvert } from "./relayAdvert.ts";

/** Masks of `relayGroups.ts`. */
export interface RelayFacts {
  readonly selfId: string;
  /** What this device can share now. */
  readonly have: number;
  /** Its air pressure comes from the boat's barometer. */
  readonly boatPressure: boolean;
  /** What its own instruments give fresh. */
  readonly local: number;
  /** Both within twice their time. */
  readonly haveRecent: number;
  readonly localRecent: number;
  /** How many members it hears itself. */
  readonly reach: number;
  /** It knows GPS time, so it can tell what is fresh. */
  readonly judges: boolean;
  /** All other active members. */
  readonly members: readonly MemberRelayFacts[];
  readonly live: boolean;
  /** What its alarms, its track and its callouts read. */
  readonly alarmGroups: number;
  /** The members whose own GPS it takes. */
  readonly fixFrom: readonly string[];
  /** What its alarms judge on its own instruments, whose reading is growing old. */
  readonly standby: number;
}

export interface MemberRelayFacts {
  readonly id: string;
  readonly heard: boolean;
  readonly fresh: number;
  readonly recent: number;
}

export interface RelayDecision {
  /** What this device sends now. */
  readonly send: number;
  /** It is the source of the boat's position, and some member takes it only now and then. */
  readonly positionToQuiet: boolean;
  /** The member that each group is taken from. */
  readonly chosen: ReadonlyMap<RelayGroup, string>;
  readonly advert: RelayAdvert;
  /** By member id. */
  readonly wants: ReadonlyMap<string, MemberWants>;
}
