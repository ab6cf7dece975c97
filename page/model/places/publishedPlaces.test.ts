import { beforeEach, expect, test, vi } from "vitest";
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { type PlacesSource, PublishedPlaces } from "./publishedPlaces.ts";

/**
 * The position must lie in the cell whose file names the place, since `load` filters rows by the
 * cell of their position.
 */
const place = (id: string, lon: number) => ({ id, kind: "shop", name: id, lat: 46, lon, source: "sailor" });
const FILES: Readonly<Record<string, object>> = {
  "n45w030-000000000001.json": { cell: "n45w030", places: [place("west", -28)] },
  "n45e000-000000000002.json": { cell: "n45e000", places: [place("east", 2)] },
};
const INDEX = {
  built: "1",
  cells: {
    n45w030: { file: "n45w030-000000000001.json", places: 1 },
    n45e000: { file: "n45e000-000000000002.json", places: 1 },
  },
  flags: { sailor_places_need_chart: false },
};

/**
 * `kept` is the content of the cache and `texts` that of the device's text storage. Both outlive
 * an instance within a test.
 */
let kept: Map<string, string>;
let texts: Map<string, string>;
let fetched: string[];
let broken: string | null;
let isOnline: boolean;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  [kept, texts, fetched, broken, isOnline] = [new Map(), new Map(), [], null, true];
});

const cache = {
  match: async (key: string) => (kept.has(key) ? new Response(kept.get(key)) : undefined),
  put: async (key: string, answer: Response) => void kept.set(key, await answer.text()),
  // Full URLs, because `tidy` takes the path out of each with `new URL`.
  keys: async () => [...kept.keys()].map((key) => ({ url: `https://page.example${key}` })),
  // `tidy` deletes both by request and by key, so both forms are taken.
  delete: async (key: string | { url: string }) =>
    kept.delete(typeof key === "string" ? key : new URL(key.url).pathname),
} as unknown as Cache;

const source: PlacesSource = {
  async index() {
    if (!isOnline) throw new FetchFailed("network", "places index: away");
    return INDEX;
  },
  // Each file is its own address, so `text` can look it up in `FILES` directly.
  addresses: async (files) => new Map(files.map((file) => [file, file])),
  async text(file) {
    if (file === broken) throw new FetchFailed("network", "away");
    // Noted after the check for `broken`, so a failed fetch is not counted. The first seven
    // characters are the cell, such as "n45w030".
    fetched.push(file.slice(0, 7));
    return JSON.stringify(FILES[file]);
  },
};

/** A page that was opened anew on the same device. */
function opened(needed: (cell: string) => boolean = () => true, maxChars?: number, account: string | null = "ann") {
  return new PublishedPlaces({
    source,
    wanted: { needed, mustStay: () => false },
    account: async () => account,
    texts: {
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: (key) => void texts.delete(key),
    },
    openCache: async () => cache,
    ...(maxChars !== undefined && { maxChars }),
  });
}
const shown = (places: PublishedPlaces) => places.current?.places.map(({ id }) => id);

test("the places stand again without a network, and no file is fetched twice", async () => {
  const first = opened();
  await first.refresh();
  expect([shown(first), fetched]).toEqual([
    ["west", "east"],
    ["n45w030", "n45e000"],
  ]);
  isOnline = false;
  // With account null the run does not reach the source, so the places can come only from the
  // device.
  const second = opened(() => true, undefined, null);
  await second.refresh();
  expect([shown(second), fetched.length]).toEqual([["west", "east"], 2]);
});

test("a load that broke off goes on from the files that it got", async () => {
  broken = "n45e000-000000000002.json";
  const places = opened();
  await places.refresh();
  // The file that did arrive is not shown yet: a set is made only when the whole load succeeds.
  expect(places.current).toBeNull();
  broken = null;
  await places.refresh();
  // West stands in `fetched` once, as the second run found it already read.
  expect([shown(places), fetched]).toEqual([
    ["west", "east"],
    ["n45w030", "n45e000"],
  ]);
});

test("only what is looked at is read; what was kept first goes first when there is no room", async () => {
  const places = opened((cell) => cell === "n45w030");
  await places.refresh();
  expect([shown(places), fetched]).toEqual([["west"], ["n45w030"]]);
  // Lets the clock move on, so that the west file has an earlier `firstMs` than the east one.
  await new Promise((resolve) => setTimeout(resolve, 2));
  // The files are 108 and 106 characters long, so 150 has room for one but not for both.
  const crowded = opened((cell) => cell === "n45e000", 150);
  await crowded.refresh();
  expect(shown(crowded)).toEqual(["east"]);
  // The index stays beside the east file, and the west file is gone from the cache.
  expect([...kept.keys()].sort()).toEqual(["/places-kept/cells/n45e000-000000000002.json", "/places-kept/index.json"]);
});
