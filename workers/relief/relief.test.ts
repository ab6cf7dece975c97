/*
 * Runs relief requests end to end against made-up tiles, without network, workers or storage. A
 * fake client serves one island with sea around it and notes what it is asked for, while the
 * default sources trace plates in the same thread and find nothing in archives or caches. Most
 * tests send a tile through answerRelief and count the answers: one for each plate and one at the
 * end. The others call the field window and the plate lookup directly, to pin which source goes
 * before which.
 */
import { expect, test, vi } from "vitest";
import type { ChartFrameRequest, ReliefAnswer } from "../../src/chart/chartMessages.ts";
import { emptyPlate } from "../../src/chart/hachure/plate.ts";
import { fineSquare, seaSquare } from "../../src/chart/hachure/plateGrid.ts";
import type { ReliefTileSpec } from "../../src/chart/hachure/reliefTile.ts";
import { traceBlock } from "../../src/chart/hachure/traceBlock.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import type { BathyRow } from "../../src/data/bathymetry/registryRow.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { ABSENT, type Absent, type TilePixels } from "../chartData/portMessages.ts";
import { fieldWindow } from "./fieldWindow.ts";
import { heldPlates } from "./heldPlates.ts";
import { ReliefPlates } from "./reliefPlates.ts";
import { answerRelief, type ReliefSources, reliefVersion } from "./reliefRequest.ts";

const ROOT = "http://relief.test";
const template = { depth: "base/{z}/{x}/{y}.png", uncertainty: "sigma/{z}/{x}/{y}.png" };
const REGISTRY: BathyRegistry = {
  interval: 0.1,
  baseInterval: 1,
  layers: template,
  baseLayers: template,
  minzoom: 0,
  maxzoom: 14,
  baseMaxzoom: 12,
  basePartial: true,
  regions: [],
  datum: "Mean water",
  attribution: "Nobody",
};

/** Land relief of the same height everywhere, or by its texel. */
function elevation(heightAt: (x: number, y: number) => number): TilePixels {
  // Four bytes for each texel of a 256 by 256 tile.
  const pixels = new Uint8Array(256 * 256 * 4);
  for (let i = 0; i < 256 * 256; i += 1) {
    // Heights are shifted by 32768 to stay positive, then split into high byte, low byte and
    // 256ths of a metre. A height of 40.5 becomes 32808.5 and the bytes 128, 40, 128.
    const code = heightAt(i % 256, Math.floor(i / 256)) + 32_768;
    pixels.set([code >> 8, code & 255, (code % 1) * 256, 255], 4 * i);
  }
  return pixels;
}

/**
 * Tile numbers at zoom 12. The island lies in this tile, and the tests build their requests and
 * squares on it.
 */
const BLOCK = { x: 1700, y: 1440 };
/** An island in the middle of one tile, and the sea about it. */
const island = (side: number) => elevation((x, y) => 4 * (40 - (Math.hypot(x - 128, y - 128) * 256) / side));
const SEA = elevation(() => -20);

/**
 * Takes zoom, x and y out of the address by cutting the root, its slash and the four letters of
 * ".png". Addresses under another root are surveys, which are absent here.
 */
function tileOf(url: string): TilePixels | Absent {
  if (!url.startsWith(ROOT)) return ABSENT;
  const [z, x, y] = url
    .slice(ROOT.length + 1, -4)
    .split("/")
    .map(Number);
  if (z === 12 && x === BLOCK.x && y === BLOCK.y) return island(256);
  // Three zooms up, the tile over the island is 212/180. It is all sea, and everything else is
  // absent.
  return z === 9 && x === BLOCK.x >> 3 && y === BLOCK.y >> 3 ? SEA : ABSENT;
}

/**
 * Stands in for the chart data client with the two calls that these tests need, which is why the
 * result is cast.
 */
function clientOf(tile: (url: string) => TilePixels | Absent): ChartDataClient & { readonly asked: string[] } {
  const asked: string[] = [];
  const client = {
    asked,
    manifest: async () => REGISTRY,
    readAll: async (items: readonly { url: string }[]) => {
      // Notes each address, so that a test can tell whether a request read anything anew.
      asked.push(...items.map(({ url }) => url));
      // Every tile is in hand at once and no read is pending.
      return { held: new Map(items.map(({ url }) => [url, tile(url)])), reads: new Map() };
    },
  };
  return client as unknown as ChartDataClient & { readonly asked: string[] };
}

function sourcesOf(over: Partial<ReliefSources> = {}): ReliefSources {
  const plates = new ReliefPlates(async (job) => traceBlock(job));
  // No cache and empty archives: plates can be found in memory or have to be traced.
  const nowhere = { plates, cache: undefined, archives: { plates: async () => new Map() } };
  return {
    plates,
    reliefRoot: ROOT,
    // No coverage, which the request reports as null.
    level: async () => undefined,
    held: (version, wanted, signal) => heldPlates(nowhere, version, wanted, signal),
    made: () => undefined,
    land: async () => (hachures) => ({ hachures }),
    // What a test passes in replaces the defaults above.
    busy: () => undefined,
    ...over,
  };
}

async function answersTo(
  relief: ReliefTileSpec,
  client: ChartDataClient,
  sources: ReliefSources,
  have: ChartFrameRequest["reliefHave"] = { plates: [] },
): Promise<ReliefAnswer[]> {
  // Filled by the callback while the request runs, so the order is that of posting.
  const answers: ReliefAnswer[] = [];
  const request = {
    id: 1,
    want: "relief",
    relief,
    reliefHave: have,
    ext: 0,
    debug: true,
  } as unknown as ChartFrameRequest;
  await answerRelief(request, new AbortController().signal, client, (answer) => answers.push(answer), sources);
  return answers;
}

const tile = { zr: 12, tx: BLOCK.x, ty: BLOCK.y };

test("a tile is answered plate by plate, each once, and a second time out of memory", async () => {
  const client = clientOf(tileOf);
  const sources = sourcesOf();
  const answers = await answersTo(tile, client, sources);
  const plates = answers.flatMap(({ reliefPlate }) => reliefPlate ?? []);
  // Sixteen different places and, below, sixteen plates in all: together they show that none is
  // missing and none comes twice.
  expect(new Set(plates.map(({ tx, ty }) => `${tx}/${ty}`)).size).toBe(16);
  expect(plates).toHaveLength(16);
  // Guards against sixteen empty plates, which would pass the counts above.
  expect(plates.reduce((sum, { segs }) => sum + segs.length / 8, 0)).toBeGreaterThan(1000);
  expect(answers.at(-1)?.reliefStages?.generated).toBe(16);

  // Taken before the later requests, to show at the end that they read no tiles.
  const asked = client.asked.length;
  const version = reliefVersion(REGISTRY);
  const have = plates.slice(0, 10).map(({ tx, ty }) => `${tx}/${ty}`);
  // Ten of the sixteen plates are already with the asker, so six are sent, and the closing answer
  // makes seven.
  expect(await answersTo(tile, client, sources, { version, plates: have })).toHaveLength(7);
  // Plates of another version do not count as had: all sixteen come again, and the closing answer.
  expect(await answersTo(tile, client, sources, { version: "older", plates: have })).toHaveLength(17);
  expect(client.asked.length).toBe(asked);
});

test("a coarse tile is one answer, with or without its coverage", async () => {
  const client = clientOf(tileOf);
  const spec = { zr: 11, tx: 3, ty: 4 };
  const coverage = new Uint8Array(4);
  const [none, ...others] = await answersTo(spec, client, sourcesOf());
  // The rest of the answers has to be empty, and missing coverage is null, not undefined.
  expect([none?.reliefLevel, others]).toEqual([{ cov: null }, []]);
  const [some] = await answersTo(spec, client, sourcesOf({ level: async () => coverage }));
  expect(some?.reliefLevel?.cov).toBe(coverage);
});

test("heights that could not be read fail the request: they are no sea", async () => {
  const client = clientOf(tileOf);
  // Bound before the spy is set, or the mock would call itself.
  const readAll = client.readAll.bind(client);
  vi.spyOn(client, "readAll").mockImplementation(async (items, ...rest) => {
    const { held } = await readAll(items, ...rest);
    const url = `${ROOT}/12/${BLOCK.x}/${BLOCK.y}.png`;
    const failing = Promise.reject<TilePixels>(new Error("no network"));
    // The rejection is met here at once, so that the runner does not report it as unhandled before
    // the request awaits it. The request still sees it fail.
    failing.catch(() => undefined);
    // The island's tile moves from the held ones to the pending reads, where it then fails.
    return { held: new Map([...held].filter(([key]) => key !== url)), reads: new Map([[url, failing]]) };
  });
  await expect(answersTo(tile, client, sourcesOf())).rejects.toThrow(
    `relief tile: its field tiles are not in hand (relief.test/12/${BLOCK.x}/${BLOCK.y}.png (no network))`,
  );
});

test("one request that is called off does not take the plates from another", async () => {
  const client = clientOf(tileOf);
  const control = new AbortController();
  const plates = new ReliefPlates(async (job, signal) => {
    // Calls off the first request from inside the tracing, when plates are already under way.
    control.abort();
    signal.throwIfAborted();
    return traceBlock(job);
  });
  // Nothing is held, so both requests depend on the tracing.
  const sources = sourcesOf({ plates, held: async () => new Map() });
  const request = { id: 1, want: "relief", relief: tile, ext: 0, debug: true } as unknown as ChartFrameRequest;
  const first = answerRelief(request, control.signal, client, () => undefined, sources);
  // Started before the first is awaited, so that the two overlap on the same plates.
  const second = answersTo(tile, client, sources);
  await expect(first).rejects.toThrow();
  // Sixteen plates and the closing answer, as if the first request had not been there.
  expect(await second).toHaveLength(17);
});

test("surveys go before the land relief, small unsurveyed lakes are no sea, and where nothing is known there is sea", async () => {
  const square = seaSquare(BLOCK);
  // Land at 50 with a patch of 4 by 4 texels at -1 in every 64, as small lakes.
  const lake = elevation((x, y) => (x % 64 < 4 && y % 64 < 4 ? -1 : 50));
  const layers = { depth: "survey/{z}/{x}/{y}.png", uncertainty: "none" };
  const bounds = [-180, -85, 180, 85] as const;
  const surveyed = { ...REGISTRY, baseMaxzoom: 8, regions: [surveyRow(layers, bounds)] };
  // Reads give nothing, so a window sees only what its own function hands out.
  const window = (at: (url: string) => TilePixels | undefined, of = fineSquare(BLOCK)) =>
    fieldWindow(surveyed, ROOT, of, { at, read: async () => undefined });
  const withLakes = await window((url) => (url.startsWith(ROOT) ? lake : undefined), square);
  // The lakes' -1 must not come through as a depth; below, some points have to be NaN instead.
  expect(withLakes.some((height) => height <= 0 && height > -1.5)).toBe(false);
  expect(withLakes.some(Number.isNaN)).toBe(true);
  // With no source at all, every point is sea at -2.
  expect(new Set(await window(() => undefined))).toEqual(new Set([-2]));
  // All three sources answer with different heights, so the 7 expected below can come from the
  // survey alone.
  const own = (url: string) => (url.startsWith(ROOT) ? lake : url.includes("survey/") ? heights(7) : heights(90));
  expect(new Set(await window(own))).toEqual(new Set([7]));
  // The coarse survey of the world knows the sea alone.
  const coarse = (metres: number) => window((url) => (url.includes("base/") ? heights(metres) : undefined));
  // A depth of 40 is taken over, but land at 90 in the coarse survey counts as unknown and falls
  // back to -2.
  expect([new Set(await coarse(-40)), new Set(await coarse(90))]).toEqual([new Set([-40]), new Set([-2])]);
});

/** A survey tile of one height. With a metre a code, ten thousand metres of depth is code 0. */
function heights(metres: number): TilePixels {
  // A height of 7 becomes 10007, stored as the bytes 0, 39 and 23.
  const code = 10_000 + metres;
  const tile = new Uint8Array(256 * 256 * 4);
  for (let i = 0; i < tile.length; i += 4) tile.set([code >> 16, (code >> 8) & 255, code & 255, 255], i);
  return tile;
}

/**
 * The interval of 1 fits the tiles of heights(), where one code is one metre.
 */
const surveyRow = (layers: BathyRow["layers"] & object, bounds: BathyRow["bounds"]): BathyRow => ({
  ...{ id: "survey", sourceType: "sdb", bounds, maxzoom: 13, interval: 1, layers, complete: false },
});

test("plates are looked for in memory, then in the archives, then among those kept from earlier", async () => {
  const plates = new ReliefPlates(async (job) => traceBlock(job));
  // Each place is put in one store alone: 1/1 in memory, 2/1 in the archives, 3/1 in the cache and
  // 4/1 nowhere.
  plates.keep("v", emptyPlate(1, 1));
  const archives = { plates: vi.fn(async () => new Map([["2/1", emptyPlate(2, 1)]])) };
  const cache = { get: vi.fn(async () => new Map([["v|3/1", emptyPlate(3, 1)]])) };
  const wanted = [1, 2, 3, 4].map((x) => ({ x, y: 1 }));
  const found = await heldPlates({ plates, archives, cache }, "v", wanted, new AbortController().signal);
  // What no store has is left out of the result, without an error.
  expect([...found.keys()]).toEqual(["1/1", "2/1", "3/1"]);
  // Each store is asked only for what those before it lacked.
  expect(archives.plates.mock.calls[0]).toMatchObject([[{ x: 2 }, { x: 3 }, { x: 4 }], {}]);
  expect(cache.get).toHaveBeenCalledWith(["v|3/1", "v|4/1"]);
  // A plate from the cache is put in memory too, so the next lookup ends there.
  expect(plates.held("v", { x: 3, y: 1 })).toBeDefined();
});
