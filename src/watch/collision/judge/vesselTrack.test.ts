/*
 * Tests tracks by simulating vessels whose true motion is known. A seeded generator yields noisy
 * reports, a helper folds them into a track at matching times, and the tests compare the track
 * with the truth or hand it one odd report more. Two further tests check the velocity read from a
 * single report and the scatter of the own velocity.
 */
import { describe, expect, it, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { DEG, distanceM, type LatLon, localDestination, offsetMetres } from "../../../geo.ts";
import { KNOT_MPS } from "../../../units.ts";
import { normalQuantile } from "./normalSamples.ts";
import { OwnVelocitySpread } from "./ownVelocitySpread.ts";
import {
  copyTrack,
  foldReport,
  innovation,
  predict,
  reportVelocity,
  startTrack,
  type TargetTrack,
} from "./vesselTrack.ts";

/**
 * Some 715 m short of the 180th meridian: at 10 knots on course 80 a vessel crosses it after about
 * 140 s, so longer runs also cover the jump in longitude.
 */
const FROM = { lat: 50, lon: 179.99 };

const report = (at: LatLon, fields: Partial<AisTarget> = {}): AisTarget => ({
  mmsi: 211_000_001,
  lat: at.lat,
  lon: at.lon,
  t: 0,
  source: "local",
  cls: "B",
  name: null,
  callsign: null,
  type: null,
  dim: null,
  ...fields,
});

/** A vessel that reports as well as her class may, `gapS` apart, and turns by so many degrees a minute. */
function* sail(random: SeededRandom, fields: Partial<AisTarget>, gapS: number, turn = 0): Generator<AisTarget, never> {
  // The lower bound keeps zero out of the quantile, whose tail formula takes a logarithm.
  const noise = (sigma: number) => sigma * normalQuantile(Math.max(1e-9, random.next()));
  let at: LatLon = FROM;
  let course = 80;
  const sog = fields.sog ?? 10;
  for (;;) {
    const cog = (course + noise(fields.cls === "A" ? 0.7 : 2) + 360) % 360;
    yield report(offsetMetres(at, noise(8), noise(8)), { ...fields, cog, sog: sog + noise(0.1) });
    // The true place and course advance in steps of a second, free of noise, so the errors of the
    // reports never add up.
    for (let second = 0; second < gapS; second += 1) {
      at = localDestination(at.lat, at.lon, sog * KNOT_MPS, course);
      course = (course + turn / 60 + 360) % 360;
    }
  }
}

const follow = (reports: Iterator<AisTarget>, count: number, gapS: number): TargetTrack => {
  // Report i is dated i * gapS seconds, so gapS must be the one that the reports were made with.
  const track = startTrack(reports.next().value, 0, "0");
  for (let i = 1; i < count; i += 1) foldReport(track, reports.next().value, i * gapS * 1000, String(i));
  return track;
};

describe("a track", () => {
  test.each([
    ["a ship every 10 s", { cls: "A" as const, type: 70 }, 10],
    ["a yacht every 30 s", {}, 30],
    ["a slow yacht every 3 min", { sog: 2 }, 180],
  ])("knows how far off it is: %s", (_, fields, gapS) => {
    // All 40 runs draw from one generator, so each gets different noise while the whole test stays
    // repeatable.
    const random = new SeededRandom(3);
    const offs: number[] = [];
    for (let run = 0; run < 40; run += 1) {
      const reports = sail(random, fields, gapS);
      const track = follow(reports, 12, gapS);
      const next = reports.next().value;
      // The next report is compared before it is folded in, so the track is judged on something it
      // has not seen.
      offs.push(innovation(track, next, track.tMs + gapS * 1000).pos);
    }
    const mean = offs.reduce((sum, off) => sum + off, 0) / offs.length;
    // Two would be perfect for two axes. More would be too sure, and vessels would go red too late.
    expect(mean).toBeGreaterThan(0.4);
    expect(mean).toBeLessThan(3);
  });

  it("knows the velocity better than one report does", () => {
    const { ve, vn, P } = follow(sail(new SeededRandom(4), {}, 30), 12, 30);
    expect(Math.hypot(ve - 10 * KNOT_MPS * Math.sin(80 * DEG), vn - 10 * KNOT_MPS * Math.cos(80 * DEG))).toBeLessThan(
      0.25,
    );
    // On course 80 the north axis lies almost across the way, where the 3° wobble of the course
    // dominates. One report alone would leave a variance of about 0.07 there; the track must get
    // below half of that.
    expect(P[15]).toBeLessThan((10 * KNOT_MPS * 3 * DEG) ** 2 / 2);
  });

  it("turns with a ship that turns, and not with one that yaws", () => {
    const turning = follow(sail(new SeededRandom(5), { cls: "A", type: 70, rot: 20 }, 10, 20), 8, 10);
    expect(turning.rot).toBeGreaterThan(10);
    expect(turning.rot).toBeLessThan(21);
    // The reported rate of 3 goes with a course that in truth stays at 80, so the track must not
    // take it over.
    const yawing = follow(sail(new SeededRandom(5), { cls: "A", type: 70, rot: 3 }, 10), 8, 10);
    expect(yawing.rot).toBe(0);
  });

  it("moves on along the arc of the turn", () => {
    const ship = startTrack(report(FROM, { cls: "A", sog: 10, cog: 0, rot: 60 }), 0, "0");
    const now = copyTrack(ship);
    for (let second = 0; second < 10; second += 1) predict(now, 1, "commercial");
    const once = copyTrack(ship);
    predict(once, 10, "commercial");
    expect(distanceM(now, once)).toBeLessThan(1);
    // Past the meridian the longitude turns negative; adding 360 makes it comparable again.
    expect(once.lon < 0 ? once.lon + 360 : once.lon).toBeGreaterThan(FROM.lon);
    // A steady 60° a minute would give 10° after 10 s. The expected 9.2 leaves room for half a
    // degree either way, so the turn has to fade a little.
    expect(Math.atan2(once.ve, once.vn) / DEG).toBeCloseTo(9.2, 0);
    // Predicting changes a track in place; the copies must leave the one they came from untouched.
    expect(ship).toMatchObject(FROM);
  });

  it("takes a tack at once", () => {
    const track = follow(sail(new SeededRandom(6), {}, 30), 6, 30);
    const at = localDestination(track.lat, track.lon, 8 * 30 * KNOT_MPS, 60);
    foldReport(track, report(at, { sog: 8, cog: 350 }), track.tMs + 30_000, "tacked");
    // From about 80 to 350 is a quarter turn: the track must take the new course whole, not an
    // average with the old one.
    expect(Math.atan2(track.ve, track.vn) / DEG).toBeCloseTo(-10, 0);
    expect([distanceM(track, at) < 15, track.rot]).toEqual([true, 0]);
  });

  it("passes over a single position that the vessel cannot have reached, and believes the second", () => {
    const track = follow(sail(new SeededRandom(7), {}, 30), 6, 30);
    const before = { lat: track.lat, lon: track.lon };
    const far = localDestination(track.lat, track.lon, 20_000, 90);
    foldReport(track, report(far, { sog: 10, cog: 80 }), track.tMs + 30_000, "stray");
    // In 30 s at 10 knots she makes about 154 m, so 200 m allows for moving on but not for the 20
    // km leap.
    expect(distanceM(track, before)).toBeLessThan(200);
    foldReport(track, report(far, { sog: 10, cog: 80 }), track.tMs + 30_000, "again");
    expect(distanceM(track, far)).toBeLessThan(1);
    // The track began this test at 150 s. Ending at 210 s shows that the stray report moved its
    // time on too, though not its place.
    expect(track).toMatchObject({ key: "again", tMs: 210_000 });
    expect(track.reports).toHaveLength(6);
  });

  it("finds the velocity of a vessel that tells only positions", () => {
    // 150 m every 30 s towards the north-east is 5 m/s, or about 3.5 on each axis.
    const places = [0, 1, 2, 3].map((i) => report(localDestination(50, 0, i * 150, 45), { source: "crowd" }));
    expect(follow(places[Symbol.iterator]() as Iterator<AisTarget>, 4, 30)).toMatchObject({
      ve: expect.closeTo(150 / 30 / Math.SQRT2, 0),
      vn: expect.closeTo(150 / 30 / Math.SQRT2, 0),
    });
  });
});

// Without a course there is no velocity, unless the vessel is so slow that it counts as zero.
test.each([
  [{ sog: 10, cog: null }, null],
  [{ cog: 80 }, null],
  [{ sog: 0.2, cog: null }, [0, 0]],
  [{ sog: 10, cog: 90 }, [10 * KNOT_MPS, 0]],
])("the velocity of %o", (fields, velocity) => {
  const told = reportVelocity(report(FROM, fields));
  expect(told && [told.ve, told.vn]).toEqual(velocity?.map((value) => expect.closeTo(value, 9)) ?? null);
});

it("measures how the own velocity scatters over half a minute", () => {
  const spread = new OwnVelocitySpread();
  for (let second = 0; second < 4; second += 1) spread.push(second * 1000, 3, 1);
  expect(spread.sigma()).toBe(0.2);
  spread.push(4000, 3, 1);
  expect(spread.sigma()).toBe(0.05);
  // Dated before the others: the clock was set back, and they are worth nothing.
  spread.push(-1000, 3, 1);
  expect(spread.sigma()).toBe(0.2);
  // The sample at -1000 is still held, so the five east velocities are 3, 1, 3, 1, 3. Their mean
  // is 2.2 and their squared deviations add up to 4.8, divided by 2 * (5 - 1) = 8.
  for (const ve of [1, 3, 1, 3]) spread.push(500, ve, 1);
  expect(spread.sigma()).toBeCloseTo(Math.sqrt(0.05 ** 2 + 4.8 / 8), 1);
});
