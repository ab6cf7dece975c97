// The pieces of a shared track as they were read, kept in the browser beyond the page.
import { hex, utf8 } from "../../../src/bytes.ts";
import { sha256 } from "../../../src/crypto.ts";
import { PAGE_CACHES } from "../../../src/data/pageCaches.ts";
import type { TrackPages } from "../../../src/social/sharedTrackReader.ts";

const IN_MEMORY_MAX = 144;
/** A cache names its entries by addresses. */
const addressOf = (key: string): string => `https://track.invalid/${encodeURIComponent(key)}`;

/** The name does not say whose track it is: a link's token is in it. */
export function trackPagesCache(name: string): TrackPages {
  const cacheName = `${PAGE_CACHES.trackPages}${hex(sha256(utf8(name)))}`;
  const memory = new Map<string, string>();
  const open = async () => ("caches" in globalThis ? caches.open(cacheName).catch(() => null) : null);
  return {
    async get(key) {
      const known = memory.get(key);
      if (known !== undefined) return known;
      const kept = await (await open())?.match(addressOf(key)).catch(() => undefined);
      return (await kept?.text()) ?? null;
    },
    async put(key, text) {
      memory.delete(key);
      memory.set(key, text);
      const [oldest] = memory.keys();
      if (memory.size > IN_MEMORY_MAX && oldest !== undefined) memory.delete(oldest);
      // A full store: the memory has it.
      await (await open())?.put(addressOf(key), new Response(text)).catch(() => {});
    },
    async clear() {
      memory.clear();
      if ("caches" in globalThis) await caches.delete(cacheName).catch(() => false);
    },
  };
}

/** An account was left: nothing that was shared with it stays. */
export async function forgetTrackPages(): Promise<void> {
  if (!("caches" in globalThis)) return;
  const names = await caches.keys();
  await Promise.all(names.filter((name) => name.startsWith(PAGE_CACHES.trackPages)).map((name) => caches.delete(name)));
}
