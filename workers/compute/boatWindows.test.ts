// When a boat's window is built, and built again, over a made-up sea.
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { FixFingerprint } from "../../src/compute/anchoring/boatWindow.ts";
import { type ProbeContext, probeCell } from "../../src/compute/anchoring/depthProbe.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type LatLon, offsetMetres } from "../../src/geo.ts";
import { DEFAULT_PARAMS } from "../../src/settings/boatParams.ts";
import { madeRegistry, surveyRow } from "../../test/made/madeChart.ts";
import { layDepthGrid } from "../../test/made/madeDepthWindow.ts";
import { BoatHazards } from "../hazards/boatHazards.ts";
import type { ChartedHazards } from "../hazards/chartHazards.ts";
import { BoatWindows } from "./boatWindows.ts";
import type { GridReads } from "./gridReads.ts";
import { probeHud } from "./hudProbe.ts";

const HERE = { lon: -30, lat: 46.8 };
const TIDE = { low: 0.5, high: 3, now: 1, rate: 0, z0: 2, datum: "LAT" };
const FP: FixFingerprint = { params: DEFAULT_PARAMS, tide: TIDE, tideStatus: "known" };
const REGISTRY = madeRegistry([surveyRow([9, 213, 180], { maxzoom: 14 })]);
const HAZARDS: ChartedHazards = {
  hazards: [],
  noAnchor: [],
  structures: [],
  complete: true,
  failures: [],
  failureReasons: {},
};

/**
 * The made-up reads look at this when they are called, so a test can change it between two builds.
 */
let faults: { depth?: Error; sigma?: Error; hazards?: Partial<ChartedHazards> };
/**
 * The centre of each grid whose depths were asked for: one entry per build that got as far as
 * reading, failed ones included.
 */
let builds: LatLon[];
let changed: string[];
let boats: BoatWindows;
let hazards: BoatHazards;

beforeEach(() => {
  // Retries follow `performance.now()` and timers, which move only as the tests advance them.
  vi.useFakeTimers();
  // A failed build writes its reason as a warning.
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  faults = {};
  builds = [];
  changed = [];
  const reads: GridReads = {
    manifest: async () => REGISTRY,
    elevation: async (_, { bbox: [west, south, east, north], width, height }) => {
      const centre = { lon: (west + east) / 2, lat: (south + north) / 2 };
      builds.push(centre);
      // Every build takes at least 100 ms, so a test that advances by 50 finds it still running.
      await new Promise((resolve) => setTimeout(resolve, 100));
      // Thrown after the build was recorded, so that failed attempts are counted as well.
      if (faults.depth) throw faults.depth;
      const { sampler } = layDepthGrid(centre, () => 10, width);
      const elev = new Float32Array(width * height).fill(-10);
      const data = { ...sampler.frame.data, zoom: REGISTRY, version: "", range: [0, 0, 0, 0] } as const;
      const frame = { geo: sampler.frame.geo, data };
      const told = { nativeResM: 6, failures: [], mayCome: false, tileZ: 14, version: manifestVersion(REGISTRY) };
      return { elev, sampler: { frame, mosaics: sampler.mosaics, sourceMosaics: null }, ...told };
    },
    uncertainty: async (_, { width, height }) => {
      if (faults.sigma) throw faults.sigma;
      return { sigma: new Float32Array(width * height).fill(0.3), failures: [], mayCome: false };
    },
    tilesOf: () => ["tile"],
    keepTiles: () => undefined,
    isOlder: () => false,
  };
  // `boats` is assigned only below. The callback reads the variable when it is called, which is
  // what lets the two objects refer to each other.
  hazards = new BoatHazards({
    read: async () => ({ ...HAZARDS, ...faults.hazards }),
    needs: () => undefined,
    updated: (boat) => boats.tendBoatWindow(boat),
  });
  boats = new BoatWindows({
    reads,
    hazards,
    registry: () => REGISTRY,
    focus: () => undefined,
    changed: (boat) => changed.push(boat),
  });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Gives a fix and lets time pass. The usual second is enough for a build of 100 ms to end.
 */
const fixAt = async (place: LatLon, fp = FP, ms = 1000) => {
  boats.keepBoatFix("self", place.lon, place.lat, fp);
  await vi.advanceTimersByTimeAsync(ms);
};
/**
 * Asks anew each time, because a build puts another window object in place of the old one.
 */
const win = () => boats.boatWindowState("self").win;

describe("a boat's window", () => {
  test("stays until the boat has moved by 0.4 of its half width, or is asked for other water", async () => {
    await fixAt(HERE);
    const halfM = win()?.halfM ?? 0;
    // More than the 1024 m assumed before the charts are read, so the width is one that the charts
    // gave.
    expect(halfM).toBeGreaterThan(1024);
    await fixAt(offsetMetres(HERE, 0.39 * halfM, 0));
    expect(builds.length).toBe(1);
    // Both moves are measured from the centre of the first window, which the smaller one left
    // standing.
    await fixAt(offsetMetres(HERE, 0.41 * halfM, 0));
    expect(builds.length).toBe(2);
    await fixAt(HERE, { ...FP, params: { ...DEFAULT_PARAMS, safetyMargin: 1 } });
    expect(builds.length).toBe(3);
    await fixAt(HERE, { ...FP, params: { ...DEFAULT_PARAMS, safetyMargin: 1, scope: 7 } });
    // The scope is no input of the window, so changing it alone builds nothing; the low water
    // changed next is one.
    expect(builds.length).toBe(3);
    await fixAt(HERE, { ...FP, tide: { ...TIDE, low: 0.2 } });
    expect(builds.length).toBe(4);
  });

  test("whose failures are final is built again for another release alone", async () => {
    faults = { sigma: new FetchFailed("missing", "404") };
    // In 100 seconds a failure that is tried again would have led to five more builds, as the next
    // test shows.
    for (let second = 0; second < 100; second += 1) await fixAt(HERE);
    expect(builds.length).toBe(1);
    // The argument is the own boat's id, and "another" is not this boat. Its window is built again
    // because it is incomplete.
    boats.released("another");
    await fixAt(HERE);
    expect(builds.length).toBe(2);
  });

  test("is read again after 5, 10, 20 and then every 30 seconds while its accuracy is missing", async () => {
    faults.sigma = new FetchFailed("network", "off");
    // Long enough for the first build to end, and far too short for its retry after 5 seconds.
    await fixAt(HERE, FP, 200);
    expect(win()).toMatchObject({ sigmaFailures: ["Depth accuracy data unavailable (no connection)"], incomplete: 1 });
    expect(win()?.lowConf).toBeUndefined();
    const startedAt = performance.now();
    const at: number[] = [];
    // A fix every second keeps the boat wanted, without which no timer for a retry would be set.
    for (let second = 0; second < 100; second += 1) {
      const before = builds.length;
      await fixAt(HERE);
      if (builds.length > before) at.push(Math.round((performance.now() - startedAt) / 1000));
    }
    // The gaps run from one build to the next, the first from the start. A precision of -0.5
    // allows 10^0.5 / 2, about 1.6 seconds, since builds take time and are noticed only once a
    // second.
    expect(at.map((second, i) => second - (at[i - 1] ?? 0))).toEqual(
      [5, 10, 20, 30, 30].map((s) => expect.closeTo(s, -0.5)),
    );
    faults = {};
    // The longest wait is 30 seconds, so one more retry is sure to fall into this time.
    await fixAt(HERE, FP, 30_000);
    expect(win()).toMatchObject({ sigmaFailures: [], incomplete: 0 });
  });

  test("that failed speaks for the places near it only", async () => {
    faults.depth = new FetchFailed("timeout", "late");
    await fixAt(HERE, FP, 200);
    expect(boats.boatWindowState("self")).toMatchObject({
      win: null,
      building: false,
      failed: { message: "its depth data did not load (timed out)", fails: 1 },
    });
    await fixAt(HERE);
    // Still one: the retry is due only 5 seconds after the failure, and this fix is near it.
    expect(builds.length).toBe(1);
    // At 1100 m the failure no longer counts as near, so a build starts at once. It is recorded as
    // it begins, so 50 ms will do.
    await fixAt(offsetMetres(HERE, 0, 1100), FP, 50);
    expect(builds.length).toBe(2);
  });

  test("takes new hazards in, and forgets them with the boat", async () => {
    faults.hazards = { complete: false, failures: ["some"] };
    await fixAt(HERE);
    await fixAt(HERE);
    expect(win()).toMatchObject({ hazardsOk: false, hazardNote: "Charted hazards incomplete" });
    // Replaces the earlier fault, so the reading is complete again and has a rock right at the
    // boat.
    faults.hazards = { hazards: [{ ...HERE, kind: "rock", src: "osm" }] };
    await vi.advanceTimersByTimeAsync(10_000);
    await fixAt(HERE);
    expect(win()).toMatchObject({ hazardsOk: true });
    // Column 256 of row 256 in a grid 512 wide is the cell at the centre, where the rock lies.
    expect(win()?.dist().distM[256 * 512 + 256]).toBe(0);

    // Other low water starts a build, and 50 ms leave it in the middle of its read.
    await fixAt(HERE, { ...FP, tide: { ...TIDE, low: 0.1 } }, 50);
    expect(boats.boatWindowState("self").building).toBe(true);
    changed = [];
    boats.releaseBoatWindow("self");
    // Time enough for the read to end and for any retry; still nothing may be reported for a boat
    // that was let go.
    await vi.advanceTimersByTimeAsync(60_000);
    expect([changed, boats.size, hazards.has("self")]).toEqual([[], 0, false]);
  });

  test("is not built beyond the end of the chart", async () => {
    await fixAt({ lon: 0, lat: 86 });
    expect(boats.boatWindowState("self").failed?.message).toBe("No chart beyond 85.05° latitude");
  });
});

test("the readout takes the own boat's window near her, and keeps one of its own farther off", async () => {
  const context: ProbeContext = {
    version: manifestVersion(REGISTRY),
    official: [],
    fix: (boat) => boats.boatWindowState(boat),
    keep: (boat, lon, lat, fp) => boats.keepBoatFix(boat, lon, lat, fp),
    view: null,
  };
  await fixAt(HERE);
  await fixAt(HERE);
  const halfM = win()?.halfM ?? 0;
  // `part` is a distance from the boat in half widths of her window.
  const ask = (part: number) => {
    const { lon, lat } = offsetMetres(HERE, part * halfM, 0);
    const request = { type: "probe", id: 1, lon, lat, boat: "hud", params: DEFAULT_PARAMS } as const;
    return probeHud({ ...request, tide: { state: "known", ...TIDE } }, context, boats);
  };
  expect(ask(0.69)).toMatchObject({ known: true, currentDepth: 9 });
  // No fix was kept for the readout, as the own boat's window was near enough.
  expect(boats.fixOf("hud")).toBeUndefined();
  // The own boat's window has the answer while the other one loads.
  expect(ask(0.8)).toMatchObject({ known: true });
  expect(boats.boatWindowState("hud").building).toBe(true);
  // Beyond 1 the place is outside the own boat's window, and the readout's is not built yet.
  expect(ask(1.2)).toMatchObject({ known: false, winState: "loading" });
  await vi.advanceTimersByTimeAsync(1000);
  expect(ask(1.2)).toMatchObject({ known: true, currentDepth: 9 });
  ask(0);
  // Back near the boat, the readout's window is let go, while the boat's own fix stays.
  expect(boats.fixOf("hud")).toBeUndefined();
  expect(boats.fixOf("self")).toMatchObject(HERE);
  // A probe without a tide gets this reason although the boat's window is there.
  expect(probeCell({ type: "probe", id: 2, ...HERE, boat: "self" }, context).reason).toBe("Loading the tide…");
});
