// What comes over the crew link for parts that the link does not know.
import type { ChatItem } from "../chat/chatItem.ts";

export type CrewNews = ChatNews | ServerNews | SignedOut;

/** A chat item of a member. */
export interface ChatNews {
  readonly kind: "chat-item";
  readonly from: string;
  readonly item: ChatItem;
}

/** An event on one of the live topics of the account and of the boat. */
export interface ServerNews {
  readonly kind: "server-event";
  readonly topic: "inbox" | "calls" | "boat";
  /** Null: the topic was joined, or joined again. */
  readonly event: string | null;
  /** Unread. */
  readonly payload: unknown;
}

/** The user signed out; a session that was lost is none of it. */
export interface SignedOut {
  readonly kind: "signed-out";
}
