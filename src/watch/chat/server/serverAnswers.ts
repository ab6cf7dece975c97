// What the server's answers change here.
import { backoffMs } from "../../../backoff.ts";
import { asText, isRecord, type JsonRecord, listOf, parseJson, recordOf, recordsOf } from "../../../json.ts";
import { keepRecent } from "../../../keepRecent.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { chatItem } from "../chatItem.ts";
import { type ChatState, PAGE_MAX } from "../chatState.ts";
import { CHAT_REFUSALS } from "../chatStateView.ts";
import { crewThread, isUuid } from "../chatThreads.ts";
import { GIVE_UP_MS } from "../link/chatSweep.ts";
import { adoptTimes, keepMessage } from "../messages/keepMessage.ts";
import { keepReadsOwed } from "../messages/readHere.ts";
import { maybeRelease } from "../messages/releaseRule.ts";
import { readLeft, setLeft } from "../messages/repliesLeft.ts";
import { moveMark } from "../messages/unread.ts";
import type { ChatEntry } from "../store/chatEntry.ts";
import { feedStartMs, goOnAfter, isFeedQuiet, restAt } from "./feedCursor.ts";
import { type Lane, RETRY_CAP_MS, RETRY_FIRST_MS, type ServerAsk } from "./serverLane.ts";
import { serverMs } from "./serverTimes.ts";

/**
 * How long the walk through the threads rests after a failed request, an answer that is not a
 * list, or a row the store refused.
 */
const THREADS_RETRY_MS = 60_000;
/**
 * Lines named in one `chat-stored` item: 250 lines go out as items of 100, 100 and 50.
 */
const STORED_MAX = 100;
const NAMES_KEPT = 256;
const NAME_MAX = 40;
/** The host's word for an answer beyond its limit. */
const TOO_LARGE = "response too large";
/** Not a word on this very request: the sign-in, the line or the server's load are at fault. */
const NO_REFUSALS: readonly unknown[] = [401, 408, 429];

/** False: the answer does what makes the lane pause. */
type Reads<Rpc extends ServerAsk["rpc"]> = (
  chat: ChatState,
  c: CrewStepContext,
  answer: unknown,
  ask: Extract<ServerAsk, { readonly rpc: Rpc }>,
) => boolean;

/**
 * Finds the lane by the id of its open call. An answer that comes after the wait was given up
 * matches neither lane and changes nothing here.
 */
export function takeAnswer(chat: ChatState, c: CrewStepContext, fetched: CoreInput): void {
  const { up, get } = chat.device;
  const lane = [up, get].find(({ call }) => call !== null && call.id === fetched.id);
  if (!lane?.call) return;
  const { key, ask } = lane.call;
  lane.call = null;
  const { rpc } = ask;
  if (fetched.ok !== true) {
    const { status = null, error = null } = fetched;
    c.log("chat", { action: "server-failed", rpc, status, error });
    failed(chat, c, { lane, key, ask, status, error });
    return;
  }
  const answer = parseJson(asText(fetched.body));
  // For `up` an answer must be an object or a list. On `get` anything goes on to the reader, which
  // decides itself whether null or plain text will do.
  if (lane === up && !isRecord(answer) && !Array.isArray(answer)) {
    c.log("chat", { action: "server-failed", rpc, status: fetched.status ?? null, why: "not an answer" });
    lane.fail(c.m, key);
    return;
  }
  // The count of failures starts anew before the reader judges. If it then says false, `fail`
  // counts 1 and the pause is the one for a first failure.
  lane.ok();
  // Each reader gets the ask of its own name.
  const read = READS[rpc] as Reads<ServerAsk["rpc"]>;
  if (read(chat, c, answer, ask)) lane.done(key);
  else lane.fail(c.m, key);
}

interface Failure {
  readonly lane: Lane;
  readonly key: string;
  readonly ask: ServerAsk;
  readonly status: unknown;
  readonly error: unknown;
}

function failed(chat: ChatState, c: CrewStepContext, { lane, key, ask, status, error }: Failure): void {
  const { device } = chat;
  const { rpc } = ask;
  // Asking for the feed cleared this wish, so without setting it again the failed fetch would be
  // lost.
  if (rpc === "chat_since") chat.fetchWanted = true;
  const isPage = rpc === "chat_since" || rpc === "chat_history" || rpc === "chat_threads";
  // A page of 100 becomes 50, then 25, 12, 6, 3 and 1, without a pause between. A single row that
  // is still too large falls through to the cases below.
  if (isPage && error === TOO_LARGE && device.pageSize > 1) {
    device.pageSize = Math.floor(device.pageSize / 2);
    return;
  }
  if (rpc === "chat_threads") {
    // With 404 the walk is put off without end, as the time is infinite; any other status brings
    // it back after a minute.
    device.threadsNextM = status === 404 ? Number.POSITIVE_INFINITY : c.m + THREADS_RETRY_MS;
    return;
  }
  if (rpc === "chat_left") {
    chat.leftWanted.delete(ask.thread);
    return;
  }
  if (rpc === "profile_card") chat.namesWanted.delete(ask.account);
  // 403 holds back this key alone. 401, 408, 429, 500 or no status at all pause the lane with
  // everything on it.
  const isRefused = typeof status === "number" && status >= 400 && status < 500 && !NO_REFUSALS.includes(status);
  if (isRefused && rpc !== "profile_card") lane.refuse(c.m, key);
  else lane.fail(c.m, key);
}

const READS: { readonly [Rpc in ServerAsk["rpc"]]: Reads<Rpc> } = {
  chat_put: (chat, c, answer, { ids }) => {
    const { stored, retry, refused } = recordOf(answer);
    const { live } = chat.store;
    // `true` speaks for the batch: each line gets its own next try, and the lane pauses as well. A
    // list under the same name speaks of single lines, further down.
    if (retry === true) {
      for (const id of ids) retryLine(chat, c, id);
      return false;
    }
    // Ids the answer spoke of. One of the asked ids among them is enough to call it an answer;
    // with none the lane pauses. A stored row with an unreadable time does not count.
    const named = new Set<unknown>();
    const told: ChatEntry[] = [];
    const { vessel } = chat.device.facts;
    for (const row of recordsOf(stored)) {
      const entry = live.get(asText(row.id) ?? "");
      const [sent, created] = [serverMs(row.sent_at), serverMs(row.created_at)];
      if (!entry || sent === null || created === null) continue;
      named.add(entry.i);
      adoptTimes(chat, c, entry, sent, created);
      if (vessel && entry.h === crewThread(vessel.id)) told.push({ ...entry, c: created });
    }
    for (const { id } of recordsOf(retry)) {
      if (typeof id !== "string") continue;
      named.add(id);
      retryLine(chat, c, id);
    }
    for (const { id, code } of recordsOf(refused)) {
      const entry = live.get(asText(id) ?? "");
      if (!entry) continue;
      named.add(id);
      refuse(chat, c, entry, code);
    }
    tellStored(chat, told);
    // An answer to something else would be asked for again without a pause.
    return ids.some((id) => named.has(id));
  },

  chat_send: (chat, c, answer, { id, thread }) => {
    const { stored, refused, left } = recordOf(answer);
    const entry = chat.store.live.get(id);
    const known = readLeft(left);
    if ((stored || refused) && known !== undefined) setLeft(chat, thread, known);
    const times = recordOf(stored);
    const [sent, created] = [serverMs(times.sent_at), serverMs(times.created_at)];
    if (sent !== null && created !== null) {
      if (entry) adoptTimes(chat, c, entry, sent, created);
      return true;
    }
    // Neither two readable times nor a refusal: the entry is left as it is, and the lane pauses.
    if (!refused) return false;
    if (entry) refuse(chat, c, entry, recordOf(refused).code);
    return true;
  },

  chat_read: (chat, c, answer, { thread, ids }) => {
    const owed = chat.readsOwed.get(thread);
    // Just the ids that were asked go. Reads noted in the same thread while the request was under
    // way stay owed.
    for (const id of ids) owed?.delete(id);
    if (owed?.size === 0) chat.readsOwed.delete(thread);
    keepReadsOwed(chat);
    const seenTo = serverMs(recordOf(answer).seen_to);
    if (seenTo !== null) moveMark(chat, c, thread, seenTo);
    return true;
  },

  chat_since: (chat, c, answer, { rows }) => {
    const { reads, messages } = recordOf(answer);
    for (const { thread, seen_to } of recordsOf(reads)) {
      const seenTo = serverMs(seen_to);
      if (typeof thread === "string" && seenTo !== null) moveMark(chat, c, thread, seenTo);
    }
    const list = listOf(messages);
    // Read before the cursor moves: `restAt` ends the quiet, and the rows of a new device's last
    // page must still count as quiet.
    const from = isFeedQuiet(chat) ? "quiet-server" : "server";
    const isAnswer = messages !== undefined;
    // The cursor stays where it was, so the same page comes again. Rows that were kept the first
    // time are then known by their id.
    if (!isAnswer || !takeRows(chat, c, list, from)) {
      chat.fetchWanted = true;
      return false;
    }
    const last = recordOf(list.at(-1));
    // 50 rows for 50 asked is a full page and another follows from its last row; 49 end the fetch.
    if (list.length >= rows && typeof last.created_at === "string" && isUuid(last.id)) {
      goOnAfter(chat, last.created_at, last.id);
      chat.fetchWanted = true;
    } else {
      restAt(chat, c.t, last.created_at);
      growPage(chat);
    }
    return true;
  },

  chat_threads: (chat, c, answer, { rows }) => {
    if (!Array.isArray(answer)) {
      chat.device.threadsNextM = c.m + THREADS_RETRY_MS;
      return true;
    }
    const startMs = feedStartMs(chat, c.t);
    // Rows from the feed's start onward come by `chat_since`. One without a readable time is taken
    // as standing at the start and so is left out here as well.
    const old = answer.filter((row) => (serverMs(recordOf(row).created_at) ?? startMs) < startMs);
    if (!takeRows(chat, c, old, "history")) {
      chat.device.threadsNextM = c.m + THREADS_RETRY_MS;
      return true;
    }
    // The next page starts behind the last row of the whole answer, not of `old`, or a page with
    // nothing old on it would stop the walk.
    const { sent_at, id } = recordOf(answer.at(-1));
    const isFull = answer.length >= rows && typeof sent_at === "string" && typeof id === "string";
    chat.threadsAfter = isFull ? { sentAt: sent_at, id } : null;
    if (!isFull) chat.store.set("th", 1);
    return true;
  },

  chat_history: (chat, c, answer, { older }) => {
    chat.older = chat.older.filter((ask) => ask !== older);
    takeRows(chat, c, listOf(answer), "history");
    growPage(chat);
    return true;
  },

  profile_card: (chat, _, answer, { account }) => {
    chat.namesWanted.delete(account);
    const name = asText(recordOf(answer).name)?.trim() ?? "";
    // Spreading the text splits it by code point, so the cut at 40 halves no emoji stored as two
    // units.
    keepRecent(chat.names, account, [...name].slice(0, NAME_MAX).join(""), NAMES_KEPT);
    return true;
  },

  chat_left: (chat, _, answer, { thread }) => {
    chat.leftWanted.delete(thread);
    const left = readLeft(recordOf(answer).left);
    if (left !== undefined) setLeft(chat, thread, left);
    return true;
  },
};

function growPage({ device }: ChatState): void {
  device.pageSize = Math.min(PAGE_MAX, 2 * device.pageSize);
}

/** The server cannot take the line yet: its author, or this account, is not aboard there. */
function retryLine(chat: ChatState, c: CrewStepContext, id: string): void {
  const entry = chat.store.live.get(id);
  if (!entry) return;
  // A line that reaches this age, counted from its own sending time, is settled without a mark of
  // refusal.
  if (c.t - entry.s >= GIVE_UP_MS) {
    chat.putRetries.delete(id);
    settle(chat, c, entry);
    return;
  }
  const n = (chat.putRetries.get(id)?.n ?? 0) + 1;
  chat.putRetries.set(id, { n, m: c.m + backoffMs(n, RETRY_FIRST_MS, RETRY_CAP_MS) });
}

/**
 * A code that is not among `CHAT_REFUSALS` is kept as `not_sent`. Whether or not a mark is set,
 * the line is settled and no longer owed.
 */
function refuse(chat: ChatState, c: CrewStepContext, entry: ChatEntry, code: unknown): void {
  // What came over the crew's link is read there: written again it would stand there twice.
  if (entry.m && !entry.a) entry.w = CHAT_REFUSALS.find((known) => known === code) ?? "not_sent";
  settle(chat, c, entry);
}

/** The server is owed it no more. */
function settle(chat: ChatState, c: CrewStepContext, entry: ChatEntry): void {
  delete entry.u;
  chat.store.touch(entry);
  chat.device.dirty = true;
  maybeRelease(chat, c, entry);
}

/** The other devices need not put them. */
function tellStored({ outbox }: ChatState, lines: readonly ChatEntry[]): void {
  for (let at = 0; at < lines.length; at += STORED_MAX) {
    const some = lines.slice(at, at + STORED_MAX);
    const body = {
      ids: some.map(({ i }) => i),
      t: some.map(({ s }) => s),
      c: some.map(({ c: created = 0 }) => created),
    };
    outbox.push({ items: [chatItem("chat-stored", body)] });
  }
}

type RowsFrom = "server" | "quiet-server" | "history";

/** False: the store refused one. Whoever went on behind it would never get it again. */
function takeRows(chat: ChatState, c: CrewStepContext, rows: readonly unknown[], from: RowsFrom): boolean {
  // `map` runs first so that every row is tried; `every` on its own would stop at the first
  // refusal and leave the rest of the page untaken.
  return rows.map((row) => takeRow(chat, c, row, from)).every(Boolean);
}

/**
 * True means go on, not that the row was kept: a malformed row would be malformed next time too,
 * and false would bring the same page back without end.
 */
function takeRow(chat: ChatState, c: CrewStepContext, row: unknown, from: RowsFrom): boolean {
  const { id, thread, sender, body, sent_at, created_at } = recordOf(row) as JsonRecord;
  const [sent, created] = [serverMs(sent_at), serverMs(created_at)];
  if (!isUuid(id) || typeof thread !== "string" || sent === null || created === null) return true;
  // A row known already is not kept twice. Its times are adopted if they differ or the entry still
  // has `u`.
  if (chat.store.ids.has(id)) {
    const entry = chat.store.live.get(id);
    if (entry && (entry.u || entry.c !== created || entry.s !== sent)) adoptTimes(chat, c, entry, sent, created);
    return true;
  }
  if (typeof body !== "string" || !(sender === null || isUuid(sender))) return true;
  return keepMessage(chat, c, { id, thread, sender, body, sent, created, from });
}
