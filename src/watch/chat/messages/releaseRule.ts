// When a message's body is needed no more.
import type { CrewStepContext } from "../../context.ts";
import type { ChatState } from "../chatState.ts";
import { isCrewThread } from "../chatThreads.ts";
import type { ChatEntry } from "../store/chatEntry.ts";

/** A crew's lines stay for so long: a device that was away gets them from the others. */
export const KEEP_MS = 7 * 86_400_000;

export function maybeRelease(chat: ChatState, c: CrewStepContext, entry: ChatEntry): void {
  const { b, u, o, p, l, h, s, i } = entry;
  if (!b || u || o || p || l || (isCrewThread(h) && c.t - s < KEEP_MS)) return;
  chat.store.release(c, i);
  chat.device.dirty = true;
}
