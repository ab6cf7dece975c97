/*
 * Checks what TrackStore keeps in its database: positions and observations in ten-minute chunks,
 * minute summaries built from those, and track records. Most tests write through the store and
 * read back through it. Some also open the same database directly, to plant records the store
 * would not write itself or to see which ones remain. Planting comes before the store call that
 * must cope with it, since merging, moving and setting aside happen during that call.
 */
import "../../test/made/madeDatabases.ts";
import { afterEach, expect, test, vi } from "vitest";
import { openTrackDatabase } from "./trackDatabase.ts";
import { TrackStore } from "./trackStore.ts";

/**
 * A multiple of 600,000, so a ten-minute chunk begins exactly here and START serves as its key in
 * the tests below.
 */
const START = 1_767_225_600_000;
const MINUTE = 60_000;

let stores = 0;
/**
 * Hands out the opener beside the store, so that a test can reach the records behind the store's
 * back. The numbered name keeps each test's records apart.
 */
function madeStore() {
  stores += 1;
  const open = openTrackDatabase(`tracks-${stores}`);
  return { open, store: new TrackStore(open) };
}
/**
 * The values have more digits than are kept, which lets a test see the rounding: START / 1e15 adds
 * 0.0017672256 to the latitude, and 46.8317672 is stored.
 */
const fixAt = (t: number, more = {}) => ({
  t,
  lat: 46.83 + t / 1e15,
  lon: -30,
  accuracy: 4.87654,
  speed: 1 / 3,
  ...more,
});
const timesOf = (fixes: readonly { readonly t: number }[]) => fixes.map(({ t }) => t - START);

afterEach(() => vi.restoreAllMocks());

test("positions as a device gives them are kept once for each time, over chunk borders", async () => {
  const { store } = madeStore();
  // Latitude 91 is out of range, so that fix is dropped while the others in the batch are kept.
  await store.putFixes([fixAt(START + 5), fixAt(START + 10 * MINUTE), { t: START, lat: 91, lon: 0 }]);
  // 5.4 rounds to 5 and meets the fix already stored there; the later one wins, as its speed of 2
  // shows. The last fix falls on the final millisecond of the first chunk, next to the one that
  // opens the second.
  await store.putFixes([fixAt(START + 5.4, { speed: 2 }), fixAt(START + 2), fixAt(START + 10 * MINUTE - 1)]);
  expect(timesOf(await store.loadFixes())).toEqual([2, 5, 599_999, 600_000]);
  const [fix] = await store.fixesBetween(START + 5, START + 6);
  expect(fix).toEqual({ t: START + 5, lat: 46.8317672, lon: -30, accuracy: 4.877, speed: 2, course: null });
  // Both ends count: 5, 599,999 and 600,000 lie within, and 2 lies before.
  expect(await store.countFixes(START + 3, START + 10 * MINUTE)).toBe(3);
});

test("new positions are kept deflated", async () => {
  const { open, store } = madeStore();
  // 300 fixes a second apart span 299 seconds, so they all land in the chunk at START.
  await store.putFixes(Array.from({ length: 300 }, (_, i) => fixAt(START + 1000 * i)));
  const { bytes, rawBytes = 0 } = (await (await open()).get("fixChunks", START)) ?? {};
  expect(bytes?.length).toBeLessThan(rawBytes / 2);
});

test("a chunk of a newer build is put aside, not written over, and read again when it can be", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { open, store } = madeStore();
  await store.putFixes([fixAt(START + 5)]);
  await store.putObservations({ frames: [{ t: START + 5, stwKt: 4 }], depths: [], events: [] });
  const database = await open();
  const newer = await database.get("fixChunks", START);
  if (!newer) throw new Error("no chunk");
  // `with` returns a changed copy, so `newer` keeps the readable bytes for putting back later.
  await database.put("fixChunks", { ...newer, bytes: newer.bytes.with(4, 9) });
  const observed = await database.get("observationChunks", START);
  if (!observed) throw new Error("no chunk");
  await database.put("observationChunks", { ...observed, bytes: new Uint8Array(3) });

  // This fix belongs to the chunk that cannot be read. `chunkToReplace` moves that one to START +
  // 1, the next free key, and the chunk at START begins anew with this fix alone.
  await store.putFixes([fixAt(START + 9)]);
  await store.putObservations({ frames: [{ t: START + 9, stwKt: 5 }], depths: [], events: [] });
  expect(timesOf(await store.loadFixes())).toEqual([9]);
  expect((await store.observationsBetween(START, START + MINUTE)).frames).toEqual([{ t: START + 9, stwKt: 5 }]);
  // The key START + 1 shows that the warning comes from reading the chunk after it was moved.
  expect(warn).toHaveBeenCalledWith("track store: corrupt fix chunk skipped", START + 1, expect.any(Error));

  // The newer build is back.
  await database.put("fixChunks", { ...newer, start: START + 1 });
  await database.put("observationChunks", { ...observed, start: START + 1 });
  // Chunks under both keys are read and put together, so the fix set aside returns without any
  // write through the store.
  expect(timesOf(await store.loadFixes())).toEqual([5, 9]);
  expect((await store.observationsBetween(START, START + MINUTE)).frames).toHaveLength(2);
});

test("single positions of earlier builds move into chunks, and stay when that fails", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { open, store } = madeStore();
  const database = await open();
  for (const t of [START + 1, START + 11 * MINUTE]) await database.put("fixes", fixAt(t));
  // Single positions are found where they are; loading does not move them, as the count of 2 below
  // confirms.
  expect(await store.loadFixes()).toHaveLength(2);
  // One wrong answer from `JSON.stringify` is enough to make the move fail. The empty `putFixes`
  // after it shows that a write starts the move even when it brings no positions.
  const failing = vi.spyOn(JSON, "stringify").mockImplementationOnce(() => "no match");
  await store.putFixes([]);
  expect(warn).toHaveBeenCalledWith("track store: fix migration failed; keeping old records", expect.any(Error));
  expect(await database.count("fixes")).toBe(2);
  failing.mockRestore();

  await store.putFixes([fixAt(START + 2)]);
  expect(await database.count("fixes")).toBe(0);
  // The moved fixes are spread over two chunks: 1 joins the new fix 2 in the first, and minute 11
  // goes into the second.
  expect(timesOf(await store.loadFixes())).toEqual([1, 2, 11 * MINUTE]);
});

test("observations are merged, summed up by the minute, and let go of", async () => {
  const { open, store } = madeStore();
  const depths = [
    { t: START + 1, depthM: 4 },
    { t: START + 2, depthM: 6 },
    { t: 0, depthM: 1 },
  ];
  const set = { t: START + 3, kind: "anchor-set" as const, anchor: { lat: 46.8, lon: -30 } };
  await store.putObservations({ frames: [{ t: START + 1, stwKt: 4 }], depths, events: [] });
  // Has the same time as the frame before it, so the two become one frame with both speed and
  // heel.
  await store.putObservations({ frames: [{ t: START + 1, heelDeg: 9 }], depths: [], events: [set] });
  await store.putObservations({ frames: [], depths: [], events: [{ ...set, t: START + 20 * MINUTE }] });
  expect(await store.observationsBetween(START, START + MINUTE)).toEqual({
    frames: [{ t: START + 1, stwKt: 4, heelDeg: 9 }],
    depths: depths.slice(0, 2),
    events: [set],
  });

  const database = await open();
  // With the summaries gone, the next request has to build them from the chunks. The second round
  // finds them stored, so the counter rises by one, not two.
  await database.clear("observationSummaries");
  const built = store.summariesBuilt;
  // The depths 4 and 6 of the same minute come out as a single 5.
  const summary = { frames: [{ t: START + 1, stwKt: 4, heelDeg: 9 }], depths: [{ t: START + 2, depthM: 5 }] };
  for (let i = 0; i < 2; i += 1) {
    expect(await store.observationSummariesBetween(START, START + MINUTE)).toEqual(summary);
  }
  expect(store.summariesBuilt).toBe(built + 1);

  await store.removeObservationEvents(START, START + 30 * MINUTE, ({ kind }) => kind === "anchor-set");
  // The chunk at minute 20 held nothing but its event and goes with it, while the one at START
  // still has a frame and depths. Reading from 0 also shows that the depth with time 0 left no
  // chunk.
  expect((await store.observationChunksFrom(0, 9)).map(({ start }) => start)).toEqual([START]);
});

test("tracks are listed newest first, and a bad record changes nothing", async () => {
  const { open, store } = madeStore();
  await store.putTrack({ id: "a", start: 1, end: 5 });
  await store.putTrack({ id: "b", start: 7, end: null });
  // Written past the store's own check, with an end before its start. Its start of 9 would put it
  // first in the list, but it is left out.
  await (await open()).put("tracks", { id: "broken", start: 9, end: 2 });
  expect((await store.listTracks()).map(({ id }) => id)).toEqual(["b", "a"]);
  await expect(store.replaceTracks([{ id: "", start: 1, end: 2 }], ["a"])).rejects.toThrow("invalid track metadata");
  // A track with a known id replaces the whole record: "a" moves from start 1 to 8 and is open
  // again, while "b" is removed in the same call.
  await store.replaceTracks([{ id: "a", start: 8, end: null, name: "Home" }], ["b"]);
  expect(await store.listTracks()).toEqual([{ id: "a", start: 8, end: null, name: "Home" }]);
});
