// What was read here and not every device knows yet.
import type { ChatState } from "../chatState.ts";
import type { ChatReadItem } from "../store/chatEntry.ts";

export function setReadItems(chat: ChatState, items: readonly ChatReadItem[]): void {
  chat.readItems = items;
  chat.store.set("ro", items);
}
