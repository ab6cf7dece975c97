// The ways between crew devices: what is sent on them, to whom, and what the transport asks of the crew link.
import type { CrewStepContext } from "../../context.ts";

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
