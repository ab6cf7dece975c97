/*
 * Drives the core's tide part step by step against a made-up store and made-up release data, and
 * checks which model answers at a place. Two sources compete: the model that the core resolves
 * itself from grid or station tiles in `step`, and the page's word handed in by `take`. The tests
 * change what `blocks` holds, call `step` with a boat position, and then ask `at` for the tide.
 * Blocks, store, logs and the monotonic time are renewed before each test, while the clock and the
 * host object are shared by all of them.
 */
import { stationsById } from "@neaps/tide-database";
import { beforeEach, describe, expect, it } from "vitest";
import { b64url } from "../../bytes.ts";
import type { Covers, DocAnswer } from "../../data/blocks/answers.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import { recordOf, stationBlend } from "../../tide/stations/stationBlend.ts";
import { stations } from "../../tide/stations/stationTable.ts";
import { excessField, fieldHeld, keepFields } from "../../tide/stations/waterDistance.ts";
import type { TideModel, TideState } from "../../tide/tideModel.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import type { CoreHost, PartContext } from "../context.ts";
import { tileName } from "../coreBlocks/blockUse.ts";
import type { CoreLogRow } from "../request.ts";
import { CoreTide } from "./coreTide.ts";
import type { TideBlocks } from "./ownTide.ts";
import { type TideFact, tideFactFrom } from "./tideRecords.ts";

const T = Date.UTC(2025, 4, 1, 10);
const HOUR = 3_600_000;
const SEA = { lat: 48, lon: -8 };
const BAY = { lat: 37.82, lon: -122.45 };

/** The release's tide data, all of it in hand but for what is taken away. */
class MadeBlocks implements TideBlocks {
  version = 1;
  wanted: readonly string[] = [];
  readonly docs = new Map<string, DocAnswer>([
    ["tide/v1/eot20/manifest.json", { json: { format: "quillomarn-eot20-tiles", schema: 1, block_zoom: 8 } }],
    ["tide/v1/noaa/manifest.json", { json: { format: "quillomarn-noaa-stations", schema: 1, block_zoom: 8 } }],
  ]);
  /** Each block's tiles. */
  readonly held = new Map<string, Map<string, string>>();
  covered: Covers = "yes";
  failing = false;

  /**
   * Changes with each new version and with each full minute of `m`. Tests raise `version` after
   * changing what is held, or move `m` on by a minute, to bring about another attempt.
   */
  wantKey = (m: number): string => `${this.version} ${Math.floor(m / 60_000)}`;
  step(): void {}
  send(): void {}
  /**
   * Replaces the former list, so `wanted` shows the last call alone.
   */
  want(_: PartContext, keys: readonly TileKey[], docs: readonly string[] = []): void {
    this.wanted = [...keys.map(tileName), ...docs];
  }
  doc = (path: string): DocAnswer => this.docs.get(path) ?? "none";
  covers = (): Covers => this.covered;
  failed = (): boolean => this.failing;
  /**
   * Answers with the id of the first block that holds the tile, so a tile can move to another
   * block without changing its own name.
   */
  locate = (key: TileKey): string | undefined =>
    [...this.held].find(([, tiles]) => [...tiles.keys()].some((name) => name === tileName(key)))?.[0];
  tile = (key: TileKey): string | undefined => this.held.get(this.locate(key) ?? "")?.get(tileName(key));
}

/** A grid of one constituent, the same everywhere. */
function gridTile(z: number, x: number, y: number, H: number): [string, string][] {
  const side = 40;
  const header = { lon0: -10, lat0: 50, dlon: 0.125, dlat: 0.125, nlon: side, nlat: side, constituents: ["M2"] };
  // Two floats for each grid point, the first of them H: 40 × 40 × 2 = 3200 in all. Equal values
  // everywhere make the result independent of where in the grid a place falls.
  const floats = new Float32Array(side * side * 2).map((_, i) => (i % 2 === 0 ? H : 30));
  return [
    [`tide/v1/eot20/${z}/${x}/${y}`, JSON.stringify(header)],
    [`tide/v1/eot20/bin/${z}/${x}/${y}`, b64url(new Uint8Array(floats.buffer))],
  ];
}

/** The constants that a blend at the place reads. */
function stationsTile({ lon, lat }: typeof BAY): string {
  // Asks the same blend as the code under test, so the tile holds just the stations needed at this
  // place, with their real constants from the database.
  const ids = (stationBlend(lon, lat) ?? []).map(recordOf);
  const stations = ids.map((id) => {
    const rows = stationsById.get(`noaa/${id}`)?.harmonic_constituents ?? [];
    return [id, [1, rows.map(({ name, amplitude, phase }) => [name, amplitude, phase])]];
  });
  const file = { format: "quillomarn-noaa-stations", schema: 1, obtained: T, stations: Object.fromEntries(stations) };
  return JSON.stringify(file);
}

const clock = new ObservationClock();
let blocks: MadeBlocks;
let store: Map<string, string>;
let logs: CoreLogRow[];
let m: number;
/**
 * Both functions look up `store` at each call, so they follow the new map that `beforeEach` makes.
 * `kvPut` answers true, since the key is there once it is set.
 */
const host: Pick<CoreHost, "kvGet" | "kvPut"> = {
  kvGet: (key) => store.get(key),
  kvPut: (key, value) => store.set(key, value ?? "").has(key),
};
const log = (row: CoreLogRow) => logs.push(row);

function step(tide: CoreTide, boat: { lat: number; lon: number } | null): boolean {
  // Each step is one second of monotonic time, while the wall time stays at T. Tides asked for at
  // T therefore differ only by their model.
  m += 1000;
  const c: PartContext = { t: T, m, ...host, request: () => {}, log: (kind, fields) => log({ kind, ...fields }) };
  return tide.step(c, { kind: "wake", t: T, m }, boat);
}

const model = (H: number): TideModel => ({
  kind: "harmonic",
  cons: [{ name: "M2", H, g: 0, nodal: "moment" }],
  z0: 2,
  datum: "LAT",
  origin: null,
  obtainedAt: null,
});
const said = ({ lon, lat }: typeof SEA, more: Partial<TideFact> = {}) => ({
  kind: "tide",
  place: [lon, lat],
  source: { state: "known", model: model(1) },
  ...more,
});
const at = (tide: CoreTide, { lon, lat }: typeof SEA, ms = T): TideState => tide.at(lon, lat, ms);
/**
 * With a single constituent the range is about 2 × H, which tells the models apart: 3 for the
 * grid's 1.5, 2 for the page's 1. The comparisons are loose, to within half a metre. An unknown
 * tide is returned whole, so that a failed test shows it.
 */
const range = (tide: TideState) => (tide.state === "known" ? tide.high - tide.low : tide);
const pending = { state: "unknown", why: "pending" };

beforeEach(() => {
  blocks = new MadeBlocks();
  store = new Map();
  logs = [];
  m = 0;
});

describe("the core's own model", () => {
  it("comes from the global grid, answers at once after a restart, and is resolved again two kilometres on", () => {
    const tide = new CoreTide(host, blocks, clock);
    expect(at(tide, SEA)).toEqual(pending);
    expect(step(tide, SEA)).toBe(false);
    expect(blocks.wanted).toEqual([
      "tide/v1/eot20/8/122/88",
      "tide/v1/eot20/bin/8/122/88",
      "tide/v1/eot20/manifest.json",
    ]);
    blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1.5)));
    blocks.version += 1;
    // True tells that the answer changed; the second step finds nothing new.
    expect([step(tide, SEA), step(tide, SEA)]).toEqual([true, false]);
    expect(range(at(tide, SEA))).toBeCloseTo(3, 0);
    // 0.02° of latitude is about 2.2 km, too far for the model in hand; the 0.001° below is about
    // 111 m and keeps it.
    expect(at(tide, { ...SEA, lat: 48.02 })).toEqual(pending);
    expect(step(tide, { ...SEA, lat: 48.001 })).toBe(false);
    expect(step(tide, { ...SEA, lat: 48.02 })).toBe(true);

    // This one has no tiles at all and shares only the store, so its answer can come from nowhere
    // but the kept model.
    const restarted = new CoreTide(host, new MadeBlocks(), clock);
    expect(range(at(restarted, { ...SEA, lat: 48.02 }))).toBeCloseTo(3, 0);
  });

  it("is not taken from another tile of the same block", () => {
    const tide = new CoreTide(host, blocks, clock);
    // A tile at zoom 8 is 360 / 256 = 1.41° wide: 122 ends at about -7.03°, so -8 lies in it and
    // -6.5 in 123. Both headers span both places, so only the tile's name can tell which is right.
    blocks.held.set("b1", new Map([...gridTile(8, 122, 88, 1.5), ...gridTile(8, 123, 88, 0.5)]));
    step(tide, SEA);
    const east = { lat: 48, lon: -6.5 };
    step(tide, east);
    expect(range(at(tide, east))).toBeCloseTo(1, 0);
  });

  it("blends stations over several steps, two searches each, and works ahead as the boat moves", () => {
    blocks.held.set("s1", new Map([["tide/v1/noaa/8/40/98", stationsTile(BAY)]]));
    const tide = new CoreTide(host, blocks, clock);
    const searched = () => stations().filter(([, lat, lon]) => fieldHeld(lon, lat)).length;
    // The fields are held outside `CoreTide` and outlast it, so they must be dropped before the
    // searches of one step can be counted.
    const forget = () => {
      keepFields(0);
      excessField(0, 0);
      keepFields(48);
    };
    forget();
    expect(step(tide, BAY)).toBe(false);
    expect(searched()).toBe(2);
    expect(at(tide, BAY)).toEqual(pending);
    // The condition does the work: it steps until the model is there, and gives up after 20 steps
    // so that a fault cannot hang the test.
    for (let count = 0; count < 20 && !step(tide, BAY); count += 1);
    expect(at(tide, BAY)).toMatchObject({ state: "known", datum: "MLLW" });
    expect(range(at(tide, BAY))).toBeGreaterThan(1);

    const moved = (metres: number) => {
      expect(step(tide, { ...BAY, lat: BAY.lat + metres / 111_200 })).toBe(false);
      return searched();
    };
    moved(10);
    forget();
    // 200 m from the resolved place nothing is searched. From 300 m on each step adds two
    // searches, while `step` stays false because the old model still answers.
    expect([moved(200), moved(300), moved(301)]).toEqual([0, 2, 4]);
    expect(logs).toEqual([]);
  });

  it("is no tide behind locks, where nothing is wanted and the page's word from outside does not count", () => {
    const tide = new CoreTide(host, blocks, clock);
    const [inside, outside] = [
      { lat: 27, lon: -80.272 },
      { lat: 27, lon: -80.262 },
    ];
    // The two places are only about 1 km apart, near enough for the page's word to count at both
    // if the locks did not part them.
    tide.take(said(outside), log);
    expect(step(tide, inside)).toBe(true);
    expect(blocks.wanted).toEqual([]);
    expect(at(tide, inside)).toEqual({ state: "none" });
    expect(at(tide, outside).state).toBe("known");
  });

  it("fails aloud once, and is tried again with every new minute", () => {
    blocks.docs.clear();
    const tide = new CoreTide(host, blocks, clock);
    expect([step(tide, BAY), step(tide, BAY)]).toEqual([true, false]);
    // A new minute brings a new attempt. It fails for the same reason, and the log must still hold
    // a single row.
    m += 60_000;
    step(tide, BAY);
    expect(logs).toEqual([{ kind: "tide-resolve-failed", why: "NOAA stations: not in the chart release" }]);
    expect(at(tide, BAY)).toEqual({ state: "unknown", why: "failed" });
    // A failure is not stored, so a restart begins afresh.
    expect(store.size).toBe(0);
  });

  it.each([
    [
      "stations without a tile",
      BAY,
      "no" as const,
      "NOAA stations 8/40/98: no piece in the release under the stations' cover",
    ],
    ["half a grid", SEA, "yes" as const, "EOT20 8/122/88: half a tile in its block"],
  ])("says what is wrong with %s", (_, place, covered, why) => {
    blocks.covered = covered;
    // The first entry alone is the header without its numbers. The stations' case does not use it:
    // there the blend names a station tile that the release says it lacks.
    blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1).slice(0, 1)));
    step(new CoreTide(host, blocks, clock), place);
    expect(logs).toEqual([{ kind: "tide-resolve-failed", why }]);
  });

  it("comes from an old block while the new release's index is not read", () => {
    const tide = new CoreTide(host, blocks, clock);
    // The tile is in hand although the index cannot vouch for it yet, and that must be enough.
    blocks.covered = "not yet";
    blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1.5)));
    expect(step(tide, SEA)).toBe(true);
    expect(range(at(tide, SEA))).toBeCloseTo(3, 0);
  });

  it("waits for a document or an index that is not in hand", () => {
    const tide = new CoreTide(host, blocks, clock);
    blocks.covered = "not yet";
    expect(step(tide, SEA)).toBe(false);
    blocks.docs.set("tide/v1/eot20/manifest.json", "not yet");
    blocks.version += 1;
    expect(step(tide, SEA)).toBe(false);
    // With the manifest in hand the tiles are wanted as well, as in the first test; without it the
    // manifest comes alone.
    expect(blocks.wanted).toEqual(["tide/v1/eot20/manifest.json"]);
    expect(at(tide, SEA)).toEqual(pending);
  });
});

it("a read that failed is told as failed, though not its first miss", () => {
  const tide = new CoreTide(host, blocks, clock);
  blocks.failing = true;
  const told = Array.from({ length: 8 }, () => {
    step(tide, SEA);
    return at(tide, SEA);
  });
  // Index 5 is the sixth step: the five before it must not yet say that the read failed.
  expect(told.findIndex((state) => state.state === "unknown" && state.why === "failed")).toBe(5);
});

// Each change runs after the model was resolved. It reaches `blocks` through the variable, so it
// acts on the object made for this test.
it.each([
  ["has no tile there", () => (blocks.covered = "no")],
  ["has no such document", () => blocks.docs.clear()],
  [
    "has another block, with damage in it",
    () => {
      blocks.held.clear();
      blocks.held.set("b2", new Map(gridTile(8, 122, 88, 1).slice(0, 1)));
    },
  ],
  [
    "cannot be read",
    () => {
      blocks.held.clear();
      blocks.failing = true;
    },
  ],
])("a good model stays while it answers here, though a new release %s", (_, change) => {
  const tide = new CoreTide(host, blocks, clock);
  blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1.5)));
  step(tide, SEA);
  change();
  blocks.version += 1;
  // Each step moves about 11 m, some 100 m in all, which is well within the two kilometres. Ten
  // steps also outlast the six after which a failed read is told.
  for (let i = 0; i < 10; i += 1) step(tide, { ...SEA, lat: SEA.lat + i / 10_000 });
  expect(range(at(tide, SEA))).toBeCloseTo(3, 0);
});

describe("the page's word", () => {
  it("is refused without a place, taken once, and kept without its look ahead", () => {
    const tide = new CoreTide(host, blocks, clock);
    // The place is longitude, then latitude, and 95 is no latitude.
    expect(tide.take({ ...said(SEA), place: [0, 95] }, log)).toBe(false);
    expect(logs).toEqual([{ kind: "tide-refused", why: "no place" }]);
    const ahead = said(SEA, { clockOffsetMs: HOUR });
    expect([tide.take(ahead, log), tide.take(ahead, log)]).toEqual([true, false]);
    const restarted = new CoreTide(host, blocks, clock);
    // The look ahead lives in memory only: the first instance answers for an hour later, while the
    // restarted one needs that hour added to give the same tide.
    expect(at(tide, SEA)).toEqual(at(restarted, SEA, T + HOUR));
    expect(at(tide, SEA)).not.toEqual(at(restarted, SEA));
  });

  it("comes before the own model where it is near and knows", () => {
    const tide = new CoreTide(host, blocks, clock);
    blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1.5)));
    const unknown = said(SEA, { source: { state: "unknown", why: "failed" } });
    tide.take(unknown, log);
    // While there is no own model, even the page's reason for not knowing is passed on; one step
    // later the own model replaces it.
    expect(at(tide, SEA)).toEqual({ state: "unknown", why: "failed" });
    step(tide, SEA);
    expect(range(at(tide, SEA))).toBeCloseTo(3, 0);
    // 0.03° is about 3.3 km, too far to count here. The same model said for the place itself wins
    // below, and the range falls from 3 to 2.
    tide.take(said({ ...SEA, lat: 48.03 }), log);
    expect(range(at(tide, SEA))).toBeCloseTo(3, 0);
    tide.take(said(SEA), log);
    expect(range(at(tide, SEA))).toBeCloseTo(2, 0);
  });

  it("that there is no tide counts only where the own model knows none: its release may lack it", () => {
    const tide = new CoreTide(host, blocks, clock);
    tide.take(said(SEA, { source: { state: "none" } }), log);
    expect(at(tide, SEA)).toEqual({ state: "none" });
    // From here on the own model knows a tide, which outweighs the page's earlier word that there
    // is none.
    blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1.5)));
    step(tide, SEA);
    expect(range(at(tide, SEA))).toBeCloseTo(3, 0);
  });

  it.each([
    ["refuses", () => false],
    [
      "throws",
      () => {
        throw new Error("disk full");
      },
    ],
  ])("and the own model hold in memory when the store %s", (_, kvPut) => {
    // The host is shared and `beforeEach` does not renew it, so the working function must be put
    // back for later tests.
    const kept = host.kvPut;
    host.kvPut = kvPut;
    const tide = new CoreTide(host, blocks, clock);
    blocks.held.set("b1", new Map(gridTile(8, 122, 88, 1.5)));
    expect([tide.take(said({ ...SEA, lat: 47 }), log), step(tide, SEA)]).toEqual([true, true]);
    host.kvPut = kept;
    expect(logs).toEqual([{ kind: "tide-keep-failed" }, { kind: "tide-keep-failed" }]);
    // The places are 1° apart, about 111 km, so each answer needs its own source: the resolved
    // model at 48°, the page's at 47°. Both failed to be stored, hence the two log rows.
    expect([at(tide, SEA).state, at(tide, { ...SEA, lat: 47 }).state]).toEqual(["known", "known"]);
  });

  it.each<[string, unknown, TideFact["source"]["state"]]>([
    ["a model", model(1), "known"],
    ["an envelope", { kind: "uk-envelope", z0: 3 }, "known"],
    ["257 constituents", { ...model(1), cons: Array(257).fill({ name: "M2", H: 1, g: 0, nodal: "year" }) }, "unknown"],
    ["an amplitude below 0", model(-1), "unknown"],
    ["no datum", { ...model(1), datum: null }, "unknown"],
  ])("reads %s", (_, said, state) => {
    // A model that is refused costs only the source, which becomes unknown; the fact itself is
    // still read. The huge stay is cut to 744 in every case.
    const fact = tideFactFrom({ place: [0, 0], source: { state: "known", model: said }, stayHours: 1e9 });
    expect(fact?.source.state).toBe(state);
    expect(fact?.stayHours).toBe(744);
  });
});
