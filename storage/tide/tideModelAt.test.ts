/*
 * Runs the tide lookup against made block reads, so no database or network is touched. A map
 * stands for the tiles of the release, and plain variables decide which release is followed,
 * whether it can be had and whether its list of tiles is missing. The mocks read these anew at
 * each call, so a test steers the model by setting them between lookups. The module under test
 * keeps its caches from one test to the next, and therefore every test starts with a new release
 * id.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { tideCurveAt } from "../../page/model/tide/tideCurve.ts";
import { tileFor } from "../../src/tide/eot20.ts";
import { recordOf, stationBlend } from "../../src/tide/stations/stationBlend.ts";
import { NOAA_SOURCE } from "../../src/tide/stations/stationTiles.ts";
import { DEFAULT_UNITS, setUnits } from "../../src/units.ts";

/** Header and grid of one constituent, the same everywhere. */
function madeEot20Tile(z: number, x: number, y: number, H: number): [string, Uint8Array<ArrayBuffer>][] {
  // 40 steps of 0.125 degrees span five degrees, so longitude -8 lies 16 columns east of `lon0`,
  // well inside the grid.
  const side = 40;
  const header = { lon0: -10, lat0: 50, dlon: 0.125, dlat: 0.125, nlon: side, nlat: side, constituents: ["M2"] };
  // Two floats for each grid point: `H` at even places, 30 at odd ones. That makes 40 × 40 × 2 =
  // 3200 floats.
  const floats = new Float32Array(side * side * 2).map((_, i) => (i % 2 === 0 ? H : 30));
  return [
    [`tide/v1/eot20/${z}/${x}/${y}`, new TextEncoder().encode(JSON.stringify(header))],
    [`tide/v1/eot20/bin/${z}/${x}/${y}`, new Uint8Array(floats.buffer)],
  ];
}

const TILES = new Map<string, Uint8Array<ArrayBuffer>>();
let reads = 0;
/** When the list of tiles was asked for, while the release lacks it. */
let missing: number[] | null = null;
let release = "r1";
let isReleaseThere = true;

// The factories close over the variables above and read them only when called, so later changes
// take effect.
vi.mock("../blocks/blockReads.ts", () => ({
  followedReleaseId: () => release,
  releaseToRead: async () => {
    if (!isReleaseThere) throw new Error("HTTP 503");
    return release;
  },
  pieceIsCurrent: () => true,
  readReleaseDoc: async (path: string) => {
    // `push` answers the new length, which is at least 1, so a list that is there records the time
    // and throws. With null the whole condition is undefined and the document is served.
    if (missing?.push(Date.now())) throw new Error("HTTP 404");
    return {
      format: path.includes("noaa") ? "quillomarn-noaa-stations" : "quillomarn-eot20-tiles",
      schema: 1,
      block_zoom: 8,
    };
  },
  readTile: async ({ source, z, x, y }: { source: string; z: number; x: number; y: number }) => {
    reads += 1;
    const bytes = TILES.get(`${source}/${z}/${x}/${y}`);
    return bytes ? { bytes, codec: "bytes", type: "txt", block: "b" } : "absent";
  },
}));
vi.mock("../blocks/keepSets.ts", () => ({ keepSet: () => ({ add: () => {} }) }));

/**
 * Imported only here, when the mocks and the state they use are in place.
 */
const { tideModelAt } = await import("./tideModelAt.ts");

beforeEach(() => {
  TILES.clear();
  reads = 0;
  // Tiles are cached by release id, so a longer id keeps what an earlier test loaded from being
  // served here.
  release = `${release}+`;
});

test("all who ask for a tile at once share one read, and it serves until another release", async () => {
  for (const [name, bytes] of madeEot20Tile(8, 122, 88, 1.5)) TILES.set(name, bytes);
  // Both longitudes fall in column 122 at zoom 8, so the two calls want the same tile.
  const models = await Promise.all([tideModelAt(-8, 48), tideModelAt(-8.01, 48)]);
  expect(models).toMatchObject([
    { datum: "LAT", cons: [{ name: "M2", H: 1.5 }] },
    { origin: { station: null, distanceM: 0 } },
  ]);
  await tideModelAt(-8, 48);
  // One read for the header and one for the grid. The second caller and the later call added none.
  expect(reads).toBe(2);
  release = "another";
  await tideModelAt(-8, 48);
  expect(reads).toBe(4);
});

test("a place without data has no tide, near a port its range, and a damaged release says so", async () => {
  expect(await tideModelAt(-30, 48)).toBeNull();
  expect(await tideModelAt(-5.05, 50.15)).toMatchObject({ kind: "uk-envelope" });
  // Only the header is stored, without its grid.
  const [header] = madeEot20Tile(8, 122, 88, 1.5);
  if (header) TILES.set(...header);
  await expect(tideModelAt(-8, 48)).rejects.toThrow("EOT20 tide model: EOT20 8/122/88: half a tile in its block");
  await expect(tideModelAt(-122.45, 37.82)).rejects.toThrow(/^NOAA station .+: NOAA stations 8\/40\/98: no piece/);
});

test("a worker that was never told the user's unit tells the station, and the page how far off that is", async () => {
  const place = { lon: -157.87, lat: 21.27 };
  const blend = stationBlend(place.lon, place.lat) ?? [];
  const stations = Object.fromEntries(blend.map((part) => [recordOf(part), [0.3, [["M2", 0.2, 40]]]]));
  const { x, y } = tileFor(place.lon, place.lat, 8);
  const file = { format: "quillomarn-noaa-stations", schema: 1, obtained: 0, stations };
  TILES.set(`${NOAA_SOURCE}/8/${x}/${y}`, new TextEncoder().encode(JSON.stringify(file)));
  // Cloned as a message from a worker would be: a function in the model would make this throw.
  const told = structuredClone(await tideModelAt(place.lon, place.lat));
  setUnits({ distance: "km" });
  const curve = tideCurveAt(told, place, 0);
  expect(curve.kind === "curve" ? curve.source() : curve.kind).toBe("Honolulu · 3.7 km");
  setUnits(DEFAULT_UNITS);
});

test("a cancelled call fails with the cancellation itself, and others go on", async () => {
  for (const [name, bytes] of madeEot20Tile(8, 122, 88, 1.5)) TILES.set(name, bytes);
  const abort = new AbortController();
  const [cancelled, other] = [tideModelAt(-8, 48, abort.signal), tideModelAt(-8, 48)];
  abort.abort(new Error("gone"));
  // Anchored at both ends, because the name of the model must not be put before a cancellation.
  await expect(cancelled).rejects.toThrow(/^gone$/);
  expect(await other).toMatchObject({ datum: "LAT" });
});

test("a missing list of tiles is asked for less and less often, however many places are looked up", async () => {
  vi.useFakeTimers({ now: 0 });
  missing = [];
  for (let s = 0; s < 60; s += 1) {
    for (const lon of [-8, -30]) await expect(tideModelAt(lon, 48)).rejects.toThrow("HTTP 404");
    vi.advanceTimersByTime(1000);
  }
  // The waits double: 5, 10, then 20 seconds. The 120 lookups make four requests, and those in
  // between fail with the same error.
  expect(missing).toEqual([0, 5000, 15_000, 35_000]);
  missing = null;
  // The clock goes from 60 to 75 seconds, which is 40 after the last request and so the end of the
  // next wait.
  vi.advanceTimersByTime(15_000);
  expect(await tideModelAt(-30, 48)).toBeNull();
  vi.useRealTimers();
});

test("what fails before there is a release does not keep its tides back", async () => {
  isReleaseThere = false;
  await expect(tideModelAt(-30, 48)).rejects.toThrow("HTTP 503");
  isReleaseThere = true;
  // No time has passed since the failure, so this would still be refused if the missing release
  // had counted against the list.
  expect(await tideModelAt(-30, 48)).toBeNull();
});
