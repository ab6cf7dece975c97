// Writes a message of this account: it is kept before anything of it is sent.
import { uuidv7 } from "../../../uuidv7.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreCommand } from "../../input.ts";
import { bodyOk } from "../chatBody.ts";
import { chatItem } from "../chatItem.ts";
import type { ChatState } from "../chatState.ts";
import { chatThread, isCrewThread, isUuid } from "../chatThreads.ts";
import { owe } from "../link/owedItems.ts";
import { messageTakers } from "../link/waitedDevices.ts";
import type { ChatEntry } from "../store/chatEntry.ts";
import { owePage } from "./keepMessage.ts";
import { noteWritten } from "./writtenThreads.ts";

/** A last message dated further ahead was written by a clock that has been corrected since, or after another's wrong one. */
const STAMP_AHEAD_MS = 60_000;
/** A clock may be hours wrong. One that is days ahead is not followed. */
const FOLLOWED_MS = 86_400_000;

export function writeMessage(chat: ChatState, c: CrewStepContext, { thread, body, id: given }: CoreCommand): void {
  const { device, store, account } = chat;
  // A page that does not know whether it was taken gives it again.
  const isKnown = typeof given === "string" && store.ids.has(given);
  if (typeof thread !== "string" || !bodyOk(body) || isKnown) return;
  if (!mayWrite(chat, thread)) {
    c.log("chat", { action: "send-ignored", why: "thread" });
    return;
  }
  const sent = stamp(chat, c, thread);
  const id = isUuid(given) ? given : uuidv7(sent, c.rand);
  const takers = messageTakers(device.facts, thread);
  const entry: ChatEntry = { i: id, h: thread, s: sent, u: 1, p: 1, m: 1, ...(takers.length > 0 && { o: takers }) };
  if (!store.add(c, entry, { f: account, b: body }) || !store.flush(c)) {
    store.undo(c, id);
    store.flush(c);
    device.refusedSend = { n: (device.refusedSend?.n ?? 0) + 1, thread, code: "full" };
    device.dirty = true;
    c.log("chat", { action: "send-refused", code: "full" });
    return;
  }
  owePage(chat, id);
  const { vessel } = device.facts;
  if (vessel && isCrewThread(thread)) {
    device.port.send(c, [chatItem("chat", { id, v: vessel.id, t: sent, b: body })]);
  } else if (chatThread(thread)?.kind === "direct") {
    noteWritten(chat, thread);
    for (const to of takers) device.port.send(c, [chatItem("chat-dm", { id, h: thread, t: sent, b: body })], to);
  }
  for (const to of takers) owe(chat, c, to, { kind: "msg", id }, 1);
}

/** In this crew, in a direct thread of one's own, in a flotilla, and to a post. */
function mayWrite({ device, account }: ChatState, thread: string): boolean {
  const to = chatThread(thread);
  if (to?.kind === "crew") return to.id === device.facts.vessel?.id;
  return to?.kind === "direct" ? to.peers.includes(account) : to !== null;
}

/**
 * GPS time where it is known, and after what stands in the thread, whosever clock is wrong: an answer stands below what it
 * answers. To a crew it is also after its person came aboard, or it would be of a time when they were away. No two messages of
 * a device share one.
 */
function stamp({ device, store }: ChatState, c: CrewStepContext, thread: string): number {
  const now = c.now();
  const { s: newest } = store.newest.of(thread, now, FOLLOWED_MS);
  const before = [newest, isCrewThread(thread) ? device.facts.since : 0].filter((at) => at <= now + FOLLOWED_MS);
  const sent = Math.max(now, ...before.map((at) => at + 1));
  const isAfterLast = sent > device.lastStamp || device.lastStamp > sent + STAMP_AHEAD_MS;
  device.lastStamp = isAfterLast ? sent : device.lastStamp + 1;
  return device.lastStamp;
}
