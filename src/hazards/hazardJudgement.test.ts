/*
 * Checks the judging of charted hazards from end to end: the widths and reach of the boat's way,
 * which hazards count for her, the notice they give, and their ids and labels. Hazards are laid
 * out in metres east and north of one fix, and small builders turn them into longitude and
 * latitude, so the expected distances can be worked out by hand. Those figures hang on the shared
 * fix, boat and motion, so a change to one of these shifts many of them. The cases vary these by
 * spreading them into new objects and leave the originals as they are.
 */
import { describe, expect, it, test } from "vitest";
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import type { Position } from "../data/geojson.ts";
import { type LatLon, offsetMetres } from "../geo.ts";
import { KNOT_MPS } from "../units.ts";
import { signedRelativeDeg } from "./courseBand.ts";
import {
  hazardNoticeClearanceM,
  hazardNoticeRadiusM,
  hazardNoticeReachM,
  hazardWayHalfWidthM,
} from "./hazardClearance.ts";
import { evaluateHazardNotice, type HazardMotion, hazardNoticeNow, inWay, noticeFor } from "./hazardJudgement.ts";
import { hazardNoticeLabel } from "./hazardLabel.ts";
import { hazardNoticeId, hazardNoticeParts } from "./hazardParts.ts";
import { hazardMattersForBoat } from "./hazardRelevance.ts";

const FIX = { lat: 51.25, lon: 3.5, accuracy: 5 };
const BOAT = { draft: 1.8, alarmUkc: 0.5, groundAlarmSec: 5, tideNowM: null, tideDatum: null, halfBeamM: 1.875 };
const NORTH: HazardMotion = { speedMps: 6 * KNOT_MPS, headingDeg: 0, anchored: false, underway: true, makingWay: true };
/**
 * Without a speed and heading there is no course, so no band is searched and the radius alone
 * decides.
 */
const DRIFTING: HazardMotion = { ...NORTH, speedMps: null, headingDeg: null, makingWay: false };
/** What the boat above gets at six knots. */
const RADIUS_M = 14.875;

type Metres = readonly [east: number, north: number];

const placed = (at: Metres, from: LatLon = FIX): Position => {
  const { lat, lon } = offsetMetres(from, ...at);
  return [lon, lat];
};

/**
 * The source "official" has no allowance of its own, so the default of 10 m widens the way unless
 * a case overrides it.
 */
const rock = (at: Metres, fields: Partial<ChartedHazard> = {}): ChartedHazard => {
  const [lon, lat] = placed(at);
  return { lon, lat, kind: "rock", cat: "awash", src: "official", ...fields };
};

const line = (...points: readonly Metres[]): ChartedHazard =>
  rock(points[0] ?? [0, 0], {
    kind: "obstruction",
    geometry: { type: "LineString", coordinates: points.map((point) => placed(point)) },
  });

/**
 * The first ring is the outer edge, later ones are holes.
 */
const area = (...rings: readonly (readonly Metres[])[]): ChartedHazard =>
  rock([0, 0], { geometry: { type: "Polygon", coordinates: rings.map((ring) => ring.map((point) => placed(point))) } });

const square = (half: number, x = 0, y = 0): Metres[] => [
  [x - half, y - half],
  [x + half, y - half],
  [x + half, y + half],
  [x - half, y + half],
];

it("has the widths of a boat at six knots", () => {
  const hazard = rock([0, 0]);
  const speed = 3.087;
  const radiusM = hazardNoticeRadiusM(hazard, BOAT, 5);
  expect(radiusM).toBe(RADIUS_M);
  // 46.3 m run in 15 s, plus the clearance of 24.875 m over sin 30°, which is 49.75 m; the alarm's
  // look-ahead gives the rest.
  const reachM = hazardNoticeReachM(speed, 5, hazardNoticeClearanceM(hazard, radiusM));
  expect(reachM).toBeCloseTo(127.36, 1);
  const width = (alongM: number, spreadDeg = 0) => hazardWayHalfWidthM(hazard, radiusM, speed, spreadDeg, alongM);
  // A negative distance counts as 0, which leaves the radius and the allowance: 14.875 + 10.
  expect([width(-5), width(0)]).toEqual([24.875, 24.875]);
  // At the knee the width is 14.875 + √(10² + 46.3²) = 62.24. Beyond it only the spread still
  // widens the way: 5° adds 127.36 × sin 5° = 11.1 m.
  expect([width(46.3), width(reachM), width(reachM, 5)]).toEqual(
    [62.24, 62.24, 73.34].map((m) => expect.closeTo(m, 1)),
  );
  // The spread is capped at 90°, as its sine would shrink again beyond that and narrow the way.
  expect(width(100, 120)).toBe(width(100, 90));
  expect(hazardNoticeRadiusM({ ...hazard, positionUncertaintyM: 20 }, BOAT, null)).toBe(29.875);
  // A charted uncertainty is already in the radius, so no allowance comes on top; the next case
  // adds 20 m for its source.
  expect(hazardNoticeClearanceM({ ...hazard, positionUncertaintyM: 20 }, 30)).toBe(30);
  expect(hazardNoticeClearanceM({ ...hazard, src: "osm-seamarks" }, 30)).toBe(50);
});

describe("a hazard matters", () => {
  const wreck = { kind: "wreck", cat: "non-dangerous", datum: "LAT" };
  // The boat needs 1.8 + 0.5 = 2.3 m. A depth of 2 m with 0.5 m of tide gives 2.5 m, but the tide
  // counts only from the same datum, and exactly 2.3 m still matters.
  test.each([
    ["not with enough water over it", { ...wreck, depth: 2 }, { tideNowM: 0.5, tideDatum: "LAT" }, false],
    ["where the tide counts from another datum", { ...wreck, depth: 2 }, { tideNowM: 0.5, tideDatum: "MSL" }, true],
    ["at the alarm's own depth", { ...wreck, depth: 1.8 }, { tideNowM: 0.5, tideDatum: "LAT" }, true],
    ["without a depth", wreck, {}, true],
    ["always, as a rock that covers", { cat: "Covers", depth: 50 }, {}, true],
    ["always, as a wreck with a mast", { ...wreck, cat: "mast showing", depth: 50 }, {}, true],
    ["not as a deep reef", { kind: "reef", depth: 50 }, {}, false],
  ])("%s", (_, hazard, tide, matters) => {
    expect(hazardMattersForBoat(rock([0, 0], hazard), { ...BOAT, ...tide })).toBe(matters);
  });
});

describe("a hazard is judged", () => {
  test.each<[string, ChartedHazard, HazardMotion, object | null]>([
    ["by a boat without a course", rock([0, -14]), DRIFTING, { mode: "inside", relativeDeg: null, aheadM: 0 }],
    ["not when it lies behind her", rock([0, -14]), NORTH, null],
    ["not too far for one without a course", rock([0, 16]), DRIFTING, null],
    [
      "ahead",
      rock([0, 120]),
      NORTH,
      { mode: "projected", aheadM: expect.closeTo(120, 3), crossing: true, bearingDeg: expect.closeTo(0) },
    ],
    ["not further ahead than her way reaches", rock([0, 135]), NORTH, null],
    ["not abeam", rock([80, 5]), NORTH, null],
    [
      "in the wide part of the band",
      rock([60, 80]),
      NORTH,
      { mode: "projected", crossing: false, headsInto: false, relativeDeg: expect.closeTo(36.9, 1) },
    ],
    ["not in the corner that the band leaves out", rock([60, 20]), NORTH, null],
    [
      "as a line across the course",
      line([-200, 50], [200, 90]),
      NORTH,
      { crossing: true, headsInto: true, aheadM: expect.closeTo(70, 1), distanceM: expect.closeTo(69.7, 1) },
    ],
    [
      "as a line beside the course",
      line([40, 0], [40, 900]),
      NORTH,
      { crossing: false, headsInto: false, aheadM: expect.closeTo(23.05, 0) },
    ],
    ["as a line that the course meets later", line([40, 30], [-5, 400]), NORTH, { crossing: false, headsInto: true }],
    ["from within its area", area(square(500)), NORTH, { mode: "inside", inArea: true, distanceM: 0, bearingDeg: 0 }],
    ["from within a hole of its area", area(square(500), square(100)), DRIFTING, null],
    [
      "near the edge of that hole",
      area(square(500), square(100, 90)),
      DRIFTING,
      { inArea: false, distanceM: expect.closeTo(10, 1), bearingDeg: expect.closeTo(270) },
    ],
  ])("%s", (_, hazard, motion, notice) => {
    const judged = evaluateHazardNotice(hazard, FIX, BOAT, motion);
    if (notice) expect(judged).toMatchObject(notice);
    else expect(judged).toBeNull();
  });

  it("across the antimeridian, where its coordinates jump", () => {
    const fix = { lat: -17, lon: -179.9999, accuracy: 5 };
    const at = (point: Metres): Position => {
      const [lon, lat] = placed(point, fix);
      // The west end falls below -180 and is wrapped to nearly +180, while the east end stays near
      // -180.
      return [lon < -180 ? lon + 360 : lon, lat];
    };
    // The hazard's own point lies half the world away, so the match has to come from its line.
    const reef: ChartedHazard = {
      ...rock([0, 0]),
      lon: 0,
      lat: -17,
      geometry: { type: "LineString", coordinates: [at([-300, 60]), at([300, 60])] },
    };
    expect(evaluateHazardNotice(reef, fix, BOAT, NORTH)).toMatchObject({
      distanceM: expect.closeTo(60, 1),
      crossing: true,
    });
  });

  it("the same whichever way the boat heads", () => {
    for (let headingDeg = 0; headingDeg < 360; headingDeg += 30) {
      const [sin, cos] = [Math.sin((headingDeg * Math.PI) / 180), Math.cos((headingDeg * Math.PI) / 180)];
      // Turns a point clockwise by the heading, so that north, [0, 1], lands on the course; at 90°
      // it becomes [1, 0], east.
      const turned = ([x, y]: Metres): Metres => [x * cos + y * sin, y * cos - x * sin];
      const reef = line(turned([-20, 30]), turned([70, 95]), turned([20, 300]));
      const notice = evaluateHazardNotice(reef, FIX, BOAT, { ...NORTH, headingDeg });
      expect(notice).toMatchObject({
        crossing: true,
        aheadM: expect.closeTo(44.44, 1),
        relativeDeg: expect.closeTo(0, 3),
      });
    }
  });
});

it("reads a told hazard anywhere ahead for the banner, but not at anchor", () => {
  const far = rock([0, 900]);
  // At 900 m the normal reach finds nothing, and the second try with the practically endless one
  // does.
  expect(hazardNoticeNow(far, FIX, BOAT, NORTH)).toMatchObject({ mode: "projected", aheadM: expect.closeTo(900, 1) });
  expect(hazardNoticeNow(far, FIX, BOAT, { ...NORTH, anchored: true })).toBeNull();
  expect(hazardNoticeNow(rock([0, -60]), FIX, BOAT, NORTH)).toBeNull();
});

// Near means within 14 + 20 = 34 m, so 30 passes and 35 does not. The rock 40 m abeam is still
// held by the band, 14 + 10 + 20 = 44 m wide to each side there; the one 40 m behind lies before
// the band's start at -20 m.
test.each([
  ["near without a course", [0, 30], DRIFTING, true],
  ["no longer near without a course", [0, 35], DRIFTING, false],
  ["far ahead", [10, 5000], NORTH, true],
  ["abeam", [40, 0], NORTH, true],
  ["behind", [0, -40], NORTH, false],
] as const)("a told hazard is still in the way: %s", (_, at, motion, expected) => {
  expect(inWay(rock(at), 14, FIX, motion)).toBe(expected);
});

it("has an identity, and one for each of several parts", () => {
  expect(hazardNoticeId({ ...rock([0, 0]), lon: 3.5, lat: 51.25 })).toBe("rock:awash:3.5000000,51.2500000:");
  const ring = square(10).map((point) => placed(point));
  const reefs = (count: number): ChartedHazard => ({
    ...rock([0, 0]),
    id: "enc:7",
    geometry: { type: "MultiPolygon", coordinates: Array.from({ length: count }, () => [ring]) },
  });
  const three = reefs(3);
  expect(hazardNoticeParts(three).map(hazardNoticeId)).toEqual(["enc:7#0", "enc:7#1", "enc:7#2"]);
  // Asks for the very same array on a second call, not just an equal one.
  expect(hazardNoticeParts(three)).toBe(hazardNoticeParts(three));
  // A single part keeps the bare id, without a number.
  expect(hazardNoticeParts(reefs(1)).map(hazardNoticeId)).toEqual(["enc:7"]);
});

test.each([
  [{ kind: "beacon", cat: "isolated_danger" }, "Isolated-danger mark"],
  [{ kind: "wreck", cat: "hull showing" }, "Dangerous wreck"],
  [{ kind: "rock", cat: "submerged" }, "Submerged rock"],
  [{ kind: "rock", cat: "x" }, "Rock unknown depth"],
  [{ kind: "rock", cat: "x", depth: 3 }, "Rock"],
  [{ kind: "fishing_facility", cat: "Weir" }, "Fish weir"],
  [{ kind: "submerged_structure", cat: "covers" }, "Structure covers"],
  [{ kind: "sea_monster", cat: "x" }, "sea monster"],
  [{ kind: "sea_monster", name: "Kraken" }, "Kraken"],
])("%o is called %s", (fields, label) => {
  expect(hazardNoticeLabel(rock([0, 0], fields))).toBe(label);
});

it("tells bearings off the course, and what is let go without a crossing", () => {
  // 10 - 190 gives -180, which is told as +180 so that dead astern has one value.
  expect([signedRelativeDeg(350, 10), signedRelativeDeg(10, 190)]).toEqual([-20, 180]);
  const latch = { mode: "anchored", radiusM: 20 } as const;
  // A latch from the anchorage is told as "inside", and its own radius is kept.
  expect(noticeFor(rock([0, 0]), latch, 50, 90, 100)).toMatchObject({ mode: "inside", relativeDeg: -10, radiusM: 20 });
});
