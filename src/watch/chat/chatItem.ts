// The items by which chat travels between the crew's devices.

/** The kinds of items that only chat reads. */
export const CHAT_KINDS = ["chat", "chat-dm", "chat-read", "chat-ack", "chat-stored", "chat-have", "chat-old"] as const;

export interface ChatItem {
  readonly kind: (typeof CHAT_KINDS)[number];
  /** One of `ChatBodies` when it was made here; unread when it comes from a member. */
  readonly body: unknown;
}

/** What each kind says. Times are wall milliseconds. */
export interface ChatBodies {
  /** A line of the crew that its own author's device sends, before the server has it. */
  readonly chat: CrewLine;
  /** A direct message, to one device. */
  readonly "chat-dm": { readonly id: string; readonly h: string; readonly t: number; readonly b: string };
  /** Messages that were read on the sending device. `id` is this item's own. */
  readonly "chat-read": { readonly id: string; readonly ids: readonly string[] };
  /** Messages and read items that the sending device has kept. */
  readonly "chat-ack": { readonly ids: readonly string[] };
  /** Lines that the server has stored, with the times they have there: three lists of one length. */
  readonly "chat-stored": {
    readonly ids: readonly string[];
    readonly t: readonly number[];
    readonly c: readonly number[];
  };
  /** The newest line that the sending device has of its crew; 0 and empty: none. */
  readonly "chat-have": { readonly v: string; readonly t: number; readonly id: string };
  /** Anybody's line, given to a device that lacked it. */
  readonly "chat-old": CrewLine & {
    /** The account that wrote it; null: it exists no more. */
    readonly s: string | null;
    /** When the server stored it. */
    readonly c?: number;
    /** The last line of an answer that could not hold all. */
    readonly m?: 1;
  };
}

/** `v`: the crew's vessel; `t`: when it was sent; `b`: the message's body. */
interface CrewLine {
  readonly id: string;
  readonly v: string;
  readonly t: number;
  readonly b: string;
}

export const chatItem = <Kind extends ChatItem["kind"]>(kind: Kind, body: ChatBodies[Kind]): ChatItem => ({
  kind,
  body,
});
