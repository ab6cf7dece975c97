/*
 * Follows the way from a place to a tide model: which stations cover it, how they are weighed, how
 * their constants are blended, and how a tile of constants is read. Made-up stations in the open
 * sea keep the distance by water equal to the straight one, so weights can be worked out by hand.
 * The built-in table serves where a real coast matters. The water distances found are kept in a
 * store that all tests here share, so the test of the budget has to prepare it and put its limit
 * back.
 */
import { describe, expect, it } from "vitest";
import { blendStations, type FieldBudget, noaaModel, recordOf, stationBlend } from "./stationBlend.ts";
import { CoverWatch, noaaCovers } from "./stationCover.ts";
import { type StationRow, stations } from "./stationTable.ts";
import { parseStations, type StationRecord } from "./stationTiles.ts";
import { keepFields } from "./waterDistance.ts";

/** Stations in the open sea, a tenth of a degree of latitude apart. */
const row = (i: number): StationRow => [`s${i}`, 30 + i / 10, -150, `Buoy ${i}`];
const rows = (count: number) => Array.from({ length: count }, (_, i) => row(i));

describe("the stations at a place", () => {
  it("are none far from all, and one at a station's own place", () => {
    // The nearest station is 1.1° away, about 122 km, just past the 120 km within which a station
    // is believed.
    expect(stationBlend(-150, 28.9, rows(8))).toBeNull();
    // A distance of 0 has no inverse to weigh by, so the station at the place takes the whole
    // weight alone.
    expect(stationBlend(-150, 30.2, rows(8))).toEqual([{ id: "s2", name: "Buoy 2", km: 0, w: 1 }]);
  });

  it("weigh less the farther they are, and nothing at the distance of the seventh", () => {
    const seven = stationBlend(-150, 29.95, rows(9)) ?? [];
    expect(seven.map(({ id }) => id)).toEqual(["s0", "s1", "s2", "s3", "s4", "s5"]);
    expect(seven.reduce((sum, { w }) => sum + w, 0)).toBeCloseTo(1, 12);
    // The seventh station, 0.65° away, is not in the blend but sets where weights reach zero. The
    // sixth, at 0.55°, gets (1/0.55 - 1/0.65)² against (1/0.05 - 1/0.65)² for the first, a share
    // of about 0.0002.
    expect(seven.at(-1)?.w).toBeLessThan(0.001);
    const [near, far] = stationBlend(-150, 29.95, rows(2)) ?? [];
    // With two stations there is no seventh, so the weights are plain inverse squares: 0.05°
    // against 0.15° gives 3² = 9.
    expect((near?.w ?? 0) / (far?.w ?? 1)).toBeCloseTo(9, 3);
  });

  it("take several calls on a budget, and then are those found without one", () => {
    const at = [-122.45, 37.82] as const;
    // Distances already known cost no budget, so those near San Francisco must not be left over
    // from earlier work when the counting starts.
    keepFields(0);
    stationBlend(-150, 29.95, rows(1));
    keepFields(128);
    let calls = 0;
    let blend: ReturnType<typeof stationBlend> | "not yet" = "not yet";
    // Each call gets a fresh budget of two, and what it finds stays known, so the next call gets
    // further. At most 40 candidates at two a call take 20 calls; the limit of 40 only stops a
    // loop that makes no progress.
    for (; blend === "not yet" && calls < 40; calls += 1) {
      const budget: FieldBudget = { fields: 2 };
      blend = stationBlend(...at, undefined, budget);
      if (blend === "not yet") expect(budget.fields).toBe(0);
    }
    expect(calls).toBeGreaterThan(2);
    expect(blend).toEqual(stationBlend(...at));
  });
});

it("has every subordinate station's reference in the built-in table's own source", () => {
  const known = new Set(stations().map(([id]) => id));
  // A row of nine entries is a subordinate station, and entry 4 is the station whose constants it
  // reads.
  const orphans = stations().filter(({ length, 4: ref = "" }) => length === 9 && !known.has(ref));
  expect(stations().length).toBeGreaterThan(3000);
  expect(orphans).toEqual([]);
  expect(noaaCovers(-122.4, 37.8)).toBe(true);
  expect(noaaCovers(10, 54)).toBe(false);
});

it("covers a boat that sails out of reach and back as it covers each place by itself", () => {
  const cover = new CoverWatch();
  // The way runs 4° west, about 350 km, and back. The watch answers from its last lookup while the
  // boat cannot have crossed the edge, so each answer is compared with a fresh one.
  const way = Array.from({ length: 240 }, (_, i) => -122.4 - 4 * Math.sin((i * Math.PI) / 240));
  const covered = way.map((lon) => cover.covers(lon, 37.8));
  expect(covered).toEqual(way.map((lon) => noaaCovers(lon, 37.8)));
  // Both answers must occur, or the comparison above would prove little.
  expect(new Set(covered).size).toBe(2);
});

describe("the blended model", () => {
  const record = (H: number, g: number, z0: number, obtainedAt = 1): StationRecord => ({
    cons: [{ name: "M2", H, g, nodal: "year" }],
    z0,
    obtainedAt,
  });

  it("adds constituents up as waves", () => {
    // Equal waves half a turn apart cancel. Averaging the amplitudes would leave 1 m of tide
    // instead.
    const still = blendStations([
      { w: 0.5, record: record(1, 0, 1, 9) },
      { w: 0.5, record: record(1, 180, 3, 5) },
    ]);
    expect(still.cons[0]?.H).toBeCloseTo(0, 12);
    expect(still).toMatchObject({ z0: 2, obtainedAt: 5 });
  });

  it("reads a subordinate station's constants from its reference", () => {
    // The height becomes 0.5 + 2 × 1 = 2.5 and the amplitude doubles. M2 turns 28.984° an hour, so
    // 60 minutes later moves its phase from 350° past the full turn to about 18.98°.
    const via = { ref: "r", minutes: 60, a: 0.5, b: 2, skew: 0 };
    const part = { id: "s", name: "Creek", km: 1, w: 1, via };
    expect(recordOf(part)).toBe("r");
    const model = noaaModel([part], new Map([["r", record(1, 350, 1)]]));
    expect(model).toMatchObject({ z0: 2.5, datum: "MLLW", cons: [{ H: 2 }] });
    expect(model.origin).toEqual({ station: "Creek", distanceM: 1000 });
    expect(model.cons[0]?.g).toBeCloseTo(350 + 28.984 - 360, 2);
    expect(() => noaaModel([part], new Map())).toThrow("NOAA station r (Creek): not in the piece read for it");
  });
});

describe("a tile of stations", () => {
  const file = (stations: unknown, schema = 1) =>
    JSON.stringify({ format: "quillomarn-noaa-stations", schema, obtained: 7, stations });

  it("is read by id", () => {
    const records = parseStations("tile", file({ 9414290: [1.5, [["M2", 0.5, 200]]] }));
    const cons = [{ name: "M2", H: 0.5, g: 200, nodal: "year" }];
    expect([...records]).toEqual([["9414290", { cons, z0: 1.5, obtainedAt: 7 }]]);
  });

  it.each([
    ["[", "tile is not JSON"],
    [file({}, 2), "tile: not a stations file"],
    [file([]), "tile: not a stations file"],
    [file({ a: [1, [["M2", -0.5, 200]]] }), "tile: station a is not a usable record"],
    [file({ a: [1, []] }), "tile: station a is not a usable record"],
    [file({ a: [null, [["M2", 0.5, 200]]] }), "tile: station a is not a usable record"],
  ])("is refused: %s", (text, message) => expect(() => parseStations("tile", text)).toThrow(message));
});
