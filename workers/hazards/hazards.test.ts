/*
 * Checks how hazards are swept from chart features, and how the view and the boats keep and reread
 * them. The first test gives sweepHazards and readChartHazards a source that answers at once. The
 * others hand ViewHazards and BoatHazards a `read` that takes 50 ms of fake time, notes its box in
 * `reads` and gives what `answer` holds by then. So a test sets `answer`, starts a read and moves
 * the clock on past its end. Clock, `answer` and `reads` are set anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ComputeWorkerAnswer } from "../../src/compute/computeMessages.ts";
import type { ChartFeature, Properties } from "../../src/data/features/feature.ts";
import type { Geometry } from "../../src/data/geojson.ts";
import type { Bbox } from "../../src/geo.ts";
import { BoatHazards } from "./boatHazards.ts";
import { type ChartedHazards, type FeatureSource, readChartHazards, sweepHazards } from "./chartHazards.ts";
import { ViewHazards } from "./viewHazards.ts";

/**
 * FAR lies one degree west of BOX, some 76 km here, so the padding of 1500 or 3000 metres about
 * one does not reach the other.
 */
const BOX: Bbox = [-30, 46.8, -29.98, 46.82];
const FAR: Bbox = [-31, 46.8, -30.98, 46.82];

/**
 * The latitude is the middle of BOX and FAR, so the longitude alone decides whether a feature is
 * inside.
 */
const feature = (id: string, cls: string, lon: number, properties: Properties = {}): ChartFeature => ({
  type: "Feature",
  id,
  properties: { cls, src: "osm", ...properties },
  geometry: { type: "Point", coordinates: [lon, 46.81] } satisfies Geometry,
});

/**
 * `lacks` names a layer to pass off as not published; its key comes last and so replaces the one
 * before.
 */
const source = (tiles: readonly (readonly ChartFeature[])[], regions: readonly Bbox[], lacks = ""): FeatureSource => ({
  sweep: async () => ({
    manifest: {
      layers: { official: "a", osm: "b", [lacks]: "" } as never,
      meta: { global: false, regions, srcNames: new Map(), enc: new Set() },
    },
    tiles: { official: [], osm: tiles },
    failures: [],
    failureReasons: {},
  }),
});

test("each feature of the box is taken once, and what is not published is told", async () => {
  const rock = feature("1", "rock", -29.99);
  const tiles = [
    [rock, feature("2", "rock", -29.5)],
    [rock, feature("3", "cable", -29.99, { noAnchor: true })],
  ];
  // Two published regions meet in it.
  const regions: Bbox[] = [
    [-31, 46, -29.99, 47],
    [-29.99, 46, -29, 47],
  ];
  // Rock 1 is in both tiles but counts once, and rock 2 at -29.5 lies east of the box. The cable
  // becomes a no-anchor area and no hazard. Lists must match in length too, so a second hazard
  // would fail this.
  const read = await readChartHazards(source(tiles, regions))(BOX, {});
  expect(read).toMatchObject({ complete: true, hazards: [{ id: "osm:1" }], noAnchor: [{ bufferM: 30 }] });
  // Two things are lacking at once, the official layer and a region that covers BOX. With whole
  // tiles, rock 2 comes along as well.
  const lacking = await sweepHazards(source(tiles, [FAR], "official"), BOX, { wholeTiles: true });
  expect(lacking.osm.map(({ id }) => id)).toEqual(["1", "2", "3"]);
  expect(lacking).toMatchObject({
    covered: false,
    failures: ["no official tiles published", "no charted-hazard data published for this area"],
    failureReasons: { missing: 2 },
  });
});

/**
 * The same id gives an equal object, which is how BoatHazards knows an item again when it merges.
 */
const rocks = (...ids: string[]): Partial<ChartedHazards> => ({
  hazards: ids.map((id) => ({ id, lon: -29.99, lat: 46.81, kind: "rock", src: "osm" })),
});

let answer: Partial<ChartedHazards>;
let reads: Bbox[];
/**
 * The abort signal is not heeded: a read that was called off still answers, and its caller has to
 * drop the answer.
 */
const read = async (box: Bbox): Promise<ChartedHazards> => {
  reads.push(box);
  await new Promise((resolve) => setTimeout(resolve, 50));
  return { hazards: [], noAnchor: [], structures: [], complete: true, failures: [], failureReasons: {}, ...answer };
};

beforeEach(() => {
  vi.useFakeTimers();
  answer = {};
  reads = [];
});
afterEach(() => {
  vi.useRealTimers();
});

test("the view's hazards are read about it, and again after 10, 20, 40 seconds while some are missing", async () => {
  const told: ComputeWorkerAnswer[] = [];
  const view = new ViewHazards({ read, tell: (message) => told.push(message) });
  answer = { complete: false, ...rocks("1") };
  expect(view.viewHazardsFor(BOX)).toMatchObject({ ready: false, pending: true, hazards: [] });
  view.setOwed(true);
  await vi.advanceTimersByTimeAsync(100);
  expect(view.viewHazardsFor(BOX)).toMatchObject({ ready: false, pending: false, hazards: [{ id: "1" }] });
  expect(reads.length).toBe(1);
  // The first read ended at 50 ms, so the second runs from 10.05 s and the third from 30.1 s. Now
  // it is 30.2 s, and the fourth is due 40 seconds after the third ended, at 70.15 s.
  await vi.advanceTimersByTimeAsync(10_000 + 20_100);
  expect([reads.length, view.version]).toEqual([3, 3]);
  answer = rocks("1", "2");
  await vi.advanceTimersByTimeAsync(40_100);
  expect(view.viewHazardsFor(BOX)).toMatchObject({ ready: true, complete: true });
  // Incomplete reads left the debt as it was and sent nothing about it; just the change is told.
  expect(told.filter(({ type }) => type === "view-hazards")).toEqual([
    { type: "view-hazards", owed: true },
    { type: "view-hazards", owed: false },
  ]);
  expect(told.at(-1)).toMatchObject({ type: "hazards-updated", count: 2, complete: true });

  // Another view calls its read off before it is done: only the last one counts.
  view.viewHazardsFor(FAR);
  // The read of FAR is still under way and is replaced. Of the two, one is taken, so the version
  // goes from 4 to 5.
  view.viewHazardsFor([10, 10, 10.1, 10.1]);
  await vi.advanceTimersByTimeAsync(100);
  expect(view.version).toBe(5);
  expect(view.viewHazardsFor(FAR)).toMatchObject({ pending: true });
  await vi.advanceTimersByTimeAsync(100);

  // Another release has other hazards, though nothing was missing.
  answer = rocks("3");
  // What is kept for FAR is complete, so without this call it would not be read again.
  view.released();
  await vi.advanceTimersByTimeAsync(100);
  expect(view.viewHazardsFor(FAR)).toMatchObject({ ready: true, hazards: [{ id: "3" }] });
});

test("a view whose hazards could not be read at all does not wait for the next one", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // The rejected call does not reach `read`, which is why `reads` holds one box after two tries.
  const view = new ViewHazards({ read: vi.fn(read).mockRejectedValueOnce(new Error("broken")), tell: () => undefined });
  view.viewHazardsFor(BOX);
  await vi.advanceTimersByTimeAsync(10_100);
  expect(view.viewHazardsFor(BOX)).toMatchObject({ ready: true });
  expect([reads.length, warned.mock.calls.length]).toEqual([1, 1]);
  warned.mockRestore();
});

test("a boat's incomplete hazards add up until a complete read replaces them", async () => {
  const updated: string[] = [];
  const boats = new BoatHazards({ read, needs: () => undefined, updated: (boat) => updated.push(boat) });
  // Gives the ids, the fails and the version of what is kept after the call, whether or not it led
  // to a read.
  const take = async (given: Partial<ChartedHazards>, force = false) => {
    answer = given;
    void boats.readBoatHazards("self", BOX, force);
    await vi.advanceTimersByTimeAsync(100);
    const { hazards = [], fails, version } = boats.covering("self", BOX) ?? {};
    return [hazards.map(({ id }) => id).join(), fails, version];
  };
  expect(await take({ complete: false, ...rocks("1", "2") })).toEqual(["1,2", 1, 1]);
  // Only 100 ms have passed and the next try is due 10 seconds after the last read, so rock 9 is
  // not asked for.
  expect(await take(rocks("9"))).toEqual(["1,2", 1, 1]);
  await vi.advanceTimersByTimeAsync(10_000);
  // Rock 1 is still about the boat and stays, rock 2 is known already, rock 3 is new.
  expect(await take({ complete: false, ...rocks("2", "3") })).toEqual(["1,2,3", 2, 2]);
  expect(await take(rocks("3"), true)).toEqual(["3", 0, 3]);
  // Nothing new: windows need not be built again.
  expect(await take(rocks("3"), true)).toEqual(["3", 0, 3]);
  // Four reads were taken and each was told, even the last, which left the version at 3.
  expect(updated.length).toBe(4);
  expect(boats.covering("self", FAR)).toBeUndefined();

  // Left behind.
  answer = { complete: false };
  // The rocks are outside the padded FAR, so even an incomplete read does not carry them over.
  void boats.readBoatHazards("self", FAR);
  await vi.advanceTimersByTimeAsync(100);
  expect(boats.covering("self", FAR)?.hazards).toEqual([]);
});
