// What an item of another device of the crew does here.
import { asText, isRecord, type JsonRecord, listOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import { bodyOk } from "../chatBody.ts";
import type { ChatMember } from "../chatFacts.ts";
import type { ChatItem } from "../chatItem.ts";
import type { ChatState } from "../chatState.ts";
import { crewThread, isUuid, peersOf } from "../chatThreads.ts";
import { adoptTimes, keepMessage, type ReceivedMessage } from "../messages/keepMessage.ts";
import { becomeRead, readEarly } from "../messages/unread.ts";
import { answerHave, askOn } from "./catchUp.ts";
import { acknowledged } from "./owedItems.ts";

const ACKS_MAX = 1000;
const READS_MAX = 50;
/** The year 10000: a line from then on could never be put on the server, nor any behind it. */
const TIMES_END_MS = Date.UTC(10_000, 0);

const isTime = (value: unknown): value is number => isFiniteNumber(value) && value >= 0 && value < TIMES_END_MS;
const timeOrNull = (value: unknown): number | null => (isTime(value) ? value : null);

interface Heard {
  readonly from: string;
  /** Null: the crew's record does not have it yet. */
  readonly member: ChatMember | null;
  readonly body: JsonRecord;
}

/**
 * The member is looked up by the sending device's id in this device's own facts. A device not
 * found there still reaches its handler, with null, and the handler decides whether that matters.
 */
export function takeChatItem(chat: ChatState, c: CrewStepContext, from: string, { kind, body }: ChatItem): void {
  if (!isRecord(body)) return;
  const member = chat.device.facts.members.find(({ id }) => id === from) ?? null;
  TAKES[kind](chat, c, { from, member, body });
}

type Take = (chat: ChatState, c: CrewStepContext, heard: Heard) => void;

const TAKES: Readonly<Record<ChatItem["kind"], Take>> = {
  chat: (chat, c, { from, member, body }) => {
    const { id, v, t, b } = body;
    const sender = member?.account;
    // The author is the account behind the device, whatever the body says. Without one nothing is
    // acknowledged, so a sender that still owes the line sends it again, and by then the record
    // may have the member.
    if (!sender) return;
    if (isUuid(v)) {
      const isKept = keepNew(chat, c, body, { thread: crewThread(v), sender, put: isOwnVessel(chat, v) }, { t, b });
      if (!isKept) return;
    }
    // Also reached when `v` is no UUID: such a line would be no better the next time.
    acknowledge(chat, from, id);
  },

  "chat-dm": (chat, c, { from, member, body }) => {
    const { id, h, t, b } = body;
    const sender = member?.account;
    const peers = typeof h === "string" ? peersOf(h) : null;
    if (!sender || !peers?.includes(sender) || !peers.includes(chat.account)) return;
    if (!keepNew(chat, c, body, { thread: String(h), sender }, { t, b })) return;
    acknowledge(chat, from, id);
  },

  "chat-old": (chat, c, { from, body }) => {
    const { id, v, t, b, s, m } = body;
    if (!isUuid(id)) return;
    const created = timeOrNull(body.c);
    // Here the author comes from `s`, and the giver need not be a known member. A line held
    // already with a readable `c` just takes over the server's times; an unreadable `t` leaves the
    // held one.
    const held = chat.store.live.get(id);
    if (held && created !== null) adoptTimes(chat, c, held, timeOrNull(t) ?? held.s, created);
    else if (isUuid(v) && (s === null || s === undefined || isUuid(s))) {
      // Without a readable `c` no server time is known, so a line of this boat is marked for this
      // device to put there.
      const put = created === null && isOwnVessel(chat, v);
      if (!keepNew(chat, c, body, { thread: crewThread(v), sender: s ?? null, created, put }, { t, b })) return;
    }
    acknowledge(chat, from, id);
    // The mark stands on the last line of a full answer. Asking on from its place brings the next
    // lines, even if this one was a duplicate; a refused line has returned above and asks for
    // nothing.
    if (m === 1 && isUuid(v)) askOn(chat, c, from, v, { s: timeOrNull(t) ?? 0, i: id });
  },

  "chat-ack": (chat, c, { from, member, body }) => {
    const isOwn = member?.account === chat.account;
    for (const id of listOf(body.ids).slice(0, ACKS_MAX)) {
      if (typeof id === "string") acknowledged(chat, c, from, id, isOwn);
    }
  },

  "chat-read": (chat, c, { from, member, body: { id, ids } }) => {
    if (!member?.account || typeof id !== "string" || !Array.isArray(ids)) return;
    // Reads by devices of this account change what is unread here. A crewmate's item is
    // acknowledged and does nothing else in this handler.
    if (member.account === chat.account) for (const one of ids.slice(0, READS_MAX)) readElsewhere(chat, c, one);
    acknowledge(chat, from, id);
  },

  "chat-stored": (chat, c, { body: { ids, t, c: created } }) => {
    const [sentTimes, createdTimes] = [listOf(t), listOf(created)];
    listOf(ids).forEach((id, place) => {
      const entry = typeof id === "string" ? chat.store.live.get(id) : undefined;
      // The three lists belong together by place: a missing or unreadable time skips that id
      // alone.
      const [sentAt, createdAt] = [sentTimes[place], createdTimes[place]];
      if (entry && isTime(sentAt) && isTime(createdAt)) {
        adoptTimes(chat, c, entry, sentAt, createdAt);
      }
    });
  },

  /** Only for this crew: who was aboard another boat keeps what her crew wrote to themselves. */
  "chat-have": (chat, c, { member, body: { v, t, id } }) => {
    if (!member?.chat || !member.account || !isUuid(v) || !isOwnVessel(chat, v)) return;
    // An unreadable time puts the asker before every line, so it gets those from its `since` on,
    // up to the answer's limit.
    answerHave(chat, c, member, { s: timeOrNull(t) ?? Number.NEGATIVE_INFINITY, i: asText(id) ?? "" });
  },
};

/** Lines of another boat are put on the server by their own authors. */
const isOwnVessel = ({ device }: ChatState, vesselId: string) => device.facts.vessel?.id === vesselId;

type Head = Pick<ReceivedMessage, "thread" | "sender" | "created" | "put">;

/** False: the store refused it, and it is to come again. What can never be taken counts as taken. */
function keepNew(
  chat: ChatState,
  c: CrewStepContext,
  { id }: JsonRecord,
  head: Head,
  { t, b }: { readonly t: unknown; readonly b: unknown },
): boolean {
  // A line known already returns true, so a repeat after a lost acknowledgement is acknowledged
  // again. This must be tested first, as keepMessage says false for a duplicate too.
  if (!isUuid(id) || !isTime(t) || !bodyOk(b) || chat.store.ids.has(id)) return true;
  return keepMessage(chat, c, { ...head, id, sent: t, body: b, from: "link" });
}

function acknowledge({ acks }: ChatState, to: string, id: unknown): void {
  if (typeof id !== "string") return;
  const ids = acks.get(to);
  if (ids) ids.push(id);
  else acks.set(to, [id]);
}

function readElsewhere(chat: ChatState, c: CrewStepContext, id: unknown): void {
  if (!isUuid(id)) return;
  // An id with no live entry may still stand among the unread rows, so these are searched too. A
  // wholly unknown id is noted by readEarly, and keepMessage then does not make it unread when it
  // comes.
  const thread = chat.store.live.get(id)?.h ?? [...chat.unread].find(([, rows]) => rows.has(id))?.[0];
  if (thread !== undefined) becomeRead(chat, c, thread, id);
  else if (!chat.store.ids.has(id)) readEarly(chat, id);
}
