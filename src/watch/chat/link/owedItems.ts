// What the crew's devices have not acknowledged: each item goes again while its device is heard.
import type { CrewStepContext } from "../../context.ts";
import { type ChatItem, chatItem } from "../chatItem.ts";
import type { ChatState, OwedItem } from "../chatState.ts";
import { isCrewThread, peersOf } from "../chatThreads.ts";
import { setReadItems } from "../messages/readItems.ts";
import { maybeRelease } from "../messages/releaseRule.ts";
import { lineItem } from "./lineItem.ts";

/** The first waits, and every later one. */
const RESEND_MS = [300, 700, 1500, 2500] as const;
const ROUND_MS = 5000;
/** Items to one device at a time. */
const ROUND_MAX = 20;

type OwedName = Pick<OwedItem, "kind" | "id">;

const keyOf = ({ kind, id }: OwedName) => `${kind}:${id}`;

/** `sent`: how often it went just now, once or not at all. */
export function owe(chat: ChatState, c: CrewStepContext, to: string, name: OwedName, sent: 0 | 1): void {
  const items = chat.owed.get(to) ?? new Map<string, OwedItem>();
  const before = items.get(keyOf(name))?.sent ?? 0;
  items.set(keyOf(name), { ...name, sent: Math.max(before, sent), nextM: sent === 0 ? c.m : c.m + RESEND_MS[0] });
  chat.owed.set(to, items);
}

export function forgetOwed({ owed }: ChatState, to: string, kind: OwedName["kind"], id: string): void {
  owed.get(to)?.delete(keyOf({ kind, id }));
}

export function sendAgain(chat: ChatState, c: CrewStepContext): void {
  for (const [to, items] of chat.owed) {
    if (items.size === 0) chat.owed.delete(to);
    else if (chat.heard.has(to)) sendDue(chat, c, to, items);
    else for (const [key, item] of items) if (item.nextM !== null) items.set(key, { ...item, nextM: null });
  }
}

function sendDue(chat: ChatState, c: CrewStepContext, to: string, items: Map<string, OwedItem>): void {
  const due = [...items].filter(([, { nextM }]) => nextM === null || nextM <= c.m);
  const sent: ChatItem[] = [];
  due.forEach(([key, item], place) => {
    if (place >= ROUND_MAX) {
      items.set(key, { ...item, nextM: c.m + ROUND_MS });
      return;
    }
    const made = item.kind === "read" ? readItem(chat, item.id) : messageItem(chat, c, item.id);
    if (made) {
      sent.push(made);
      items.set(key, { ...item, sent: item.sent + 1, nextM: c.m + (RESEND_MS[item.sent] ?? ROUND_MS) });
    } else items.delete(key);
  });
  if (sent.length > 0) chat.outbox.push({ items: sent, to });
}

function readItem({ readItems }: ChatState, id: string): ChatItem | null {
  const item = readItems.find(({ i }) => i === id);
  return item ? chatItem("chat-read", { id, ids: item.ids }) : null;
}

function messageItem(chat: ChatState, c: CrewStepContext, id: string): ChatItem | null {
  const entry = chat.store.live.get(id);
  if (!entry) return null;
  if (isCrewThread(entry.h)) return lineItem(chat, c, entry, false);
  const record = entry.m ? chat.store.record(c, id) : null;
  return record && chatItem("chat-dm", { id, h: entry.h, t: entry.s, b: record.b });
}

/** A device has kept the message or the read item of that id. `isOwn`: it is a device of this account. */
export function acknowledged(chat: ChatState, c: CrewStepContext, from: string, id: string, isOwn: boolean): void {
  forgetOwed(chat, from, "msg", id);
  forgetOwed(chat, from, "read", id);
  const entry = chat.store.live.get(id);
  if (entry) {
    const { o, m, a, h } = entry;
    const wasOwed = o?.includes(from) === true;
    const others = o?.filter((one) => one !== from) ?? [];
    if (others.length > 0) entry.o = others;
    else delete entry.o;
    // That another device of one's own has a direct message does not mean that it arrived.
    const arrived = m !== undefined && a === undefined && !(isOwn && peersOf(h));
    if (arrived) {
      entry.a = 1;
      delete entry.w;
      chat.device.dirty = true;
    }
    if (wasOwed || arrived) chat.store.touch(entry);
    maybeRelease(chat, c, entry);
  }
  if (chat.readItems.some(({ i, o }) => i === id && o.includes(from))) {
    const items = chat.readItems.map((item) =>
      item.i === id ? { ...item, o: item.o.filter((one) => one !== from) } : item,
    );
    setReadItems(
      chat,
      items.filter(({ o }) => o.length > 0),
    );
  }
}
