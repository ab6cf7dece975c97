import { createServer, type Server, type ServerResponse } from "node:http";
import { gzipSync } from "node:zlib";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { closeServer, HERE, listen } from "../../standin/localServer.ts";
import { MadeCaches } from "../../test/made/madeCaches.ts";
import { BasemapGenerations } from "./basemapGenerations.ts";
import { joinRead } from "./boundedRead.ts";
import { networkOrCached } from "./cacheAnswers.ts";
import { bareUrl, INTERNAL_KEYS } from "./cacheContract.ts";
import { type CacheEntry, type CacheStore, CacheWriteQueue } from "./cacheWriteQueue.ts";
import { reconcileNames } from "./namesIndexCache.ts";
import { activateShell, installShell } from "./shellInstall.ts";

// Must run before the imports: cacheContract.ts reads this global while it loads, and throws when
// it is not defined.
vi.hoisted(() =>
  vi.stubGlobal("__QM_CACHE__", {
    build: "0123456789",
    passParam: "qmp",
    firstByteMs: 300,
    idleMs: 300,
    cacheAfterMs: 60,
    runtimeBasemap: "basemap-",
    shellAssets: ["el", "de", "fr"].map((lang) => `assets/i18n-${lang}-core-1.js`),
  }),
);

let caches: MadeCaches;
// The modules look up the global caches at each call, so replacing it here reaches them although
// they are loaded already.
beforeEach(() => {
  caches = new MadeCaches();
  vi.stubGlobal("caches", caches);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  // The server tests wait on real clocks and would hang if fake timers were left on.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * A response's body can be read only once, so each call makes a new one.
 */
const entry = (key: string, bytes = 10): CacheEntry => ({ key, bytes, make: () => new Response(key) });

// The separator before the parameter stays and the one after it goes: ?b=2&qmp=1&c=3 loses
// "qmp=1&". A separator left at the end or before # is then cut off. In the last row qmp follows a
// letter, not ? or &, so nothing matches.
test.each([
  ["https://a.test/x?qmp=1", "https://a.test/x"],
  ["https://a.test/x?qmp=1&b=2", "https://a.test/x?b=2"],
  ["https://a.test/x?b=2&qmp=1", "https://a.test/x?b=2"],
  ["https://a.test/x?b=2&qmp=1&c=3#d", "https://a.test/x?b=2&c=3#d"],
  ["https://a.test/x?qmp=1#d", "https://a.test/x#d"],
  ["https://a.test/x?aqmp=1", "https://a.test/x?aqmp=1"],
])("%s is kept as %s", (url, bare) => expect(bareUrl(url)).toBe(bare));

let server: Server;
let port: number;
let asked = 0;
const answers: Record<string, (response: ServerResponse) => void> = {
  "/whole": (response) => {
    response.writeHead(200, { "content-encoding": "gzip" });
    // The delay keeps the first read open while the second caller joins it.
    setTimeout(() => response.end(gzipSync("the whole text")), 50);
  },
  "/missing": (response) => setTimeout(() => response.writeHead(404).end("no"), 50),
  "/stalls": (response) => response.writeHead(200).write("half"),
};
beforeAll(async () => {
  server = createServer(({ url }, response) => {
    // Counts what really reaches the server, which tells a joined read from a repeated one.
    asked += 1;
    answers[url ?? ""]?.(response);
  });
  port = await listen(server);
});
afterAll(() => closeServer(server));
const request = (path: string) => new Request(`http://${HERE}:${port}${path}`);

test("a whole answer is shared by all who ask meanwhile; any other is read again by each", async () => {
  asked = 0;
  // The first call enters its read in the shared map before it first awaits, so the second one
  // finds it there.
  const [owner, joined] = await Promise.all([joinRead(request("/whole"), 5000), joinRead(request("/whole"), 5000)]);
  expect([asked, owner.isOwner, joined.isOwner]).toEqual([1, true, false]);
  const [first, second] = [owner.read.answer(), joined.read.answer()];
  expect([await first.text(), await second.text()]).toEqual(["the whole text", "the whole text"]);
  // The body is decoded by now; with the header kept, a reader would take plain text for gzip.
  expect(first.headers.has("content-encoding")).toBe(false);
  asked = 0;
  // A 404 has no whole bytes to share, so the joining caller waits for it and then sends its own
  // request: two in all.
  const missed = await Promise.all([joinRead(request("/missing"), 5000), joinRead(request("/missing"), 5000)]);
  const texts = missed.map(async ({ read }) => `${read.answer().status} ${await read.answer().text()}`);
  expect([asked, ...(await Promise.all(texts))]).toEqual([2, "404 no", "404 no"]);
});

// The first piece arrives, then 300 ms pass without another and the idle clock aborts, long before
// the total of 5000 ms.
test("a read that stalls ends", async () => {
  await expect(joinRead(request("/stalls"), 5000)).rejects.toThrow("stalled");
});

test("a slow or failing network is answered for by the kept copy, if there is one", async () => {
  const kept = async () => new Response("kept");
  const none = async () => undefined;
  const after = (ms: number) =>
    new Promise<Response>((resolve) => setTimeout(() => resolve(new Response("fresh")), ms));
  const text = async (answer: Promise<Response>) => (await answer).text();
  // The kept copy gets its turn after 60 ms. An answer after 100 ms is late too, but with nothing
  // kept it is still waited for.
  expect(await text(networkOrCached(after(0), kept))).toBe("fresh");
  expect(await text(networkOrCached(after(400), kept))).toBe("kept");
  expect(await text(networkOrCached(after(100), none))).toBe("fresh");
  expect(await text(networkOrCached(Promise.reject(new Error("offline")), kept))).toBe("kept");
  expect((await networkOrCached(Promise.reject(new Error("offline")), none)).type).toBe("error");
});

test("writes wait until the page is quiet, but not for ever, and the newest of a key is written", async () => {
  vi.useFakeTimers();
  const queue = new CacheWriteQueue({ writeQuietMs: 1000, writeHoldMs: 5000, writeMaxBytes: 1000 });
  const batches: string[][] = [];
  const store: CacheStore = {
    name: "made",
    write: async (entries) => void batches.push(entries.map(({ key }) => key)),
  };
  const older = queue.put(store, entry("a"));
  queue.put(store, { ...entry("a"), make: () => new Response("newer") });
  // Settles without any timer running, because the replaced entry is resolved as soon as the newer
  // one takes its place.
  await older;
  expect(await queue.held("a")?.text()).toBe("newer");
  for (let i = 0; i < 10; i += 1) queue.put(store, entry(`b${i}`));
  // Asking every 100 ms never leaves the 250 ms pause that a write waits for, so only the 5000 ms
  // limit lets the writes through.
  const busy = setInterval(() => queue.asked(), 100);
  await vi.advanceTimersByTimeAsync(4900);
  expect(batches).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  // Eleven entries, a and b0 to b9, go out in groups of at most eight.
  expect(batches.map(({ length }) => length)).toEqual([8, 3]);
  expect(queue.held("a")).toBeUndefined();
  clearInterval(busy);
  // 1000 bytes reach writeMaxBytes, so the flush starts at once, but it still waits until 250 ms
  // after the last request.
  queue.put(store, entry("large", 1000));
  await vi.advanceTimersByTimeAsync(300);
  expect(batches.at(-1)).toEqual(["large"]);
  // For a newer worker that waits.
  queue.put(store, entry("last"));
  queue.asked();
  // Leaving skips both waits, even though the page asked just now.
  queue.leave();
  await vi.advanceTimersByTimeAsync(0);
  expect(batches.at(-1)).toEqual(["last"]);
});

test("the imagery's oldest cache goes when the newest is full, and a full disk makes room", async () => {
  const limits = { runtimeBasemap: "basemap-", generations: 2, runtimeBasemapBytes: 200 };
  const basemap = new BasemapGenerations(limits);
  // Each cache's share is 200 / 2 = 100 bytes, so every entry fills one. The third write begins
  // basemap-3 and drops basemap-1.
  for (const key of ["1", "2", "3"]) await basemap.write([entry(`https://a.test/${key}`, 100)]);
  expect(await caches.keys()).toEqual(["basemap-2", "basemap-3"]);
  // A worker that starts anew goes on in the newest.
  await caches.open("basemap-3").then((cache) => cache.put(INTERNAL_KEYS.basemapFill, new Response("40")));
  const next = new BasemapGenerations(limits);
  // The noted 40 and these 50 make 90, still below 100, so no new cache begins.
  await next.write([entry("https://a.test/4", 50)]);
  expect(caches.contents["basemap-3"]).toContain("https://a.test/4");
  caches.isFull = true;
  // The first failing put drops basemap-2 and ends the batch, so the second entry is not tried.
  await next.write([entry("https://a.test/5"), entry("https://a.test/6")]);
  expect(await caches.keys()).toEqual(["basemap-3"]);
});

test("a newer names index drops the files that it does not name", async () => {
  const cache = await caches.open("quillomarn-data");
  // Names are percent-encoded in the address and must be decoded before they are compared with the
  // index.
  const file = (name: string) => `https://data.test/names/v1/search/c/${encodeURIComponent(name)}.tsv.gz`;
  for (const name of ["são-1", "ab-1", "cd-1"]) await cache.put(file(name), new Response());
  await reconcileNames(JSON.stringify({ built: "2", keys: { são: "1", ab: "2" } }));
  // ab-1 gives way to ab-2, and cd is not named at all. The version is noted last, after the
  // deletions.
  expect(caches.contents["quillomarn-data"]).toEqual([file("são-1"), INTERNAL_KEYS.namesBuilt]);
  await expect(reconcileNames("{}")).rejects.toThrow("not a names index");
});

test("a new build clears away the old one's page, and keeps what the page keeps", async () => {
  const own = ["quillomarn-shell-0123456789", "quillomarn-data", "quillomarn-track-7", "basemap-3"];
  const before = "quillomarn-shell-9876543210";
  for (const name of ["quillomarn-shell-5555555555", before, ...own, "other"]) await caches.open(name);
  const kept = ["https://data.test/names/v1/search/index.json", INTERNAL_KEYS.problem];
  const data = await caches.open("quillomarn-data");
  for (const url of [...kept, "https://data.test/old.json"]) await data.put(url, new Response());
  // Words of a language that is not the device's are kept when the user reads them, not when a build installs.
  const words = "https://app.test/assets/i18n-el-core-1.js";
  const old = await caches.open(before);
  for (const url of [words, "https://app.test/assets/index-0.js"]) await old.put(url, new Response());
  // A tab of the build before may have to start its watch's worker anew.
  await activateShell(true);
  // Only the shell from two builds back and the foreign cache are gone so far.
  expect((await caches.keys()).sort()).toEqual([before, ...own].sort());
  await activateShell(false);
  // The Greek words moved into the new shell, since the new build lists the same file; index-0.js
  // is not on its list.
  expect(caches.contents).toMatchObject({ "quillomarn-data": kept, "quillomarn-shell-0123456789": [words] });
  expect((await caches.keys()).sort()).toEqual([...own].sort());
});

test("a new build keeps its own page alone, and the words of every language that was read and of the device's own", async () => {
  const old = await caches.open("quillomarn-shell-9876543210");
  await old.put("https://app.test/assets/i18n-el-core-0.js", new Response());
  vi.stubGlobal("location", new URL("https://app.test/"));
  vi.stubGlobal("navigator", { languages: ["de"] });
  const page = (build: number) => `<script type="module" src="./assets/i18n-el-core-${build}.js"></script>`;
  // The contract lists no file ending in core-2, so this page does not belong to the build being
  // installed.
  vi.stubGlobal("fetch", async () => new Response(page(2)));
  await expect(installShell()).rejects.toThrow("another build");
  vi.stubGlobal("fetch", async () => new Response(page(1)));
  await installShell();
  const kept = caches.contents["quillomarn-shell-0123456789"]?.map((url) => url.split("/").at(-1));
  // The empty name is the page itself, whose address ends in a slash. French is missing: it is
  // neither the device's language nor in the old shell.
  expect(kept?.sort()).toEqual(["", "i18n-de-core-1.js", "i18n-el-core-1.js"]);
});
