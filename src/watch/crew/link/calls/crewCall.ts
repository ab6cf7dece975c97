// One call with other devices of the crew, from its first ring to its end. At most one is on.
import { t } from "../../../../i18n/index.ts";
import { CALL_ID_RANDOM, callIdAt } from "../../../calls/callIdentity.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CallPeerView, CallView, MediaSignal } from "../../crewView.ts";
import { memberName, memberOf } from "../../document/crewRoles.ts";
import { Seen } from "../../seen.ts";
import { crewOf, type Link, others } from "../linkState.ts";
import { refuse } from "../notices.ts";
import { CallDelivery, messageKey } from "./callDelivery.ts";
import { type CallEnvelope, type CallMessage, readEnvelope } from "./callEnvelope.ts";

/** How long a call rings. */
const RING_MS = 60_000;
/** A page that was loaded anew, and its core with it, knows of no ring until it hears the next. */
const RING_AGAIN_MS = 5000;
/** How long an ended call is shown. */
const KEEP_ENDED_MS = 10_000;
const ENDED_KEPT = 256;
const MEDIA_KEPT = 64;
const CALL_CAP = "call-core";

export interface CallFields {
  call: CrewCall | null;
  /** What rings on this device's screen. */
  ring: Ring | null;
  readonly delivery: CallDelivery;
  /** Calls that ended here, or that a member said ended: a late ring of one does not ring. */
  readonly callsEnded: Seen;
}

export interface CrewCall extends CallView {
  /** Monotonic ms; null: it does not ring, or has not ended. */
  readonly ringUntilM: number | null;
  /** When the caller rings once more. */
  readonly ringAgainM: number | null;
  readonly keepUntilM: number | null;
}

interface Ring {
  readonly id: string;
  readonly untilM: number;
}

export const newCallFields = (): CallFields => ({
  ...{ call: null, ring: null },
  delivery: new CallDelivery(),
  callsEnded: new Seen(ENDED_KEPT),
});

export type CallLink = Link & CallFields;

type PeerState = CallPeerView["state"];

/** Such a member takes no further part. */
const GONE: ReadonlySet<PeerState> = new Set(["left", "busy", "no-answer", "failed"]);

export const isGone = ({ state }: CallPeerView): boolean => GONE.has(state);

/** The call while it goes on. */
export const callOn = ({ call }: CallFields): CrewCall | null => (call && call.phase !== "ended" ? call : null);

const isIn = (call: CrewCall, member: string): boolean => call.peers.some(({ id }) => id === member);

export function change(link: CallLink, call: CrewCall, changes: Partial<CrewCall>): CrewCall {
  const changed = { ...call, ...changes };
  link.call = changed;
  link.viewDirty = true;
  return changed;
}

export const withPeers = (
  { peers }: CrewCall,
  state: PeerState,
  isMeant: (peer: CallPeerView) => boolean,
): Pick<CrewCall, "peers"> => ({ peers: peers.map((peer) => (isMeant(peer) ? { ...peer, state } : peer)) });

const setPeer = (link: CallLink, call: CrewCall, member: string, state: PeerState): CrewCall =>
  change(
    link,
    call,
    withPeers(call, state, ({ id }) => id === member),
  );

const nameOf = ({ replica }: Link, member: string): string =>
  (replica && memberName(replica.doc, member)) || t("core.source.crew");

// ---- what is done here

export function callStart(link: CallLink, c: CrewStepContext, members: readonly string[]): void {
  const doc = crewOf(link)?.doc;
  const targets = others(link).filter((id) => members.includes(id));
  if (!doc || callOn(link) || targets.length === 0) {
    const why = doc ? (callOn(link) ? "callBusy" : "callNobody") : "callNoCrew";
    refuse(link, c, "crew.call-start", t(`crewCore.refuse.${why}`));
    return;
  }
  const { selfId, self } = link.vault;
  const call = newCall(link, c, {
    ...{ id: callIdAt(selfId, c.t, c.rand(CALL_ID_RANDOM)), role: "caller", from: selfId, fromName: self.name },
    members: [selfId, ...targets],
  });
  const caps = targets.map((id) => ({ id, caps: memberOf(doc, id)?.caps?.v }));
  const older = caps.find((target) => target.caps && !target.caps.includes(CALL_CAP));
  if (older || caps.some((target) => !target.caps)) {
    const updateRequired = older ? { id: older.id, name: nameOf(link, older.id) } : null;
    endCall(link, c, change(link, call, { updateRequired }), older ? "update-required" : "not-ready", false);
    return;
  }
  ring(link, c, call, targets);
}

function ring(link: CallLink, c: CrewStepContext, { id, members }: CrewCall, targets: readonly string[]): void {
  const { name } = link.vault.self;
  for (const to of targets) link.delivery.send(link, c, to, id, { t: "ring", members, name });
}

/** To whom it rings already. One who is not heard for a while is not given up for it. */
export function ringAgain(link: CallLink, c: CrewStepContext, call: CrewCall): void {
  link.call = { ...call, ringAgainM: c.m + RING_AGAIN_MS };
  const rung = call.peers.filter(({ state }) => state === "ringing").map(({ id }) => id);
  link.delivery.drop(({ to, envelope }) => envelope.m.t === "ring" && rung.includes(to));
  ring(link, c, call, rung);
}

type NewCall = Pick<CallView, "id" | "role" | "from" | "fromName" | "members">;

function newCall(link: CallLink, { m }: CrewStepContext, call: NewCall): CrewCall {
  const peers = [...new Set(call.members)]
    .filter((id) => id !== link.vault.selfId)
    .map((id) => ({ id, name: nameOf(link, id), state: "invited" }) as const);
  const open = { startedAt: null, endedReason: null, updateRequired: null, media: [], makeOffer: false } as const;
  const ringAgainM = call.role === "caller" ? m + RING_AGAIN_MS : null;
  const times = { ringUntilM: m + RING_MS, ringAgainM, keepUntilM: null };
  return change(link, { ...call, phase: "dialing", peers, ...open, ...times }, {});
}

export function callAnswer(link: CallLink, c: CrewStepContext, id: string): void {
  const { call } = link;
  if (call?.id !== id || call.phase !== "ringing" || call.role !== "callee") return;
  const rung = siblingRings(link, call, link.vault.selfId);
  const siblings = withPeers(call, "no-answer", ({ id }) => rung.includes(id));
  change(link, call, { phase: "answered", startedAt: c.t, ringUntilM: null, ...siblings });
  stopRing(link, c);
  link.delivery.send(link, c, call.from, id, { t: "answered" });
}

/** By this device's user, or because nobody answered. A callee's end concerns the caller alone. */
export function callEndHere(link: CallLink, c: CrewStepContext, reason: string, id: string | null = null): void {
  const call = callOn(link);
  if (!call || (id !== null && id !== call.id)) return;
  const isCallee = call.role === "callee";
  if (isCallee) link.delivery.send(link, c, call.from, call.id, { t: "end", reason });
  endCall(link, c, call, reason, !isCallee);
}

/** `isTold`: every member of the call is. */
export function endCall(link: CallLink, c: CrewStepContext, call: CrewCall, reason: string, isTold: boolean): void {
  link.callsEnded.fresh(call.id);
  const times = { ringUntilM: null, keepUntilM: c.m + KEEP_ENDED_MS };
  change(link, call, { phase: "ended", endedReason: reason, makeOffer: false, ...times });
  stopRing(link, c);
  dropMessages(link, call.id);
  if (!isTold) return;
  for (const { id } of call.peers) link.delivery.send(link, c, id, call.id, { t: "end", reason });
}

/** That a call has ended is still told to whom it was not. */
const dropMessages = ({ delivery }: CallFields, id: string): void =>
  delivery.drop(({ envelope }) => envelope.id === id && envelope.m.t !== "end");

export function clearEnded(link: CallLink, c: CrewStepContext, id: string | null = null): void {
  const { call } = link;
  if (call?.phase !== "ended" || (id !== null && id !== call.id)) return;
  dropMessages(link, call.id);
  link.call = null;
  link.viewDirty = true;
  stopRing(link, c);
}

export function stopRing(link: CallLink, c: CrewStepContext): void {
  if (!link.ring) return;
  link.ring = null;
  link.viewDirty = true;
  c.request({ kind: "ring", call: null });
}

export function callMedia(link: CallLink, c: CrewStepContext, id: string, to: string, media: MediaSignal): void {
  const call = callOn(link);
  if (call?.id === id && isIn(call, to)) link.delivery.send(link, c, to, id, { t: "media", media });
}

export function callMediaSeen(link: CallLink, ids: readonly string[]): void {
  const { call } = link;
  if (call) change(link, call, { media: call.media.filter(({ id }) => !ids.includes(id)) });
}

// ---- what comes from members

export function callFrame(link: CallLink, c: CrewStepContext, from: string, value: unknown): void {
  const envelope = readEnvelope(value);
  if (!envelope) return;
  const { id, seq, m } = envelope;
  if (m.t === "ack") {
    const message = link.delivery.acknowledged(from, id, m.ack);
    if (!message) return;
    link.transport.reached(c, from);
    if (message.envelope.m.t === "ring") ringHeard(link, c, from, id);
    return;
  }
  link.delivery.send(link, c, from, id, { t: "ack", ack: seq });
  if (link.delivery.isNew(from, envelope)) take(link, c, from, envelope);
}

/** The member has the ring, and may show it from now on. */
function ringHeard(link: CallLink, c: CrewStepContext, from: string, id: string): void {
  const call = callOn(link);
  if (call?.id !== id) return;
  const { state } = call.peers.find((peer) => peer.id === from) ?? {};
  if (state !== "invited" && state !== "ringing") return;
  if (state === "invited") {
    const rung = setPeer(link, call, from, "ringing");
    if (rung.phase === "dialing") change(link, rung, { phase: "ringing" });
  }
  link.delivery.send(link, c, from, id, { t: "ringing", name: link.vault.self.name });
}

function take(link: CallLink, c: CrewStepContext, from: string, { id, seq, m }: CallEnvelope): void {
  if (m.t === "ring") {
    takeRing(link, c, from, id, m);
    return;
  }
  if (m.t === "end") link.callsEnded.fresh(id);
  const call = callOn(link);
  // The page was loaded anew while it called, and its call is gone.
  if (m.t === "answered" && link.call?.id !== id && !link.callsEnded.has(id))
    link.delivery.send(link, c, from, id, { t: "end", reason: "hangup" });
  if (call?.id !== id || !isIn(call, from)) return;
  switch (m.t) {
    case "ringing":
      if (call.role === "callee" && call.phase === "dialing") showRing(link, c, call, from, m.name);
      break;
    case "answered":
      takeAnswer(link, c, call, from);
      break;
    case "busy":
      leftBy(link, c, setPeer(link, call, from, "busy"), "busy", false);
      break;
    case "end": {
      const state = m.reason === "busy" || m.reason === "no-answer" ? m.reason : "left";
      leftBy(link, c, setPeer(link, call, from, state), m.reason, call.role === "callee" && call.from === from);
      break;
    }
    case "media": {
      const signal = { id: messageKey(from, id, seq), from, media: m.media };
      change(link, call, { media: [...call.media, signal].slice(-MEDIA_KEPT) });
      break;
    }
  }
}

/** Somebody takes no further part. The call ends with its caller, and with the last of the others. */
export function leftBy(link: CallLink, c: CrewStepContext, call: CrewCall, reason: string, isCaller: boolean): void {
  if (isCaller || call.peers.every(isGone)) endCall(link, c, call, reason, false);
}

type RingMessage = Extract<CallMessage, { readonly t: "ring" }>;

function takeRing(link: CallLink, c: CrewStepContext, from: string, id: string, { members, name }: RingMessage): void {
  if (link.callsEnded.has(id)) return;
  if (!members.includes(link.vault.selfId)) {
    link.delivery.send(link, c, from, id, { t: "end", reason: "unreachable" });
    return;
  }
  const on = callOn(link);
  if (on && on.id !== id) {
    // Those who call each other at the same moment all keep the same one of their calls. No other ring ends one.
    const isCrossing = on.peers.every((peer) => (peer.id === from ? !isGone(peer) : peer.state !== "answered"));
    if (id > on.id || !isIn(on, from) || !isCrossing) {
      link.delivery.send(link, c, from, id, { t: "busy" });
      return;
    }
    endCall(link, c, on, "busy", false);
  }
  const fromName = name?.trim() || nameOf(link, from);
  const { call } = link;
  if (call?.id !== id) newCall(link, c, { id, role: "callee", from, fromName, members });
  else if (call.role === "callee") change(link, call, { from, fromName });
}

function showRing(link: CallLink, c: CrewStepContext, call: CrewCall, from: string, name: string | null): void {
  const fromName = name?.trim() || call.fromName;
  const rung = withPeers(call, "ringing", (peer) => peer.id === from);
  change(link, call, { phase: "ringing", from, fromName, ...rung });
  link.ring = { id: call.id, untilM: c.m + RING_MS };
  c.request({ kind: "ring", call: { id: call.id, from, name: fromName } });
}

function takeAnswer(link: CallLink, c: CrewStepContext, call: CrewCall, from: string): void {
  if (call.peers.some((peer) => peer.id === from && isGone(peer))) return;
  const answered = change(link, call, {
    ...withPeers(call, "answered", ({ id }) => id === from),
    // The others still ring, and may never say that they stopped.
    ...{ phase: "answered", startedAt: call.startedAt ?? c.t, makeOffer: call.role === "caller" },
  });
  if (call.role === "caller") endRings(link, c, answered, siblingRings(link, answered, from), "decline");
}

/** A call to one person rings on all of that person's devices, until one answers: those that rang in vain. */
function siblingRings({ replica }: CallLink, { peers, from }: CrewCall, answeredBy: string): readonly string[] {
  const accountOf = (id: string) => (replica && memberOf(replica.doc, id)?.account?.v) ?? null;
  const account = accountOf(answeredBy);
  const called = peers.filter(({ id }) => id !== from);
  if (account === null || called.some(({ id }) => accountOf(id) !== account)) return [];
  return called.filter(({ state }) => state === "invited" || state === "ringing").map(({ id }) => id);
}

/** Answers the call without them. */
export function endRings(
  link: CallLink,
  c: CrewStepContext,
  call: CrewCall,
  rung: readonly string[],
  reason: string,
): CrewCall {
  if (rung.length === 0) return call;
  link.delivery.drop(({ to, envelope }) => envelope.id === call.id && rung.includes(to));
  for (const id of rung) link.delivery.send(link, c, id, call.id, { t: "end", reason });
  return change(
    link,
    call,
    withPeers(call, "no-answer", ({ id }) => rung.includes(id)),
  );
}

// ---- what is shown

/** A ring of which the caller does not know yet that it was heard is not shown. */
export function callView({ call }: CallFields): CallView | null {
  if (!call || (call.role === "callee" && call.phase === "dialing")) return null;
  const { ringUntilM, ringAgainM, keepUntilM, ...view } = call;
  return view;
}
