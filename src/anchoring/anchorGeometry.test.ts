/*
 * Follows the geometry of anchoring from positions to circles: an anchor fitted from marks, the
 * place where it lands after the drop, the chain's reach, and the placement that joins these.
 * Positions are built by `away` at known distances and bearings from one anchor, so the expected
 * numbers can be worked out by hand. Chain lengths and level distances form a right triangle whose
 * upright side is the depth plus the roller's height. No state is shared but constants.
 */
import { describe, expect, test } from "vitest";
import { distanceM, type LatLon, localDestination, wrapLon } from "../geo.ts";
import { DEFAULT_PARAMS } from "../settings/boatParams.ts";
import { anchorLanding, fixAt, type TimedFix } from "./anchorLanding.ts";
import { fitAnchorMarks } from "./anchorMarksFit.ts";
import { placeFrom, type SetRecord } from "./anchorPlacement.ts";
import { applyChainReach } from "./chainReach.ts";
import { nextChainStep, usualCircleM } from "./rodeReach.ts";

const ANCHOR = { lat: 43.5, lon: 16 };
/**
 * The longitude is wrapped because a mark 35 m east of 179.9999 already lies beyond 180 degrees.
 */
const away = (from: LatLon, metres: number, bearing: number) => {
  const { lat, lon } = localDestination(from.lat, from.lon, metres, bearing);
  return { lat, lon: wrapLon(lon) };
};

describe("the anchor from marks", () => {
  const round = (bearings: readonly number[], metres = 40, at = ANCHOR) =>
    bearings.map((bearing) => ({ ...away(at, metres, bearing), accuracy: 3 }));
  const thirds = round([0, 120, 240]);
  const line = [0, 10, 20].map((metres) => ({ ...away(ANCHOR, metres, 90), accuracy: 3 }));

  // The three marks round the swing are sure to about 4.18 m, so they pass a limit of 5 and fail
  // one of 4. Their radius is 40 m, so a bow 45 m away leaves no rode. The case at one place has
  // four marks, so it fails for their position and not for their number.
  test.each([
    ["round the swing", thirds, 2, 5, { ok: true, n: 3 }],
    ["worse than the limit", thirds, 2, 4, { reason: "uncertain", limit: 4 }],
    ["nearer than the bow", thirds, 45, 5, { reason: "small", fromBowM: 45 }],
    ["on one side", round([0, 45, 90]), 2, 5, { reason: "uncertain" }],
    ["in a line", line, 2, 5, { reason: "line" }],
    [
      "at one place",
      [...thirds.slice(1), ...thirds.slice(1)].map(() => ({ ...ANCHOR, accuracy: 3 })),
      2,
      5,
      { reason: "line" },
    ],
    ["without an accuracy", [...thirds, { ...ANCHOR, accuracy: Number.NaN }], 2, 5, { reason: "accuracy" }],
    ["two of them", thirds.slice(1), 2, 5, { reason: "few", n: 2 }],
  ])("%s", (_, marks, fromBowM, limit, expected) => {
    expect(fitAnchorMarks(marks, fromBowM, limit)).toMatchObject(expected);
  });

  test("is the circle's middle, as sure as its marks are, also across the antimeridian", () => {
    for (const at of [ANCHOR, { lat: -17, lon: 179.9999 }]) {
      const fit = fitAnchorMarks(round([0, 120, 240], 40, at), 2, 5);
      // Narrows the result to the successful one, and names the reason if the fit fails.
      if (!fit.ok) throw new Error(fit.reason);
      expect(distanceM(fit.anchor, at)).toBeLessThan(0.5);
      // The rode is the radius less the 2 m to the bow. The marks span 240 degrees, from bearing 0
      // to bearing 240.
      expect([fit.radius, fit.rode, fit.arcDeg].map(Math.round)).toEqual([40, 38, 240]);
      expect(fit.uncertainty).toBeCloseTo(Math.sqrt(6) + Math.sqrt(3), 1);
    }
    expect(fitAnchorMarks(round([0, 45, 90]), 2, 5)).toMatchObject({ uncertainty: expect.closeTo(22.8, 0) });
  });
});

describe("the landing", () => {
  // One metre north per second: the seconds since the start are also the metres from the anchor.
  const track: TimedFix[] = [0, 10, 20].map((s) => ({ t: s * 1000, ...away(ANCHOR, s, 0), accuracy: 4 }));

  // With 4 m of water and 1 m above it, the anchor falls 5 m; at 1 m/s that takes 5 s, in which
  // the boat moves 5 m. Without a depth or a rate the delay is 0. In 20 m it would land after 21
  // s, past the last fix at 20 s.
  test.each([
    [0, 4, 1, { ok: true, delayMs: 5000 }, 5],
    [0, null, 1, { ok: true, delayMs: 0, landT: 0 }, 0],
    [0, 4, null, { ok: true, delayMs: 0 }, 0],
    [0, 20, 1, { ok: false, reason: "land-fix", pastLastFix: true }, null],
    [60_000, 4, 1, { ok: false, reason: "drop-fix", pastLastFix: false }, null],
  ])("dropped at %i ms in %s m of water at %s m/s", (dropT, depth, rate, expected, landedM) => {
    const landing = anchorLanding(track, dropT, depth, 1, rate);
    expect(landing).toMatchObject(expected);
    // No distance is close to -1, so a landing that succeeds where a row expects none fails here
    // too.
    if (landing.ok) expect(distanceM(landing.landed, ANCHOR)).toBeCloseTo(landedM ?? -1, 1);
  });

  test("no position is made up in a gap", () => {
    // The fixes are 10 s apart, more than the 9 s allowed here, so nothing is placed between them.
    expect(fixAt(track, 5000, 9000)).toBeNull();
    expect(fixAt([], 0)).toBeNull();
    // Two seconds after the last fix its position still serves, under the time that was asked for.
    expect(fixAt(track, 22_000)).toMatchObject({ t: 22_000, lat: track[2]?.lat });
  });
});

describe("the chain", () => {
  const boat = away(ANCHOR, 60, 180);
  // Depth 4 and roller 1 make the upright side 5 m; the boat's length and the buffer add 15 m to
  // each circle.
  const reach = (rode: number, chainM: number | null, tolerance = 5) =>
    applyChainReach({ anchor: ANCHOR, rode }, tolerance, boat, { loa: 10, swingBuffer: 5 }, 4, {
      chainM,
      maxRodeM: 50,
      rollerM: 1,
    });

  // A chain of 13 m reaches √(169 − 25) = 12 m. At a rode of 16 the missing 4 m are within the
  // tolerance of 5, so the anchor stays; at 20 the missing 8 m are not, and it is moved by all 8.
  // A chain of 200 m is cut to the 50 m carried, which reach √2475, about 49.7 m.
  test.each([
    // 13 m of chain reach 12 m from a roller 5 m above the ground.
    ["reaches further than she lies", 10, 13, 0, 12 + 15],
    ["reaches as far as the positions are sure", 16, 13, 0, 16 + 15],
    ["does not reach", 20, 13, 8, 12 + 15],
    ["is more than she carries", 60, 200, 60 - Math.sqrt(2475), Math.round(Math.sqrt(2475)) + 15],
    ["is worked out", 12, null, 0, 12 + 15],
  ])("%s", (_, rode, chainM, dragged, radius) => {
    // The reported drag and the distance the anchor has moved must agree; the second is measured
    // on the globe, hence the coarser precision.
    const { anchor, chain, radius: circle } = reach(rode, chainM);
    expect([chain.draggedM, distanceM(anchor, ANCHOR), circle]).toEqual([
      expect.closeTo(dragged, 6),
      expect.closeTo(dragged, 1),
      radius,
    ]);
    expect(chain.given).toBe(chainM !== null);
  });

  test("goes by whole steps within what the boat carries", () => {
    // Steps go to multiples of 5: from 23.4 down to 20 or up to 25. The ends are 5 and the 52
    // carried, so 52 can't go up and 2 goes to 5 either way.
    const steps = (m: number) => [nextChainStep(m, -1, 52), nextChainStep(m, 1, 52)];
    expect([steps(23.4), steps(25), steps(52), steps(5), steps(2)]).toEqual([
      [20, 25],
      [20, 30],
      [50, 52],
      [5, 10],
      [5, 5],
    ]);
  });
});

test("an anchor lies where the bow was at the drop, in line with the way back", () => {
  const a = { ...ANCHOR, accuracy: 3 };
  const record: SetRecord = {
    tapT: 0,
    dropT: 0,
    a,
    b: { ...away(ANCHOR, 30, 180), accuracy: 3 },
    fromBowA: 8,
    fromBowB: 10,
    depth: { depthM: 4, from: "chart" },
    dropRateMps: null,
  };
  const params = { ...DEFAULT_PARAMS, loa: 10, rollerHeight: 1 };
  const placed = placeFrom(record, params, null);
  // The boat backed south, so her bow pointed north: the anchor lies 8 m north of the position at
  // the drop.
  expect(distanceM(placed.anchor, away(ANCHOR, 8, 0))).toBeLessThan(0.1);
  // From the anchor to the second position it is 8 + 30 = 38 m; less the 10 m to the bow, the rode
  // is 28. The circle adds the length 10 and a buffer of 5, which makes 43.
  expect(placed).toMatchObject({ rode: expect.closeTo(28, 1), backed: expect.closeTo(30, 1), radius: 43 });
  expect(placed.chain).toMatchObject({ m: expect.closeTo(Math.hypot(28, 5), 1), given: false, draggedM: 0 });
  // With 15 m of chain she can't lie 28 m off: the anchor came along.
  expect(placeFrom(record, params, 15)).toMatchObject({ rode: expect.closeTo(Math.sqrt(200), 3) });
});

test.each([
  // Five times the five metres from the ground to the roller.
  ["her usual scope", 4, null, 25, Math.round(Math.sqrt(600)) + 15],
  ["all she carries over an unknown depth", null, null, 75, 75 + 15],
  ["what the user says", 4, 13, 13, 12 + 15],
])("a boat that has not backed down lies about the drop, with room for %s", (_, depthM, chainM, m, radius) => {
  const a = { ...ANCHOR, accuracy: 3 };
  const depth = depthM === null ? null : ({ depthM, from: "chart" } as const);
  // Only 3 m from the drop: too little to give a direction, so the anchor is expected at the drop
  // position itself and not 8 m ahead of it.
  const b = { ...away(ANCHOR, 3, 180), accuracy: 3 };
  const set = { tapT: 0, dropT: 0, a, b, fromBowA: 8, fromBowB: 8, depth, dropRateMps: null };
  const placed = placeFrom(set, { ...DEFAULT_PARAMS, loa: 10, rollerHeight: 1, maxRode: 75, scope: 5 }, chainM);
  expect(placed).toMatchObject({ anchor: ANCHOR, radius, chain: { m, given: chainM !== null, draggedM: 0 } });
});

// Here the chain's full length counts, not its level reach: five times 11.2 m is 56 m, plus 20 and
// 5. In 20 m of water the scope would ask for 106 m, so the 30 m carried set the circle.
test.each([
  ["a long boat in known water", { loa: 20 }, 10, 5 * 11.2 + 20 + 5],
  ["no more chain than she carries", { loa: 10, maxRode: 30 }, 20, 30 + 10 + 5],
  ["five metres where nobody tells the depth", { loa: 10 }, null, 5 * 6.2 + 10 + 5],
])("the usual circle: %s", (_, boat, depthM, radiusM) => {
  expect(usualCircleM(depthM, { ...DEFAULT_PARAMS, ...boat })).toBeCloseTo(radiusM, 0);
});
