// What the stages of a core step ask of the parts they run. "Nothing" is null, in arguments and in answers.

import type { LatLon } from "../../geo.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { AboardView } from "../../position/aboard/crewAboard.ts";
import type { OwnFix } from "../../position/boatPosition.ts";
import type { AlarmTide } from "../alarms/alarms.ts";
import type { CoreHost, CrewStepContext, PartContext, StepClock } from "../context.ts";
import type { Session } from "../crew/account/session.ts";
import type { CoreCommand, CoreInput, HostPower } from "../input.ts";
import type { CoreRequest, Persist } from "../request.ts";
import type { BoatChannels, BoatFacts, PublishControl, ServerFacts } from "./crewContracts.ts";

/** A part whose state outlives the process. */
export interface KeptPart {
  /** How soon what changed must be stored. Asked in every step, and thereby cleared: a change is told once. */
  takePersist(): Persist;
  /** What the part goes on from after a restart; nothing where it begins anew. `c`: the last clock that the core saw. */
  snapshot(c: StepClock): object | undefined;
}

/** A part that has something to do at a time of its own, on the monotonic clock. */
export interface DuePart {
  due(c: StepClock): number | null;
}

// ---- chart data about the boat

export interface TidePart extends AlarmTide {
  /** How far UTC is ahead of this device's clock, as far as that changes the tide. */
  readonly utcAheadMs: number;
  /** Whether the tide that it answers may have changed. */
  step(context: PartContext, input: CoreInput, boat: LatLon | null): boolean;
}

// ---- social duties

export interface NotifyRulePart {
  command(host: CoreHost, command: CoreCommand): void;
  on(host: CoreHost, kind: "nearYou" | "postsNearby"): boolean;
  /** The request as it may go, or null: dropped. */
  apply(host: CoreHost, request: CoreRequest): CoreRequest | null;
}

export interface FollowNoticesPart {
  step(context: PartContext & { readonly on: boolean }, command: CoreCommand): void;
}

export interface PostsNearbyPart {
  command(command: CoreCommand): void;
  step(
    context: PartContext,
    facts: ServerFacts & {
      readonly on: boolean;
      readonly onVessel: boolean;
      readonly ashore: boolean;
      readonly boat: AboardView["boat"];
    },
    fetched: CoreInput | null,
  ): void;
  due(): number | null;
}

export interface PublisherFacts extends ServerFacts {
  readonly tracking: boolean;
  readonly ashore: boolean;
  readonly tagged: boolean | null;
  /** Nobody else can hear this device. */
  readonly alone: boolean;
  readonly aboard: readonly string[];
  readonly device: string | null;
  readonly control: BoatFacts;
  /** What came on the boat's channel in this step, unread. */
  readonly beats: readonly unknown[];
  readonly own: OwnFix | null;
  readonly instruments: InstrumentSnapshot;
}

export interface BoatPublisherPart {
  readonly control: PublishControl;
  command(context: CrewStepContext, command: CoreCommand): void;
  step(context: CrewStepContext, channels: BoatChannels, facts: PublisherFacts, fetched: CoreInput | null): void;
  due(): number | null;
}

export interface LogUploadPart {
  step(context: PartContext, input: CoreInput, power: HostPower, session: Session | null): void;
}
