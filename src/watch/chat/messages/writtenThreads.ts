// The direct threads in which this account has written: only there a notification shows what a message says.
import type { ChatState } from "../chatState.ts";

const THREADS_KEPT = 2000;

export function noteWritten({ wrote, store }: ChatState, thread: string): void {
  if (wrote.has(thread)) return;
  wrote.add(thread);
  for (const oldest of wrote) {
    if (wrote.size <= THREADS_KEPT) break;
    wrote.delete(oldest);
  }
  store.set("wr", [...wrote]);
}
