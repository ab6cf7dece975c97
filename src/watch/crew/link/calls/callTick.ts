// When a ring, a message or a silent member of a call is given up.
import type { CrewStepContext } from "../../../context.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { QUIET_FRESH_MS } from "../../transport/hearing.ts";
import { crewOf } from "../linkState.ts";
import { CALL_RETRY_MS, type PendingMessage } from "./callDelivery.ts";
import {
  type CallLink,
  callEndHere,
  callOn,
  change,
  clearEnded,
  endCall,
  endRings,
  isGone,
  leftBy,
  ringAgain,
  stopRing,
  withPeers,
} from "./crewCall.ts";

/** A ring that was not acknowledged may be given up then, if its member cannot be heard. */
const RING_ACK_MS = 8000;
/** Any message is given up then. */
const PENDING_MAX_MS = 30_000;
/** That a call ended is told until whoever did not hear it must have found the silence, or they would talk to nobody. */
const END_MAX_MS = QUIET_FRESH_MS + PENDING_MAX_MS;
/** A member of an answered call that was not heard for so long has gone. */
const PEER_QUIET_MS = 30_000;
const ANSWERED_EVERY_MS = 1000;

export function callTick(link: CallLink, c: CrewStepContext): void {
  if (link.ring && c.m >= link.ring.untilM) stopRing(link, c);
  for (const message of link.delivery.waiting) tickMessage(link, c, message);
  tickRinging(link, c);
  tickGone(link, c);
  tickAnswered(link, c);
  if (link.call?.keepUntilM != null && c.m >= link.call.keepUntilM) clearEnded(link, c);
}

function tickMessage(link: CallLink, c: CrewStepContext, message: PendingMessage): void {
  const { to, envelope } = message;
  const isEnd = envelope.m.t === "end";
  const isOn = callOn(link)?.id === envelope.id;
  if (c.m >= givenUpM(message)) {
    giveUp(link, message);
    if (!isEnd && isOn) failed(link, c, to, "unreachable", isGone);
  } else if (!isEnd && !isOn) {
    giveUp(link, message);
  } else if (envelope.m.t === "ring" && isUnheard(link, c, message)) {
    giveUp(link, message);
    failed(link, c, to, "no-link", ({ state }) => state !== "ringing" && state !== "answered");
  } else {
    link.delivery.again(link, c, message);
  }
}

const givenUpM = ({ envelope, firstM }: PendingMessage): number =>
  firstM + (envelope.m.t === "end" ? END_MAX_MS : PENDING_MAX_MS);

const giveUp = ({ delivery }: CallLink, message: PendingMessage): void => delivery.drop((other) => other === message);

/** It was sent often enough, and nothing at all came from the member since. */
function isUnheard(link: CallLink, c: CrewStepContext, { to, firstM, wait }: PendingMessage): boolean {
  const sinceMs = c.m - firstM;
  if (sinceMs < RING_ACK_MS || wait < CALL_RETRY_MS.length - 1) return false;
  const { live, quietMs } = link.transport.link(c, to, true);
  return !live && (quietMs === null || quietMs > sinceMs);
}

/** `isOut`: whether a member counts no more. When none is left, the call ends for everybody. */
function failed(link: CallLink, c: CrewStepContext, member: string, reason: string, isOut: typeof isGone): void {
  const on = callOn(link);
  if (!on) return;
  const call = change(
    link,
    on,
    withPeers(on, "failed", ({ id }) => id === member),
  );
  if (call.peers.every(isOut)) endCall(link, c, call, reason, true);
}

function tickRinging(link: CallLink, c: CrewStepContext): void {
  const call = callOn(link);
  if (!call || call.ringUntilM === null) return;
  if (c.m < call.ringUntilM) {
    if (call.ringAgainM !== null && c.m >= call.ringAgainM) ringAgain(link, c, call);
    return;
  }
  if (call.phase === "answered") {
    const rung = call.peers.filter(({ state }) => state === "invited" || state === "ringing").map(({ id }) => id);
    leftBy(link, c, endRings(link, c, change(link, call, { ringUntilM: null }), rung, "no-answer"), "no-answer", false);
    return;
  }
  // The caller never said that it knows of the ring: it has given up by itself.
  if (call.role === "callee" && call.phase === "dialing") endCall(link, c, call, "no-answer", false);
  else callEndHere(link, c, "no-answer");
}

/** Nothing comes from who left the crew or was removed, not even that they fell silent: the microphone would stay open. */
function tickGone(link: CallLink, c: CrewStepContext): void {
  const call = callOn(link);
  const doc = crewOf(link)?.doc;
  const isAboard = (id: string) => !doc || (memberOf(doc, id)?.status.v ?? "active") === "active";
  const gone = call ? call.peers.filter((peer) => !isGone(peer) && !isAboard(peer.id)) : [];
  if (!call || gone.length === 0) return;
  const left = withPeers(call, "left", (peer) => gone.includes(peer));
  const isCaller = gone.some(({ id }) => id === call.from);
  leftBy(link, c, change(link, call, left), "hangup", isCaller);
}

function tickAnswered(link: CallLink, c: CrewStepContext): void {
  const call = callOn(link);
  if (call?.phase !== "answered") return;
  const silent = call.peers.filter((peer) => {
    const { quietMs } = link.transport.link(c, peer.id);
    const limitMs = link.onGrid(peer.id) ? Math.max(PEER_QUIET_MS, QUIET_FRESH_MS) : PEER_QUIET_MS;
    return !isGone(peer) && quietMs !== null && quietMs >= limitMs;
  });
  if (silent.length === 0) return;
  const left = change(
    link,
    call,
    withPeers(call, "failed", (peer) => silent.includes(peer)),
  );
  const isCallerGone = call.role === "callee" && silent.some(({ id }) => id === call.from);
  if (isCallerGone || left.peers.every(isGone)) endCall(link, c, left, "unreachable", true);
}

export function callDue({ ring, call, delivery, lastM }: CallLink): readonly (number | null)[] {
  const messages = delivery.waiting.flatMap((message) => [
    message.nextM,
    givenUpM(message),
    message.envelope.m.t === "ring" ? message.firstM + RING_ACK_MS : null,
  ]);
  const answered = call?.phase === "answered" ? lastM + ANSWERED_EVERY_MS : null;
  const again = call?.ringUntilM == null ? null : call.ringAgainM;
  return [ring?.untilM ?? null, call?.ringUntilM ?? null, again, call?.keepUntilM ?? null, answered, ...messages];
}
