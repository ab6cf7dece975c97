/*
 * Checks the squall judges against hand-made data: whether an approaching edge deserves a warning,
 * why the judge is blind, what a probability grid would have meant, and whether the wind aboard
 * shows a squall. The times are fixed numbers passed in, so nothing waits for a real clock. Many
 * figures sit right on a limit of the thresholds or a step past it. Several tests lead one judge
 * through calls whose order matters, since it remembers episodes, wind and earlier blindness.
 */
import { expect, it } from "vitest";
import type { LatLon } from "../../geo.ts";
import type { WeatherIndex } from "./feedPointer.ts";
import { type ProbabilityFacts, probabilityCell, probabilityVerdict } from "./probabilityShadow.ts";
import { SquallHit, type WindSource } from "./squallHit.ts";
import type { NowcastCell, ProbabilityGrid, SquallEdge } from "./weatherTile.ts";
import { WeatherWarning } from "./weatherWarning.ts";

const T = 1_750_000_000_000;
const MINUTE = 60_000;
const BOAT = { lat: 0.5, lon: 179.99 };

/** A place so far north of the boat. */
const north = (km: number): LatLon => ({ lat: BOAT.lat + km / 110.574, lon: BOAT.lon });

/**
 * An edge `km` north of the boat that was `earlierKm` away ten minutes before, so their difference
 * gives its speed. `more` is spread last and overrides the defaults.
 */
function edgeAt(km: number, earlierKm: number, more: Partial<SquallEdge> = {}): SquallEdge {
  // Rain and lightning stand exactly at their limits, which still count. The heavy rain at `km` +
  // 21 stays beyond the least distance of 20 km from the boat.
  const rain = { thresholdDbz: 30, maxDbz: 50, flashes10m: 10, core45: [north(km + 21)], core50: [] };
  const line = { edge: [north(km + 3), north(km)], edge10: [north(earlierKm)] };
  return { id: `${km}`, atMs: T, ...rain, ...line, ...more };
}

// Closing 5 km in ten minutes, 11 km take 22 minutes, more than the 15 allowed; closing 10 km,
// they take 11. A frame four minutes old leaves 7 of these. At 23 km the edge is beyond the reach
// of 22, although it would arrive in 2.3 minutes.
it.each([
  ["11 km away, 5 km nearer than ten minutes ago", edgeAt(11, 16), 22, false],
  ["11 km away, 10 km nearer", edgeAt(11, 21), 11, true],
  ["the same as of four minutes ago", edgeAt(11, 21, { atMs: T - 4 * MINUTE }), 7, true],
  ["beyond reach, however fast", edgeAt(23, 123), 2.3, false],
])("an edge %s", (_, edge, etaMin, warns) => {
  expect(new WeatherWarning().assess(T, [edge], BOAT)).toMatchObject([{ etaMin: expect.closeTo(etaMin, 3), warns }]);
});

// Each row spoils one condition. The heavy rain is measured from the boat: 56 km is beyond the 55
// allowed, while from the edge it would be only 46.
it.each([
  ["moves away", edgeAt(12, 11)],
  ["has its heavy rain too near", edgeAt(10, 20, { core45: [north(15)] })],
  ["has its heavy rain too far", edgeAt(10, 20, { core45: [north(56)] })],
  ["has no heavy rain", edgeAt(10, 20, { core45: [] })],
  ["is too old", edgeAt(10, 20, { atMs: T - 20 * MINUTE - 1 })],
  ["is drawn elsewhere", edgeAt(10, 20, { thresholdDbz: 35 })],
  ["rains too little", edgeAt(10, 20, { maxDbz: 49.9 })],
  ["has too little lightning", edgeAt(10, 20, { flashes10m: 9 })],
])("no threat: it %s", (_, edge) => {
  expect(new WeatherWarning().assess(T, [edge], BOAT)).toEqual([]);
});

it("warns of the soonest edge, of equally soon ones of the nearest, across the date line", () => {
  const warning = new WeatherWarning();
  const judge = (...edges: SquallEdge[]) => {
    warning.takeFrame(T, T);
    return warning.update(T, edges, BOAT)?.text;
  };
  expect(judge(edgeAt(9, 19), edgeAt(8, 18), edgeAt(12, 22))).toBe(
    "Squall line 4 NM N, closing. Expected in about 8 minutes.",
  );
  // Both are due already, by the age of their frame.
  const late = { atMs: T - 10 * MINUTE };
  // They need 8.2 and 5.4 minutes, less than the 10 their frame is old. The nearer one wins, 14 km
  // or 7.6 NM away, and the time told is not less than a minute.
  expect(judge(edgeAt(18, 40, late), edgeAt(14, 40, late))).toMatch(/^Squall line 8 NM N, .* 1 minute/);
  const east = { lat: BOAT.lat, lon: -179.95 };
  warning.unit = "km";
  // The edge came from 0.14 to 0.06 degrees east of the boat in ten minutes, so the rest takes
  // 7.5. Longitudes subtracted without wrapping would put it almost a full circle away.
  const near = edgeAt(1, 2, { id: "near", edge: [east], edge10: [{ ...east, lon: -179.87 }] });
  expect(judge(near)).toBe("Squall line 7 km E, closing. Expected in about 8 minutes.");
  expect(judge(edgeAt(0, 20))).toBe("Squall line overhead, closing. Expected in about 1 minute.");
});

it("warns once an episode, which ends half an hour after it sounded, or with the data", () => {
  const warning = new WeatherWarning();
  const at = (minutes: number, edges: SquallEdge[], frameMin = minutes) => {
    warning.takeFrame(T + minutes * MINUTE, T + frameMin * MINUTE);
    return warning.update(T + minutes * MINUTE, edges, BOAT)?.kind ?? null;
  };
  const near = (minutes: number) => [edgeAt(9, 19, { atMs: T + minutes * MINUTE })];
  // Until it has sounded it is given again.
  expect([at(0, near(0)), at(1, near(1))]).toEqual(["WARNING", "WARNING"]);
  warning.sounded(T + MINUTE);
  // The edge is gone from minute 3, but the episode lasts until 30 minutes after the sounding at
  // minute 1, so CLEAR comes at 31, and once.
  expect([at(2, near(2)), at(3, []), at(30, [])]).toEqual([null, null, null]);
  expect(warning.status(T + 30 * MINUTE)).toMatch(/^Squall line/);
  expect([at(31, []), at(32, [])]).toEqual(["CLEAR", null]);

  expect(at(40, near(40))).toBe("WARNING");
  warning.sounded(T + 40 * MINUTE);
  const memory = warning.episodeMemory;
  // The newest frame stays the same for too long, although it is not old yet.
  expect([at(50, near(40), 40), warning.episodeMemory]).toEqual([null, memory]);
  // Eleven minutes with the same newest frame exceed the limit of ten. The episode then ends
  // without a CLEAR, and its memory is emptied.
  expect([at(51, near(40), 40), warning.episodeMemory]).toEqual([null, ""]);

  const next = new WeatherWarning();
  // The last row is a genuine memory, refused because 30 minutes have passed since its sounding at
  // minute 40; at 69 it is still accepted.
  for (const [text, minutes] of [
    ["", 41],
    ["edge-v1 ", 41],
    ["edge-v2 5", 41],
    [memory, 70],
  ] as const) {
    next.restoreEpisode(text, T + minutes * MINUTE);
    expect(next.episodeMemory).toBe("");
  }
  next.restoreEpisode(memory, T + 69 * MINUTE);
  expect(next.episodeMemory).toBe(memory);
});

it("tells why it is blind, the first reason first", () => {
  const warning = new WeatherWarning();
  const sees: WeatherIndex = {
    feed: "uk",
    ...{ frameMs: T, radarMs: T, lightningMs: T, lightningStatus: "ok", edgesMs: T, edgesStatus: "ok" },
    ...{ nowcastRan: true, tileDeg: 2, cells: null, spans: {}, cover: null },
  };
  const why = (change: Partial<WeatherIndex>, edges: SquallEdge[] = [], covered = true, missing = false) =>
    warning.blindReason(T, { ...sees, ...change }, edges, covered, missing);
  const old = T - 20 * MINUTE - 1;
  // Several reasons hold at once in these first cases, so the answers fix their order: cover,
  // tile, status of the edges, their age, then lightning.
  expect(why({ edgesStatus: "late" }, [], false, true)).toBe("here");
  expect(why({ edgesStatus: "late" }, [], true, true)).toBe("tile");
  expect(why({ edgesStatus: "late", edgesMs: old })).toBe("edges:late");
  expect(why({ edgesMs: old, lightningMs: 0 })).toBe(`edge-since:${old}`);
  expect([why({ lightningMs: 0 }), why({ lightningMs: 0, lightningStatus: "none" })]).toEqual([
    "lightning-yet",
    "lightning:none",
  ]);
  const lightning = (minutes: number) => why({ lightningMs: T - minutes * MINUTE }) === null;
  // The order matters, as the judge remembers its blindness: 26 minutes exceed 25 and blind it, 22
  // and 20 do not lift that, 19 does, and then 22 is good enough again.
  expect([22, 26, 22, 20, 19, 22].map(lightning)).toEqual([true, false, false, false, true, true]);
  expect(why({}, [edgeAt(9, 19, { atMs: old }), edgeAt(9, 19, { atMs: old - 1 })])).toBe(`edge-since:${old}`);
  expect(why({}, [edgeAt(9, 19, { thresholdDbz: 35 })])).toBe("threshold-mismatch");
  expect(why({}, [edgeAt(9, 19, { thresholdDbz: 35 }), edgeAt(9, 19)])).toBeNull();
});

const CELL: NowcastCell = { id: "c", ...north(30), rKm: 5, dbz: 45, leadMin: 10 };
/**
 * The values run row by row from the south: 230 of 255 is 0.902 and reaches 0.9, 229 is 0.898 and
 * does not.
 */
const GRID: ProbabilityGrid = {
  ...{ nx: 2, ny: 2, values: Uint8Array.of(0, 230, 0, 229), resolutionDeg: 1 },
  ...{ dbz: 45, rangeKm: 50, horizonMin: 10, probability: 0.9 },
};

it("logs what the probability at the boat would have meant, or why there is none", () => {
  const tile = { tile: "89_0", edges: [], nowcastCells: [CELL], alarm: GRID };
  const facts = { radarMs: T, frameSeenMs: T, nowcastRan: true, covered: true, tile, tileMissing: false };
  const verdict = (change: Partial<ProbabilityFacts> = {}, boat: LatLon = BOAT) =>
    probabilityVerdict(T, { ...facts, ...change }, boat);
  expect(verdict()).toMatchObject({ probability: 230 / 255, wouldSound: true, cell: { cell: CELL }, x: 1, y: 0 });
  expect(verdict({}, { lat: 1.5, lon: 179.99 })).toMatchObject({ probability: 229 / 255, wouldSound: false, y: 1 });
  expect(verdict({ tile: null })).toMatchObject({ reason: null, probability: 0, x: null });
  // Where two faults meet, the earlier check names the reason. `89_` has an empty row, which
  // `Number` alone would read as 0. `88_0` begins at 176 degrees, so x is 3 in a grid of two
  // columns. A resolution of 0 makes the index infinite.
  const reasons: [Partial<ProbabilityFacts>, string][] = [
    [{ radarMs: 0 }, "stale-grid"],
    [{ frameSeenMs: T - 10 * MINUTE - 1, covered: false }, "stale-grid"],
    [{ covered: false, nowcastRan: false }, "no-radar-here"],
    [{ nowcastRan: false, tileMissing: true }, "no-nowcast"],
    [{ tileMissing: true }, "no-tile"],
    [{ tile: { ...tile, alarm: { ...GRID, rangeKm: 40 } } }, "threshold-mismatch"],
    [{ tile: { ...tile, tile: "89_" } }, "bad-tile"],
    [{ tile: { ...tile, tile: "88_0" } }, "out-of-grid"],
    [{ tile: { ...tile, alarm: { ...GRID, resolutionDeg: 0 } } }, "out-of-grid"],
  ];
  for (const [change, reason] of reasons) expect(verdict(change)).toMatchObject({ reason, probability: null });
});

it("names the nearest storm cell, of equally near ones the earliest", () => {
  const named = (...cells: Partial<NowcastCell>[]) =>
    probabilityCell(
      cells.map((cell, i) => ({ ...CELL, id: `${i}`, ...cell })),
      BOAT,
    )?.cell.id;
  expect(named({}, { ...north(20) }, { leadMin: 5 })).toBe("1");
  expect(named({}, { leadMin: 5 }, { leadMin: 5 })).toBe("1");
  // Each fails one limit: lead time, reflectivity, unknown reflectivity, and an edge 56 - 5 = 51
  // km away where 50 is the reach.
  expect(named({ leadMin: 11 }, { dbz: 44 }, { dbz: null }, { ...north(56) })).toBeUndefined();
});

/** Feeds winds a second apart, each for three seconds, so that it becomes the median. */
function blow(hit: SquallHit, from: number, ...winds: number[]): (string | null)[] {
  // Winds start six seconds apart, so by the third reading the five-second window holds nothing of
  // the wind before. Only that reading's answer is kept.
  return winds.map((kt, i) => {
    const at = from + i * 6000;
    return [0, 1000, 2000].map((ms) => hit.onWind(at + ms, "MWD", kt, 225, false)?.kind ?? null).at(-1) ?? null;
  });
}

it.each([
  ["a gust by itself", [20, 31], "HIT"],
  ["a rise of ten knots to 26", [16, 26], "HIT"],
  ["a rise that ends below 25 knots", [14, 24], null],
  ["a rise of nine knots", [20, 29], null],
])("%s", (_, winds, kind) => {
  expect(blow(new SquallHit(), 0, ...winds).at(-1)).toBe(kind);
});

it("a squall is told of when it hits, grows, and has been over for fifteen minutes", () => {
  const hit = new SquallHit();
  hit.onPressure(0, 1003);
  hit.onPressure(1, 1001.5);
  hit.onPressure(2, 1002.5);
  blow(hit, 0, 15);
  hit.onWind(6000, "MWD", 32, 350, false);
  hit.onWind(7000, "MWD", 32, 10, false);
  const event = hit.onWind(8000, "MWD", 31, null, false);
  expect(event).toEqual({ kind: "HIT", windKt: 32, fromDeg: expect.closeTo(0), peakKt: 32, pressureRiseHpa: 1 });
  // The last wind told of was 32, so 36 is no news and 37 is; 41 is less than 5 above 37, but
  // still raises the peak.
  expect(blow(hit, 20_000, 36, 37, 41)).toEqual([null, "STRONGER", null]);
  const calm = (from: number, minutes: number, kt = 17) => {
    for (let at = from; at <= from + minutes * MINUTE; at += 1000) {
      const told = hit.onWind(at, "MWD", kt, null, false);
      if (told) return [told.kind, Math.round((at - from) / MINUTE), told.peakKt];
    }
    return null;
  };
  expect(calm(MINUTE, 14)).toBeNull();
  expect(calm(16 * MINUTE, 0.2, 19)).toBeNull();
  expect(calm(17 * MINUTE, 14)).toBeNull();
  // Nobody knows how it blew in these two minutes.
  expect(calm(33 * MINUTE, 14)).toBeNull();
  // The gap before minute 33 restarted the calm, which counts from the third reading, at 33
  // minutes and 2 seconds. Fifteen minutes later is about one minute into this call.
  expect(calm(47 * MINUTE, 3)).toEqual(["END", 1, 41]);
});

it("the wind is judged by its best source, and apparent wind only at anchor", () => {
  const hit = new SquallHit();
  const strong = (from: number, source: WindSource, anchored: boolean) =>
    [0, 1, 2].map((ms) => hit.onWind(from + ms, source, 40, null, anchored)?.kind ?? null).at(-1);
  hit.onWind(0, "MWV_TRUE", 5, null, false);
  hit.onWind(0, "MWD", Number.NaN, null, false);
  expect(strong(9000, "MWV_APPARENT", true)).toBeNull();
  // The true wind heard at 0 is too old by now to shut this one out; it is refused only because
  // the boat is not at anchor.
  expect(strong(11_000, "MWV_APPARENT", false)).toBeNull();
  expect(strong(12_000, "MWV_APPARENT", true)).toBe("HIT");
});
