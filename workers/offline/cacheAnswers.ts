// Answers from the network and from what is kept, in either order.
import { joinRead, type NetworkRead } from "./boundedRead.ts";
import { bareUrl, contract } from "./cacheContract.ts";
import { type CacheEntry, type CacheStore, CacheWriteQueue } from "./cacheWriteQueue.ts";

export const writes = new CacheWriteQueue(contract);

/** What the answers use of a fetch event. */
export interface Asking {
  readonly request: Request;
  /** The worker lives until this has settled. */
  waitUntil(work: Promise<unknown>): void;
}

/** The copy that any cache holds. */
export const keptCopy = (url: string): Promise<Response | undefined> =>
  caches.match(bareUrl(url), { ignoreVary: true });

/** The network's answer, or a kept one when the network fails or is slow. */
export async function networkOrCached(
  network: Promise<Response>,
  kept: () => Promise<Response | undefined>,
): Promise<Response> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), contract.cacheAfterMs);
  });
  const answered = network.catch(() => undefined);
  const first = await Promise.race([answered, late]);
  clearTimeout(timer);
  return first ?? (await kept()) ?? (await answered) ?? Response.error();
}

/** The kept copy, or what the network brings, which is then kept. `mayKeep`: a good answer is worth it. */
export async function cacheFirst(event: Asking, store: CacheStore, totalMs: number, mayKeep = true): Promise<Response> {
  const { request } = event;
  const copy = writes.held(bareUrl(request.url)) ?? (await keptCopy(request.url));
  if (copy !== undefined) return copy;
  try {
    const { read, isOwner } = await joinRead(request, totalMs);
    const entry = isOwner && mayKeep ? entryOf(request.url, read) : undefined;
    if (entry !== undefined) event.waitUntil(writes.put(store, entry));
    return read.answer();
  } catch {
    return Response.error();
  }
}

/** Nothing for an answer that did not come whole, or of which only a part was asked for. */
function entryOf(url: string, read: NetworkRead): CacheEntry | undefined {
  const { bytes, response } = read;
  if (bytes === undefined || response.status === 206) return undefined;
  return { key: bareUrl(url), bytes: bytes.length, make: () => read.answer() };
}
