/*
 * Runs CoreHazards against made releases, with a boat that each test puts where it needs it. A
 * test sets the boat's place and speed, lets the host step or run, and then reads the window and
 * the log rows. Windows are incomplete until their pieces have come, so the tests let the host run
 * before they expect a whole one. A store handed from one boat to the next shows what a fresh
 * reader knows at its first step.
 */
import { beforeAll, beforeEach, describe, expect, it, test } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { sampleData } from "../../../standin/data/sampleData.ts";
import { MadeDataHost, type ServedFiles } from "../../../test/made/madeDataHost.ts";
import { servedRelease } from "../../../test/made/servedRelease.ts";
import { localDestination } from "../../geo.ts";
import { CoreHazards, type MovingBoat } from "./coreHazards.ts";

/**
 * The host's reader looks up the boat's place at each call, so a test moves the boat by assigning
 * it, and null takes it away.
 */
class MadeBoat {
  hazards: CoreHazards;
  at: MovingBoat | null = { ...OBJECTS.tarRock, speedMps: 2 };
  readonly host: MadeDataHost;

  constructor(files: ServedFiles, store?: Map<string, string>) {
    this.host = new MadeDataHost(files, store);
    this.hazards = new CoreHazards(this.host.release, this.host.context);
    this.host.reader = (context, input) => this.hazards.step(context, input, this.at);
  }

  get ids(): readonly unknown[] | undefined {
    return this.hazards.window?.hazards.map(({ id }) => id);
  }

  rows(kind: string) {
    return this.host.log.filter((row) => row.kind === kind);
  }

  /** Whether a step at a place and speed lays a new window. */
  lays(distanceM: number, speedMps: number): boolean {
    // A read puts a new object in place even when the hazards are the same, so identity tells
    // whether one was made. Distances count from tar rock, not from the boat's last place, but the
    // window laid by an earlier call still stands, so the order of calls matters.
    const { window } = this.hazards;
    const { lat, lon } = localDestination(OBJECTS.tarRock.lat, OBJECTS.tarRock.lon, distanceM, 180);
    this.at = { lat, lon, speedMps };
    this.host.step();
    return this.hazards.window !== window;
  }
}

describe("in a whole release", () => {
  let files: ServedFiles;
  let boat: MadeBoat;
  beforeAll(() => {
    files = sampleData();
  }, 120_000);
  beforeEach(() => {
    boat = new MadeBoat(files);
    boat.host.run(30_000);
  });

  it("the hazards about the boat are known, with the datum of their depths, and later from the store alone", () => {
    const known = { complete: true, hazards: [{ id: "standin-enc:tar-rock", depth: 0, datum: "LAT", kind: "rock" }] };
    expect(boat.hazards.window).toMatchObject(known);
    expect(boat.rows("hazard-window").at(-1)).toMatchObject({
      action: "whole",
      hazards: 1,
      ids: ["standin-enc:tar-rock"],
    });
    expect(boat.rows("hazard-read-failed")).toEqual([]);
    // No files are served to the second boat, so all it knows must come from the first one's
    // store, within a single step.
    const again = new MadeBoat(new Map(), boat.host.store);
    again.host.step();
    expect(again.hazards.window).toMatchObject(known);
    expect(again.host.asked).toEqual([]);
  });

  it("the window goes with the boat, and reaches farther the faster she is", () => {
    // At 2 m/s ten minutes make only 1200 m, so the margin is the least one, 2000 m, and a third
    // of it is 667 m: 600 m stands, 700 m does not. From there the speed decides: 4.9 m/s wants
    // 2940 m, under 1.5 × 2000, while 5.1 m/s wants 3060 m and lays anew.
    expect([boat.lays(600, 2), boat.lays(700, 2), boat.lays(700, 4.9), boat.lays(700, 5.1)]).toEqual([
      false,
      true,
      false,
      true,
    ]);
    const { lat, lon } = OBJECTS.wreck;
    boat.at = { lat, lon: lon - 0.04, speedMps: 6 };
    boat.host.run(30_000);
    // A whole window replaces the earlier list instead of joining it, so tar rock must be gone.
    expect(boat.ids).toEqual(["osm-seamarks:node/5"]);
  });

  it("without a boat nothing is known, nor kept in memory", () => {
    expect(boat.hazards.held).toBeGreaterThan(0);
    boat.at = null;
    boat.host.step();
    expect([boat.hazards.window, boat.hazards.held]).toEqual([null, 0]);
  });

  it("beyond what is published the window is not whole, and the log says so once", () => {
    boat.at = { lat: 46, lon: -40, speedMps: 0 };
    boat.host.run(200_000);
    expect(boat.hazards.window?.complete).toBe(false);
    // The match also fixes the number of rows at one: the same problem text is not logged again on
    // later reads.
    expect(boat.rows("hazard-read-failed")).toMatchObject([{ why: "charted hazards are not published here" }]);
  });
});

test("what was known stays while the next pieces are on the way, and no longer", () => {
  const layer = { depth: "d/{z}/{x}/{y}.png", uncertainty: "u/{z}/{x}/{y}.png" };
  const registry = { interval: 0.1, minzoom: 0, maxzoom: 9, layers: layer, datum: "d", attribution: "a", regions: [] };
  const each = (of: (name: string) => unknown) => ({ official: of("official"), osm: of("osm") });
  // The index names tiles of zoom 8 and the cut is 11, so columns and rows are shifted by 3:
  // pieces 1024 and 1026 both fall under 128, and row 1023 under 127. The osm layer has a cut but
  // no tiles, so it wants nothing and is no problem.
  const features = {
    maxzoom: 8,
    layers: each((name) => `${name}/{z}/{x}/{y}.json`),
    tiles: { official: ["128/127"], osm: [] },
    content: each((name) => `c/${name}/{z}/{x}/{y}.json`),
    cuts: each(() => 11),
    coverage: "regional",
    // They meet under the boat.
    regions: [{ bounds: [-10, -10, 0.09, 10] }, { bounds: [0.09, -10, 10, 10] }],
    sources: {},
  };
  const docs = {
    "features/v1/tiles.json": features,
    "bathymetry/v1/tiles.json": { ...registry, global_base: { maxzoom: 8, interval: 1, layers: layer } },
  };
  /** A rock in the middle of a piece. */
  const piece = (x: number) => ({
    tile: [11, x, 1023] as const,
    band: [11, 11] as const,
    source: "features/v1/c/official",
    words: {
      [`11/${x}/1023`]: JSON.stringify({
        type: "FeatureCollection",
        features: [rockAt(x, lonOf(x))],
      }),
    },
  });
  // The middle of a column among the 2048 of zoom 11: 1024 gives about 0.088 degrees and 1026
  // about 0.439, some 39 km apart, so no window of 2 km holds both rocks.
  const lonOf = (x: number) => ((x + 0.5) / 2048) * 360 - 180;
  const rockAt = (id: number, lon: number) => ({
    type: "Feature",
    id,
    properties: { cls: "rock", src: "made" },
    geometry: { type: "Point", coordinates: [lon, 0.08] },
  });
  const boat = new MadeBoat(servedRelease({ version: "1", docs }, [piece(1024), piece(1026)]));
  // The window runs from about 0.070 to 0.106 degrees east, across the seam at 0.09, so it counts
  // as published only if both regions are taken together.
  boat.at = { lat: 0.08, lon: lonOf(1024), speedMps: 0 };
  boat.host.run();
  expect([boat.hazards.window?.complete, boat.ids]).toEqual([true, ["made:1024"]]);
  // The next piece cannot come now. The run of 3 seconds also ends before the first retry delay of
  // 5 seconds.
  boat.host.answer = () => ({ ok: false, status: 503 });
  boat.at = { ...boat.at, lon: lonOf(1026) };
  boat.host.run(3_000);
  expect([boat.hazards.window?.complete, boat.ids]).toEqual([false, ["made:1024"]]);
  boat.host.answer = () => undefined;
  boat.host.run();
  // The first whole read drops the old rock, which had stayed only while the window was
  // incomplete.
  expect([boat.hazards.window?.complete, boat.ids]).toEqual([true, ["made:1026"]]);
  // A piece still on its way makes the window incomplete but is not a problem to log.
  expect(boat.rows("hazard-read-failed")).toEqual([]);

  // A piece that was damaged in the store is missed until it is there again.
  const { store } = boat.host;
  // The third character from the end becomes a tilde, which base64url does not use; the length
  // stays the same.
  for (const [key, text] of store) if (key.startsWith("haz.b.")) store.set(key, text.replace(/.(..)$/, "~$1"));
  const again = new MadeBoat(boat.host.files, store);
  again.at = boat.at;
  again.host.step();
  // This reader has no earlier window to keep hazards from, so the list is empty until the piece
  // is fetched again.
  expect([again.hazards.window?.complete, again.ids]).toEqual([false, []]);
  again.host.run();
  expect([again.hazards.window?.complete, again.ids]).toEqual([true, ["made:1026"]]);
});

// The reasons stand in the order of reading, manifest before registry, joined by a semicolon.
test.each<[string, Record<string, unknown>, string]>([
  [
    "without its documents",
    {},
    "the release has no features manifest; the bathymetry registry is not one this build reads",
  ],
  [
    "with documents of another form",
    { "features/v1/tiles.json": [], "bathymetry/v1/tiles.json": [] },
    "the features manifest is not one this build reads; the bathymetry registry is not one this build reads",
  ],
])("a release %s is no reason to be silent", (_, docs, why) => {
  const boat = new MadeBoat(servedRelease({ version: "1", docs }, []));
  boat.host.run(30_000);
  // An empty list marked incomplete, not null: a watch can then tell unread hazards from none.
  expect(boat.hazards.window).toEqual({ hazards: [], complete: false });
  expect(boat.rows("hazard-read-failed").at(-1)).toMatchObject({ why });
});
