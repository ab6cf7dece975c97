/*
 * Asks for whole ways through the sample waters and checks what comes back. One set of charts is
 * opened before the first test and shared by them all, while `route` calls for a service anew with
 * each question. Depths under a way are reckoned from the model of the area, at points along it,
 * and not taken from the answer. The last test switches the waters' service off and leaves it so,
 * hence a test that has to read new tiles belongs before it.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { deltaLon, distanceM, type LatLon, localOffsetM, offsetMetres } from "../../src/geo.ts";
import type { RouteParams } from "../../src/route/autoRouteMessages.ts";
import type { Vertex } from "../../src/route/planRecord.ts";
import { depthOfHeight, heightAt, OBJECTS } from "../../standin/data/area.ts";
import { madeAutoRoute, madeCharts } from "../../test/made/madeAutoRoute.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import type { ChartData } from "../chartData/chartData.ts";

const waters = new SampleWaters();
let data: ChartData;
const open: { close(): void }[] = [];
beforeAll(async () => {
  data = await madeCharts(waters, open);
}, 120_000);
afterAll(() => {
  for (const one of open) one.close();
});
/**
 * `data` is read when a question is asked, not here, where `beforeAll` has not yet filled it.
 */
const route = (from: LatLon, to: LatLon, boat: Partial<RouteParams> = {}) => madeAutoRoute(data).route(from, to, boat);

const SLOW = { timeout: 120_000 };

const placeOf = ([lat, lon]: Vertex): LatLon => ({ lat, lon });

/** Every ten metres or so along a way. */
function pointsOn(path: readonly Vertex[]): LatLon[] {
  // Without its first vertex the list is shifted by one, so `path[i]` is the vertex before the one
  // at hand.
  return path.slice(1).flatMap(([lat, lon], i) => {
    const [fromLat, fromLon] = path[i] as Vertex;
    // A piece of 95 m gets 10 steps and so 11 points, both its ends among them. A vertex between
    // two pieces is therefore counted twice.
    const steps = Math.ceil(distanceM({ lat, lon }, { lat: fromLat, lon: fromLon }) / 10);
    return Array.from({ length: steps + 1 }, (_, k) => ({
      lat: fromLat + ((lat - fromLat) * k) / steps,
      lon: fromLon + (deltaLon(fromLon, lon) * k) / steps,
    }));
  });
}

const { theLedge, westBay, southBay, ardvale, ardvaleHarbour, hollinIsland, narrows } = OBJECTS;
const beside = (at: LatLon, east: number, north: number) => offsetMetres(at, east, north);

// The limit of 2.5 m below lies above the 2.1 m of the shoal, so a way straight across it fails.
test.each<[string, LatLon, LatLon, Partial<RouteParams>]>([
  ["round an island", beside(hollinIsland, -6500, 0), beside(hollinIsland, 6500, 0), {}],
  ["round a shoal with 2.1 m at low water", beside(theLedge, 0, 1500), beside(theLedge, 0, -1500), {}],
  ["out of a bay", westBay, beside(westBay, 4000, -6000), {}],
])(
  "a way leads %s, and is deep enough at low water everywhere",
  async (_, from, to, boat) => {
    const { paths, legs } = await route(from, to, boat);
    expect(legs).toEqual([{ from: 0, to: 1, nm: expect.any(Number) }]);
    const path = paths[0]?.path ?? [];
    // A way begins and ends at the very places asked for, not at the middle of a cell near them.
    expect([path[0], path.at(-1)]).toEqual([from, to].map(({ lat, lon }) => [lat, lon]));
    // Two vertices would be the straight line. Twelve or more would mean that the steps of the
    // search had not been drawn together.
    expect(path.length).toBeGreaterThan(2);
    expect(path.length).toBeLessThan(12);
    const depths = pointsOn(path).map(({ lon, lat }) => depthOfHeight(heightAt(lon, lat)));
    expect(Math.min(...depths)).toBeGreaterThan(2.5);
  },
  SLOW.timeout,
);

test(
  "a way keeps out of the lane whose traffic comes towards it",
  async () => {
    // The northern lane leads west: the way east leaves it at once, the way west stays.
    const south = { lat: 46.655, lon: -29.93 };
    // Both ends lie 1600 m north of `south`, midway between the 650 m and 2550 m that bound the
    // lane below.
    const [west, east] = [beside(south, -7000, 1600), beside(south, 7000, 1600)];
    const inLane = async (from: LatLon, to: LatLon) => {
      const { paths } = await route(from, to);
      const points = pointsOn(paths[0]?.path ?? []).map((at) => localOffsetM(south, at).north);
      // The share of the points that lie in the lane, which stands for the share of the way's
      // length.
      return points.filter((north) => north > 650 && north < 2550).length / points.length;
    };
    expect(await inLane(east, west)).toBe(1);
    // This cannot be 0, as the way east begins and ends in the lane too.
    expect(await inLane(west, east)).toBeLessThan(0.4);
  },
  SLOW.timeout,
);

test(
  "a boat that needs less water goes straight over the shoal",
  async () => {
    const { paths } = await route(beside(theLedge, 0, 1500), beside(theLedge, 0, -1500), { draft: 1 });
    // Between the same ends a boat with the usual draft has to go round. Two vertices are the
    // straight line.
    expect(paths[0]?.path).toHaveLength(2);
  },
  SLOW.timeout,
);

test(
  "a harbour is entered along its leading line, between its moles",
  async () => {
    const { paths } = await route(beside(ardvaleHarbour, -2500, -4000), beside(ardvaleHarbour, 100, 0));
    // The last vertex before the harbour and the one before that both lie within 15 m of the line
    // that runs north through it. One is less than 500 m to the south, the other more than 600 m,
    // so the piece between them follows the leading line.
    const { east, north } = localOffsetM(ardvaleHarbour, placeOf(paths[0]?.path.at(-2) as Vertex));
    expect(Math.abs(east)).toBeLessThan(15);
    expect(north).toBeGreaterThan(-500);
    const before = localOffsetM(ardvaleHarbour, placeOf(paths[0]?.path.at(-3) as Vertex));
    expect(Math.abs(before.east)).toBeLessThan(15);
    expect(before.north).toBeLessThan(-600);
  },
  SLOW.timeout,
);

test(
  "beside a long way round stands the short one that the tide opens",
  async () => {
    const { legs } = await route(beside(narrows, 0, -3800), beside(narrows, 0, 3800), { draft: 12 });
    const { path = [], shallow = [] } = legs[0]?.alternate ?? {};
    // The zeros stand in where no shallow piece is told: the expectations below then fail with a
    // number, and not at the unpacking.
    const [[first, last, depth] = [0, 0, 0], ...others] = shallow;
    expect(others).toEqual([]);
    expect(depth).toBeCloseTo(11, 0);
    // The shallow piece lies within the way: it neither starts at the first vertex nor ends at the
    // last.
    expect(first).toBeGreaterThan(0);
    expect(last).toBeLessThan(path.length - 1);
    // The ends are 7600 m apart, about 4.1 miles, so more than 6 shows that the main way goes
    // round.
    expect(legs[0]?.nm).toBeGreaterThan(6);
  },
  SLOW.timeout,
);

test(
  "a bay that is too shallow at low water is entered with the tide",
  async () => {
    const { paths } = await route(beside(southBay, 0, -4000), southBay, { draft: 5.5 });
    const { path = [], shallow = [], unchecked } = paths[0] ?? {};
    expect(unchecked).toBeUndefined();
    // Just one piece is shallow, the last one into the bay, with about 5 m where the boat draws
    // 5.5 m.
    expect(shallow).toEqual([[path.length - 2, path.length - 1, expect.closeTo(5, 0)]]);
  },
  SLOW.timeout,
);

test(
  "a stop ashore is reached from the nearest water that leads on, and one too far from any is named",
  async () => {
    const pierHead = beside(westBay, 1300, 0);
    const { paths } = await route(pierHead, beside(westBay, -3000, 0));
    expect(paths[0]).toMatchObject({ unchecked: { start: true } });
    // `LatLon` declares no name, hence the cast. The message takes it up.
    const { paths: none, legs } = await route({ ...ardvale, name: "The hill" } as LatLon, ardvaleHarbour);
    // A leg without a way keeps its place as null, so that paths and legs still match by index.
    expect(none).toEqual([null]);
    expect(legs[0]?.message).toBe("The hill has no connected navigable water within 1.5 km");
  },
  SLOW.timeout,
);

test(
  "charts that change in the middle of a search end it with a word",
  async () => {
    const registry = await data.manifests.current();
    // The first reading gives the true registry, each later one a registry without regions. The
    // service compares the versions at the start and the end of a run.
    const reads = vi.spyOn(data.manifests, "current").mockResolvedValueOnce(registry);
    reads.mockResolvedValue({ ...registry, regions: [] });
    const search = route(westBay, beside(westBay, 4000, -6000));
    await expect(search).rejects.toThrow("Chart depth changed; run Auto route again");
    // The charts are shared, so the tests after this one need the true reading back.
    reads.mockRestore();
  },
  SLOW.timeout,
);

test(
  "a newer question takes the place of the one before, and charts that cannot be read are told",
  async () => {
    const { answers, route: next } = madeAutoRoute(data);
    // Not awaited: the second question has to come while this one is still under way.
    void next(westBay, beside(westBay, 4000, -6000));
    await next(westBay, beside(westBay, 4000, -6000), {}, true);
    // The question that was given up tells neither a result nor an error. The only answer besides
    // progress bears the second id.
    expect(answers.filter(({ type }) => type !== "progress")).toMatchObject([{ type: "done", id: 2 }]);

    waters.service.fault = "off";
    // Where no other search has been.
    const north = { lat: 46.99, lon: -29.98 };
    const { legs } = await route(north, beside(north, 3000, 0));
    expect(legs[0]?.message).toBe("depth data unavailable");
  },
  SLOW.timeout,
);
