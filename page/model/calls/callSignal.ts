// The messages by which two devices set up and end the media of a call, and the form that each must have.
import { asText, isRecord, type JsonRecord } from "../../../src/json.ts";
import { CALL_ID } from "../../../src/watch/calls/callIdentity.ts";

interface Signal<Kind extends string> {
  readonly t: Kind;
  readonly v: 1;
  /** The call's id. */
  readonly cid: string;
  /** The member id of who sent it, as the way it came by says. */
  readonly from?: string;
  /** The sender's name, unread. */
  readonly name?: string;
}

/** `pcid`: of one connection between two members of the call. */
export interface CallOffer extends Signal<"call-offer"> {
  readonly pcid: string;
  /** Everybody whom the call is to join. */
  readonly members: readonly string[];
  readonly sdp: CallDescription;
}

export interface CallAnswer extends Signal<"call-answer"> {
  readonly pcid: string;
  readonly sdp: CallDescription;
}

/** `ice`: null after the last candidate. */
export interface CallIce extends Signal<"call-ice"> {
  readonly pcid: string;
  readonly ice: RTCIceCandidateInit | null;
}

export interface CallHangup extends Signal<"call-hangup"> {
  readonly pcid?: string;
  readonly reason?: string;
}

export interface CallBusy extends Signal<"call-busy"> {
  readonly pcid?: string;
}

export type CallSignal = CallOffer | CallAnswer | CallIce | CallHangup | CallBusy;

/** What is said, before it is known in which call and by whom. */
export type UnsentSignal<Said = CallSignal> = Said extends CallSignal
  ? Omit<Said, "v" | "cid" | "from" | "name">
  : never;

export interface CallDescription {
  readonly type: RTCSdpType;
  readonly sdp: string;
}

/** Takes a signal to a member, by whatever way the call has. Fails when it cannot be sent. */
export type SendSignal = (to: string, signal: CallSignal) => Promise<void>;

const MEMBER = /^[0-9a-f]{12}$/;
const CONNECTION_ID = /^[\w.-]{20,140}$/;
const REASON = /^[a-z-]{1,40}$/;
const MEMBERS_MAX = 16;
/** What a frame of the crew holds. */
const SDP_MAX = 12_000;
const CANDIDATE_MAX = 1000;

export const isMemberId = (value: unknown): value is string => typeof value === "string" && MEMBER.test(value);

/** Another one each time: a second try is none of the first. */
export function newConnectionId(callId: string, selfId: string): string {
  return `${callId}.${selfId}.${crypto.randomUUID().slice(0, 8)}`;
}

export const signalOf = (callId: string, selfName: string, signal: UnsentSignal): CallSignal =>
  ({ ...signal, v: 1, cid: callId, ...(signal.t !== "call-ice" && { name: selfName }) }) as CallSignal;

/** `pcid`: null before there was a connection. */
export const hangupOf = (reason: string, pcid: string | null): UnsentSignal<CallHangup> => ({
  t: "call-hangup",
  reason,
  ...(pcid !== null && { pcid }),
});

const isConnectionId = (value: unknown) => typeof value === "string" && CONNECTION_ID.test(value);

const isMemberList = (value: unknown): boolean =>
  Array.isArray(value) && value.length <= MEMBERS_MAX && value.every(isMemberId);

const isDescription = (value: unknown, type: RTCSdpType): boolean =>
  isRecord(value) && value.type === type && typeof value.sdp === "string" && value.sdp.length <= SDP_MAX;

function isCandidate(value: unknown): boolean {
  if (value === null) return true;
  if (!isRecord(value) || (asText(value.candidate)?.length ?? CANDIDATE_MAX) >= CANDIDATE_MAX) return false;
  const { sdpMid = null, sdpMLineIndex = null, usernameFragment = null } = value;
  const isText = (text: unknown) => text === null || (typeof text === "string" && text.length < CANDIDATE_MAX);
  return isText(sdpMid) && isText(usernameFragment) && (sdpMLineIndex === null || Number.isInteger(sdpMLineIndex));
}

const maybe = (value: unknown, is: (value: unknown) => boolean): boolean => value === undefined || is(value);

const FORMS: { readonly [Kind in CallSignal["t"]]: (signal: JsonRecord) => boolean } = {
  "call-offer": ({ pcid, members, sdp }) =>
    isConnectionId(pcid) && isMemberList(members) && isDescription(sdp, "offer"),
  "call-answer": ({ pcid, sdp }) => isConnectionId(pcid) && isDescription(sdp, "answer"),
  "call-ice": ({ pcid, ice }) => isConnectionId(pcid) && isCandidate(ice),
  "call-hangup": ({ pcid, reason }) =>
    maybe(pcid, isConnectionId) && maybe(reason, (text) => typeof text === "string" && REASON.test(text)),
  "call-busy": ({ pcid }) => maybe(pcid, isConnectionId),
};

/** Every way runs it on what comes in. */
export function isCallSignal(value: unknown): value is CallSignal {
  if (!isRecord(value) || value.v !== 1 || typeof value.cid !== "string" || !CALL_ID.test(value.cid)) return false;
  const { t } = value;
  return typeof t === "string" && Object.hasOwn(FORMS, t) && FORMS[t as CallSignal["t"]](value);
}
