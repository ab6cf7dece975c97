// Where the page keeps the account's conversations.
import type { DBSchema } from "idb";
import type { ChatMessage } from "../../../src/watch/chat/chatStateView.ts";
import { type Opener, openVersionedDb } from "../../../storage/database.ts";

export type KeptMessage = Omit<ChatMessage, "n">;

export interface ChatSchema extends DBSchema {
  messages: { key: string; value: KeptMessage; indexes: { time: [thread: string, sentAt: number] } };
  /** Whose messages these are, under "owner", and under "given" those of which no core has told yet. */
  facts: { key: string; value: string };
}

export type ChatDb = Opener<ChatSchema>;

export const openChatDb = (): ChatDb =>
  openVersionedDb<ChatSchema>("quillomarn-chat", 1, (database) => {
    database.createObjectStore("messages", { keyPath: "id" }).createIndex("time", ["thread", "sentAt"]);
    database.createObjectStore("facts");
  });
