// Keeps the index of place names for searches without a network, and drops its files that a newer one replaced.

import { KEPT_HEADER, NAMES_FILE, PAGE_CACHES } from "../../src/data/pageCaches.ts";
import { isRecord, parseJson } from "../../src/json.ts";
import { joinRead } from "./boundedRead.ts";
import { type Asking, keptCopy, networkOrCached } from "./cacheAnswers.ts";
import { bareUrl, contract, INTERNAL_KEYS } from "./cacheContract.ts";
import { noteProblem } from "./problems.ts";

/** The index itself: fresh where the network allows, or the kept one at once when the page asks for that first. */
export async function namesManifest(event: Asking): Promise<Response> {
  const { request } = event;
  const asksKept = request.cache === "force-cache";
  const copy = asksKept ? await keptCopy(request.url) : undefined;
  if (copy !== undefined) return marked(copy);
  const network = freshManifest(event, asksKept ? { cache: "no-cache" } : {});
  return networkOrCached(network, () => keptCopy(request.url));
}

function marked(copy: Response): Response {
  const headers = new Headers(copy.headers);
  headers.set(KEPT_HEADER, "1");
  return new Response(copy.body, { status: copy.status, statusText: copy.statusText, headers });
}

async function freshManifest(event: Asking, init: RequestInit): Promise<Response> {
  const { url } = event.request;
  // The page may have its answer from the kept copy long before this one comes.
  const joined = joinRead(event.request, contract.totalMs, init);
  event.waitUntil(
    joined.then(
      async ({ read, isOwner }) => {
        if (!isOwner || read.bytes === undefined) return;
        try {
          await (await caches.open(PAGE_CACHES.data)).put(bareUrl(url), read.answer());
          await reconcileNames(await read.answer().text());
        } catch (error) {
          await noteProblem(`reconcile ${new URL(url).pathname}`, error);
        }
      },
      () => {},
    ),
  );
  return (await joined).read.answer();
}

/** Drops the kept files that the index does not name any more. */
export async function reconcileNames(manifest: string): Promise<void> {
  const index = parseJson(manifest);
  if (!isRecord(index) || typeof index.built !== "string" || !isRecord(index.keys)) {
    throw new Error("not a names index");
  }
  const cache = await caches.open(PAGE_CACHES.data);
  const before = await (await cache.match(INTERNAL_KEYS.namesBuilt))?.text();
  if (before === index.built) return;
  const named = new Set(Object.entries(index.keys).map(([key, hash]) => `${key}-${hash}.tsv.gz`));
  const files = (await cache.keys()).filter(({ url }) => NAMES_FILE.test(new URL(url).pathname));
  const replaced = files.filter(({ url }) => !named.has(decodeURIComponent(url.slice(url.lastIndexOf("/") + 1))));
  for (const file of replaced) await cache.delete(file, { ignoreVary: true });
  await cache.put(INTERNAL_KEYS.namesBuilt, new Response(index.built));
  if (replaced.length === 0) return;
  console.log(`[sw] ${before ?? ""} → ${index.built}: evicted ${replaced.length} superseded entries`);
}
