import type { LatLon } from "../../geo.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { AboardView, CrewAboard } from "../../ops/aboard/crewAboard.ts";
import type { OwnFix } from "../../ops/boatPosition.ts";
import type { ObservationClock } from "../../time/observationClock.ts";
import type { AlarmTide } from "../alarms/alarms.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { SharedAnchor } from "../anchor/sharedAnchor.ts";
import type { WatchSpan } from "../anchor/watchSpans.ts";
import type { CoreHost, CrewStepContext, PartContext } from "../context.ts";
import type { CrewMemberView, CrewView } from "../crew/crewView.ts";
import type { DocCell } from "../crew/document/cell.ts";
import type { CoreCommand, CoreInput, HostPower } from "../input.ts";
import type { BatteryFact } from "../power/battery.ts";
import type { CoreRequest } from "../request.ts";
import type { SwingDocumentMember } from "../swing/coreSwing.ts";
import type { SwingGrid } from "../swing/swingGrids.ts";
import type { TrackAboard, TrackDocument } from "../trackState.ts";
import type { CallsSection } from "../watchState.ts";

// ---- the crew's records, as far as the core itself reads them

export interface CrewDocument extends TrackDocument {
  readonly members: Readonly<Record<string, CrewDocumentMember>>;
  /** Null inside the cell: the anchor was raised. */
  readonly anchor?: DocCell<SharedAnchor | null>;
}

export interface CrewDocumentMember extends SwingDocumentMember {
  readonly status: DocCell<"active" | "left" | "removed">;
  readonly watch?: DocCell<readonly WatchSpan[]>;
  readonly aboard?: DocCell<CrewAboard | null>;
  readonly alarmSources?: DocCell<AlarmSources>;
  readonly battery?: DocCell<BatteryFact>;
}

/** What this device's watches want of the crew. */
export interface CrewDemand {
  readonly live: boolean;
  readonly groups: number;
  readonly fixFrom: readonly string[];
  readonly standby: number;
  readonly standbyFix: boolean;
}

export interface DemandFacts {
  readonly tracking: boolean;
  readonly ashore: boolean;
  readonly trackFromBoat: boolean;
  readonly boatFrom: string | null;
  readonly live: boolean;
  readonly speech: number;
  readonly weather: boolean;
  readonly notices: boolean;
}

/** The account's session, its server, and whether the internet is there. */
export interface ServerFacts {
  readonly session: object | null;
  readonly backend: object | null;
  readonly online: boolean | null;
}

export interface CrewLinkPart {
  /** The boat publisher's control. */
  service: PublishControl | null;
  appOpen: boolean;
  readonly crewId: string | null;
  readonly selfId: string;
  readonly doc: CrewDocument | null;
  readonly server: ServerFacts;
  readonly relaying: boolean;
  readonly cameraNeedsApp: boolean;
  /** The next deadline, worked out when the view was last taken. */
  readonly viewedDue: number | null;
  setDemand(context: CrewStepContext, demand: CrewDemand): void;
  hostPower(power: HostPower): void;
  step(context: CrewStepContext, input: CoreInput): void;
  takeSessionChange(context: CrewStepContext): void;
  syncAnchor(
    context: CrewStepContext,
    anchor: SharedAnchor | null,
    changed: boolean,
    alarmOn: boolean,
  ): {
    readonly anchor: SharedAnchor | null;
    readonly accepted: boolean;
    readonly changedAt: number;
    readonly by: string;
  } | null;
  view(context: CrewStepContext): CrewView;
  keepOwnHistory(context: CrewStepContext, fix: CoreInput, vesselId: string | null, tag: boolean | null): void;
  publishAlarm(
    context: CrewStepContext,
    alarm: { readonly off?: true } | null,
    sources: AlarmSources,
    aboard: CrewAboard | null,
    watch: readonly WatchSpan[],
    swing: readonly SwingGrid[],
    battery: BatteryFact | null,
  ): void;
  keepBoatTrack(context: CrewStepContext, position: boolean): void;
  controlFacts(): unknown;
  applyControl(context: CrewStepContext): void;
  chatView(context: CrewStepContext): object | null;
  callsView(): CallsSection;
  takeInboxView(): object | null;
  history(): object;
  historyScope(vesselId: string | null): string | null;
  hearsAnyone(m: number): boolean;
  boatTake(): readonly unknown[];
  boatWant(context: CrewStepContext, vessel: string | null): void;
  boatSend(context: CrewStepContext, beat: object): boolean;
  setListening(context: CrewStepContext, presence: object | null): void;
  liveWant(context: CrewStepContext, hashes: readonly string[]): void;
  liveSend(context: CrewStepContext, message: object): void;
}

/** Makes the crew link on its first use. */
export type MakeCrewLink = (
  context: CrewStepContext,
  /** Whether a live alarm of this device rests on positions or depths that this crew feeds. */
  watchFromCrew: (crewId: string) => boolean,
  clock: ObservationClock,
  sessionRefresh: boolean,
  /** When this device was last tagged aboard during the open track. */
  trackAboardAt: () => TrackAboard | null,
) => CrewLinkPart;

/** What is read off a crew's document, and what the watches want of the crew. */
export interface CrewRules {
  activeMembers(doc: CrewDocument): readonly CrewDocumentMember[];
  crewVessel(doc: CrewDocument): { readonly edit: { readonly id: string; readonly name: string } } | null;
  demandOf(sources: AlarmSources, facts: DemandFacts): CrewDemand;
}

// ---- chart data about the boat

export interface TidePart extends AlarmTide {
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

export interface PublishControl {
  view(m: number): object;
}

export interface PublishContext extends PartContext {
  boatWant(vessel: string | null): void;
  boatSend(beat: object): boolean;
  boatPresence(presence: object | null): void;
  liveWant(hashes: readonly string[]): void;
  liveSend(message: object): void;
}

export interface PublisherFacts extends ServerFacts {
  readonly tracking: boolean;
  readonly ashore: boolean;
  readonly tagged: boolean | null;
  /** Nobody else can hear this device. */
  readonly alone: boolean;
  readonly aboard: readonly string[];
  readonly device: string | null;
  readonly control: unknown;
  readonly beats: readonly unknown[];
  readonly own: OwnFix | null;
  readonly instruments: InstrumentSnapshot;
}

export interface BoatPublisherPart {
  readonly control: PublishControl;
  command(context: PublishContext, command: CoreCommand): void;
  step(context: PublishContext, facts: PublisherFacts, fetched: CoreInput | null): void;
  due(): number | null;
}

export interface LogUploadPart {
  step(context: PartContext, input: CoreInput, power: HostPower, session: object | null): void;
}

export interface SocialRules {
  /** Who of the crew is aboard with a fresh fix and shares the track. */
  aboardIds(
    self: {
      readonly id: string;
      readonly ashore: boolean;
      readonly trackShare: boolean;
      readonly fixAgeMs: number | null;
    },
    members: readonly CrewMemberView[],
  ): readonly string[];
  newsPushed(context: PartContext, command: CoreCommand): void;
}
