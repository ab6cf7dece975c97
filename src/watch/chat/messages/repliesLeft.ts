// How many messages a person takes from somebody whom they have not answered.
import { keepRecent } from "../../../keepRecent.ts";
import type { ChatState } from "../chatState.ts";

const THREADS_KEPT = 200;

/** Null: any number. */
export function setLeft(chat: ChatState, thread: string, left: number | null): void {
  if (chat.left.get(thread) === left) return;
  keepRecent(chat.left, thread, left, THREADS_KEPT);
  chat.device.dirty = true;
}

/** As the server says it; undefined: it said nothing that can be read. */
export const readLeft = (value: unknown): number | null | undefined =>
  value === null || (Number.isSafeInteger(value) && Number(value) >= 0) ? (value as number | null) : undefined;
