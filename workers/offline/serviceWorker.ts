// The worker that opens the page without a network: what it answers, and from where.
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import { IMAGERY_ROOT } from "../../src/data/imageryRoot.ts";
import { NAMES_FILE, NAMES_INDEX, PAGE_CACHES } from "../../src/data/pageCaches.ts";
import { BasemapGenerations } from "./basemapGenerations.ts";
import { boundedRead, type NetworkRead } from "./boundedRead.ts";
import { cacheFirst, keptCopy, networkOrCached, writes } from "./cacheAnswers.ts";
import { bareUrl, contract, SHELL_CACHE } from "./cacheContract.ts";
import { plainStore } from "./cacheWriteQueue.ts";
import { namesManifest } from "./namesIndexCache.ts";
import { noteProblem } from "./problems.ts";
import { onNotificationClick, onPush, windows } from "./pushNotices.ts";
import { activateShell, installShell, isPageOfBuild, ROOT } from "./shellInstall.ts";

declare const self: ServiceWorkerGlobalScope;

const basemap = new BasemapGenerations(contract);
const shell = plainStore(SHELL_CACHE);
const data = plainStore(PAGE_CACHES.data);

const PUBLIC_TERRAIN = /^\/elevation-tiles-prod\/terrarium\/\d+\/\d+\/\d+\.png$/;
const RELIEF = /\/relief\/terrarium\/\d+\/\d+\/\d+\.png$/;
/**
 * `URL.hostname` keeps the brackets of an IPv6 address, so they belong in the entry.
 */
const LOOPBACK = new Set(["localhost", "127.0.0.1", "[::1]"]);

/**
 * Resolved against the worker's own address: a script at `/app/sw.js` gives `/app/` on its origin,
 * with the slash at the end that the comparisons below count on.
 */
const scope = new URL(ROOT, location.href).href;
const API_HOST = new URL(API_ROOT, location.href).host;

/**
 * `host` includes the port and `hostname` does not, so the API must match with its port while a
 * loopback name passes with any.
 */
const isDataOrigin = ({ origin, host, hostname }: URL) =>
  origin === location.origin || host === API_HOST || LOOPBACK.has(hostname);

/**
 * The public terrain path counts on every host, the relief path only on a data origin.
 */
const isBasemap = (url: URL) =>
  (url.href.startsWith(`${IMAGERY_ROOT}/`) && url.pathname.includes("/tile/")) ||
  PUBLIC_TERRAIN.test(url.pathname) ||
  (isDataOrigin(url) && RELIEF.test(url.pathname));

/** Nothing for what the worker leaves to the browser. */
function answer(event: FetchEvent): Promise<Response> | undefined {
  const { request } = event;
  const url = new URL(request.url);
  // Comes before the tests of the address, so that opening a page is handled as a navigation
  // whatever its path looks like.
  if (request.mode === "navigate") return navigation(event);
  if (isBasemap(url)) return cacheFirst(event, basemap, contract.totalMs);
  if (isDataOrigin(url) && NAMES_INDEX.test(url.pathname)) return namesManifest(event);
  if (isDataOrigin(url) && NAMES_FILE.test(url.pathname)) return cacheFirst(event, data, contract.totalMs);
  // The build's files, whose names tell their content. Anything else of this origin may be a service's answer, or chart
  // data that a newer release replaces.
  if (url.href.startsWith(`${scope}assets/`)) {
    // The last argument is true only for an address without a query.
    return cacheFirst(event, shell, contract.shellTotalMs, url.search === "");
  }
  return undefined;
}

/**
 * One bounded read serves both the answer and the kept shell. For the root, everything from `?` or
 * `#` on is cut before the comparison with `scope`, so a link to a thread still counts as the
 * application's page.
 */
async function navigation(event: FetchEvent): Promise<Response> {
  const { request } = event;
  const read = boundedRead(request, contract.shellTotalMs);
  // Other pages lie beside the application's own, and must not take its place.
  const isRoot = bareUrl(request.url).split(/[?#]/, 1)[0] === scope;
  const network = read.then(async (page) => {
    if (!isRoot) return page.answer();
    const isOwn = isOwnPage(page);
    // `answer()` is called once for the cache and again for the page, because the body of a
    // response can be read only once.
    if (isOwn) event.waitUntil(keepPage(page.answer()));
    // Else a server in trouble, a harbour's sign-in page, or a newer build whose scripts may be lost on the way.
    return (isOwn ? undefined : await keptShell()) ?? page.answer();
  });
  // Keeps the worker alive until the read is done, even if a kept copy has answered by then. The
  // empty `catch` stops a failed read from rejecting the event's lifetime; the caller still sees
  // the failure through `network`.
  event.waitUntil(network.catch(() => {}));
  // The fallback tries the page under `ROOT` first, and a copy of the very address only if there
  // is none.
  return networkOrCached(network, async () => (await keptShell()) ?? keptCopy(request.url));
}

/**
 * A `basic` response is one of this origin that was not made opaque. Without the whole body in
 * `bytes` nothing can be compared with the build's file names, so such a page is not kept.
 */
function isOwnPage({ response, bytes }: NetworkRead): boolean {
  if (response.type !== "basic" || response.redirected || bytes === undefined) return false;
  return isPageOfBuild(new TextDecoder().decode(bytes));
}

/**
 * A failed write is noted and not thrown: the page has its answer regardless.
 */
async function keepPage(page: Response): Promise<void> {
  try {
    // `keptShell` looks under the same key, so each newer copy replaces the last.
    await (await caches.open(SHELL_CACHE)).put(ROOT, page);
  } catch (error) {
    await noteProblem("shell page", error);
  }
}

const keptShell = async () => (await caches.open(SHELL_CACHE)).match(ROOT);

/**
 * The windows are counted first, and more than one means that tabs besides the current one may
 * need the earlier build's files. Claiming comes last, when the caches have been taken over and
 * cleared.
 */
async function activate(): Promise<void> {
  await activateShell((await windows()).length > 1);
  await self.clients.claim();
}

self.addEventListener("install", (event) => event.waitUntil(installShell()));
self.addEventListener("activate", (event) => event.waitUntil(activate()));

self.addEventListener("fetch", (event) => {
  if (event.request.method !== "GET") return;
  writes.asked();
  // `respondWith` has to be called before the event handler returns, which is why `answer` gives a
  // promise or `undefined` at once and is not async itself.
  const response = answer(event);
  if (response !== undefined) event.respondWith(response);
});

self.addEventListener("message", (event) => {
  // Messages without data or without a port pass through harmlessly: an unknown type matches no
  // branch, and an answer is posted only where a port came along.
  const type: unknown = event.data?.type;
  const [port] = event.ports;
  if (type === "SKIP_WAITING") event.waitUntil(self.skipWaiting());
  else if (type === "GIVE_WAY") writes.leave();
  else if (type === "BUILD") port?.postMessage(contract.build);
  else if (type === "RELEASE") port?.postMessage(contract.release);
});

self.addEventListener("push", (event) => event.waitUntil(onPush(event.data)));
self.addEventListener("notificationclick", (event) => event.waitUntil(onNotificationClick(event.notification)));
