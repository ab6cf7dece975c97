// The local network and the relay behind one door: which way each frame goes, and how each member was last heard.
import type { CrewStepContext } from "../../context.ts";
import type { ServerFacts } from "../../core/crewContracts.ts";
import type { CoreInput } from "../../input.ts";
import type { Backend, Session } from "../account/session.ts";
import type { InternetView } from "../crewView.ts";

export type PathName = "lan" | "relay";

/** A sealed frame, or a message of a pairing. */
export type ChannelMessage = Uint8Array | object;

/** A channel with what the relay admits a device to it by. */
export interface TopicKey {
  readonly channel: string;
  readonly token: string;
}

/** Whom a crew frame is for, and how hard it is tried. */
export interface FrameRoute {
  /** Member ids; absent: every other member. */
  readonly to?: readonly string[];
  /** On every way at once: an alarm may depend on it. */
  readonly urgent?: true;
  /** The one frame of a tick of the crew's grid. */
  readonly beat?: true;
}

/** What the transport asks of the crew link. */
export interface TransportOwner {
  readonly selfId: string;
  /** Answers whether the message was taken. `address`: of the sender on the local network. */
  message(
    c: CrewStepContext,
    channel: string,
    message: ChannelMessage,
    path: PathName,
    address: string | null,
  ): boolean;
  /** A channel was joined; null: more devices appeared on the local network. */
  ready(c: CrewStepContext, channel: string | null): void;
  /** A live topic of the account or the boat spoke; `event` null: it was joined. `bytes`: of the whole message. */
  server(c: CrewStepContext, topic: ServerTopic, event: string | null, payload: unknown, bytes: number): void;
  /** A new frame of this device around another's, or null when it cannot be sealed. */
  wrap(
    c: CrewStepContext,
    channel: string,
    inner: Uint8Array,
    lagMs: number,
  ): { readonly channel: string; readonly sealed: Uint8Array } | null;
  /** Whether a member has a use for a frame with items of these kinds. */
  wanted(member: string, kinds: readonly string[]): boolean;
  /** The first tick of the crew's grid after a monotonic time: sockets beat with it. */
  gridTickAfter(m: number): number;
}

export type ServerTopic = "inbox" | "calls" | "boat" | "live";

/** What should be open now. */
export interface OpenRoutes {
  /** Of this crew's keys, and of a crew that is being left. */
  readonly crew: readonly TopicKey[];
  readonly pairing: readonly TopicKey[];
  /** All other members. */
  readonly members: readonly string[];
  /** This device is leaving a crew, or telling one that it left. */
  readonly farewell: boolean;
  readonly rest: boolean;
}

export interface MemberLink {
  /** Null: never heard. */
  readonly path: PathName | null;
  readonly quietMs: number | null;
  readonly live: boolean;
}

export interface Transport {
  /** The host's inputs that `isTransportInput` names. */
  input(c: CrewStepContext, input: CoreInput): void;
  /** Once a step, after everything that was due. */
  route(c: CrewStepContext, routes: OpenRoutes): void;
  due(): number | null;

  put(c: CrewStepContext, channel: string, sealed: Uint8Array, route: FrameRoute): void;
  /** On every way, whoever is heard. */
  post(c: CrewStepContext, channel: string, message: ChannelMessage): void;
  /** A taken frame, for members that only this device reaches. */
  bridgeOffer(c: CrewStepContext, frame: BridgedFrame): void;
  bridgeTick(c: CrewStepContext): void;

  /** A frame of the member was taken. Answers how long it had been quiet; infinite for one never heard. */
  heard(c: CrewStepContext, member: string, by: HeardBy): number;
  /** A copy of a frame taken before came by another way. */
  credit(c: CrewStepContext, member: string, by: HeardBy): void;
  /** The member answered: the way to it works. */
  reached(c: CrewStepContext, member: string): void;
  /** Without a member: all. */
  forget(member?: string): void;
  heardNow(c: CrewStepContext, member: string): boolean;
  /** Until when it counts as heard, monotonic ms; null when it does not. */
  heardUntil(c: CrewStepContext, member: string): number | null;
  /** How many of them this device hears itself. */
  reach(c: CrewStepContext, members: readonly string[]): number;
  /** `strict`: a quiet member has no longer to be heard than another. */
  link(c: CrewStepContext, member: string, strict?: boolean): MemberLink;
  /** Some member may hear this device over the relay. */
  anyoneThere(m: number): boolean;
  setQuiet(members: ReadonlySet<string>, self: boolean): void;

  readonly reachable: boolean;
  readonly internet: InternetView;
  /** Why the relay cannot be used, in words. */
  readonly problem: string | null;

  readonly server: ServerFacts;
  /** The lineage of the sign-in that the backend refused. */
  readonly sessionRefused: string | null;
  /** Once after each change of the session. */
  takeSessionChange(): boolean;
  setSession(c: CrewStepContext, session: Session | null): void;
  setBackend(c: CrewStepContext, backend: Backend): void;
  /** Refreshes it if that is due. */
  refreshSession(c: CrewStepContext): void;
  /** Tries every way again now. */
  retry(c: CrewStepContext): void;

  wantBoat(c: CrewStepContext, vesselId: string | null): void;
  sendBoat(c: CrewStepContext, beat: object): boolean;
  setListening(c: CrewStepContext, presence: object | null): void;
  wantLive(c: CrewStepContext, hashes: readonly string[]): void;
  sendLive(c: CrewStepContext, message: object): void;
}

export interface HeardBy {
  readonly path: PathName;
  /** Another member carried it here: it proves the sender alive, not the way. */
  readonly bridged: boolean;
  /** The sender's on the local network. */
  readonly address: string | null;
}

export interface BridgedFrame {
  readonly channel: string;
  readonly sealed: Uint8Array;
  readonly path: PathName;
  readonly sender: string;
  /** Sender, key pair and number. */
  readonly key: string;
  readonly kinds: readonly string[];
  /** How long it had waited before it could be read. */
  readonly heldMs: number;
  readonly to?: string;
}
