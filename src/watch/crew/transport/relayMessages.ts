// The byte messages between a device and the relay. The first byte says which it is; who listens to a boat speaks them too.
import { fromUtf8, utf8 } from "../../../bytes.ts";
import { parseSentJson } from "../../../json.ts";
import { ascii, message, RelayFields, sized, varint } from "./relayFields.ts";

export const RELAY_VERSION = 1;

export const OP = {
  HELLO: 1,
  JOIN: 2,
  LEAVE: 3,
  DATA: 4,
  PRES: 5,
  PING: 6,
  AUTH: 7,
  WELCOME: 129,
  JOINED: 130,
} as const;

/** What a device understands, as bits. */
export const FEATURE = { PRESENCE: 1 } as const;

/** What a device shows to be let into a topic. */
export const KIND = {
  /** A token that only the topic's devices can derive. */
  SECRET: 1,
  /** What the backend gave it for one boat. */
  TICKET: 2,
  /** The hash of a link: whoever has the link may listen. */
  PUBLIC: 3,
} as const;
export type CredentialKind = (typeof KIND)[keyof typeof KIND];

/** The flag of a join that wants to be told who else is there. */
export const JOIN_PRESENCE = 1;
/** The status of a join that succeeded. */
export const JOIN_OK = 0;

const BODY_BYTES = 0;
const BODY_JSON = 1;

// ---- what a device sends

export const hello = (token: string): Uint8Array =>
  message(OP.HELLO, [RELAY_VERSION], varint(FEATURE.PRESENCE), sized(ascii(token)));

/** A new access token: the relay ends a connection when its token does. */
export const auth = (token: string): Uint8Array => message(OP.AUTH, sized(ascii(token)));

export const join = (req: number, kind: CredentialKind, credential: Uint8Array, presence = false): Uint8Array =>
  message(OP.JOIN, varint(req), [kind, presence ? JOIN_PRESENCE : 0], sized(credential));

export const leave = (topic: number): Uint8Array => message(OP.LEAVE, varint(topic));

export const data = (topic: number, payload: unknown): Uint8Array => message(OP.DATA, varint(topic), body(payload));

/** What this device shows of itself on the topic, as JSON text; an empty one takes it back. */
export const presence = (topic: number, shown: string): Uint8Array => message(OP.PRES, varint(topic), utf8(shown));

export const PING: Uint8Array = Uint8Array.of(OP.PING);

// ---- what the relay sends

export type ServerFrame =
  | { readonly type: "pong" }
  /** `payload`: for `fromBody`. */
  | { readonly type: "data"; readonly topic: number; readonly payload: Uint8Array }
  /** `blob`: the member's JSON text; empty when it left. */
  | { readonly type: "pres"; readonly topic: number; readonly member: number; readonly blob: Uint8Array }
  | { readonly type: "joined"; readonly req: number; readonly status: number; readonly topic: number }
  | {
      readonly type: "welcome";
      readonly version: number;
      readonly features: number;
      readonly conn: number;
      /** The kinds of credentials that the relay knows. */
      readonly kinds: readonly number[];
    };

/** Null for what is no message of the relay. */
export function serverFrame(bytes: Uint8Array): ServerFrame | null {
  const fields = new RelayFields(bytes);
  const read = SERVER_FRAMES.get(fields.byte());
  const frame = read?.(fields);
  return frame && !fields.broken ? frame : null;
}

const SERVER_FRAMES: ReadonlyMap<number, (fields: RelayFields) => ServerFrame> = new Map<
  number,
  (fields: RelayFields) => ServerFrame
>([
  [OP.PING, () => ({ type: "pong" })],
  [OP.DATA, (fields) => ({ type: "data", topic: fields.varint(), payload: fields.rest() })],
  [OP.PRES, (fields) => ({ type: "pres", topic: fields.varint(), member: fields.varint(), blob: fields.rest() })],
  [OP.JOINED, (fields) => ({ type: "joined", req: fields.varint(), status: fields.byte(), topic: fields.varint() })],
  [
    OP.WELCOME,
    (fields) => {
      const head = { version: fields.byte(), features: fields.varint(), conn: fields.varint() };
      return { type: "welcome", ...head, kinds: [...fields.upTo(fields.byte())] };
    },
  ],
]);

// ---- what both carry

/** Bytes as they are, anything else as JSON. */
export const body = (payload: unknown): Uint8Array =>
  payload instanceof Uint8Array ? message(BODY_BYTES, payload) : message(BODY_JSON, utf8(JSON.stringify(payload)));

/** Null for what is no body. */
export function fromBody(bytes: Uint8Array): unknown {
  const content = bytes.subarray(1);
  if (bytes[0] === BODY_BYTES) return content;
  return bytes[0] === BODY_JSON ? (parseSentJson(fromUtf8(content)) ?? null) : null;
}

const TICKET_FORMAT = 1;
const TICKET_HEAD_BYTES = 6;

/** When a boat's ticket ends, wall ms; 0 for what is none. The rest of it is for the relay alone. */
export function ticketExpiry(ticket: Uint8Array): number {
  if (ticket[0] !== TICKET_FORMAT || ticket.length <= TICKET_HEAD_BYTES) return 0;
  return new DataView(ticket.buffer, ticket.byteOffset).getUint32(2) * 1000;
}
