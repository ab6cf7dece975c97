// What the core tells the page of its messages.

/** The section `chat` of the watch state. */
export interface ChatStateView {
  /** The messages that the page is to keep now, in this order. It says "chat.seen" with the last number. */
  readonly batch: readonly ChatMessage[];
  /** How the latest messages of this account stand. */
  readonly out: readonly SentMessage[];
  /** The number of unread messages, by thread. */
  readonly unread: Readonly<Record<string, number>>;
  /** New sent times of messages that the page has already, by their ids. */
  readonly stamps: Readonly<Record<string, number>>;
  /** How many messages of this account wait to be sent. */
  readonly unsent: number;
  readonly refusedSend: RefusedSend | null;
  /** By direct thread: how many messages the other one takes before a reply; null: any number. */
  readonly left: Readonly<Record<string, number | null>>;
}

export interface ChatMessage {
  /** Given once, and rising. */
  readonly n: number;
  readonly id: string;
  readonly thread: string;
  /** An account; null: it exists no more. */
  readonly sender: string | null;
  /** As `parseBody` reads it. */
  readonly body: string;
  /** Wall milliseconds. */
  readonly sentAt: number;
  /** This account wrote it. */
  readonly mine: boolean;
}

export interface SentMessage {
  readonly id: string;
  readonly state: "waiting" | "sent" | "refused";
  /** Why it was refused. */
  readonly code?: ChatRefusal;
}

/** What the server says of a message that it does not take. */
export const CHAT_REFUSALS = [
  "not_sent",
  "length",
  "not_taking",
  "rate_minute",
  "rate_day",
  "wait_reply",
  "new_threads_day",
  "not_in_flotilla",
  "post_ended",
  "text_rule",
] as const;

export type ChatRefusal = (typeof CHAT_REFUSALS)[number];

/** A message that this device could not keep, and so did not send. */
export interface RefusedSend {
  /** How many there were since the core started. */
  readonly n: number;
  /** The last one's thread. */
  readonly thread: string;
  readonly code: "full";
}

export const NO_CHAT: ChatStateView = {
  batch: [],
  out: [],
  unread: {},
  stamps: {},
  unsent: 0,
  refusedSend: null,
  left: {},
};
