// Messages of a call between crew devices, as they travel.
import { asText, isRecord, isTextList, type JsonRecord } from "../../../../json.ts";
import { isCallMedia } from "../../crewCommand.ts";
import type { MediaSignal } from "../../crewView.ts";

const VERSION = 2;

export interface CallEnvelope {
  readonly v: typeof VERSION;
  /** The call's. */
  readonly id: string;
  /** Counts every message of its sender. */
  readonly seq: number;
  readonly m: CallMessage;
}

export type CallMessage =
  /** The message of that number arrived. */
  | { readonly t: "ack"; readonly ack: number }
  /** `members`: everyone in the call, the caller first. */
  | { readonly t: "ring"; readonly members: readonly string[]; readonly name: string | null }
  /** The caller knows that its ring was heard: it may be shown now. */
  | { readonly t: "ringing"; readonly name: string | null }
  | { readonly t: "answered" }
  /** The call has ended for the sender. */
  | { readonly t: "end"; readonly reason: string }
  | { readonly t: "busy" }
  | { readonly t: "media"; readonly media: MediaSignal };

type Kind = CallMessage["t"];

const MESSAGES: { readonly [T in Kind]: (m: JsonRecord) => Extract<CallMessage, { readonly t: T }> | null } = {
  ack: ({ ack }) => (isSeq(ack) ? { t: "ack", ack } : null),
  ring: ({ members, name }) => (isTextList(members) ? { t: "ring", members, name: asText(name) } : null),
  ringing: ({ name }) => ({ t: "ringing", name: asText(name) }),
  answered: () => ({ t: "answered" }),
  end: ({ reason }) => (typeof reason === "string" ? { t: "end", reason } : null),
  busy: () => ({ t: "busy" }),
  media: ({ media }) => (isCallMedia(media) ? { t: "media", media } : null),
};

export const newEnvelope = (id: string, seq: number, m: CallMessage): CallEnvelope => ({ v: VERSION, id, seq, m });

/** Null for anything else, also for a message of a later build. */
export function readEnvelope(value: unknown): CallEnvelope | null {
  if (!isRecord(value) || value.v !== VERSION || !isRecord(value.m)) return null;
  const { id, seq } = value;
  const { t } = value.m;
  if (typeof id !== "string" || id === "" || !isSeq(seq)) return null;
  const m = typeof t === "string" && Object.hasOwn(MESSAGES, t) ? MESSAGES[t as Kind](value.m) : null;
  return m && newEnvelope(id, seq, m);
}

const isSeq = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 1;
