// The items by which chat travels between the crew's devices.

/** The kinds of items that only chat reads. */
export const CHAT_KINDS = ["chat", "chat-dm", "chat-read", "chat-ack", "chat-stored", "chat-have", "chat-old"] as const;

export interface ChatItem {
  readonly kind: (typeof CHAT_KINDS)[number];
  /** Unread when it comes from a member. */
  readonly body: unknown;
}
