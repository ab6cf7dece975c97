// Keeps a message that came, from whatever side, and takes over the times that the server gave one.
import { keepRecent } from "../../../keepRecent.ts";
import type { CrewStepContext } from "../../context.ts";
import type { ChatState } from "../chatState.ts";
import { peersOf } from "../chatThreads.ts";
import type { ChatEntry } from "../store/chatEntry.ts";
import { maybeRelease } from "./releaseRule.ts";
import { setLeft } from "./repliesLeft.ts";
import { becomeRead, becomeUnread, isUnderMark, isUnread, takeEarly } from "./unread.ts";
import { noteWritten } from "./writtenThreads.ts";

/** A reply lifts the limit on messages for so long. */
const REPLY_LIFTS_MS = 90 * 86_400_000;
const STAMPS_KEPT = 500;

export interface ReceivedMessage {
  readonly id: string;
  readonly thread: string;
  /** An account; null: it exists no more. */
  readonly sender: string | null;
  readonly body: string;
  readonly sent: number;
  /** When the server stored it. */
  readonly created?: number | null;
  /** This device puts it on the server. */
  readonly put?: boolean;
  /** History is never unread, and the first messages that a new device fetches are notified to nobody. */
  readonly from: "link" | "server" | "quiet-server" | "history";
}

/** False: the store did not take it, or has it. */
export function keepMessage(chat: ChatState, c: CrewStepContext, message: ReceivedMessage): boolean {
  const { id, thread, sender, body, sent, created, put, from } = message;
  const isMine = sender === chat.account;
  const isDirect = peersOf(thread) !== null;
  const entry: ChatEntry = { i: id, h: thread, s: sent, p: 1 };
  if (created != null) entry.c = created;
  if (put) entry.u = 1;
  if (isMine) entry.m = 1;
  // Whoever gave it to this device has it.
  if (isMine && from === "link" && !isDirect) entry.a = 1;
  if (from === "link" && isDirect) entry.l = 1;
  if (!chat.store.add(c, entry, { f: sender, b: body })) return false;
  owePage(chat, id);
  if (isDirect && isMine) noteWritten(chat, thread);
  else if (isDirect && c.t - sent <= REPLY_LIFTS_MS) setLeft(chat, thread, null);
  if (isMine || from === "history" || takeEarly(chat, id) || isUnderMark(chat, thread, created)) return true;
  becomeUnread(chat, c, thread, id, { created: created ?? null, sent });
  if (from === "quiet-server") return true;
  const news = { sender, body };
  const became = chat.became.get(thread);
  if (became) became.push(news);
  else chat.became.set(thread, [news]);
  return true;
}

export function owePage(chat: ChatState, id: string): void {
  chat.pageOwed.set(id, null);
  chat.device.dirty = true;
}

/** The server has the message, and its times count for everybody. */
export function adoptTimes(chat: ChatState, c: CrewStepContext, entry: ChatEntry, sent: number, created: number): void {
  const { i: id, h: thread } = entry;
  if (entry.s !== sent) {
    entry.s = sent;
    if (!entry.p) keepRecent(chat.stamps, id, sent, STAMPS_KEPT);
  }
  entry.c = created;
  delete entry.u;
  delete entry.l;
  chat.putRetries.delete(id);
  chat.prepared.delete(id);
  chat.store.touch(entry);
  if (isUnread(chat, thread, id)) {
    chat.unread.get(thread)?.set(id, { created, sent });
    chat.unreadDirty = true;
    if (isUnderMark(chat, thread, created)) becomeRead(chat, c, thread, id);
  }
  chat.device.dirty = true;
  maybeRelease(chat, c, entry);
}
