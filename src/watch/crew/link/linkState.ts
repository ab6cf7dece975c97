// What the folders of the crew link share: the state that several of them read, and the calls from one to another.
import type { RelayedKey } from "../../../crew/relayGroups.ts";
import type { LatLon } from "../../../geo.ts";
import type { AttitudeReading } from "../../../nmea/reading.ts";
import type { ObservationClock } from "../../../time/observationClock.ts";
import type { AisHeard } from "../../ais/aisHeard.ts";
import type { ChatFacts } from "../../chat/chatFacts.ts";
import type { ChatItem } from "../../chat/chatItem.ts";
import type { CrewStepContext } from "../../context.ts";
import type { AgreedAnchor, CrewSurroundings, HeldAnchor, OwnWatches } from "../../core/crewContracts.ts";
import type { CoreInput } from "../../input.ts";
import type { Session } from "../account/session.ts";
import type { BoatWord } from "../boatLive/serviceControl.ts";
import type { CameraShare } from "../camera/cameraShare.ts";
import type { CallView, CameraSignal, CrewNotice, MediaSignal } from "../crewView.ts";
import type { CrewDoc } from "../document/crewDoc.ts";
import type { CrewHandoff } from "../document/crewRecord.ts";
import { activeMembers } from "../document/crewRoles.ts";
import type { PatchOrMake, Replica } from "../document/replica.ts";
import type { CrewSilence } from "../document/silenceRecords.ts";
import type { HistoryRelay } from "../history/historyRelay.ts";
import type { Vault } from "../identity/vault.ts";
import type { CrewDemand } from "../instruments/crewDemand.ts";
import type { InstrumentRelay } from "../instruments/instrumentRelay.ts";
import type { MemberWants, RelayAdvert } from "../instruments/relayAdvert.ts";
import type { RelayDecision } from "../instruments/relayFacts.ts";
import type { CrewEnds, CrewEndTokens } from "../joining/crewEnds.ts";
import type { Pairing, PairingHost } from "../joining/pairing.ts";
import type { KeyTeller } from "../joining/peopleTeller.ts";
import { boatProof, crewEndToken, crewRemovedToken } from "../sealing/crewKeys.ts";
import type { FrameChannel } from "../sealing/frameChannel.ts";
import type { PathName } from "../transport/routes.ts";
import type { Transport } from "../transport/transport.ts";
import type { HeardItem, ItemBodies, ItemKind } from "../wire/crewItem.ts";
import type { WireBits } from "../wire/wireType.ts";

/** The crew link as its folders see it. */
export interface Link extends LinkState, LinkOps {}

// ---- state

/** Times are monotonic ms. `null` is "none"; a time that never was is minus infinity. */
export interface LinkState extends LinkPieces {
  /** Null in no crew. While this device leaves, it is still there: `crewOf` tells whether there is a crew to act in. */
  replica: Replica | null;
  /** This device has said that it left, says so again, and then drops the crew. */
  leaving: Parting | null;
  /** The crew that it left for this one, which is still told so. */
  farewell: Farewell | null;
  /** When the store is asked again to forget the crew that was left; null when it has. Monotonic. */
  forgetAtM: number | null;
  /** Cleared when the crew changes. */
  instRelay: InstrumentRelay;
  /** What it last decided; null before it did. */
  relayNow: RelayDecision | null;
  /** What this device's watches want of the crew. */
  demand: CrewDemand;
  /** This device's latest GPS fix, and when it came. */
  lastOwnFix: OwnFixInput | null;
  /** What each member last sent. Made by `peer`. */
  readonly peers: Map<string, PeerRecord>;
  /** When something last went to each member, and in which tick of the grid. */
  readonly lastToM: Map<string, number>;
  readonly lastToGrid: Map<string, number>;
  /** For the page, until it has seen them. */
  signals: readonly CameraSignal[];
  notices: readonly CrewNotice[];
  /** Something shown has changed. */
  viewDirty: boolean;
  appOpen: boolean;
  /** The last step's time, and how many there were. */
  lastM: number;
  steps: number;
  /** All folders, for what is asked of each alike. */
  folders: readonly LinkFolder[];
  /** Kept by `others`. */
  othersMemo: { readonly doc: CrewDoc; readonly ids: readonly string[] } | null;
  /** Kept by `keyProofs`. */
  proofsMemo: KeyProofs | null;
}

/** What the server knows this crew by. Made of her key, once for each. */
export interface KeyProofs extends CrewEndTokens {
  readonly key: string;
  readonly boatProof: string;
}

/** What the link is made of. Each piece keeps its own state, and knows nothing of the link. */
export interface LinkPieces {
  /** Another one for each start of the link. */
  readonly startId: string;
  readonly core: CrewSurroundings;
  readonly clock: ObservationClock;
  readonly vault: Vault;
  readonly channel: FrameChannel;
  readonly transport: Transport;
  readonly pairing: Pairing;
  readonly ends: CrewEnds;
  readonly hist: HistoryRelay;
  readonly camera: CameraShare;
}

export interface Parting {
  readonly untilM: number;
  /** When it is said again; what has been said is taken out. */
  readonly again: readonly number[];
}

export interface Farewell extends Parting {
  /** Open on the old crew's key alone. */
  readonly channel: FrameChannel;
  /** With this device marked as gone. */
  readonly crew: CrewHandoff;
}

export interface OwnFixInput extends LatLon {
  /** Wall ms. */
  readonly fixTime: number;
  readonly acc: number | null;
  readonly sog: number | null;
  readonly cog: number | null;
  readonly atM: number;
}

export interface PeerRecord {
  /** How far its wall clock is from this one; null below a minute. */
  skewMs: number | null;
  fix: PeerFix | null;
  inst: PeerInstruments | null;
  ais: AisHeard | null;
  /** When its own position, and the boat's that it relays, were last given to this device's judges. */
  lastFixOut: number;
  lastBoatOut: number;
  /** The time of the last position kept for the history, wall ms. */
  lastPosFx: number;
  /** The document last told to it: the same is told again only after a while. */
  told: { readonly digest: string; readonly m: number; readonly againMs: number } | null;
}

/** Its own GPS. `observedAt`: GPS time. */
export interface PeerFix extends LatLon {
  readonly observedAt: number;
  readonly uncertaintyMs: number;
  readonly acc: number | null;
  readonly sog: number | null;
  readonly cog: number | null;
}

export interface PeerInstruments {
  readonly readings: { readonly [Key in RelayedKey]?: HeardReading };
  readonly attitudeHistory: readonly AttitudeReading[];
}

/** As it came: whoever uses a field of it checks it. */
export interface HeardReading {
  readonly observedAt: number;
  readonly uncertaintyMs: number;
  readonly [field: string]: unknown;
}

export const newLinkState = (pieces: LinkPieces, relay: InstrumentRelay, demand: CrewDemand): LinkState => ({
  ...pieces,
  replica: null,
  leaving: null,
  farewell: null,
  forgetAtM: null,
  instRelay: relay,
  relayNow: null,
  demand,
  lastOwnFix: null,
  peers: new Map(),
  lastToM: new Map(),
  lastToGrid: new Map(),
  signals: [],
  notices: [],
  viewDirty: true,
  appOpen: true,
  lastM: 0,
  steps: 0,
  folders: [],
  othersMemo: null,
  proofsMemo: null,
});

/** The crew that this device can act in: none while it leaves. */
export const crewOf = ({ replica, leaving }: Pick<LinkState, "replica" | "leaving">): Replica | null =>
  leaving ? null : replica;

/** The other active members, in the order in which they joined; also while this device leaves them. */
export function others(link: Pick<LinkState, "replica" | "vault" | "othersMemo">): readonly string[] {
  const doc = link.replica?.doc;
  if (!doc) return [];
  if (link.othersMemo?.doc !== doc) {
    const ids = activeMembers(doc).map(({ id }) => id);
    link.othersMemo = { doc, ids: ids.filter((id) => id !== link.vault.selfId) };
  }
  return link.othersMemo.ids;
}

/** Null in no crew. */
export function keyProofs(link: Pick<LinkState, "replica" | "leaving" | "vault" | "proofsMemo">): KeyProofs | null {
  const key = crewOf(link)?.key;
  if (key === undefined) return null;
  if (link.proofsMemo?.key !== key) {
    const removed = crewRemovedToken(key, link.vault.selfId);
    link.proofsMemo = { key, end: crewEndToken(key), removed, boatProof: boatProof(key) };
  }
  return link.proofsMemo;
}

// ---- calls from one folder to another

export interface LinkOps extends FrameOps, PaceOps, WriteOps, SharingOps, CallOps, PressOps, LifecycleOps {}

/** How an item goes. Without it: to every other member. */
export interface SendHow {
  /** Those members. An empty list sends nothing. */
  readonly to?: readonly string[];
  /** In a frame of its own that only this member reads. */
  readonly only?: string;
  /** At once, on every way. Absent: as its kind is (`URGENT_KINDS` in `frames/route.ts`). */
  readonly urgent?: boolean;
  /** In the one frame of the grid's tick. */
  readonly grid?: true;
  /** Under an earlier key, by its channel. Goes in a frame of its own. */
  readonly channel?: string;
}

/** `link/frames`: every item goes out and comes in here. */
export interface FrameOps {
  /** False: it could not be sealed. An item that may wait goes with the next frame to the same members. */
  send<Kind extends ItemKind>(c: CrewStepContext, kind: Kind, body: ItemBodies[Kind], how?: SendHow): boolean;
  /** Seals items that are encoded already, as one frame. */
  sealOut(c: CrewStepContext, stamp: number, items: readonly WireBits[], how?: SendHow): boolean;
  /** What is sent in `run` goes as one frame when it is done. */
  inGridFrame(c: CrewStepContext, run: () => void): void;
  /** A sealed frame or a pairing's message. Answers whether it was taken. */
  received(
    c: CrewStepContext,
    channel: string,
    message: Uint8Array | object,
    path: PathName,
    address: string | null,
  ): boolean;
  wantedBy(member: string, kinds: readonly string[]): boolean;
  /** Made on first use. */
  peer(member: string): PeerRecord;
  /** It left, or is another device now: what it sent, how it was heard and its advert go. Without a member: of all. */
  forgetMembers(member?: string): void;
  askClock(c: CrewStepContext, how?: SendHow): void;
  /** Every member is asked in the next tick. */
  askClockSoon(): void;
  /** Asks whom it is time to ask. */
  clockStep(c: CrewStepContext): void;
  /** Asks for the tables that are missing, and sends the own one if that is owed. */
  tableStep(c: CrewStepContext): void;
  /** The members whose table has been missing for a while. */
  otherFormats(m: number): readonly { readonly from: string | null }[];
  /** Sends the frames that have waited long enough. */
  flushDue(c: CrewStepContext): void;
}

/** `link/pace`: how often this device speaks to each member, and what each wants. */
export interface PaceOps {
  setDemand(c: CrewStepContext, demand: CrewDemand): void;
  /** The members that want something of this device now. */
  wanting(c: CrewStepContext): readonly WantingMember[];
  /** It takes this device's own GPS every second. */
  takesFull(wants: MemberWants): boolean;
  /** It wants this device's position at all. */
  wantsPos(member: string, wants: MemberWants): boolean;
  /** This device and the member speak once in each tick of the grid. */
  onGrid(member: string): boolean;
  gridIndex(c: CrewStepContext): number;
  gridTickAfter(m: number): number;
  /** First in each tick: where the grid stands on the monotonic clock. */
  alignGrid(c: CrewStepContext): void;
  gridStep(c: CrewStepContext): void;
  beat(c: CrewStepContext): void;
  /** Tells the transport who is quiet. */
  tellQuiet(): void;
  /** `steady`: the groups whose own reading is young. Answers what the crew is asked for beside the demand. */
  standbyStep(c: CrewStepContext, steady: number): Standby;
  /** After each decision of the relay: sends the advert if it is time. Answers when it is next, monotonic ms. */
  advertise(c: CrewStepContext, advert: RelayAdvert): number | null;
  takeAdvert(c: CrewStepContext, item: HeardItem): void;
  /** A member is heard again: after a long silence it is told anew what this device has and wants. */
  readvertise(c: CrewStepContext, member: string, quietMs: number): void;
}

export interface WantingMember {
  readonly id: string;
  readonly wants: MemberWants;
}

export interface Standby {
  readonly groups: number;
  /** The members whose own GPS is taken, in text order. */
  readonly fixFrom: readonly string[];
  /** When it changes by itself, monotonic ms. */
  readonly dueM: number | null;
}

/** `link/writes`: the crew's document. */
export interface WriteOps extends KeyTeller {
  /** Writes and sends a change. False: nothing changed. */
  write(c: CrewStepContext, patch: PatchOrMake, endReplacedTrack?: boolean): boolean;
  /** Writes into this device's entry whatever differs from what the device is. */
  writeOwn(c: CrewStepContext, watches?: OwnWatches): void;
  /** What a changed document means here: the crew may have ended, or its key changed. */
  docChanged(c: CrewStepContext): void;
  docFrame(c: CrewStepContext, item: HeardItem): void;
  /** An item that came under an earlier key. Answers whether a member proved with it that this device has the old one. */
  leadFrame(c: CrewStepContext, item: HeardItem): boolean;
  /** The whole document, to one member or to all. */
  announce(c: CrewStepContext, to?: string): void;
  /** Who is gone, with a proof to each of the others: they may have a later key than this device, which leaves. */
  sayGone(c: CrewStepContext): void;
  /** Its digest alone: who has another document answers. */
  sendDigest(c: CrewStepContext, how?: SendHow): void;
  /** Every minute, unless the grid does it. */
  digestStep(c: CrewStepContext): void;
  /** In every second tick of the grid. */
  gridDigest(c: CrewStepContext): void;
  /**
   * A member is heard, on the channel of some key. One that is new, was long silent, speaks under an earlier key or was
   * removed is sent what it lacks.
   */
  greet(c: CrewStepContext, member: string, channel: string, quietMs: number): void;
  /** What the server says of the crew's boat to the account that is signed in. */
  hearBoat(c: CrewStepContext, to: Readonly<Record<"vessel" | "account", string>>, word: BoatWord): void;
  /** When she was sold last, wall ms; null: as far as the server has told, never. */
  boatSoldAt(): number | null;
  syncAnchor(c: CrewStepContext, held: HeldAnchor): AgreedAnchor | null;
  /** Ends the anchors that this device has. Answers their names. */
  raiseAnchors(c: CrewStepContext): readonly string[];
  keepBoatTrack(c: CrewStepContext, position: boolean): void;
  /** The boat's position, as a member relays it, for the history. */
  keepBoat(c: CrewStepContext, from: string, position: LatLon & HeardReading, ageMs: number): void;
}

/** `link/sharing`: what this device sends of its own, and chat's way to the crew. */
export interface SharingOps {
  /** A "fix" input. */
  ownFix(c: CrewStepContext, input: CoreInput): void;
  /** An "instruments" input: the readings as they stand now, and the AIS that is new. */
  takeInstruments(c: CrewStepContext, input: CoreInput): void;
  /** Decides who relays what, then sends AIS and instruments, each if it is time. */
  shareStep(c: CrewStepContext): void;
  /** Something that the decision rests on has changed: it is made in this step's tick. */
  decideSoon(): void;
  /** The screen came on or went off: fix and instruments go again at their next chance. */
  screenChanged(): void;
  /** Some member wants something else than before. `fix`: it takes this device's own GPS now, and gets the latest. */
  wantsChanged(c: CrewStepContext, fix: boolean): void;
  /** For the grid's frame: sends the fix to them when called. Null without a fix fit to send: the next one goes at once. */
  gridFix(c: CrewStepContext, takers: readonly string[]): (() => void) | null;
  /** The boat's position to members whose screens are off. `tick`: in the grid's frame. */
  shareBoatToQuiet(c: CrewStepContext, tick: boolean): void;
  chatFacts(c: CrewStepContext): ChatFacts;
  sendItems(c: CrewStepContext, items: readonly ChatItem[], to?: string): void;
  takeChat(c: CrewStepContext, item: HeardItem): void;
}

/** `link/calls`: the call with other devices of the crew. */
export interface CallOps {
  callStart(c: CrewStepContext, members: readonly string[]): void;
  callAnswer(c: CrewStepContext, id: string): void;
  callDecline(c: CrewStepContext, id: string | null): void;
  /** Ends the call, or clears one that has ended. */
  callHangup(c: CrewStepContext, id: string | null): void;
  callMedia(c: CrewStepContext, id: string, to: string, media: MediaSignal): void;
  callMediaSeen(ids: readonly string[]): void;
  ringSeen(c: CrewStepContext, id: string): void;
  /** `envelope`: unread. */
  callFrame(c: CrewStepContext, from: string, envelope: unknown): void;
  callTick(c: CrewStepContext): void;
  callView(): CallView | null;
  /** A ring is shown, or a call has not ended. */
  inCall(): boolean;
}

/** `link/presses`: Raise, Silence and the removal of members. */
export interface PressOps {
  pressRaise(c: CrewStepContext): void;
  pressSilence(c: CrewStepContext, silence: CrewSilence): void;
  /** `lateMs`: how long the item was under way. */
  takePress(c: CrewStepContext, item: HeardItem, lateMs: number): void;
  /** Sends the presses made here as often as they are sent, and takes the Silences that only the document brought. */
  pressStep(c: CrewStepContext): void;
  /**
   * The document changed. What was pressed before this device joined counts as handled, also when that part of the
   * document comes later.
   */
  silencesMayDiffer(c: CrewStepContext): void;
  /** With a new key for those that stay. */
  removeMembers(c: CrewStepContext, ids: readonly string[]): void;
}

/** `link/lifecycle`: how a crew begins and ends on this device. */
export interface LifecycleOps extends Pick<PairingHost, "deviceClock" | "crewFor" | "takeCrew"> {
  /** `joined`: it is new here, not kept from before a restart. */
  startCrew(c: CrewStepContext, joined: boolean): void;
  mintCrew(c: CrewStepContext, vessel: { readonly id: string; readonly name: string } | null): boolean;
  leave(c: CrewStepContext): void;
  /** Leaves together with the other devices of this account. */
  disembark(c: CrewStepContext): void;
  disband(c: CrewStepContext): void;
  /** Another ended the crew. `by`: null when the server said so. `tell`: the server may not know yet. */
  disbanded(c: CrewStepContext, by: string | null, tell: boolean): void;
  /** `forget`: also the stored record; false when another crew's has replaced it. */
  dropCrew(c: CrewStepContext, why: "left" | "removed" | "ended", forget?: boolean): void;
  keepAccount(c: CrewStepContext, session: Session | null, signedOut: boolean, joined?: boolean): void;
  /** A way came up for that channel, or for all: the old crew is told again. */
  farewellReady(c: CrewStepContext, channel: string | null): void;
  /** Says again that this device left, and ends it when its time is over. */
  partingStep(c: CrewStepContext): void;
}

// ---- the folders

/** What a folder gives. Its other functions and fields are its own. */
export interface LinkFolder<Ops = object> {
  readonly ops: Ops;
  /** When something of it is due, monotonic ms; what is past or null is passed over. */
  due?(): readonly (number | null)[];
  /** A crew begins here. `joined`: it is new here, and some of its document may still be on its way. */
  crewStarted?(c: CrewStepContext, joined: boolean): void;
  /** The crew is dropped: all that was of it is forgotten. */
  crewDropped?(c: CrewStepContext): void;
}

export interface FolderMakers {
  readonly frames: (link: Link) => LinkFolder<FrameOps>;
  readonly pace: (link: Link) => LinkFolder<PaceOps>;
  readonly writes: (link: Link) => LinkFolder<WriteOps>;
  readonly sharing: (link: Link) => LinkFolder<SharingOps>;
  readonly calls: (link: Link) => LinkFolder<CallOps>;
  readonly presses: (link: Link) => LinkFolder<PressOps>;
  readonly lifecycle: (link: Link) => LinkFolder<LifecycleOps>;
}

/** The folders call each other through the link, so it is there before they are; no call comes until all are made. */
export function joinFolders(state: LinkState, make: FolderMakers): Link {
  const link = state as Link;
  const folders: readonly LinkFolder[] = Object.values(make).map((makeFolder) => makeFolder(link));
  for (const { ops } of folders) Object.assign(link, ops);
  link.folders = folders;
  return link;
}
