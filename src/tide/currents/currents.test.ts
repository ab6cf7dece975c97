/*
 * Checks the reading of the station file, the finding and shifting of current events, and the
 * cache that gathers them by day. The first groups use small made-up rows and events whose results
 * can be worked out by hand. The last takes a sample of reference stations from the tide database
 * and holds the cache's windows and curves against a direct calculation over several days.
 */
import { stations } from "@neaps/tide-database";
import { describe, expect, it } from "vitest";
import { predictLevel } from "../harmonic/prediction.ts";
import type { TideConstituent } from "../tideModel.ts";
import { CurrentEventCache, speedBetween } from "./currentEventCache.ts";
import { type CurrentEvent, currentEvents, subordinateEvents } from "./currentEvents.ts";
import {
  CURRENTS_FORMAT,
  currentsFile,
  type HarmonicStation,
  parseCurrentStations,
  type SubordinateStation,
} from "./currentStations.ts";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/**
 * Months count from 0, so this is the first of June, at midnight UTC, where a day of the cache
 * begins.
 */
const FROM = Date.UTC(2026, 5, 1);

/**
 * The fields stand in the order in which the parser takes them apart; it skips the second. `shown`
 * has to be exactly 1 for the station to be listed.
 */
const row = (id: string, shown = 1) => [id, 0, 37.8, -122.4, "Gate", 55, 235, shown, [["M2", 2.5, 200]], 0.1];
/**
 * The 0 after the name is the position of the reference in the harmonic list.
 */
const subordinate = ["S1", 37.9, -122.5, "Inside", 0, 10, 190, [10, 20, 30, 40], [0.8, 0.5]];
const file = (harmonic: unknown[], others: unknown[] = []) => ({
  ...{ format: CURRENTS_FORMAT, schema: 1 },
  ...{ harmonic, subordinate: others },
});

describe("the station file", () => {
  it("gives the shown stations, and the hidden ones only to those that are predicted by them", () => {
    // Position 0 is the hidden "A". The position counts in the full list, before hidden stations
    // are left out; otherwise "S1" would be tied to "B".
    const found = parseCurrentStations(file([row("A", 0), row("B")], [subordinate]));
    expect(found.map(({ id }) => id)).toEqual(["B", "S1"]);
    expect(found[1]).toMatchObject({ kind: "subordinate", ref: { id: "A" }, dt: [10, 20, 30, 40] });
  });

  // In turn: another schema, no object at all, a number for a name, a reference position past the
  // end of the list, and three time differences where four are needed.
  it.each([
    ["not a station file", { ...file([]), schema: 2 }],
    ["not a station file", []],
    ["bad harmonic row A", file([row("A").with(4, 7)])],
    ["bad subordinate row S1", file([row("A")], [subordinate.with(4, 1)])],
    ["bad subordinate row S1", file([row("A")], [subordinate.with(7, [1, 2, 3])])],
  ])("refuses: %s", (words, json) => expect(() => parseCurrentStations(json)).toThrow(`currents: ${words}`));

  // The folder has to be 16 hexadecimal digits in lower case; the last name has 15.
  it.each([
    ["0123456789abcdef/stations.json", null],
    ["0123456789ABCDEF/stations.json", "bad manifest"],
    ["0123456789abcde/stations.json", "bad manifest"],
  ])("is named by the manifest: %s", (name, refused) => {
    // Kept as a function, since `toThrow` has to make the call itself to catch the error.
    const read = () => currentsFile({ format: CURRENTS_FORMAT, file: name });
    if (refused) expect(read).toThrow(refused);
    else expect(read()).toBe(name);
  });
});

describe("events", () => {
  const M2: readonly TideConstituent[] = [{ name: "M2", H: 2, g: 0, nodal: "year" }];

  it("of a current that never turns are floods alone", () => {
    // The mean of 3 outweighs the swing of 2, so the speed stays roughly between 1 and 5: its lows
    // are no ebbs, and there is no slack.
    const kinds = new Set(currentEvents(M2, 3, FROM, FROM + DAY).map(({ kind }) => kind));
    expect([...kinds]).toEqual(["flood"]);
  });

  it("moves each with its own difference, a slack by what comes after it", () => {
    const reference: CurrentEvent[] = [
      { t: 0, kind: "slack", kn: 0 },
      { t: 3 * HOUR, kind: "flood", kn: 2 },
      { t: 6 * HOUR, kind: "slack", kn: 0 },
      { t: 9 * HOUR, kind: "ebb", kn: -2 },
      { t: 12 * HOUR, kind: "slack", kn: 0 },
    ];
    // The first slack precedes a flood and moves by 40 minutes, the second an ebb and moves by 20,
    // from 360 to 380. Nothing follows the last, so the ebb before it decides: 720 + 40 = 760. The
    // flood becomes 2 × 0.8 = 1.6 knots.
    const minutes = subordinateEvents({ dt: [10, 20, 30, 40], ratio: [0.8, 0.5] }, reference).map(
      ({ t, kn }) => [t / 60_000, kn] as const,
    );
    expect(minutes).toEqual([
      [40, 0],
      [190, 1.6],
      [380, 0],
      [570, -1],
      [760, 0],
    ]);
  });

  it("runs between events as a wave, and stands still where nothing is known", () => {
    const events: CurrentEvent[] = [
      { t: 0, kind: "slack", kn: 0 },
      { t: 2, kind: "ebb", kn: -2 },
      { t: 4, kind: "slack", kn: 0 },
    ];
    // Times -1 and 5 lie outside the events and give 0. Halfway between slack and ebb, at 1 and 3,
    // the quarter wave gives -2 × sin 45° = -1.41.
    const speeds = [-1, 0, 1, 2, 3, 5].map((t) => Number(speedBetween(events, t).toFixed(2)) + 0);
    expect(speeds).toEqual([0, 0, -1.41, -2, -1.41, 0]);
  });
});

describe("real stations, over days", () => {
  // Every 60th of the matching stations, which keeps the run short while still giving more than
  // ten.
  const real: HarmonicStation[] = stations
    .filter(({ kind, type, license }) => kind === "current" && type === "reference" && license.type === "public domain")
    .filter((_, i) => i % 60 === 0)
    .map((station) => ({
      ...{ kind: "harmonic", id: station.id, name: station.name, lat: station.latitude, lon: station.longitude },
      ...{ floodDir: 0, ebbDir: 180, shown: true, mean: station.current?.mean_flow ?? 0 },
      cons: station.harmonic_constituents.map(({ name, amplitude: H, phase: g }) => ({ name, H, g, nodal: "year" })),
    }));

  it("has each event of a window once, whichever days it was gathered from", () => {
    const cache = new CurrentEventCache();
    expect(real.length).toBeGreaterThan(10);
    for (const station of real) {
      // Both ends fall inside a day, so the window is gathered from several days of the cache
      // whose events overlap and is cut at each end.
      const [from, to] = [FROM + 5 * HOUR, FROM + 3 * DAY + 7 * HOUR];
      const window = cache.window(station, from, to);
      const whole = currentEvents(station.cons, station.mean, from, to);
      const gaps = window.slice(1).map(({ t }, i) => t - (window[i]?.t ?? 0));
      // Two days could time the same event slightly differently and so list it twice; such a pair
      // would show as a tiny gap.
      expect(Math.min(...gaps), station.name).toBeGreaterThan(60_000);
      const slacks = (events: readonly CurrentEvent[]) => events.filter(({ kind }) => kind === "slack").length;
      // A single pass over the whole range gives the number of slacks to expect, so one lost
      // between days would show.
      expect(slacks(window), station.name).toBe(slacks(whole));
      for (const { t, kind, kn } of window) {
        // The speed is worked out afresh from the constituents, so a wrong time shows as well as a
        // wrong speed.
        const speed = station.mean + predictLevel(station.cons, t);
        expect(Math.abs(speed - kn), `${station.name} ${kind}`).toBeLessThan(0.02);
      }
    }
  });

  it("carries a station without differences as the one that it is predicted by", () => {
    const cache = new CurrentEventCache();
    const [ref] = real;
    if (!ref) throw new Error("no station");
    // Zero differences and ratios of 1 leave the reference's events as they are, but the kind
    // sends the station down the subordinate path.
    const same: SubordinateStation = { ...ref, kind: "subordinate", ref, dt: [0, 0, 0, 0], ratio: [1, 1] };
    const at = FROM + 30 * HOUR;
    expect(cache.window(same, at, at + 2 * DAY)).toEqual(cache.window(ref, at, at + 2 * DAY));
    const strongest = Math.max(...cache.curve(ref, at, at + DAY, HOUR).map(Math.abs));
    // The reference's curve is calculated from its constituents, the other is drawn as waves
    // between events. They agree only roughly, so a quarter of the strongest hourly speed is
    // allowed.
    const [own, others] = [same, ref].map((station) => cache.curve(station, at, at + DAY, HOUR));
    const apart = own?.map((kn, i) => Math.abs(kn - (others?.[i] ?? 0))) ?? [];
    expect(Math.max(...apart)).toBeLessThan(0.25 * strongest);
  });
});
