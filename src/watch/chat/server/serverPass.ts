// Sends what is to be asked of the server, one request on each lane.

import type { CrewStepContext } from "../../context.ts";
import { liveToken, rpcRequest } from "../../crew/account/rpcRequest.ts";
import type { ChatState } from "../chatState.ts";
import { ANSWER_WAIT_MS, type Lane, type WorkOffer } from "./serverLane.ts";
import { getOffers, upOffers } from "./serverWork.ts";

/**
 * Overdue calls are given up first, even when the server cannot be used, or a lane would stay
 * taken by a call that no answer ends. The two lanes then send independently of each other.
 */
export function serverPass(chat: ChatState, c: CrewStepContext): void {
  const { up, get } = chat.device;
  for (const lane of [up, get]) giveUpWaiting(chat, c, lane);
  if (!isServerUsable(chat, c)) return;
  if (isFree(up, c)) send(chat, c, up, upOffers(chat, c));
  if (isFree(get, c)) send(chat, c, get, getOffers(chat, c));
}

/** When the server is to be asked, or an answer is overdue. */
export function serverDue(chat: ChatState, c: CrewStepContext): number | null {
  const { up, get } = chat.device;
  const isUsable = isServerUsable(chat, c);
  // Without a usable server there are no offers, yet an open call still gives its time, so its
  // wait can end.
  const dues = [up.due(isUsable ? upOffers(chat, c) : [], c.m), get.due(isUsable ? getOffers(chat, c) : [], c.m)];
  const first = Math.min(...dues.map((due) => due ?? Number.POSITIVE_INFINITY));
  return first === Number.POSITIVE_INFINITY ? null : first;
}

export function isServerUsable({ device }: ChatState, c: CrewStepContext): boolean {
  const { session, backend, online } = device.facts;
  // `online` stops it when it is false; null or undefined counts as online.
  return liveToken(session, c.t) !== null && backend !== null && online !== false;
}

const isFree = ({ call, nextM }: Lane, c: CrewStepContext) => call === null && c.m >= nextM;

function giveUpWaiting(chat: ChatState, c: CrewStepContext, lane: Lane): void {
  const { call } = lane;
  if (!call || c.m < call.untilM) return;
  c.log("chat", { action: "server-failed", rpc: call.ask.rpc, why: "timeout" });
  // An answer that comes later finds no call with its id and is ignored.
  lane.call = null;
  lane.fail(c.m, call.key);
  if (call.ask.rpc === "chat_since") chat.fetchWanted = true;
}

function send(chat: ChatState, c: CrewStepContext, lane: Lane, offers: readonly WorkOffer[]): void {
  const { device } = chat;
  const { backend, session } = device.facts;
  const offer = lane.choose(offers, c.m);
  const work = offer?.make();
  // An offer may turn out empty: then nothing is sent, no number is used and the lane stays free.
  if (!offer || !work || !backend) return;
  const { ask, args } = work;
  device.requests += 1;
  // One count serves both lanes, so they do not share an id.
  const id = `chat-${device.requests}`;
  lane.call = { id, key: offer.key, ask, untilM: c.m + ANSWER_WAIT_MS };
  if (ask.rpc === "chat_since") {
    // Cleared on asking, not on the answer; a failure sets it again.
    chat.fetchWanted = false;
    device.fetchedM = c.m;
  }
  c.request(rpcRequest({ backend, token: liveToken(session, c.t) }, id, ask.rpc, args));
}
