/*
 * Runs a block host, the clients that join it and the storage reads on top of them against one
 * made service, whose release and faults the tests switch as they go. A test usually makes a
 * device, starts a host on it, joins a client and reads through that client, then changes the
 * service and looks at what readers get, what the store holds or which paths were asked for.
 * Service state sits on the shared `waters`, so the order of switching it and reading matters.
 * News from host to client may come after the call that caused it, which is why many checks wait.
 */
import { expect, test, vi } from "vitest";
import { fromUtf8, utf8 } from "../../src/bytes.ts";
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import type { AreaProgress } from "../../src/data/blocks/blockChannel.ts";
import { decodePayload } from "../../src/data/blocks/rasterPayload.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import type { Bbox } from "../../src/geo.ts";
import { archiveChain, fetchChain, heldArchiveTile, readArchiveTile } from "../../storage/blocks/archiveWalk.ts";
import { memoryDisk } from "../../storage/blocks/blockDisks.ts";
import {
  findBlock,
  heldTile,
  pieceIsCurrent,
  readReleaseDoc,
  readText,
  readTile,
} from "../../storage/blocks/blockReads.ts";
import { boatTiles } from "../../storage/blocks/keepSets.ts";
import { inTransaction } from "../../storage/database.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { BlockHost } from "./blockHost.ts";
import { isIndexBlock, openBlockStore } from "./blockStore.ts";

/**
 * Other tiles are worked out from this one: each zoom level doubles x and y, so its first child at
 * zoom 12 is 1708, 1442.
 */
const SURVEY: TileKey = { source: "bathymetry/v1/survey/area", z: 11, x: 854, y: 721 };
const BAY: Bbox = [-30.03, 46.81, -29.97, 46.85];
/**
 * Both the name to read the document by and its key in a manifest's `docRefs`.
 */
const REGISTRY = "bathymetry/v1/tiles.json";

const waters = new SampleWaters();

const madeDevice = () => waters.device();

test("documents, tiles and texts come out of blocks that are fetched once", async () => {
  const { startHost, join } = madeDevice();
  const client = join();
  // Asked before a host runs: the read has to wait for one and then be answered.
  const reading = readTile(SURVEY, "view", undefined, client);
  await startHost();
  const tile = await reading;
  if (tile === "absent") throw new Error("no tile");
  expect(decodePayload(tile.codec, tile.bytes).width).toBe(256);
  expect(pieceIsCurrent(tile, client)).toBe(true);

  const names = await readText({ source: "names/v1/c/names", z: 8, x: 106, y: 90 }, "view", undefined, client);
  expect(names.text).toContain("Hollin Island");
  expect(await readReleaseDoc(REGISTRY, "view", undefined, client)).toMatchObject({ maxzoom: 14 });
  expect(await readReleaseDoc("none.json", "view", undefined, client)).toBeUndefined();
  // A place without a tile is an answer, "absent", and not an error.
  expect(await readTile({ ...SURVEY, x: 5 }, "view", undefined, client)).toBe("absent");

  // Emptied so that only what the second reader causes is counted. It asks for one tile twice at
  // once and for a finer one, and none of the three may fetch a block again.
  waters.asked = [];
  const second = join();
  const finer = { ...SURVEY, z: 12, x: 2 * SURVEY.x, y: 2 * SURVEY.y };
  await Promise.all([SURVEY, SURVEY, finer].map((key) => readTile(key, "own", undefined, second)));
  expect(waters.asked.filter((path) => path.includes("/b/"))).toEqual([]);
});

test("a damaged block never counts as held; one damaged on the device is fetched again", async () => {
  const { disk, startHost, join } = madeDevice();
  const { store } = await startHost();
  const client = join();
  await client.release();
  // The release is in hand by now, so the fault meets the block and not the manifest.
  waters.service.faulty = /\/b\/water/;
  waters.service.fault = "damaged";
  // The fetcher reports "corrupt" only after a second read past the caches was no better.
  await expect(readTile(SURVEY, "view", undefined, client)).rejects.toMatchObject({ reason: "corrupt" });
  waters.service.fault = undefined;

  // The same read now succeeds, so nothing of the damaged answer was kept as held.
  const tile = await readTile(SURVEY, "view", undefined, client);
  if (tile === "absent") throw new Error("no tile");
  const bytes = await disk.read(tile.block);
  expect(store.has(tile.block) && bytes).toBeTruthy();
  // Zeros of the same length: the size still fits, and only the content can give the damage away.
  await disk.write(tile.block, new Uint8Array(bytes?.length ?? 0));
  expect(await readTile(SURVEY, "view", undefined, join())).toEqual(tile);
});

test("while a new release's block cannot be had, the older one serves, and is told apart", async () => {
  const { startHost, join } = madeDevice();
  const { host } = await startHost();
  const client = join();
  const before = await readTile(SURVEY, "view", undefined, client);

  // Listening starts before the host reads, or the news could be missed.
  const adopted = new Promise((resolve) => client.adopted.add(resolve));
  waters.service.release = "resurveyed";
  await host.read();
  await adopted;
  // Set only once the new release is adopted: its manifest and documents are there, and just the
  // water blocks fail.
  waters.service.faulty = /\/b\/water/;
  waters.service.fault = "unavailable";
  const meanwhile = await readTile(SURVEY, "view", undefined, client);
  expect(meanwhile).toEqual(before);
  // The tile equals the one read before, so this is how a reader can tell that it is out of date.
  expect(meanwhile !== "absent" && pieceIsCurrent(meanwhile, client)).toBe(false);

  waters.service.fault = undefined;
  const after = await readTile(SURVEY, "view", undefined, client);
  expect(after !== "absent" && pieceIsCurrent(after, client)).toBe(true);
  expect(after).not.toEqual(before);
});

test("where the release before is published again, in place of a faulty one, all follow it back", async () => {
  const { startHost, join } = madeDevice();
  const { host } = await startHost();
  const client = join();
  await readTile(SURVEY, "view", undefined, client);
  // Collects each version as the client adopts it. "sample-1" must come after "sample-2", so a
  // release is followed because it is published and not because its version is higher.
  const followed: string[] = [];
  client.adopted.add(({ manifest }) => followed.push(manifest.version));
  for (const release of ["resurveyed", "first"] as const) {
    waters.service.release = release;
    await host.read();
  }
  await vi.waitFor(() => expect(followed).toEqual(["sample-2", "sample-1"]));
});

test("a release whose documents cannot be had is not taken up", async () => {
  const { startHost, join } = madeDevice();
  const { host } = await startHost();
  const client = join();
  expect((await client.release()).manifest.version).toBe("sample-1");
  waters.service.release = "resurveyed";
  waters.service.faulty = /\/d\//;
  waters.service.fault = "missing";
  await host.read();
  // The list has to match in full, so "sample-2" may not be in it. Further down `arrayContaining`
  // lets the older version stay beside the new one.
  expect(host.stats).toMatchObject({ versions: ["sample-1"] });
  waters.service.fault = undefined;
  // The failed attempt does not rule the release out: the next read takes it up.
  await host.read();
  expect(host.stats).toMatchObject({ versions: expect.arrayContaining(["sample-2"]) });
});

/** The first digit of the hash of the index file of water. */
const OF_WATER = /(?<="water":\{"0\/0\/0":\[")./;

test("a manifest that was damaged on its way is replaced by the whole one of the same version", async () => {
  const { startHost, join } = madeDevice();
  // Taken before the spy replaces it, since the mock calls the real method. It is passed
  // `waters.service` as `this`, which a method taken off its object loses.
  const { answer } = waters.service;
  const damaged = vi.spyOn(waters.service, "answer").mockImplementation((path, ...rest) => {
    const given = answer.call(waters.service, path, ...rest);
    if (!path.endsWith("/manifest.json")) return given;
    // Another digit in the same place, "0" to "1" and any other to "0": the manifest keeps its
    // form and version but names a wrong hash for the index file.
    return { ...given, body: utf8(fromUtf8(given.body).replace(OF_WATER, (digit) => (digit === "0" ? "1" : "0"))) };
  });
  const { host } = await startHost();
  const client = join();
  await client.release();
  await expect(readTile(SURVEY, "view", undefined, client)).rejects.toThrow();
  damaged.mockRestore();
  // The version is the one already known, so a host that compared versions alone would keep the
  // damaged manifest.
  await host.read();
  await vi.waitFor(() =>
    expect(readTile(SURVEY, "view", undefined, client)).resolves.toMatchObject({ codec: "terrain" }),
  );
});

test("a saved area is fetched whole, outlives a restart without a network, and goes when it is given up", async () => {
  const { startHost, join } = madeDevice();
  const first = await startHost();
  const client = join();
  await client.release();
  const progress: AreaProgress[] = [];
  client.areas.add((area) => progress.push(area.progress));
  client.send({ t: "pin-area", id: "bay", bbox: BAY });
  // Waits for a first full report. Without it `held` and `total` could both be undefined in the
  // next check and pass as equal.
  await vi.waitFor(() => expect(progress.at(-1)).toMatchObject({ held: expect.any(Number), maxzoom: 14 }), 10_000);
  await vi.waitFor(() => expect(progress.at(-1)?.held).toBe(progress.at(-1)?.total), 10_000);
  expect(progress.at(-1)?.heldBytes).toBe(progress.at(-1)?.totalBytes);
  // The pinned area has to outlive this, as the reads after the restart show.
  client.send({ t: "forget" });
  await readReleaseDoc(REGISTRY, "save", undefined, client);
  await first.stop();

  // Off before the second host starts, so whatever is read from here on comes from the device.
  waters.service.fault = "off";
  const { host, store } = await startHost();
  const later = join();
  const inBay = { source: "bathymetry/v1/survey/bay", z: 14, x: 6826, y: 5774 };
  expect(await readTile(inBay, "view", undefined, later)).toMatchObject({ codec: "terrain" });
  // Two levels below `SURVEY`: 4 × 854 + 3 and 4 × 721.
  expect(await heldTile({ ...SURVEY, z: 13, x: 3419, y: 2884 }, later)).not.toBe("missing");

  // Index blocks are left out, as they may stay when the area goes.
  const blocks = () => store.ids.filter((id) => !isIndexBlock(id));
  // Makes sure that there is something to lose before the list is expected to be empty.
  expect(blocks().length).toBeGreaterThan(5);
  host.hear({ t: "unpin", id: "bay" });
  // Unpinning comes first: while the area is pinned, `forget` leaves its blocks in place.
  host.hear({ t: "forget" });
  await vi.waitFor(() => expect(blocks()).toEqual([]));
  expect(store.pins).toEqual([]);
});

test("a position that finds the device full has its room from charts that can be fetched again", async () => {
  const { startHost, join, workerName } = madeDevice();
  const { store } = await startHost();
  await readTile(SURVEY, "view", undefined, join());
  // There must be loose blocks first, or the zero at the end would prove nothing.
  expect(store.stats.loose).toBeGreaterThan(0);
  // The transaction runs under the name of this device's worker, and the stub is taken away again
  // before the wait.
  vi.stubGlobal("name", workerName);
  const error = new DOMException("no room", "QuotaExceededError");
  const transaction = { durability: "strict", done: Promise.reject(error), error, abort() {} } as const;
  // The caller still gets the very error of the transaction; making room does not hide it.
  await expect(inTransaction(transaction, async () => {})).rejects.toBe(error);
  vi.unstubAllGlobals();
  await vi.waitFor(() => expect(store.stats.loose).toBe(0));
  // Not everything goes: blocks that are not loose are still there.
  expect(store.ids.length).toBeGreaterThan(0);
});

test("a dead network fails at once, and readers hear when it is back", async () => {
  const { startHost, join } = madeDevice();
  const { host } = await startHost();
  const client = join();
  await client.release();
  // Waits until nothing is under way. A download that got through after the failing one began
  // would keep the fetcher from taking the network for dead.
  await vi.waitFor(() => expect(host.stats).toMatchObject({ busy: 0, queued: 0 }));
  waters.service.fault = "off";
  await expect(readTile(SURVEY, "view", undefined, client)).rejects.toMatchObject({ reason: "network" });
  // Listens before the network is tried again, so that the answer cannot slip by.
  const back = new Promise<readonly string[]>((resolve) => client.reachable.add(resolve));
  waters.service.fault = undefined;
  // Has the link tried at once, without waiting for the timer of the next probe.
  client.send({ t: "online" });
  expect((await back).length).toBeGreaterThan(0);
  expect(await readTile(SURVEY, "view", undefined, client)).toMatchObject({ codec: "terrain" });
});

test("a block in no release fails with its name, and a reader that gives up leaves others alone", async () => {
  const { startHost, join } = madeDevice();
  await startHost();
  const client = join();
  const release = await client.release();
  // Well formed, but listed nowhere: the error has to name it.
  const id = "0123456789abcdef";
  await expect(client.want(id, "view")).rejects.toThrow(`block ${id} is in no release this device reads`);

  const doc = release.manifest.docRefs[REGISTRY]?.id ?? "";
  const impatient = new AbortController();
  const givenUp = client.want(doc, "ahead", impatient.signal);
  // Joins before the other gives up. The fetcher drops a download when its last waiter leaves, so
  // the abort may settle only its own promise.
  const patient = client.want(doc, "view");
  impatient.abort(new Error("left"));
  await expect(givenUp).rejects.toThrow("left");
  await patient;
  expect(client.has(doc)).toBe(true);
  // Resolves only when no more urgent download is left, so a job that stayed behind would hang the
  // test here.
  await client.turn("ahead");
});

test("a block wanted once more, and more urgently, is fetched once", async () => {
  const { startHost, join } = madeDevice();
  await startHost();
  const client = join();
  await client.release();
  const entry = await findBlock(SURVEY, "ahead", undefined, client);
  // A string stands for an outcome without a block, and the test cannot go on with it.
  if (typeof entry === "string") throw new Error(entry);
  const asked = () => waters.asked.filter((path) => path.includes(entry.id.slice(0, 16)));
  // Finding the block must not fetch it, or the counts below would start too high.
  expect(asked()).toHaveLength(0);
  waters.service.fault = "slow";
  // Long enough that the first download is still running when the second want arrives.
  waters.service.slowMs = 200;
  const wanted = client.want(entry.id, "ahead");
  // The first request is out before the second want, which therefore meets a download under way
  // and not one still queued.
  await vi.waitFor(() => expect(asked()).toHaveLength(1));
  await Promise.all([wanted, client.want(entry.id, "view")]);
  expect(asked()).toHaveLength(1);
});

test("a host that was stopped tells nobody how its last reads failed", async () => {
  const say = vi.fn();
  const fetchManifest = () => Promise.reject(new Error("too late"));
  const store = await openBlockStore({ disk: memoryDisk("stopped") });
  const host = new BlockHost({ store, say, fetchManifest });
  const reading = host.read();
  // A rejected promise is only handled after the running code ends, so the host is stopped before
  // it learns of the failure. `read` must still resolve, and say nothing.
  host.stop();
  await reading;
  expect(say).not.toHaveBeenCalled();
});

test("an archive's missing tile is stood for by the nearest one above", async () => {
  const { startHost, join } = madeDevice();
  await startHost();
  const client = join();
  const urlOf = (place: string) => `${API_ROOT}/bathymetry/v1/survey/area-0123456789ab.pmtiles/${place}.png`;
  // Three levels below `SURVEY`: x is 8 × 854 + 5 = 6837 and y is 8 × 721 + 2 = 5770.
  const deep = urlOf(`14/${8 * SURVEY.x + 5}/${8 * SURVEY.y + 2}`);
  expect(await heldArchiveTile(deep, client)).toBeUndefined();
  // `k` counts the levels up to the tile that stands in, here one, from zoom 14 to 13. `x` and `y`
  // stay those of the tile that was asked for.
  const up = { k: 1, x: 8 * SURVEY.x + 5, y: 8 * SURVEY.y + 2, of: expect.stringContaining("survey/area/13/") };
  const body = await readArchiveTile(deep, undefined, "view", client);
  expect(body).toMatchObject({ coded: "terrain", up });
  expect(await heldArchiveTile(deep, client)).toEqual(body);
  // Where no tile above can stand in either, the answer is null; an address of another form is an
  // error.
  expect(await readArchiveTile(urlOf("10/1/1"), undefined, "view", client)).toBeNull();
  await expect(readArchiveTile(`${API_ROOT}/a/1/0/0.png`, undefined, "view", client)).rejects.toThrow(
    "not an archive tile",
  );
  const heldOfChain = () => Promise.all(archiveChain(deep).map((key) => heldTile(key, client)));
  // Reading the one tile did not settle the whole chain: `undefined` marks what the device cannot
  // tell yet. After `fetchChain` none may be left.
  expect(await heldOfChain()).toContain(undefined);
  await fetchChain(archiveChain(deep), "view", undefined, client);
  expect(await heldOfChain()).not.toContain(undefined);
});

test("blocks that a boat needs are kept, under whichever release holds her tiles", async () => {
  const { startHost, join } = madeDevice();
  const { host } = await startHost();
  const client = join();
  // Named before the tile is read; the host hears of it in its own time, hence the waits on
  // `isInUse`.
  boatTiles("boat:1", [SURVEY], client);
  const before = await readTile(SURVEY, "boat", undefined, client);
  if (before === "absent") throw new Error("no tile");
  await vi.waitFor(() => expect(host.isInUse(before.block)).toBe(true));
  waters.service.release = "resurveyed";
  await host.read();
  // The newest release comes first in `known`. The next read has to wait for it, or it could still
  // bring the old block.
  await vi.waitFor(() => expect(client.known[0]?.manifest.version).toBe("sample-2"));
  const after = await readTile(SURVEY, "boat", undefined, client);
  if (after === "absent") throw new Error("no tile");
  // Use passes from the old block to the new one, so the boat does not hold on to both.
  await vi.waitFor(() => expect([host.isInUse(after.block), host.isInUse(before.block)]).toEqual([true, false]));
  // Null gives up the boat's tiles, and with them the claim on the block.
  boatTiles("boat:1", null, client);
  await vi.waitFor(() => expect(host.isInUse(after.block)).toBe(false));
});
