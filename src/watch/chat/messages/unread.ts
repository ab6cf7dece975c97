// Which messages are unread here, and what makes them read: this device, another one of the account, or the server.
import type { CrewStepContext } from "../../context.ts";
import type { ChatState, Unread } from "../chatState.ts";

const UNREAD_MAX = 2000;
const EARLY_MAX = 2000;

type Requests = Pick<CrewStepContext, "request">;

export const isUnread = ({ unread }: ChatState, thread: string, id: string): boolean =>
  unread.get(thread)?.has(id) === true;

export function becomeUnread(chat: ChatState, c: Requests, thread: string, id: string, times: Unread): void {
  const rows = chat.unread.get(thread) ?? new Map<string, Unread>();
  if (rows.has(id)) return;
  chat.unread.set(thread, rows.set(id, times));
  chat.unreadCount += 1;
  while (chat.unreadCount > UNREAD_MAX) dropOldest(chat, c);
  changed(chat);
}

/** Nobody misses the oldest of two thousand. */
function dropOldest(chat: ChatState, c: Requests): void {
  let oldest: { readonly thread: string; readonly id: string; readonly sent: number } | null = null;
  for (const [thread, rows] of chat.unread) {
    for (const [id, { sent }] of rows) {
      if (oldest === null || sent < oldest.sent) oldest = { thread, id, sent };
      break;
    }
  }
  if (oldest) becomeRead(chat, c, oldest.thread, oldest.id);
}

/** The notification of a thread goes with its last unread message. */
export function becomeRead(chat: ChatState, c: Requests, thread: string, id: string): void {
  const rows = chat.unread.get(thread);
  if (!rows?.delete(id)) return;
  chat.unreadCount -= 1;
  if (rows.size === 0) {
    chat.unread.delete(thread);
    chat.nameWaits.delete(thread);
    c.request({ kind: "notify-clear", key: thread });
  }
  changed(chat);
}

function changed(chat: ChatState): void {
  chat.unreadDirty = true;
  chat.device.dirty = true;
}

/** It has not come yet, and will not be unread when it does. */
export function readEarly(chat: ChatState, id: string): void {
  const { early, store } = chat;
  early.delete(id);
  early.add(id);
  for (const oldest of early) {
    if (early.size <= EARLY_MAX) break;
    early.delete(oldest);
  }
  store.set("early", [...early]);
}

/** Whether it was, and then it is forgotten. */
export function takeEarly({ early, store }: ChatState, id: string): boolean {
  if (!early.delete(id)) return false;
  store.set("early", [...early]);
  return true;
}

/** The server knows the thread as read up to then. Marks go forward alone. */
export function moveMark(chat: ChatState, c: Requests, thread: string, toMs: number): void {
  const { marks, store, unread } = chat;
  if (toMs <= (marks.get(thread) ?? Number.NEGATIVE_INFINITY)) return;
  marks.set(thread, toMs);
  store.set("marks", Object.fromEntries(marks));
  for (const [id, { created }] of unread.get(thread) ?? []) {
    if (created !== null && created <= toMs) becomeRead(chat, c, thread, id);
  }
}

export const isUnderMark = ({ marks }: ChatState, thread: string, created: number | null | undefined): boolean =>
  created != null && created <= (marks.get(thread) ?? Number.NEGATIVE_INFINITY);
