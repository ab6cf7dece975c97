// What the store keeps of one message, and the names of its records.

type Flag = 1;

/** The index entry. Changed in place, and written with the next flush after `ChatStore.touch`. */
export interface ChatEntry {
  readonly i: string;
  /** The thread. */
  readonly h: string;
  /** When it was sent, wall ms: by its author's clock, and later by the server's. */
  s: number;
  /** When the server stored it, wall ms. */
  c?: number;
  /** The server does not have it, and this device puts it there. */
  u?: Flag;
  /** The crew's devices that have not acknowledged it. Never empty. */
  o?: readonly string[];
  /** The page has not taken it. */
  p?: Flag;
  /** This account wrote it. */
  m?: Flag;
  /** Somebody else's device has it. */
  a?: Flag;
  /** Why the server refused it. */
  w?: string;
  /** Its body is kept. */
  b?: Flag;
  /** A direct message from the crew of which the server's copy was not seen yet. */
  l?: Flag;
}

export const ENTRY_FLAGS = ["u", "p", "m", "a", "b", "l"] as const;

/** More is to be done with it than to know its id. Asked of every message at each start. */
export const isFull = ({ u, o, p, m, a, w, b, l }: ChatEntry): boolean =>
  (u ?? p ?? m ?? a ?? b ?? l ?? o ?? w) !== undefined;

export interface ChatRecord {
  /** The sender's account; null: it exists no more. */
  readonly f: string | null;
  readonly b: string;
}

/** Messages that were read here, until the devices that it waits for know. */
export interface ChatReadItem {
  readonly i: string;
  readonly ids: readonly string[];
  readonly o: readonly string[];
  /** Wall ms. */
  readonly t: number;
  /** Of a direct thread. */
  readonly d?: Flag;
}

export const recordKey = (id: string): string => `chat.m.${id}`;
export const shardKey = (n: number): string => `chat.ix.${n}`;

/** The account whose chat the store holds. */
export const ACCOUNT_KEY = "chat.uid";

/** The small values, by the names of their keys. */
export const CHAT_VALUES = ["ro", "rd", "un", "early", "marks", "cur", "fl", "pn", "th", "wr"] as const;
export type ChatValue = (typeof CHAT_VALUES)[number];
export const valueKey = (name: ChatValue): string => `chat.${name}`;
