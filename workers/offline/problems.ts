// What went wrong behind an answer: nothing that a page waits for, but worth knowing.
import { PAGE_CACHES } from "../../src/data/pageCaches.ts";
import { INTERNAL_KEYS } from "./cacheContract.ts";

/** Never throws. */
export async function noteProblem(what: string, error: unknown): Promise<void> {
  const message = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
  console.warn(`[sw] ${what}: ${message}`);
  try {
    const cache = await caches.open(PAGE_CACHES.data);
    await cache.put(INTERNAL_KEYS.problem, Response.json({ at: Date.now(), what, message }));
  } catch {
    // The disk may be what went wrong.
  }
}
