// How far the server's messages have been read here.
import { isRecord } from "../../../json.ts";
import type { ChatState } from "../chatState.ts";
import { serverMs, timeText } from "./serverTimes.ts";

/** A new device begins so far back. */
const FRESH_BACK_MS = 30 * 86_400_000;
/** The server may date a row a little before those that were read already. */
const BACKSTEP_MS = 120_000;

const NO_ID = "00000000-0000-0000-0000-000000000000";

/** The place of a row, as the server wrote it: read to milliseconds and written again, it would skip rows. */
export interface FeedCursor {
  readonly c: string;
  readonly i: string;
  /** A new device is still fetching what it missed: nobody is notified of that. */
  readonly q?: 1;
}

export function readCursor({ store }: ChatState): FeedCursor | null {
  const stored = store.get("cur");
  if (!isRecord(stored) || typeof stored.c !== "string") return null;
  return { c: stored.c, i: typeof stored.i === "string" ? stored.i : NO_ID, ...(stored.q === 1 && { q: 1 }) };
}

export function isFeedQuiet(chat: ChatState): boolean {
  const cursor = readCursor(chat);
  return cursor === null || cursor.q === 1;
}

export const freshStart = (nowMs: number): string => timeText(nowMs - FRESH_BACK_MS);

/** Where the feed begins: older threads are history. */
export const feedStartMs = (chat: ChatState, nowMs: number): number =>
  serverMs(readCursor(chat)?.c) ?? nowMs - FRESH_BACK_MS;

/** After a full page: the next one follows at once. */
export function goOnAfter(chat: ChatState, created: string, id: string): void {
  chat.store.set("cur", { c: created, i: id, ...(isFeedQuiet(chat) && { q: 1 }) });
}

/** After the last page. `lastCreated`: of its last row. */
export function restAt(chat: ChatState, nowMs: number, lastCreated: unknown): void {
  const last = serverMs(lastCreated);
  const before = readCursor(chat);
  const cursor: FeedCursor =
    last !== null
      ? { c: timeText(last - BACKSTEP_MS), i: NO_ID }
      : { c: before?.c ?? freshStart(nowMs), i: before?.i ?? NO_ID };
  if (before?.c !== cursor.c || before.i !== cursor.i || before.q === 1) chat.store.set("cur", cursor);
}

export const isThreadWalkDone = ({ store }: ChatState): boolean => store.get("th") === 1;
