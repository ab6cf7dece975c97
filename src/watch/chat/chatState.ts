// What chat remembers while it runs: of this device, and of the account that is signed in.
import { isRecord, isTextList, listOf, recordOf, recordsOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { ChatFacts, ChatPort } from "./chatFacts.ts";
import type { ChatItem } from "./chatItem.ts";
import type { ChatMessage, ChatStateView, RefusedSend } from "./chatStateView.ts";
import { Lane, type OlderAsk } from "./server/serverLane.ts";
import type { ChatReadItem } from "./store/chatEntry.ts";
import type { ChatStore } from "./store/chatStore.ts";

/** Outlives the account. */
export interface ChatDevice {
  readonly port: ChatPort;
  /** As they were last asked for. */
  facts: ChatFacts;
  /** Something happened since the last step that did any work. */
  touched: boolean;
  /** The view is to be made again. */
  dirty: boolean;
  /** The thread on the page's screen. */
  viewing: string | null;
  /** The sent time of the message that was last written here. */
  lastStamp: number;
  /** The next message's number. */
  nextN: number;
  refusedSend: RefusedSend | null;
  /** What goes to the server, and what comes from it. */
  readonly up: Lane;
  readonly get: Lane;
  /** The last request's number. */
  requests: number;
  /** When messages were last asked for. */
  fetchedM: number;
  /** How many rows are asked for at a time. */
  pageSize: number;
  /** The list of threads is not asked for before. */
  threadsNextM: number;
}

export const PAGE_MAX = 100;

export const newChatDevice = (port: ChatPort, facts: ChatFacts): ChatDevice => ({
  ...{ port, facts, touched: true, dirty: true, viewing: null, lastStamp: 0, nextN: 1, refusedSend: null },
  ...{ up: new Lane(), get: new Lane(), requests: 0, fetchedM: Number.NEGATIVE_INFINITY, pageSize: PAGE_MAX },
  threadsNextM: 0,
});

export interface Unread {
  /** When the server stored it; null: not yet. */
  readonly created: number | null;
  readonly sent: number;
}

/** What a device of the crew has not acknowledged: a message, or the news that messages were read. */
export interface OwedItem {
  readonly kind: "msg" | "read";
  readonly id: string;
  /** How often it went to this device. */
  readonly sent: number;
  /** Null: as soon as the device is heard. */
  readonly nextM: number | null;
}

/** Goes with the account. What begins with a value of the store is written there whenever it changes. */
export interface ChatState {
  readonly device: ChatDevice;
  readonly account: string;
  readonly store: ChatStore;

  // ---- the crew's devices
  /** By member, and by what is owed. */
  readonly owed: Map<string, Map<string, OwedItem>>;
  /** Goes out at the end of the step. */
  readonly outbox: { readonly items: readonly ChatItem[]; readonly to?: string }[];
  /** By member: what it sent and this device has kept. */
  readonly acks: Map<string, string[]>;
  /** Every member is to hear what this device has. */
  sayHave: boolean;
  heard: ReadonlySet<string>;
  /** Who was in the crew at the last sweep. */
  membersKey: string | null;
  sweptM: number;
  readItems: readonly ChatReadItem[];
  /** The direct threads in which this account has written. */
  readonly wrote: Set<string>;

  // ---- reading
  readonly unread: Map<string, Map<string, Unread>>;
  unreadCount: number;
  unreadDirty: boolean;
  /** Messages that another device of the account had read before they came here. */
  readonly early: Set<string>;
  /** By thread: up to when the server knows it read. */
  readonly marks: Map<string, number>;
  /** By thread: messages read here of which the server does not know. */
  readonly readsOwed: Map<string, Set<string>>;

  // ---- notifications
  /** By thread: what became unread since it was last notified. */
  readonly became: Map<string, { readonly sender: string | null; readonly body: string }[]>;
  /** By thread: how long its notification waits for a name. */
  readonly nameWaits: Map<string, number>;
  readonly flotillaNames: Map<string, string>;
  readonly postNames: Map<string, string>;

  // ---- the page
  /** The messages that it has yet to take, with their numbers once they have one. */
  readonly pageOwed: Map<string, number | null>;
  readonly prepared: Map<string, ChatMessage>;
  readonly stamps: Map<string, number>;
  view: ChatStateView | null;

  // ---- the server
  fetchWanted: boolean;
  /** The last row of the thread list that came. */
  threadsAfter: { readonly sentAt: string; readonly id: string } | null;
  older: readonly OlderAsk[];
  /** By message: when it is put again, and how often it was. */
  readonly putRetries: Map<string, { readonly m: number; readonly n: number }>;
  /** By account, as the server has them; empty: it has none. */
  readonly names: Map<string, string>;
  readonly namesWanted: Set<string>;
  /** By direct thread: how many messages the other one takes before a reply. */
  readonly left: Map<string, number | null>;
  readonly leftWanted: Set<string>;
}

const record = <Value>(stored: unknown, read: (value: unknown) => Value | null): Map<string, Value> => {
  const map = new Map<string, Value>();
  for (const [key, value] of Object.entries(recordOf(stored))) {
    const known = read(value);
    if (known !== null) map.set(key, known);
  }
  return map;
};
const texts = (stored: unknown): string[] => listOf(stored).filter((value) => typeof value === "string");
const text = (value: unknown) => (typeof value === "string" ? value : null);

/** With what the store kept of it. */
export function newChatState(device: ChatDevice, account: string, store: ChatStore): ChatState {
  const unread = record(store.get("un"), readUnread);
  return {
    ...{ device, account, store },
    ...{ owed: new Map(), outbox: [], acks: new Map(), sayHave: true, heard: new Set(), membersKey: null },
    sweptM: Number.NEGATIVE_INFINITY,
    readItems: recordsOf(store.get("ro")).flatMap((item) => readItem(item) ?? []),
    wrote: new Set(texts(store.get("wr"))),
    unread,
    unreadCount: [...unread.values()].reduce((sum, { size }) => sum + size, 0),
    unreadDirty: false,
    early: new Set(texts(store.get("early"))),
    marks: record(store.get("marks"), (value) => (isFiniteNumber(value) ? value : null)),
    readsOwed: record(store.get("rd"), (value) => (isTextList(value) && value.length > 0 ? new Set(value) : null)),
    ...{ became: new Map(), nameWaits: new Map() },
    flotillaNames: record(store.get("fl"), text),
    postNames: record(store.get("pn"), text),
    ...{ pageOwed: new Map(), prepared: new Map(), stamps: new Map(), view: null },
    ...{ fetchWanted: device.facts.joined, threadsAfter: null, older: [], putRetries: new Map() },
    ...{ names: new Map(), namesWanted: new Set(), left: new Map(), leftWanted: new Set() },
  };
}

function readUnread(stored: unknown): Map<string, Unread> | null {
  const rows = new Map<string, Unread>();
  for (const row of listOf(stored)) {
    const [id, created, sent] = listOf(row);
    if (typeof id === "string" && isFiniteNumber(sent)) {
      rows.set(id, { created: isFiniteNumber(created) ? created : null, sent });
    }
  }
  return rows.size > 0 ? rows : null;
}

function readItem(stored: unknown): ChatReadItem | null {
  if (!isRecord(stored) || typeof stored.i !== "string" || !isTextList(stored.ids) || !isTextList(stored.o))
    return null;
  const { i, ids, o, t, d } = stored;
  return { i, ids, o, t: isFiniteNumber(t) ? t : 0, ...(d === 1 && { d }) };
}
