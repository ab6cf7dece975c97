// What there is to ask of the server: on the lane that brings things there, and on the one that fetches.
import type { CrewStepContext } from "../../context.ts";
import type { ChatState } from "../chatState.ts";
import { isCrewThread, peerOf, peersOf } from "../chatThreads.ts";
import type { ChatEntry } from "../store/chatEntry.ts";
import { isAfter } from "../store/newestLines.ts";
import { freshStart, isThreadWalkDone, readCursor } from "./feedCursor.ts";
import type { ServerWork, WorkOffer } from "./serverLane.ts";
import { timeText } from "./serverTimes.ts";

const PUT_MAX = 100;
/** Characters. */
const PUT_SIZE_MAX = 48_000;
/**
 * Lies below any clock value, so an entry without a retry passes `fromM <= c.m`, and `Math.min`
 * makes its whole thread due at once.
 */
const AT_ONCE = Number.NEGATIVE_INFINITY;

/** In the order in which they matter: lines of crews, flotillas and posts, what was read, direct messages. */
export function upOffers(chat: ChatState, c: CrewStepContext): WorkOffer[] {
  const lines: WorkOffer[] = [];
  const direct: WorkOffer[] = [];
  for (const { thread, entries, fromM } of unstoredThreads(chat, c)) {
    if (peersOf(thread)) {
      // Bodies are read only when `make` runs. It may then find nothing left to send and answer
      // null.
      direct.push({ key: `send ${thread}`, fromM, make: () => sendWork(chat, c, thread, entries) });
    } else {
      lines.push({ key: `put ${thread}`, fromM, make: () => putWork(chat, c, entries) });
    }
  }
  return [...lines, ...readOffers(chat), ...direct];
}

interface UnstoredThread {
  readonly thread: string;
  /** Those that may go now, oldest first. */
  readonly entries: readonly ChatEntry[];
  /**
   * The earliest time at which one of the thread's entries may go. While `entries` is empty it
   * still lies ahead.
   */
  readonly fromM: number;
}

function unstoredThreads({ store, putRetries }: ChatState, c: CrewStepContext): UnstoredThread[] {
  const threads = new Map<string, { readonly entries: ChatEntry[]; fromM: number }>();
  for (const entry of store.live.values()) {
    const { u, m, h, i } = entry;
    // A crew's lines are put by whoever has them.
    if (!u || !(m || isCrewThread(h))) continue;
    const thread = threads.get(h) ?? { entries: [], fromM: Number.POSITIVE_INFINITY };
    const fromM = putRetries.get(i)?.m ?? AT_ONCE;
    // An entry that waits for its retry is left out but keeps its thread in the map. With one
    // entry due and one waiting until 5000, `entries` holds the first and `fromM` is `AT_ONCE`.
    if (fromM <= c.m) thread.entries.push(entry);
    thread.fromM = Math.min(thread.fromM, fromM);
    threads.set(h, thread);
  }
  const found = [...threads].map(([thread, { entries, fromM }]) => ({ thread, fromM, entries: entries.sort(inTime) }));
  // The thread with the oldest due line comes first; those with nothing due yet stand behind the
  // ones that have something.
  return found.sort(({ entries: [a] }, { entries: [b] }) => (a && b ? inTime(a, b) : a ? -1 : 1));
}

/**
 * Needs no 0 for equal ones: `isAfter` settles equal times by id, and ids are unique in `live`.
 */
const inTime = (a: ChatEntry, b: ChatEntry) => (isAfter(a, b) ? 1 : -1);

/**
 * Fills one request, beginning with the oldest entry. What does not fit keeps its `u`, so the next
 * `upOffers` finds it again.
 */
function putWork(chat: ChatState, c: CrewStepContext, entries: readonly ChatEntry[]): ServerWork | null {
  const rows: object[] = [];
  const ids: string[] = [];
  let size = 0;
  for (const entry of entries) {
    const record = chat.store.record(c, entry.i);
    if (!record || record.f === null) {
      // Nobody can put it any more.
      delete entry.u;
      // Drops the shard's cached text, in which `u` still stands; otherwise the entry would be
      // owed again after a restart.
      chat.store.touch(entry);
      continue;
    }
    const row = { id: entry.i, thread: entry.h, sender: record.f, body: record.b, sent_at: timeText(entry.s) };
    size += JSON.stringify(row).length;
    // The first row goes whatever its size, or one long line would hold up its thread for good. Of
    // rows with 20,000, 20,000 and 10,000 characters two go, as the third brings the sum to
    // 50,000.
    if (rows.length > 0 && size > PUT_SIZE_MAX) break;
    rows.push(row);
    // `push` answers the new length, so the hundredth row is the last. Entries skipped above do
    // not count.
    if (ids.push(entry.i) === PUT_MAX) break;
  }
  return rows.length > 0 ? { ask: { rpc: "chat_put", ids }, args: { p_msgs: rows } } : null;
}

/**
 * Takes only the oldest due entry, one message to a request. If its record cannot be read there is
 * no text to send, and `u` is taken off so that it is not offered again.
 */
function sendWork(
  chat: ChatState,
  c: CrewStepContext,
  thread: string,
  [entry]: readonly ChatEntry[],
): ServerWork | null {
  const record = entry && chat.store.record(c, entry.i);
  if (!record) {
    if (entry) {
      delete entry.u;
      chat.store.touch(entry);
    }
    return null;
  }
  const { i: id, s } = entry;
  const args = { p_id: id, p_to: peerOf(thread, chat.account), p_body: record.b, p_sent_at: timeText(s) };
  return { ask: { rpc: "chat_send", id, thread }, args };
}

/** The server can mark only what it has. */
function readOffers({ readsOwed, store }: ChatState): WorkOffer[] {
  const isStored = (id: string) => {
    const entry = store.live.get(id);
    // A released message is gone from `live` but still in `ids`, and counts as stored.
    return store.ids.has(id) && !entry?.u && !entry?.l;
  };
  return [...readsOwed].flatMap(([thread, owed]) => {
    const ids = [...owed].filter(isStored);
    const work: ServerWork = { ask: { rpc: "chat_read", thread, ids }, args: { p_thread: thread, p_ids: ids } };
    return ids.length > 0 ? [{ key: `read ${thread}`, fromM: AT_ONCE, make: () => work }] : [];
  });
}

/** News first, then what the page asked for. */
export function getOffers(chat: ChatState, c: CrewStepContext): WorkOffer[] {
  const { device, older, namesWanted, leftWanted } = chat;
  const rows = device.pageSize;
  const offers: WorkOffer[] = [];
  // `args` are fixed when the offer is made, unlike those of puts and sends.
  const offer = (key: string, ask: ServerWork["ask"], args: object, fromM = AT_ONCE) =>
    offers.push({ key, fromM, make: () => ({ ask, args }) });
  if (chat.fetchWanted) {
    // An infinite `threadsNextM` keeps the walk from being offered at all, even if it is not done.
    if (!isThreadWalkDone(chat) && device.threadsNextM !== Number.POSITIVE_INFINITY) {
      const { sentAt = null, id = null } = chat.threadsAfter ?? {};
      const args = { p_before: sentAt, p_before_id: id, p_n: rows };
      offer("threads", { rpc: "chat_threads", rows }, args, device.threadsNextM);
    }
    const cursor = readCursor(chat);
    const args = { p_after: cursor?.c ?? freshStart(c.t), p_after_id: cursor?.i ?? null, p_n: rows };
    offer("since", { rpc: "chat_since", rows }, args);
  }
  for (const ask of older) {
    const { thread, before, beforeId } = ask;
    const args = { p_thread: thread, p_before: timeText(before), p_n: rows, p_before_id: beforeId };
    // `before` is in the key, so that two pages of one thread are two offers.
    offer(`history ${thread} ${before}`, { rpc: "chat_history", older: ask }, args);
  }
  for (const account of namesWanted) {
    offer(`name ${account}`, { rpc: "profile_card", account }, { p_user: account });
  }
  // The last of `leftWanted` is offered first. The copy keeps `reverse`, which works in place, off
  // the original.
  for (const thread of [...leftWanted].reverse()) {
    offer(`left ${thread}`, { rpc: "chat_left", thread }, { p_to: peerOf(thread, chat.account) });
  }
  return offers;
}
