// Whom a message concerns.
import type { Asked } from "../../asked.ts";
import { FLEETS } from "../../rights.ts";

/**
 * Keyed by the first two characters of a thread; the rest is bound as :id. UNION drops duplicates,
 * so an owner who also holds a seat is told once.
 */
const READERS: ReadonlyMap<string, string> = new Map([
  [
    "c:",
    "SELECT account FROM seats WHERE vessel = :id UNION SELECT owner FROM boats WHERE vessel = :id AND owner IS NOT NULL",
  ],
  [
    "f:",
    `SELECT account FROM seats WHERE vessel IN (SELECT vessel FROM ${FLEETS} WHERE flotilla = :id)
    UNION SELECT owner FROM boats WHERE owner IS NOT NULL
      AND vessel IN (SELECT vessel FROM ${FLEETS} WHERE flotilla = :id)`,
  ],
  [
    "p:",
    `SELECT author AS account FROM map_posts WHERE id = :id UNION SELECT author FROM log_entries WHERE id = :id
    UNION SELECT sender FROM messages WHERE thread = 'p:' || :id AND sender IS NOT NULL`,
  ],
]);

function readersOf({ db }: Asked, thread: string): readonly string[] {
  // For "f:12" the key is "f:" and the id "12". A thread without a known prefix is itself the list
  // of accounts: "a1:b2" gives a1 and b2.
  const id = thread.slice(2);
  const query = READERS.get(thread.slice(0, 2));
  return query ? db.all<{ account: string }>(query, { id }).map(({ account }) => account) : id.split(":");
}

export function tellReaders(asked: Asked, thread: string): void {
  for (const account of readersOf(asked, thread)) asked.tell(`inbox-${account}`, "chat", {});
}
