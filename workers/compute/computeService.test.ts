// The compute worker's service over the sample waters, judged by the function that made them.
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { AnchoringParams } from "../../src/compute/anchoring/anchoringGeometry.ts";
import type { ProbeAnswer, ProbeRequest } from "../../src/compute/anchoring/depthProbe.ts";
import type { ComputeRequest, ComputeWorkerAnswer, FixWindowMessage } from "../../src/compute/computeMessages.ts";
import {
  type Bbox,
  cellIndexAt,
  type LatLon,
  lat2mercY,
  localDestination,
  mercY2lat,
  metresFrom,
  metresPerDegLat,
  metresPerDegLon,
} from "../../src/geo.ts";
import { DEFAULT_PARAMS } from "../../src/settings/boatParams.ts";
import type { TideState } from "../../src/tide/tideModel.ts";
import { CHART_DATUM, DATUM_M, depthOfHeight, heightAt, OBJECTS } from "../../standin/data/area.ts";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { madeBlockDevice } from "../../test/made/madeBlockDevice.ts";
import { openChartData } from "../chartData/chartData.ts";
import { chartHazardReader } from "../hazards/chartHazards.ts";
import { ComputeService } from "./computeService.ts";

/**
 * The draft is written out again as 1.8 in shallows, so the two must be changed together.
 */
const BOAT: AnchoringParams = { ...DEFAULT_PARAMS, loa: 10, draft: 1.8, dangerClearance: 15 };
/**
 * The expected numbers below lean on these: 8 m of charted depth in the bay gives 8 + 2 = 10 m now
 * and 8.4 m at low water.
 */
const TIDE = { state: "known", low: 0.4, high: 3.9, now: 2, rate: 0.2, z0: DATUM_M, datum: CHART_DATUM } as const;
const BAY = OBJECTS.westBay;
const CELL_M = 12;
/** How far the published depths may be from the true ones: texels of 13 m on slopes, and steps of 10 cm. */
const DEPTH_ERROR_M = 0.5;

/** Square cells about a place. */
function gridAbout({ lon, lat }: LatLon, halfM: number): ComputeRequest["grid"] {
  // Metres become degrees at the latitude of the middle, so the box is square in metres and not in
  // degrees.
  const [dLon, dLat] = [halfM / metresPerDegLon(lat), halfM / metresPerDegLat(lat)];
  // A half width of 1800 m gives 3600 / 12 = 300 cells a side, 90,000 in all; 1000 m gives 166.67,
  // rounded to 167.
  const side = Math.round((2 * halfM) / CELL_M);
  return { bbox: [lon - dLon, lat - dLat, lon + dLon, lat + dLat], width: side, height: side, cellSize: CELL_M };
}

type Answer<Type extends ComputeWorkerAnswer["type"]> = Extract<ComputeWorkerAnswer, { readonly type: Type }>;

let server: DataServer;
let service: ComputeService;
/**
 * Every answer since the start, in order and shared by all tests; that is why answers are looked
 * up by type and id and not by position.
 */
const heard: ComputeWorkerAnswer[] = [];
const open: { close(): void }[] = [];

beforeAll(async () => {
  // Failed requests write their details to the console, which some tests provoke on purpose.
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  server = await serveData();
  const { workerName, startHost, join } = madeBlockDevice(server.origin, open);
  vi.stubGlobal("name", workerName);
  // The host runs before join is called for the service's own blocks.
  await startHost();
  const data = openChartData({ blocks: join() });
  // The pixels themselves stand for the image.
  const encode = async (pixels: Uint8ClampedArray<ArrayBuffer>) => new Uint8Array(pixels.buffer);
  service = new ComputeService(data, chartHazardReader(data.blocks), (message) => heard.push(message), encode);
}, 120_000);
afterAll(() => {
  for (const one of open) one.close();
  server.close();
});

/**
 * Searches from the end, so a repeated request finds its newest answer; undefined if there is none
 * yet.
 */
const last = <Type extends ComputeWorkerAnswer["type"]>(
  type: Type,
  test: (answer: Answer<Type>) => boolean = () => true,
): Answer<Type> | undefined =>
  heard.findLast((answer): answer is Answer<Type> => answer.type === type && test(answer as Answer<Type>));

/**
 * For answers that come on their own after a request has been taken. Undefined and false both mean
 * not yet, so a value that may rightly be false cannot be waited for.
 */
const wait = <Value>(read: () => Value | undefined | false): Promise<Value> =>
  vi.waitFor(
    () => {
      const value = read();
      // The throw makes waitFor try again; after the time limit its text shows which answers did
      // arrive.
      if (!value) throw new Error(`not yet: ${heard.map(({ type }) => type).join(" ")}`);
      return value;
    },
    { timeout: 15_000, interval: 20 },
  );

/**
 * Shared by compute and probe, so an id is never used twice between them.
 */
let requests = 0;
/**
 * take resolves when the run is over, so its answers are already in heard. A current view has
 * neither result nor heat, which the caller must expect.
 */
async function compute(grid: ComputeRequest["grid"], fields: Partial<ComputeRequest> = {}) {
  requests += 1;
  const id = requests;
  // The fields come last and so replace the defaults, such as the tide.
  const request = { id, grid, params: BOAT, includeHazards: true, includeHeat: true, tide: TIDE, ...fields };
  await service.take({ type: "compute", ...request });
  return {
    result: last("chart-result", (answer) => answer.id === id),
    heat: last("heat-result", (a) => a.id === id),
    id,
  };
}

/** The page asks again once the hazards are in. */
const heatMap = (grid: ComputeRequest["grid"], fields: Partial<ComputeRequest> = {}) =>
  vi.waitFor(
    async () => {
      const { heat, result } = await compute(grid, fields);
      // Throwing starts another attempt with a new id; the stats in the text say why the heat map
      // was withheld if time runs out.
      if (!heat || !result) throw new Error(`no heat map: ${JSON.stringify(result?.stats)}`);
      return { heat, result };
    },
    { timeout: 15_000, interval: 20 },
  );

/**
 * Probes are answered before take resolves, so a missing answer is an error and not a matter of
 * waiting.
 */
async function probe(place: LatLon, fields: Partial<ProbeRequest> = {}): Promise<ProbeAnswer> {
  requests += 1;
  const id = requests;
  await service.take({ type: "probe", id, lon: place.lon, lat: place.lat, ...fields });
  const answer = last("probeResult", (a) => a.id === id);
  if (!answer) throw new Error("a probe was not answered");
  return answer;
}

/** The middles of the coloured cells. */
function colouredCells({ bbox, width, height }: ComputeRequest["grid"], pixels: Uint8Array): LatLon[] {
  const [west, south, east, north] = bbox;
  // Rows are evenly spaced in Mercator y, not in latitude, so the middle of a row is found there
  // and turned back into degrees.
  const [top, bottom] = [lat2mercY(north), lat2mercY(south)];
  // Cells run row by row from the north-west: in a grid 300 wide, cell 301 is row 1, column 1. Its
  // alpha is byte 4 * 301 + 3 = 1207, and 255 there means coloured.
  return Array.from({ length: width * height }, (_, at) => at)
    .filter((at) => pixels[4 * at + 3] === 255)
    .map((at) => ({
      lon: west + ((east - west) * ((at % width) + 0.5)) / width,
      lat: mercY2lat(top + ((bottom - top) * (Math.floor(at / width) + 0.5)) / height),
    }));
}

/** Places every few metres where the boat would touch at low water, as offsets from the middle of a box. */
function shallows([west, south, east, north]: Bbox, middle: LatLon, stepM: number): Float64Array {
  const places: number[] = [];
  // One step in degrees, taken at the middle's latitude for the whole box.
  const [dLon, dLat] = [stepM / metresPerDegLon(middle.lat), stepM / metresPerDegLat(middle.lat)];
  // Taking 0.5 m off the limit leaves only places that are too shallow even with the allowed depth
  // error; doubtful ones are not held against the map.
  const isShallow = (lon: number, lat: number) =>
    depthOfHeight(heightAt(lon, lat)) + TIDE.low < 1.8 + BOAT.safetyMargin - DEPTH_ERROR_M;
  // Works from the made sea bed itself and not from the service's depths, so an error in those
  // cannot hide here.
  for (let lat = south; lat < north; lat += dLat) {
    for (let lon = west; lon < east; lon += dLon) {
      // The rim is enough.
      const isRim =
        isShallow(lon, lat) &&
        !(
          isShallow(lon - dLon, lat) &&
          isShallow(lon + dLon, lat) &&
          isShallow(lon, lat - dLat) &&
          isShallow(lon, lat + dLat)
        );
      // Two numbers for a place, metres east and north of the middle; readers must step through
      // the result by two.
      if (isRim) places.push(...metresFrom(middle, { lon, lat }));
    }
  }
  // A flat typed array keeps the many distance sums of the test quick.
  return Float64Array.from(places);
}

/**
 * Both ends are included, so a count of 20 gives 21 places. The pier's come about 13 m apart and
 * the cable's about 30 m, so distances to these lines are close but not exact.
 */
const along = (from: LatLon, to: LatLon, count: number): LatLon[] =>
  Array.from({ length: count + 1 }, (_, i) => ({
    lon: from.lon + ((to.lon - from.lon) * i) / count,
    lat: from.lat + ((to.lat - from.lat) * i) / count,
  }));
/** What the sea bed does not tell: rocks, the wreck, and the pier's and the cable's lines. */
const CHARTED: readonly LatLon[] = [
  ...[OBJECTS.tarRock, OBJECTS.gullRocks, OBJECTS.wreck],
  ...along({ lon: -29.9802, lat: 46.83 }, { lon: -29.9835, lat: 46.83 }, 20),
  ...along({ lon: -29.95, lat: 46.81 }, { lon: -29.88, lat: 46.785 }, 200),
  ...along({ lon: -29.88, lat: 46.785 }, { lon: -29.815, lat: 46.762 }, 200),
];

// The least number of coloured cells matters: with an empty map the loop below would check nothing
// and pass.
test.each([
  { middle: BAY, halfM: 1800, least: 1500 },
  { middle: OBJECTS.southBay, halfM: 1200, least: 100 },
  { middle: OBJECTS.middleGround, halfM: 1200, least: 100 },
])(
  "every coloured place about $middle.name is as deep as the sea bed says, with nothing in its swing circle",
  async ({ middle, halfM, least }) => {
    const grid = gridAbout(middle, halfM);
    const { heat, result } = await heatMap(grid);
    // Empty stats mean no warning, no retry and no note, so the map rests on complete depths and
    // hazards.
    expect(result.stats).toEqual({});
    const coloured = colouredCells(grid, heat.heatImage);
    expect(coloured.length).toBeGreaterThan(least);

    // Sampled every 6 m, half a cell, so that small shoals between the middles of cells are met
    // too.
    const rim = shallows(grid.bbox, middle, 6);
    // Gathered rather than failed at once, because a small share of disagreement is allowed at the
    // end.
    const refused: string[] = [];
    for (const place of coloured) {
      const depth = depthOfHeight(heightAt(place.lon, place.lat));
      const answer = await probe(place);
      if (!answer.feasible) refused.push(answer.reason);
      expect(Math.abs(answer.depth - depth), JSON.stringify(place)).toBeLessThan(DEPTH_ERROR_M);

      // The chain is reckoned for the deepest water: at a depth of 8 m that is 8 + 3.9 = 11.9 m
      // plus the roller's height, times the scope.
      const rode = BOAT.scope * (depth + TIDE.high + BOAT.rollerHeight);
      // The same chain reaches furthest at low water, when only 8.4 m plus the roller's height are
      // upright; the level side of that triangle, with 10 m added, is the radius.
      const swing = Math.sqrt(rode ** 2 - (depth + TIDE.low + BOAT.rollerHeight) ** 2) + 10;
      // The same origin as for rim, or the two sets of offsets could not be compared.
      const [x, y] = metresFrom(middle, place);
      // Starts with the charted objects; the loop then lowers it wherever a shallow rim lies
      // closer.
      let nearest = Math.min(...CHARTED.map((object) => Math.hypot(...metresFrom(place, object))));
      // Takes x and y together; the fallback to 0 only satisfies the type check, as the index
      // stays within the array.
      for (let i = 0; i < rim.length; i += 2) {
        nearest = Math.min(nearest, Math.hypot((rim[i] ?? 0) - x, (rim[i + 1] ?? 0) - y));
      }
      // The boat's danger clearance of 15 m is not added to this limit, so it asks for less room
      // than the boat's settings name.
      expect(nearest, JSON.stringify(place)).toBeGreaterThan(swing);
    }
    // A tap reads the depth at its point, the map the shoalest of the cell: on a limit they may differ.
    expect(refused.length).toBeLessThan(0.03 * coloured.length);
  },
);

test("a tap tells the depth, or why a place is refused", async () => {
  const grid = gridAbout(BAY, 1800);
  // A probe is answered from the view's analysis, so a view must have been judged first.
  await heatMap(grid);
  const middle = await probe(BAY);
  expect(middle).toMatchObject({ feasible: true, depthSource: "ENC", inGrid: true, tideStatus: "known" });
  // A precision of 0 allows less than 0.5 m of difference, the same as DEPTH_ERROR_M.
  expect(middle.depth).toBeCloseTo(8, 0);
  expect(middle.currentDepth).toBeCloseTo(10, 0);
  const reasonAt = async (place: LatLon, fields?: Partial<ProbeRequest>) => (await probe(place, fields)).reason;
  expect(await reasonAt(OBJECTS.tarRock)).toBe("Dries or too shallow at low water");
  expect(await reasonAt(OBJECTS.hollinIsland)).toBe("Outside the analysed area");
  // About 22 m north of the pier's line as listed in CHARTED, far too close for a swinging boat.
  expect(await reasonAt({ lon: -29.9825, lat: 46.8302 })).toBe("No room to swing clear of the pier");
  // Deep and well surveyed: the depth is known, and it is too deep.
  expect(await reasonAt({ lon: -30.014, lat: 46.84 })).toBe(
    "Too deep or too steep for your scope with the chain aboard",
  );
  // The tide in the probe takes the place of the view's, which is still known here.
  expect(await reasonAt(BAY, { tide: { state: "unknown", why: "failed" } })).toBe(
    "Tide unavailable — clearance unknown",
  );
  await service.take({ type: "lowconf-at", id: 7, lon: BAY.lon, lat: BAY.lat });
  // Found by type, so it does not matter that a compute or probe may have had the same id.
  expect(last("lowconf-at")).toMatchObject({ id: 7, sigma: 0.5, surface: { z0: DATUM_M } });
});

test("a view comes out as at first, though other tides and views were worked out in the same memory", async () => {
  // Both views hold the bay's middle, which judged probes after each map.
  const [bay, aside] = [gridAbout(BAY, 1500), gridAbout(localDestination(BAY.lat, BAY.lon, 700, 250), 1500)];
  // The image as text can be compared in one step, and the probe checks values of the analysis
  // that the colours do not show.
  const judged = async (grid: ComputeRequest["grid"], low: number = TIDE.low) => {
    const { heat } = await heatMap(grid, { tide: { ...TIDE, low } });
    const { depth, slopeDeg, clearanceBuffer } = await probe(BAY);
    return { pixels: Buffer.from(heat.heatImage).toString("base64"), depth, slopeDeg, clearanceBuffer };
  };
  const first = await judged(bay);
  // Other low waters keep the depths and judge them anew. Comparing to a boolean keeps a failure
  // from printing two whole images.
  for (const low of [-4, -1]) expect((await judged(bay, low)).pixels === first.pixels).toBe(false);
  // The heat grid's memory has been through two other tides by now; a value left behind would show
  // as a difference.
  expect(await judged(bay)).toEqual(first);
  // Another box has another key, so this lets the bay's depths go too, and the last step has to
  // read them again into used memory.
  expect((await judged(aside)).pixels === first.pixels).toBe(false);
  expect(await judged(bay)).toEqual(first);
});

test("what the page shows is not made again while it holds", async () => {
  const grid = gridAbout(BAY, 1500);
  const { heat } = await heatMap(grid);
  // The page names what it has on show; without these keys a request does not say that it holds
  // anything.
  const shown = { shown: heat.gridKey, shownHeat: heat.gridKey };
  const isCurrent = async (fields: Partial<ComputeRequest>, at = grid) => {
    const { id } = await compute(at, { ...shown, ...fields });
    // The id must match, as an older chart-current answer may still be in heard.
    return last("chart-current")?.id === id;
  };
  const tide = (now: number): TideState => ({ ...TIDE, now });
  // A change of 4 mm in the tide keeps the view, one of 6 mm, below, does not.
  expect(await isCurrent({ tide: tide(TIDE.now + 0.004) })).toBe(true);
  // The smaller box lies within the one shown, and its cells of 12.06 m differ by half a percent,
  // so the shown map still serves.
  expect(await isCurrent({}, { ...gridAbout(BAY, 1200), cellSize: CELL_M * 1.005 })).toBe(true);
  // Has to stay last: this request is run in full and replaces the record that the others are
  // compared with.
  expect(await isCurrent({ tide: tide(TIDE.now + 0.006) })).toBe(false);
});

test("the own boat's window comes with her fixes, and again with the hazards about her", async () => {
  const fp = { params: BOAT, tide: TIDE, tideStatus: "known" } as const;
  const windows = () => heard.filter((answer): answer is FixWindowMessage => answer.type === "fix-window");
  // The fix is acknowledged at once, while the window is only being built; the next lines catch
  // that state before anything has loaded.
  await service.take({ type: "boat-fix", id: 1, lon: BAY.lon, lat: BAY.lat, fp });
  expect(last("boat-fix-kept")).toEqual({ type: "boat-fix-kept", id: 1 });
  expect(windows().at(-1)).toMatchObject({ building: true, win: null });
  // A probe for the own boat uses her window and not the view, so it has to say that the depth is
  // loading, although the view is judged.
  expect(await probe(BAY, { boat: "self", params: BOAT, tide: TIDE })).toMatchObject({
    winState: "loading",
    reason: "Loading depth at the boat…",
  });
  // Fixes are sent again on every try, as from a moving boat, until a window arrives whose hazards
  // are complete too.
  const win = await wait(() => {
    void service.take({ type: "boat-fix", id: 2, lon: BAY.lon, lat: BAY.lat, fp });
    // Messages without a window may come in between, so the newest one that has a window is taken.
    const { win } = windows().findLast((message) => message.win) ?? {};
    return win?.hazardsOk && win;
  });
  expect(win).toMatchObject({ failures: [], sigmaFailures: [], incomplete: 0, halfM: expect.closeTo(1673, 0) });
  // The index is worked out from the window's own grid, which is not the view's.
  expect(win.depthCD[cellIndexAt(win.grid, BAY.lon, BAY.lat)]).toBeCloseTo(8, 0);
  const ahead = localDestination(BAY.lat, BAY.lon, 300, 0);
  // The window answers for places about the boat as well, not only for her own.
  expect(await probe(ahead, { boat: "self", params: BOAT, tide: TIDE })).toMatchObject({
    feasible: true,
    hazards: "complete",
    tilesComplete: true,
  });
  // The window was judged for a draft of 1.8 m; for 2.4 m it must not be used, and the answer says
  // that it is being worked out again.
  expect(await probe(BAY, { boat: "self", params: { ...BOAT, draft: 2.4 }, tide: TIDE })).toMatchObject({
    reason: "Loading depth at the boat — recomputing for the new boat settings…",
  });
});

test("whoever asks for a tide hears that there is none, or why it could not be read", async () => {
  // An inland place: a null model with no failure is an answer and not an error.
  await service.take({ type: "tide", id: 1, lon: -71.4, lat: 43.6 });
  expect(last("tide")).toEqual({ type: "tide", id: 1, model: null });
  // The disk of this context is empty.
  await service.take({ type: "tide", id: 2, ...BAY });
  // Here the reading throws, and the error becomes the reply's failure text.
  expect(last("tide")).toMatchObject({ id: 2, failure: expect.stringMatching(/^EOT20 tide model: .* damaged/) });
});

test("a request that fails is answered with words; one of another build is passed over", async () => {
  // Far from the sample waters, so the run itself fails and the whole way from the throw to the
  // worded reply is tried.
  const { id } = await compute(gridAbout({ lon: 10, lat: -50 }, 1000));
  expect(last("error")).toEqual({ type: "error", id, ok: false, message: "No depth data available for this area" });
  const count = heard.length;
  // An unknown type falls to the default branch, so neither an answer nor an error may follow.
  await service.take({ type: "from-tomorrow" } as never);
  expect(heard.length).toBe(count);
  await service.take({ type: "debug-mem", id: 5 });
  // The one boat window is the own boat's from the test above, so this count depends on the order
  // of the tests.
  expect(last("debug-mem")).toMatchObject({ id: 5, stats: { boatWindows: 1, "tiles.failed": 0 } });
});
