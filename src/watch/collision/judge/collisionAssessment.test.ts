/*
 * Checks how one vessel is judged against the own boat. Small builders make the boat, a report and
 * a track with chosen gaps between reports, and pass them to assess(). Its chance of coming too
 * close is compared with a simulation that takes the same danger region and noise figures but
 * moves both vessels in small steps. The other tests pin the course flags, the change to and from
 * red, the closest pass and the report interval.
 */
import { describe, expect, it, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { DEG, metresFrom, offsetMetres, wrap360 } from "../../../geo.ts";
import { KNOT_MPS } from "../../../units.ts";
import {
  assess,
  type CollisionAssessment,
  closestPass,
  emptyAssessment,
  isRed,
  type OwnState,
  reportIntervalS,
} from "./collisionAssessment.ts";
import { insideRegion } from "./convexRegion.ts";
import { dangerRegion } from "./dangerRegion.ts";
import { noiseOf } from "./motionNoise.ts";
import { chol } from "./normalSamples.ts";
import { kindOf } from "./vesselKind.ts";
import { startTrack, type TargetTrack } from "./vesselTrack.ts";

const HERE = { lat: 50, lon: -2 };

/**
 * At 0 knots she is at rest: no velocity, no error of it, and not under way. Course 0 is north, so
 * 6 knots give vn = 3.09 m/s and ve = 0.
 */
const ownAt = (knots: number, course = 0): OwnState => ({
  ...HERE,
  posSigmaM: 3,
  ve: knots * KNOT_MPS * Math.sin(course * DEG),
  vn: knots * KNOT_MPS * Math.cos(course * DEG),
  velSigmaMps: knots === 0 ? 0 : 0.1,
  loaM: 12,
  beamM: 3.75,
  underWay: knots > 0,
});

/** A vessel so many metres east and north of the own boat. */
const vesselAt = (east: number, north: number, fields: Partial<AisTarget>): AisTarget => ({
  mmsi: 211_000_001,
  ...offsetMetres(HERE, east, north),
  t: 0,
  source: "local",
  cls: "A",
  name: null,
  callsign: null,
  type: 70,
  dim: [100, 20, 8, 8],
  ...fields,
});

const trackOf = (report: AisTarget, gapsS: readonly number[] = [10, 10, 10]): TargetTrack => {
  const track = startTrack(report, 0, "key");
  // Each gap is laid on the last time in the list, in milliseconds: gaps of 40 and 5 put the
  // reports 40,000 and 45,000 ms after the start.
  for (const gapS of gapsS) track.reports.push((track.reports.at(-1) ?? 0) + gapS * 1000);
  return track;
};

const judge = (report: AisTarget, own: OwnState, ageS = 0, gapsS?: readonly number[]) =>
  assess(trackOf(report, gapsS), report, own, ageS);

/** The same chance by trying: every run second by second, with random errors of its own. */
function tried(report: AisTarget, own: OwnState, { horizonS, tcpaS }: CollisionAssessment): number {
  const random = new SeededRandom(11);
  // Normal numbers from two even draws (Box-Muller). Taking the draw from 1 keeps the logarithm
  // finite when the draw is 0.
  const normal = () => Math.sqrt(-2 * Math.log(1 - random.next())) * Math.cos(2 * Math.PI * random.next());
  const track = trackOf(report);
  // A vessel that tells no heading is taken to point where she goes.
  const heading = wrap360(report.hdg ?? Math.atan2(track.ve, track.vn) / DEG);
  const course = own.underWay ? Math.atan2(own.ve, own.vn) / DEG - heading : null;
  const speed = Math.hypot(track.ve, track.vn);
  const { hulls, room } = dangerRegion(report, speed, own.loaM, own.beamM, course);
  const { lambda, headingDeg, speedKn } = noiseOf(kindOf(report));
  const P = track.P.slice();
  // A third of the time until the pass, in minutes. A velocity that wanders at a steady rate q
  // spreads the place by q * t³ / 3 after t; one fixed error with the variance q * t / 3 gives the
  // same spread at that moment, so each run can draw its error once.
  const growth = Math.min(horizonS, tcpaS) / 3 / 60;
  const [s, c] = [track.ve / speed, track.vn / speed];
  const [along, across] = [(speedKn * KNOT_MPS) ** 2 * growth, (speed * headingDeg * DEG) ** 2 * growth];
  // The wander is known along and across her course and is turned into east and north here. P is 4
  // by 4, row by row, with the velocity in its last two rows and columns. On course 270, s is -1
  // and c is 0, so the east entry gets only the part along the course.
  P[10] = (P[10] ?? 0) + along * s * s + across * c * c;
  P[15] = (P[15] ?? 0) + along * c * c + across * s * s;
  P[11] = P[14] = (P[11] ?? 0) + (along - across) * s * c;
  const L = chol(P);
  const [pe, pn] = metresFrom(track, own);
  // From degrees a minute to radians a second: 12 become about 0.0035.
  const w = (track.rot * DEG) / 60;
  let [valid, entries] = [0, 0];
  for (let run = 0; run < 3000; run += 1) {
    const z = [normal(), normal(), normal(), normal()];
    // Four independent numbers times the triangular root of P give errors of place and velocity
    // that belong together as P says.
    const d = [0, 4, 8, 12].map((row) => z.reduce((sum, value, k) => sum + (L[row + k] ?? 0) * value, 0));
    const [de = 0, dn = 0, dve = 0, dvn = 0] = d;
    let e = pe + own.posSigmaM * normal() - de;
    let n = pn + own.posSigmaM * normal() - dn;
    const [ove, ovn] = [own.ve + own.velSigmaMps * normal(), own.vn + own.velSigmaMps * normal()];
    let [ve, vn] = [track.ve + dve, track.vn + dvn];
    let bow = heading * DEG;
    // The own boat's offset in the vessel's axes, forward and to starboard. It reads e, n and bow
    // anew at each call, so it follows the motion below.
    const isIn = (region: typeof room) =>
      insideRegion(region, e * Math.sin(bow) + n * Math.cos(bow), e * Math.cos(bow) - n * Math.sin(bow));
    // Hulls cannot overlap already, so such a draw is dropped and does not count among the valid
    // runs either.
    if (isIn(hulls)) continue;
    valid += 1;
    const dt = 0.25;
    for (let t = 0; t < horizonS; t += dt) {
      if (isIn(room)) {
        // A later entry weighs less, and the first one ends the run, so a run adds at most 1.
        entries += Math.exp(-lambda * t);
        break;
      }
      e += (ove - ve) * dt;
      n += (ovn - vn) * dt;
      // Both parts must be turned from the old values at once. A positive rate turns to starboard:
      // from due north, ve grows.
      [ve, vn] = [ve + vn * w * dt, vn - ve * w * dt];
      bow += w * dt;
    }
  }
  return entries / valid;
}

describe("the chance that a vessel comes too close equals what trying gives", () => {
  test.each<[string, Partial<AisTarget> & { readonly east: number; readonly north: number }, OwnState]>([
    ["a ship that just passes ahead", { east: 1500, north: 0, sog: 12, cog: 283 }, ownAt(6)],
    ["a ship that passes astern", { east: 1300, north: 20, sog: 12, cog: 270 }, ownAt(5)],
    ["a ship in a turn", { east: 1200, north: 950, sog: 10, cog: 235, rot: 12 }, ownAt(5, 30)],
    [
      "a fast boat, from an own boat at rest",
      { east: 900, north: 60, sog: 20, cog: 270, cls: "B", type: 37, dim: null },
      ownAt(0),
    ],
    ["a ship not under command", { east: 1800, north: 1030, sog: 8, cog: 265, status: 2 }, ownAt(6)],
  ])("%s", (_, { east, north, ...fields }, own) => {
    const report = vesselAt(east, north, fields);
    const judged = judge(report, own);
    const p = tried(report, own, judged);
    // Near 0 or 1 two wrong methods could agree by chance. With 3000 runs the error of trying is
    // about 0.009 at a chance of one half, well inside the 0.04 allowed.
    expect(p).toBeGreaterThan(0.03);
    expect(p).toBeLessThan(0.97);
    expect(Math.abs(judged.p - p)).toBeLessThan(0.04);
  });
});

it("keeps a fast boat red until she has passed, however seldom she reports", () => {
  // At 30 knots she crosses the alert room in seconds of a horizon of minutes.
  const aside = 12 + 100 + 12;
  for (let beforeS = 38; beforeS >= 8; beforeS -= 2) {
    // She comes south at 30 knots and the boat goes north at 6, so they close at 36 and are abeam
    // after beforeS seconds: 38 s are about 704 m.
    const boat = vesselAt(aside, 36 * KNOT_MPS * beforeS, { sog: 30, cog: 180, cls: "B", type: 37, dim: [6, 6, 2, 2] });
    const { p, horizonS } = judge(boat, ownAt(6), 0, [180, 30, 30]);
    expect(horizonS).toBe(510);
    expect(p).toBeGreaterThan(0.05);
  }
});

describe("a vessel", () => {
  it("on a collision course counts, and is flagged while she is near", () => {
    const near = judge(vesselAt(3000, 0, { sog: 10, cog: 270 }), { ...ownAt(0.1), underWay: true });
    expect(near).toMatchObject({ kind: "commercial", course: true, courseHeld: true });
    expect(judge(vesselAt(1500, 0, { sog: 10, cog: 270 }), ownAt(0))).toMatchObject({ counts: true, course: true });
    expect(judge(vesselAt(4000, 0, { sog: 10, cog: 270 }), ownAt(0))).toMatchObject({
      course: false,
      courseHeld: false,
    });
  });

  it("loses the flag with the age of her report: first the strict one, then the other", () => {
    const flags = (ageS: number) => {
      const { course, courseHeld } = judge(vesselAt(1500, 0, { sog: 10, cog: 270 }), ownAt(0), ageS);
      return [course, courseHeld];
    };
    // The track stays the same for each age; only the age given to assess() changes.
    expect([0, 1240, 1260, 2480, 2500].map(flags)).toEqual([
      [true, true],
      [false, true],
      [false, true],
      [false, false],
      [false, false],
    ]);
  });

  it("that lies still is no risk", () => {
    // The boat closes at 6 - 0.4 = 5.6 knots, so 500 m take about 174 s. The pass is reported
    // although it is no risk; closeTo with -1 allows 5 m.
    expect(judge(vesselAt(0, 500, { sog: 0.4, cog: 0 }), ownAt(6))).toMatchObject({
      p: 0,
      horizonS: 0,
      counts: false,
      course: false,
      cpaM: expect.closeTo(0, -1),
      tcpaS: expect.closeTo(500 / (5.6 * KNOT_MPS), 0),
    });
  });

  it("that goes the same way keeps her distance", () => {
    const judged = judge(vesselAt(0, 3000, { sog: 6, cog: 0 }), ownAt(6));
    expect(judged).toMatchObject({ tcpaS: 0, counts: false, cpaM: expect.closeTo(3000, -1) });
  });

  it("whose hull touches the own one is on no course, and no sample of it counts", () => {
    // Her hull reaches so far around the boat that no draw starts clear of it, and the chance must
    // be 0 rather than a division by no valid runs.
    const judged = judge(vesselAt(0, 0, { sog: 5, cog: 90, dim: [200, 200, 60, 60] }), { ...ownAt(0), posSigmaM: 1 });
    expect(judged).toMatchObject({ p: 0, course: false, courseHeld: false });
  });

  it("that goes away within the alert room is no risk, one that comes closer is", () => {
    const within = (cog: number) => judge(vesselAt(100, 0, { sog: 8, cog, cls: "B", type: 37, dim: null }), ownAt(0)).p;
    expect([within(90) < 0.05, within(270) > 0.9]).toEqual([true, true]);
  });

  it("not judged has nothing against her", () => {
    expect(emptyAssessment(vesselAt(0, 0, {}))).toMatchObject({ p: 0, cpaM: Number.POSITIVE_INFINITY, counts: false });
  });
});

// The limit to stay red is lower than the one to become red, so that a chance near it does not
// flicker: 0.05 keeps a red vessel red but does not make one. `counts` suffices alone, even at a
// chance of 0.
test.each([
  [{ p: 0.05, counts: false }, true, true],
  [{ p: 0.05, counts: false }, false, false],
  [{ p: 0.1, counts: false }, false, true],
  [{ p: 0.02, counts: false }, true, false],
  [{ p: 0, counts: true }, false, true],
])("%o, red before: %s", (a, wasRed, red) => {
  expect(isRed({ ...emptyAssessment(vesselAt(0, 0, {})), ...a }, wasRed)).toBe(red);
});

it("puts a pass that lies behind at now, and an unmoved one too", () => {
  // The lines met 100 s ago at distance 0, but the distance given is the present one, 500 m. The
  // time stays negative, so a caller can tell that the pass is over.
  expect(closestPass(300, 400, 3, 4)).toEqual({ t: -100, cpaM: 500 });
  expect(closestPass(-300, 400, 3, 0)).toEqual({ t: 100, cpaM: 400 });
  expect(closestPass(300, 400, 0, 0)).toEqual({ t: 0, cpaM: 500 });
});

// She would usually report each 10 s. Two gaps can lengthen that to 40 but are too few to shorten
// it; three gaps can, here to 3.
test.each([
  ["one report", [], 10],
  ["few, more seldom than usual", [40, 5], 40],
  ["enough, more often than usual", [2, 2, 3], 3],
])("the interval after %s", (_, gapsS, seconds) => {
  const report = vesselAt(0, 0, { sog: 10, cog: 0 });
  expect(reportIntervalS(trackOf(report, gapsS), report)).toBe(seconds);
});
