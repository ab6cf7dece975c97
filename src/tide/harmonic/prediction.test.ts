/*
 * Holds a year of predicted levels and high waters against a second predictor, then checks nodal
 * factors, the window and the lagged tide on waves simple enough to work out by hand. Stations
 * come from a database and are kept only if the table knows all their constituents, since the
 * prediction skips unknown names without a word and the levels would then differ.
 */
import { type Station, stations } from "@neaps/tide-database";
import { createTidePredictor } from "@neaps/tide-predictor";
import { describe, expect, it } from "vitest";
import { DEG } from "../../geo.ts";
import type { TideConstituent } from "../tideModel.ts";
import { astro, yearNodal } from "./astronomy.ts";
import { TABLE } from "./constituents.ts";
import { laggedTide } from "./laggedTide.ts";
import { predictLevel, tideRate, tideWindow } from "./prediction.ts";

const HOUR = 3_600_000;
const MINUTE = 60_000;
/** All but Anchorage, whose 120 constituents go far beyond the usual 37. */
const references = stations.filter(
  ({ kind, type, license, harmonic_constituents }) =>
    kind === "tide" &&
    type === "reference" &&
    license.type === "public domain" &&
    harmonic_constituents.every(({ name }) => TABLE.has(name)),
);
const consOf = (station: Station, nodal: TideConstituent["nodal"]): TideConstituent[] =>
  station.harmonic_constituents.map(({ name, amplitude: H, phase: g }) => ({ name, H, g, nodal }));
const m2 = (H: number, g: number): TideConstituent => ({ name: "M2", H, g, nodal: "year" });

describe("against an independent predictor", () => {
  const sample = references.filter((_, i) => i % 80 === 7).map((station) => [station.name, station] as const);

  it.each(sample)("gives the same year of levels and high waters at %s", (_, station) => {
    const [start, end] = [new Date(Date.UTC(2025, 0, 1)), new Date(Date.UTC(2026, 0, 1))];
    const other = createTidePredictor(station.harmonic_constituents);
    const cons = consOf(station, "moment");
    const levels = other.getTimelinePrediction({ start, end, timeFidelity: 3600 });
    const range = Math.max(...levels.map(({ level }) => level)) - Math.min(...levels.map(({ level }) => level));
    const errors = levels.map(({ time, level }) => Math.abs(level - predictLevel(cons, time.getTime())));
    // Also keeps an empty series from passing: the maximum of no errors is -Infinity, below any
    // bound.
    expect(levels.length).toBeGreaterThan(8700);
    // 2 % of the range takes over from 5 cm where the range exceeds 2.5 m.
    expect(Math.max(...errors)).toBeLessThan(Math.max(0.05, 0.02 * range));

    const highs = other.getExtremesPrediction({ start, end }).filter(({ high }) => high);
    expect(highs.length).toBeGreaterThan(300);
    // A high water that barely stands out may wander: only those that rise and fall by 2 cm in an hour are timed.
    const timed = highs.filter(({ time, level }) => {
      const shore = [time.getTime() - HOUR, time.getTime() + HOUR].map((t) => predictLevel(cons, t));
      return level - Math.max(...shore) > 0.02;
    });
    const late = timed.filter(({ time }) => {
      const t = time.getTime();
      // The rate must change sign between ten minutes before and ten after, which puts this high
      // water within that span of the other predictor's.
      return !(tideRate(cons, t - 10 * MINUTE) > 0 && tideRate(cons, t + 10 * MINUTE) < 0);
    });
    expect(late).toEqual([]);
  });

  it("keeps one year's nodal factors like printed tables, at most 3 % of the range apart", () => {
    const station = references.find(({ id }) => id === "noaa/9455606") as Station;
    const [year, moment] = [consOf(station, "year"), consOf(station, "moment")];
    const apart = (month: number) => {
      const times = Array.from({ length: 200 }, (_, i) => Date.UTC(2025, month, 1) + i * HOUR);
      return Math.max(...times.map((t) => Math.abs(predictLevel(year, t) - predictLevel(moment, t))));
    };
    // A year's factors are those of its middle: in early July both ways nearly agree, while in
    // early January the node is almost 10 degrees off. The lower bound for January proves that the
    // two settings really differ.
    expect(apart(6)).toBeLessThan(0.01);
    expect(apart(0)).toBeGreaterThan(0.03);
    expect(apart(0)).toBeLessThan(0.26);
  });
});

it("is the one cosine for one constituent, and knows names exactly", () => {
  const t = Date.UTC(2025, 6, 2, 12);
  const { f, u } = yearNodal(t).M2;
  expect(predictLevel([m2(1, 0)], t)).toBeCloseTo(f * Math.cos((2 * astro(t).tau + u) * DEG), 9);
  expect(predictLevel([{ ...m2(1, 0), name: "m2" }], t)).toBe(0);
});

it("takes the factors of another year at New Year", () => {
  const [before, after] = [Date.UTC(2025, 11, 31, 23, 59), Date.UTC(2026, 0, 1)];
  expect(yearNodal(before)).not.toEqual(yearNodal(after));
  // The very same object: 300 days earlier is still 2025, and the year held from the first call
  // answers the second. Only one year is held, so asking for 2026 in between would break this.
  expect(yearNodal(before)).toBe(yearNodal(before - 300 * 24 * HOUR));
});

describe("the window", () => {
  it("answers the earliest of equal waters, also for one sample and for a moment out of all bounds", () => {
    const flat = { low: { t: 1000, height: 2 }, high: { t: 1000, height: 2 } };
    expect(tideWindow([], 2, 1000, 1000 + 24 * HOUR)).toEqual(flat);
    expect(tideWindow([], 2, 1000, 1000)).toEqual(flat);
    // An hour is lost in rounding at 1e300, so start and end are equal and the loop must stop
    // after one sample.
    expect(tideWindow([m2(1, 0)], 2, 1e300, 1e300 + HOUR).low.t).toBe(1e300);
  });

  it("holds both waters of a tide", () => {
    // 13 hours exceed M2's period of about 12.42, so a high and a low fit in at any phase.
    const { low, high } = tideWindow([m2(1, 0)], 3, 0, 13 * HOUR);
    expect(high.height - 3).toBeCloseTo(3 - low.height, 2);
    expect(Math.abs(tideRate([m2(1, 0)], high.t))).toBeLessThan(0.05);
  });
});

describe("a subordinate tide", () => {
  /** The first high and the first low water after a moment, to the minute. */
  const waters = (cons: readonly TideConstituent[], from: number) => {
    const { low, high } = tideWindow(cons, 0, from, from + 12 * HOUR, 1);
    return { low: low.t, high: high.t, range: high.height - low.height };
  };
  // Three hours before a high water: the 12 hours from here hold that high and the low some 6.2
  // hours after it, both clear of the ends.
  const from = tideWindow([m2(1, 0)], 0, 0, 12 * HOUR, 1).high.t - 3 * HOUR;

  it.each([
    [60, 1, 0],
    [-45, 0.5, 0],
    [30, 1.2, 25],
    [30, 1.2, -25],
  ])("%i minutes later, %f times as tall, skewed by %i minutes", (minutes, scale, skew) => {
    const reference = waters([m2(1, 0)], from);
    const cons = laggedTide([m2(1, 0)], minutes, scale, skew);
    const lagged = waters(cons, from + minutes * MINUTE);
    // Skew moves the two apart: 30 and 25 put high water 55 minutes later and low water 5; with
    // -25 it is the other way round.
    expect(Math.abs(lagged.high - reference.high - (minutes + skew) * MINUTE)).toBeLessThanOrEqual(2 * MINUTE);
    expect(Math.abs(lagged.low - reference.low - (minutes - skew) * MINUTE)).toBeLessThanOrEqual(2 * MINUTE);
    expect(lagged.range).toBeCloseTo(reference.range * scale, 2);
    // A negative skew gives the overtide a negative height, which has to come out positive and
    // half a turn on.
    expect(cons.every(({ H, g }) => H > 0 && g >= 0 && g < 360)).toBe(true);
    expect(cons.map(({ name }) => name)).toEqual(skew ? ["M2", "M4"] : ["M2"]);
  });

  it("bends no further than 40 degrees, and adds the bend to an overtide that is there", () => {
    const m4 = { name: "M4", H: 0.1, g: 20, nodal: "moment" } as const;
    // In 200 minutes M2 turns about 97 degrees, in 90 about 43, so both stop at 40.
    expect(laggedTide([m2(1, 50)], 0, 1, 200)).toEqual(laggedTide([m2(1, 50)], 0, 1, 90));
    const [, bent] = laggedTide([m2(1, 50), m4, { ...m4, name: "unheard of" }], 0, 1, 10);
    // M4 is added to the one that is there, but takes the nodal setting of the M2 that it bends.
    expect(bent).toMatchObject({ name: "M4", nodal: "year" });
    expect(bent?.H).not.toBeCloseTo(0.1, 3);
  });
});
