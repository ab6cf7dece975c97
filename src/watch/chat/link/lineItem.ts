// A crew's line as it goes to another device.
import type { CrewStepContext } from "../../context.ts";
import { type ChatItem, chatItem } from "../chatItem.ts";
import type { ChatState } from "../chatState.ts";
import type { ChatEntry } from "../store/chatEntry.ts";

/** Null: its body is gone. `isLast`: of an answer that could not hold all. */
export function lineItem(chat: ChatState, c: CrewStepContext, entry: ChatEntry, isLast: boolean): ChatItem | null {
  const { i: id, h, s: t, c: created, m: isMine } = entry;
  const record = chat.store.record(c, id);
  if (!record) return null;
  const line = { id, v: h.slice(2), t, b: record.b };
  if (isMine && created === undefined && !isLast) return chatItem("chat", line);
  return chatItem("chat-old", {
    ...line,
    s: record.f,
    ...(created !== undefined && { c: created }),
    ...(isLast && { m: 1 }),
  });
}
