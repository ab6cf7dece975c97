/*
 * Runs the chart data against a made device and tile service, mostly through a real message
 * channel as a worker would use it. `madeData` opens the data on a device of its own, and `joined`
 * puts a client on it and records what passes over the port. The tests then set faults or another
 * release on the shared `waters` and check answers, messages and the memo's counts. A fault is set
 * only once the setup that has to succeed is done, since it acts on all that is asked for
 * afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";
import { chartReads } from "../../src/chart/frame/frameReads.ts";
import { planGrid } from "../../src/compute/depthWindow/gridPlan.ts";
import { BATHY_API } from "../../src/data/bathymetry/dataRoots.ts";
import type { Bbox } from "../../src/geo.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { type ChartData, openChartData } from "./chartData.ts";
import type { ChartDataClient } from "./chartDataClient.ts";
import { chartDataPortClient } from "./portClient.ts";
import type { ChartDataPortMessage, ChartDataRequest, TileBody } from "./portMessages.ts";
import { serveChartDataPort } from "./portServer.ts";
import { BodyDecoder } from "./tileBodies.ts";

/**
 * Lies within tile 11/853/721, which tests below read by its address.
 */
const BAY: Bbox = [-30.03, 46.81, -29.97, 46.85];
const RELIEF = "http://relief.test/terrarium";

const waters = new SampleWaters();

afterEach(() => void vi.unstubAllGlobals());

/**
 * The host is given back so that a test can make it read a newer release.
 */
async function madeData() {
  const device = waters.device();
  const { host } = await device.startHost();
  const blocks = device.join();
  await blocks.release();
  return { host, blocks, data: openChartData({ blocks, reliefRoot: RELIEF }) };
}

/** A worker's end of a port to the data, and all that was said over it. */
function joined(data: ChartData, name = "chart") {
  const { port1, port2 } = new MessageChannel();
  const said: ChartDataPortMessage[] = [];
  const post = port2.postMessage.bind(port2);
  // Wrapped before the client is made, so that its requests are recorded. With the listener below,
  // `said` holds both directions in one list.
  port2.postMessage = (message: ChartDataRequest) => {
    said.push(message);
    post(message);
  };
  port2.addEventListener("message", ({ data: heard }) => said.push(heard));
  serveChartDataPort(data, port1, name);
  waters.open.push(port1, port2);
  return { client: chartDataPortClient(port2), said, kinds: () => said.map((one) => ("t" in one ? one.t : one.id)) };
}

async function bayReads(client: Pick<ChartDataClient, "manifest">) {
  const registry = await client.manifest();
  // The tiles that a 200 by 180 grid over the bay needs, each with the plan's own word on whether
  // it may be absent.
  const reads = chartReads(registry, planGrid(registry, { bbox: BAY, width: 200, height: 180 }).data);
  return [...reads].map(([url, { absentOk }]) => ({ url, absentOk, read: true }));
}

test("tiles are read once, and then answered at once, to each worker", async () => {
  const { data } = await madeData();
  const one = joined(data);
  const items = await bayReads(one.client);
  const first = await one.client.readAll(items, undefined, "view");
  // Each tile is in exactly one of the two maps, held or being read.
  expect(first.held.size + first.reads.size).toBe(items.length);
  const pixels = await Promise.all(first.reads.values());
  // 256 × 256 pixels of 4 bytes are 262,144.
  expect(pixels.every((tile) => tile?.length === 262_144)).toBe(true);

  const other = joined(data, "relief");
  // Emptied so that it shows only what the second worker causes: all comes from the page's memo,
  // with no read and no request.
  waters.asked = [];
  const second = await other.client.readAll(items, undefined, "view");
  expect([second.held.size, second.reads.size, waters.asked]).toEqual([items.length, 0, []]);
  const [item] = items;
  expect(second.held.get(item?.url ?? "")).toEqual(await first.reads.get(item?.url ?? ""));
  // Its own cache answers from now on.
  other.said.length = 0;
  // `said` has requests and answers, so an empty list means that the port was not used at all.
  await other.client.readAll(items, undefined, "view");
  await other.client.held(items.map(({ url }) => url));
  expect(other.said).toEqual([]);
});

test("an absent tile is an answer where that is allowed, and else a missing one", async () => {
  const { data } = await madeData();
  const { client } = joined(data);
  const url = `${BATHY_API}/survey/area/11/5/5.png`;
  expect(await client.tileBytes(url, undefined, true)).toBeNull();
  // The call before left the absence in the memo, so it is held at once and not read.
  expect((await client.readAll([{ url, absentOk: true, read: true }])).held.get(url)).toBe("absent");
  // The same known absence is a failure for a caller that does not allow it.
  await expect(client.tileBytes(url)).rejects.toMatchObject({ name: "FetchFailed", reason: "missing" });
  const { reads } = await client.readAll([{ url, absentOk: false, read: true }]);
  await expect(reads.get(url)).rejects.toMatchObject({ reason: "missing" });
  // The row's name is decoded for the message: "a%20row" becomes "a row".
  await expect(client.tileBytes("refused:a%20row/9/1/1")).rejects.toThrow("row a row: this build cannot read it");
});

test("called off, each read tells the server, and the caller gets its reason", async () => {
  const { data } = await madeData();
  const { client, said } = joined(data);
  const items = await bayReads(client);
  // Set after the manifest was read. Slow answers keep every tile among `reads` until the abort.
  waters.service.fault = "slow";
  const stop = new AbortController();
  const { reads } = await client.readAll(items, stop.signal);
  expect(reads.size).toBe(items.length);
  stop.abort(new Error("panned away"));
  await expect(reads.get(items[0]?.url ?? "")).rejects.toThrow("panned away");
  expect(said.filter((one) => "t" in one && one.t === "cancel")).toHaveLength(items.length);
});

test("whether a read waits for a download, and what stands in meanwhile, is told without reading", async () => {
  const { data } = await madeData();
  const { client } = joined(data);
  // `coarse` is the tile one zoom above `fine`: 3413 and 2884 halved and rounded down give 1706
  // and 1442.
  const fine = `${BATHY_API}/survey/area/13/3413/2884.png`;
  const coarse = `${BATHY_API}/survey/area/12/1706/1442.png`;
  expect([await client.waits([fine]), await client.waits([])]).toEqual([[true], []]);
  await client.tileBytes(coarse);
  expect(await client.waits([coarse])).toEqual([false]);
  const chain = [
    [fine, null],
    [coarse, null],
  ] as const;
  // The first chain passes over `fine`, which is not held, and finds `coarse`. The second has
  // nothing else to offer and gives null, so looking did not fetch `fine`.
  const hits = await client.standIns([chain, [[fine, null]]]);
  expect(hits.map((hit) => hit && [hit.url, hit.absent, hit.bytes.length])).toEqual([[coarse, null, 262_144], null]);
});

test("a second port of the same name ends the first", async () => {
  const { data } = await madeData();
  const first = joined(data);
  const items = await bayReads(first.client);
  waters.service.fault = "slow";
  void first.client.readAll(items);
  // The reads must be running in the memo before the second port comes, or the zero below would
  // prove nothing.
  await vi.waitFor(() => expect(data.tiles.stats().reading).toBe(items.length));
  // Takes the default name "chart" again, which ends the first port and calls off its reads.
  joined(data);
  await vi.waitFor(() => expect(data.tiles.stats().reading).toBe(0));
});

test("another release empties the workers' tiles; one that cannot be had is followed until it can", async () => {
  const { host, data } = await madeData();
  const { client, said, kinds } = joined(data);
  const url = `${BATHY_API}/survey/area/11/853/721.png`;
  const before = await client.tileBytes(url);
  const registry = await client.manifest();
  const replaced: string[] = [];
  client.onReplaced((tile) => replaced.push(tile));
  said.length = 0;

  // Only addresses that match fail, so the new release and its manifest still arrive while its
  // water tiles do not.
  waters.service.faulty = /\/b\/water/;
  waters.service.fault = "off";
  waters.service.release = "resurveyed";
  await host.read();
  await vi.waitFor(() => expect(kinds()).toContain("release"));
  expect(await client.manifest()).not.toEqual(registry);
  // The older tile goes on being served, and `olderRead` says so. Nothing is told as replaced
  // until the new one can be had.
  expect(await client.tileBytes(url)).toEqual(before);
  expect([client.olderRead(url), replaced]).toEqual([true, []]);

  waters.service.fault = undefined;
  // Real timers run here, so the follow-up gets up to 15 seconds to try again.
  await vi.waitFor(() => expect(replaced).toEqual([url]), { timeout: 15_000, interval: 50 });
  expect(await client.tileBytes(url)).not.toEqual(before);
  expect(client.olderRead(url)).toBe(false);
});

test("relief tiles come over the network: one that is not there is absent, an error is told", async () => {
  const { data } = await madeData();
  // Handed out in order, one for each fetch: first 404, then 500.
  const answers = [new Response(null, { status: 404 }), new Response(null, { status: 500 })];
  vi.stubGlobal("fetch", async () => answers.shift());
  const url = `${RELIEF}/9/1/1.png`;
  expect(await data.tiles.readTileBody(url, undefined, true)).toBeNull();
  // Without this the memo would answer with the absence it holds, and the 500 would never be
  // fetched.
  data.tiles.clear();
  await expect(data.tiles.readTileBody(url, undefined, true)).rejects.toMatchObject({
    reason: "http",
    message: `${url}: HTTP 500`,
  });
});

test("a body that is no tile is refused, and its block fetched anew once", async () => {
  const decoder = new BodyDecoder();
  // One row short: 4 × 256 × 255 is 261,120 bytes, where a whole tile has 262,144.
  const short: TileBody = { rgba: new Uint8Array(4 * 256 * 255) };
  await expect(decoder.pixels(short)).rejects.toThrow("bad tile size: 261120 bytes of pixels");
  const up = { of: "survey/9/1/1", k: 1, x: 2, y: 2 };
  await expect(decoder.pixels({ rgba: new Uint8Array(4), up }, 512)).rejects.toThrow("a 512 px tile walked up");
  await expect(decoder.pixels({ coded: "terrain", bytes: new Uint8Array(9) })).rejects.toMatchObject({
    reason: "corrupt",
  });
  const png = new Uint8Array(40);
  // Byte 16 is where a PNG keeps its width, after 8 bytes of signature and 8 of chunk length and
  // type. The size there is enough to refuse it.
  new DataView(png.buffer).setUint32(16, 60_000);
  await expect(decoder.pixels({ png })).rejects.toThrow("bad tile size");

  const { data, blocks } = await madeData();
  const url = `${BATHY_API}/survey/area/11/853/721.png`;
  await data.tiles.readTileBody(url);
  const body = data.tiles.peekTile(url);
  const id = typeof body === "object" ? (body.block ?? "") : "";
  expect(blocks.has(id)).toBe(true);
  // The first report drops the tile and its block, so the next read has to fetch the block anew.
  data.tiles.corrupt(url);
  expect([data.tiles.peekTile(url), blocks.has(id)]).toEqual([undefined, false]);
  await data.tiles.readTileBody(url);
  data.tiles.corrupt(url);
  // The second report drops only the tile. The block is already noted as damaged and stays, or a
  // tile that never decodes would have it fetched without end.
  expect(blocks.has(id)).toBe(true);
});

test("an official chart's outline that could not be read at first is read later", async () => {
  // Faked before the data is opened, so that the retry's timer is a fake one. Only these two are
  // replaced; the clock stays real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  waters.service.faulty = /footprints/;
  waters.service.fault = "off";
  const { data } = await madeData();
  const outline = () => data.manifests.held?.regions.find(({ enc }) => enc)?.footprint;
  // Resolves although the footprint failed: the chart is there, only its outline is not.
  await data.manifests.current();
  expect(outline()).toBeUndefined();
  waters.service.fault = undefined;
  // The wait before the first retry, `OUTLINE_RETRY.firstMs`.
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(outline()?.type).toMatch(/Polygon/));
});

test("the manifest is read once, and an unreadable one is told from one that is out of reach", async () => {
  const { data } = await madeData();
  // With nothing adopted yet, a revalidation does the first read, and both calls of `current` then
  // get that same object.
  expect(await data.manifests.revalidateBathyManifest()).toBe("ok");
  const [one, other] = await Promise.all([data.manifests.current(), data.manifests.current()]);
  expect(one).toBe(other);
  expect(one.regions.find(({ enc }) => enc)?.footprint?.type).toMatch(/Polygon/);
  const news: unknown[] = [];
  data.manifests.news.add(({ why }) => news.push(why));
  const running = data.manifests.revalidateBathyManifest();
  // The same promise, not just an equal result: a second call joins the one that runs.
  expect(data.manifests.revalidateBathyManifest()).toBe(running);
  // The version did not change, so nothing is adopted and no news is told.
  expect([await running, news]).toEqual(["ok", []]);

  const { data: far } = await madeData();
  waters.service.fault = "off";
  await expect(far.manifests.current()).rejects.toThrow("The depth data can’t be reached — check your connection");
  // Being out of reach is not "invalid", even where no manifest was ever adopted.
  expect(await far.manifests.revalidateBathyManifest()).toBe("unreachable");
});
