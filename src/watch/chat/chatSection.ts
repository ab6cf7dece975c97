// The messages, counts and states that the page is shown, and what it says it has taken.
import type { CrewStepContext } from "../context.ts";
import type { ChatState } from "./chatState.ts";
import {
  type ChatMessage,
  type ChatRefusal,
  type ChatStateView,
  NO_CHAT,
  type RefusedSend,
  type SentMessage,
} from "./chatStateView.ts";
import { maybeRelease } from "./messages/releaseRule.ts";
import type { ChatEntry } from "./store/chatEntry.ts";
import { isAfter } from "./store/newestLines.ts";

const BATCH_MAX = 200;
/** Characters of the bodies. */
const BATCH_SIZE_MAX = 64_000;
/**
 * Limits the list of states only; `unsent` still counts all of this account's live entries that
 * wait.
 */
const OUT_MAX = 200;

export const emptySection = (refusedSend: RefusedSend | null): ChatStateView => ({ ...NO_CHAT, refusedSend });

export function chatSection(chat: ChatState, c: CrewStepContext): ChatStateView {
  // `out` takes the last 200 in the store's order and sorts only those.
  const mine = [...chat.store.live.values()].filter(({ m }) => m);
  return {
    batch: batch(chat, c),
    out: mine
      .slice(-OUT_MAX)
      .sort((a, b) => (isAfter(a, b) ? 1 : -1))
      .map(sentMessage),
    unread: Object.fromEntries([...chat.unread].map(([thread, { size }]) => [thread, size])),
    stamps: Object.fromEntries(chat.stamps),
    unsent: mine.filter((entry) => stateOf(entry) === "waiting").length,
    refusedSend: chat.device.refusedSend,
    left: left(chat, mine),
  };
}

/**
 * Fills one batch in the order of `pageOwed` and stops at the first message that does not fit, so
 * none is overtaken. With bodies of 40000 and 30000 characters only the first goes. A single body
 * over the limit still goes alone, as otherwise it would block the rest. What is left follows once
 * `pageSeen` has removed these.
 */
function batch(chat: ChatState, c: CrewStepContext): ChatMessage[] {
  const messages: ChatMessage[] = [];
  let size = 0;
  for (const id of chat.pageOwed.keys()) {
    const message = chat.prepared.get(id) ?? prepare(chat, c, id);
    // An id whose message cannot be made is passed over and does not hold up those behind it.
    if (!message) continue;
    size += message.body.length;
    if (messages.length === BATCH_MAX || (messages.length > 0 && size > BATCH_SIZE_MAX)) break;
    messages.push(message);
  }
  return messages;
}

/** The number is given once, also when the message is made again with another time. */
function prepare(chat: ChatState, c: CrewStepContext, id: string): ChatMessage | null {
  const { store, device, pageOwed, prepared } = chat;
  const entry = store.live.get(id);
  const record = entry?.p ? store.record(c, id) : null;
  if (!entry || !record) return null;
  // A number given earlier is used again; otherwise the device's next one is taken. With `nextN`
  // at 7 the message gets 7 and `nextN` becomes 8. The counter is the device's, so numbers go on
  // rising when the account changes.
  const n = pageOwed.get(id) ?? device.nextN;
  device.nextN = Math.max(device.nextN, n + 1);
  pageOwed.set(id, n);
  const { h: thread, s: sentAt, m } = entry;
  const message = { n, id, thread, sender: record.f, body: record.b, sentAt, mine: m === 1 };
  prepared.set(id, message);
  return message;
}

/**
 * A defined `w` wins over the other two: such an entry is refused even if `u` is set and `a` is
 * not.
 */
const stateOf = ({ w, u, a }: ChatEntry): SentMessage["state"] =>
  w !== undefined ? "refused" : u && !a ? "waiting" : "sent";

const sentMessage = (entry: ChatEntry): SentMessage => ({
  id: entry.i,
  state: stateOf(entry),
  ...(entry.w !== undefined && { code: entry.w as ChatRefusal }),
});

/** What waits to be sent is counted off already. */
function left({ left: known }: ChatState, mine: readonly ChatEntry[]): Record<string, number | null> {
  // With 5 left and 2 waiting the page is shown 3, and never less than 0. A null count stays null.
  const waiting = (thread: string) => mine.filter(({ h, u, w }) => h === thread && u && w === undefined).length;
  return Object.fromEntries(
    [...known].map(([thread, count]) => [thread, count === null ? null : Math.max(0, count - waiting(thread))]),
  );
}

/** The page has kept every message up to this number. */
export function pageSeen(chat: ChatState, c: CrewStepContext, upTo: number): void {
  const { pageOwed, prepared, store, device } = chat;
  for (const [id, n] of pageOwed) {
    // Null means that the page was never given the message. For `upTo` 12, the numbers 10 and 12
    // are done and 13 stays.
    if (n === null || n > upTo) continue;
    pageOwed.delete(id);
    prepared.delete(id);
    const entry = store.live.get(id);
    if (!entry) continue;
    // Removed before `touch` and `maybeRelease`, so both see the entry without it. An entry that
    // kept `p` would be owed to the page again after the next load.
    delete entry.p;
    store.touch(entry);
    maybeRelease(chat, c, entry);
  }
  // The next view then offers the messages that did not fit into the last batch.
  device.dirty = true;
}
