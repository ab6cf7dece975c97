// What the stages of a core step ask of the crew's parts. "Nothing" is null, in arguments and in answers.
import type { CrewAboard } from "../../position/aboard/crewAboard.ts";
import type { ObservationClock } from "../../time/observationClock.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { SharedAnchor } from "../anchor/sharedAnchor.ts";
import type { WatchSpan } from "../anchor/watchSpans.ts";
import type { CallsView } from "../calls/callsView.ts";
import type { ChatItem } from "../chat/chatItem.ts";
import type { ChatStateView } from "../chat/chatStateView.ts";
import type { CrewStepContext } from "../context.ts";
import type { AccountChanges } from "../crew/account/accountInbox.ts";
import type { Backend, Session } from "../crew/account/session.ts";
import type { BoatServiceView, BoatWord } from "../crew/boatLive/serviceControl.ts";
import type { CrewView } from "../crew/crewView.ts";
import type { DocCell } from "../crew/document/cell.ts";
import type { HistoryInbox } from "../crew/history/historyRelay.ts";
import type { CrewDemand } from "../crew/instruments/crewDemand.ts";
import type { CoreCommand, CoreInput, HostPower } from "../input.ts";
import type { BatteryFact } from "../power/battery.ts";
import type { SwingDocumentMember } from "../swing/coreSwing.ts";
import type { SwingGrid } from "../swing/swingGrids.ts";
import type { TrackAboard, TrackDocument } from "../trackState.ts";

// ---- the crew's record, as far as the core itself reads it

export interface CrewDocument extends TrackDocument {
  readonly members: Readonly<Record<string, CrewDocumentMember>>;
  /** Null inside the cell: the anchor was raised. */
  readonly anchor?: DocCell<SharedAnchor | null>;
}

export interface CrewDocumentMember extends SwingDocumentMember {
  readonly status: DocCell<"active" | "left" | "removed">;
  readonly watch?: DocCell<readonly WatchSpan[]>;
  readonly alarm?: DocCell<unknown>;
  readonly aboard?: DocCell<CrewAboard | null>;
  readonly alarmSources?: DocCell<AlarmSources>;
  readonly battery?: DocCell<BatteryFact>;
}

/** What this device is in its crew, as a step carries it. */
export interface CrewNow {
  /** Null in no crew, and while this device leaves its crew. Another object whenever anything in it changed. */
  readonly doc: CrewDocument | null;
  /** This device's member id; empty until it has one. */
  readonly selfId: string;
  /** The crew's vessel, by the edit that counts. */
  readonly vessel: { readonly id: string; readonly name: string } | null;
}

export const NO_CREW: CrewNow = { doc: null, selfId: "", vessel: null };

// ---- the parts

/** All that this device has for its crew. Made when the crew link starts, and kept for the life of the core. */
export interface CrewParts {
  readonly link: CrewLinkPart;
  readonly record: CrewRecordPart;
  readonly boatLive: BoatLivePart;
  readonly history: CrewHistoryPart;
  readonly inbox: AccountInboxPart;
  /** Null: this core has none. What came for it is dropped. */
  readonly chat: ChatPart | null;
  readonly calls: AccountCallsPart | null;
}

/**
 * Starts the crew link on its first use. The link makes its own pieces. Chat is made here too, from the link's
 * `ChatPort`, and the account's calls from `CallsFacts`: they know nothing else of the link, and it nothing of them.
 */
export type StartCrew = (c: CrewStepContext, core: CrewSurroundings) => CrewParts;

/** What the crew's parts share with the rest of the core. */
export interface CrewSurroundings {
  readonly clock: ObservationClock;
  /** False: the page refreshes the account's session. */
  readonly sessionRefresh: boolean;
  /** Whether a live alarm of this device rests on positions or depths that this crew feeds. */
  watchFromCrew(crewId: string): boolean;
  /** When this device was last tagged aboard during the open track. */
  trackAboardAt(): TrackAboard | null;
}

/** Orders the crew's own step: hears, sends, and does everything that is due. */
export interface CrewLinkPart {
  readonly server: ServerFacts;
  /** This device sends some of the boat's instruments now. */
  readonly relaying: boolean;
  /** Cameras cannot be shared until the app is brought to the front. */
  readonly cameraNeedsApp: boolean;
  /** A call of the crew rings or goes on. */
  readonly inCall: boolean;
  /** In no crew, with nothing under way and the app closed: nothing is sent, and chat rests too. */
  readonly resting: boolean;
  /** Takes the inputs one after the other, then a change of the account's session. */
  step(c: CrewStepContext, inputs: readonly CoreInput[], device: DeviceFacts): void;
  /** The same object while it shows the same. */
  view(c: CrewStepContext): CrewView;
  /** The next deadline, worked out when the view was last taken. */
  readonly viewedDue: number | null;
}

export interface DeviceFacts {
  readonly appOpen: boolean;
  readonly demand: CrewDemand;
  readonly power: HostPower;
}

/** The account's session and its server. */
export interface ServerFacts {
  readonly session: Session | null;
  readonly backend: Backend | null;
  /** Whether the internet is there; null while the host has not said. */
  readonly online: boolean | null;
  /** The account's live topic is joined: news arrive by themselves. */
  readonly joined: boolean;
}

export const NO_SERVER: ServerFacts = { session: null, backend: null, online: null, joined: false };

/** The document that all devices of a crew share, with its roles and its anchor. */
export interface CrewRecordPart {
  /** The same object while nothing in it changed. */
  readonly now: CrewNow;
  /** Null in no crew. */
  syncAnchor(c: CrewStepContext, held: HeldAnchor): AgreedAnchor | null;
  /** Writes into this device's entry what changed of it. */
  publishAlarm(c: CrewStepContext, watches: OwnWatches): void;
  /** Opens the boat's track where there is none. `position`: this device has one to record. */
  keepBoatTrack(c: CrewStepContext, position: boolean): void;
}

/** The anchor of this device's watch. */
export interface HeldAnchor {
  readonly anchor: SharedAnchor | null;
  /** Its name in the crew; null while she has not had it. */
  readonly name: string | null;
  /** It was dropped, changed or raised here, and the crew has not heard of it. */
  readonly isChanged: boolean;
  readonly alarmOn: boolean;
}

export interface AgreedAnchor {
  /** The crew's, with its name there. */
  readonly anchor: SharedAnchor | null;
  readonly name: string | null;
  /** The anchor of this device's watch is the crew's, or was, and nobody who knew it dropped another one in its place. */
  readonly goesOn: boolean;
  /** False: the edit could not be written, and is to be offered again. */
  readonly accepted: boolean;
  /** When the watched anchor ended, or else when the crew's was last changed, wall ms. */
  readonly changedAt: number;
  /** The name of who did it. */
  readonly by: string;
}

/** What this device's watches judged, as its entry tells the crew. */
export interface OwnWatches {
  /** Null without an anchor. */
  readonly alarm: { readonly off?: true } | null;
  readonly alarmSources: AlarmSources;
  readonly aboard: CrewAboard | null;
  readonly watch: readonly WatchSpan[];
  readonly swing: readonly SwingGrid[];
  /** Null: the host tells of none, and what was written stands. */
  readonly battery: BatteryFact | null;
}

/** The boat's live channels, and what the publisher of her position is told of the crew. */
export interface BoatLivePart extends BoatChannels {
  facts(): BoatFacts;
  /** Whether another member can hear this device over the relay. */
  hearsAnyone(m: number): boolean;
  /** Takes over what the server said of the boat: her owner, the crew's key, and who asks to join or left. */
  apply(c: CrewStepContext, control: PublishControl): void;
}

export interface BoatChannels {
  /** The boat whose channel is to be joined, or null for none. */
  boatWant(c: CrewStepContext, vesselId: string | null): void;
  /** False: the channel is not joined. */
  boatSend(c: CrewStepContext, beat: object): boolean;
  /** What is shown of this device on the boat's channel, or null. */
  boatPresence(c: CrewStepContext, presence: object | null): void;
  /** The watched links, by their hashes, whose channels are to be joined. */
  liveWant(c: CrewStepContext, hashes: readonly string[]): void;
  liveSend(c: CrewStepContext, message: object): void;
}

export interface BoatFacts {
  /** The id of the crew's vessel, or empty. */
  readonly vessel: string;
  /** The captain first, then by name; absent in no crew. */
  readonly devices?: readonly { readonly id: string; readonly name: string; readonly kind: string }[];
  readonly crewId: string | null;
  /** This device shares its track. */
  readonly consent: boolean;
  /** The members that do not. */
  readonly optedOut: readonly string[];
}

/** The server's word on the boat, as the publisher keeps it. */
export interface PublishControl {
  readonly account: string;
  readonly vessel: string;
  readonly data: BoatWord | null;
  /** The account's live topic is joined, or not. */
  connection(joined: boolean): void;
  /** It was joined anew: something may have been missed. */
  rejoin(): void;
  event(payload: unknown, m: number): void;
  view(m: number): BoatServiceView;
}

/** Positions and history messages on their way between the crew and the page's store. */
export interface CrewHistoryPart {
  view(): HistoryInbox;
  /** The vessel under which this device's own fixes are kept; null without consent. */
  scope(vesselId: string | null): string | null;
  /** `aboard`: whether the fix was taken aboard, null when nobody can tell. */
  keepOwn(c: CrewStepContext, fix: CoreInput, vesselId: string | null, aboard: boolean | null): void;
}

/** Changes of the account on their way to the page. */
export interface AccountInboxPart {
  /** Once after each change. */
  take(): AccountChanges | null;
}

export interface ChatPart {
  /** A command that begins "chat.". */
  intent(c: CrewStepContext, command: CoreCommand): void;
  /** An item from a member. */
  frame(c: CrewStepContext, from: string, item: ChatItem): void;
  pageGone(): void;
  /** The user signed out. */
  signOut(c: CrewStepContext): void;
  /** The server has something new. */
  serverEvent(): void;
  /** `fetched`: the answer to a request, when the step brought one. */
  step(c: CrewStepContext, fetched: CoreInput | null): void;
  /** The same object while it shows the same. */
  view(c: CrewStepContext): ChatStateView;
  due(): number | null;
}

/** Calls with people outside the crew, which go through the account's server. */
export interface AccountCallsPart {
  /** A command that begins "calls.". */
  intent(c: CrewStepContext, command: CoreCommand): void;
  /** An event of the calls topic; null: it was joined. */
  event(c: CrewStepContext, event: string | null, payload: unknown): void;
  // Each answers false for a call that is not the account's: then it is the crew's.
  answer(c: CrewStepContext, callId: unknown): boolean;
  decline(c: CrewStepContext, callId: unknown): boolean;
  hangup(c: CrewStepContext, callId: unknown): boolean;
  ringSeen(c: CrewStepContext, callId: unknown, answered: boolean): boolean;
  step(c: CrewStepContext, fetched: CoreInput | null): void;
  /** The same object while it shows the same. */
  view(): CallsView;
  due(): number | null;
}

/** What the account's calls ask of the crew link whenever they do something. */
export interface CallsFacts extends Omit<ServerFacts, "joined"> {
  readonly selfId: string;
  /** Empty: signed out. */
  readonly account: string;
  /** The crew link shows a ring, or has a call that has not ended. */
  readonly linkBusy: boolean;
}
