/*
 * Places a boat on or near short made-up plans and checks the readout of routeProgress. For the
 * shared plan, at() first lets nearestLeg pick the leg and hands its index on; the cases with
 * their own plan name leg 1 themselves, the leg into the second stop.
 */
import { describe, expect, it } from "vitest";
import { madePlan } from "../../test/made/madePlan.ts";
import { distanceM, type LatLon } from "../geo.ts";
import { KNOT_MPS } from "../units.ts";
import { linearGraph } from "./planEdits.ts";
import { nearestLeg, routeProgress } from "./routeProgress.ts";

const stops = [
  { id: "a", name: "", lat: 46, lon: -30 },
  { id: "b", name: "", lat: 46.1, lon: -30 },
  { id: "c", name: "", lat: 46.1, lon: -29.9 },
] as const;
const plan = madePlan(linearGraph(stops));
const NOW = Date.parse("2026-08-01T00:00:00Z");
const at = (
  lat: number,
  lon: number,
  ground: { ve: number; vn: number } | null = null,
  planning: number | null = null,
) => {
  const position = { lat, lon };
  const leg = nearestLeg(plan, position)?.index ?? 0;
  return routeProgress(plan, leg, { position, now: NOW, ground, planningSpeedMps: planning });
};

it("halfway up the first leg: the next waypoint, its distance, the side, and what is left", () => {
  // 0.002° of longitude is about 155 m here, hence the bound of 100 m on the cross-track distance
  // below.
  const readout = at(46.05, -29.998);
  expect(readout).toMatchObject({ index: 1, lastStop: false, speedKind: null, etaMs: null });
  // Measured from the boat's foot on the leg, at longitude -30, not from the boat. A precision of
  // -1 allows 5 m either way.
  expect(readout?.distM).toBeCloseTo(distanceM({ lat: 46.05, lon: -30 }, stops[1]), -1);
  expect(readout?.remainingM).toBeCloseTo((readout?.distM ?? 0) + distanceM(stops[1], stops[2]), 0);
  // She is east of a way that leads north: to starboard of it.
  expect(readout?.xteM).toBeGreaterThan(100);
  expect(at(46.05, -30.002)?.xteM).toBeLessThan(-100);
});

it("past the last waypoint its distance grows again", () => {
  expect(at(46.1, -29.89)?.distM).toBeCloseTo(distanceM({ lat: 46.1, lon: -29.89 }, stops[2]), -1);
});

describe("along a found way", () => {
  const [a, , c] = stops;
  const toGo = (path: readonly LatLon[], position: LatLon) => {
    const legs = [{ from: a.id, to: c.id, path: path.map(({ lat, lon }) => [lat, lon] as const) }];
    // The last stop is moved onto the path's last vertex, so that the way and the straight line
    // past its end lead to the same spot.
    const found = madePlan(linearGraph([a, { ...c, ...path.at(-1) }], legs));
    return routeProgress(found, 1, { position, now: NOW, ground: null, planningSpeedMps: null })?.distM;
  };
  /** One spot beside the other: which of two pieces is the nearest changes from one to the next. */
  const spots = Array.from({ length: 20 }, (_, i) => ({ lat: 46.104 + i * 0.00007, lon: -30.001 - i * 0.00009 }));

  // The last piece is some 5 m long and points south-east, so by it alone these spots to the
  // north-west would not be past the end. The direction is taken over the last 200 m instead,
  // which lead north.
  it("past its end the distance grows, also where it leads back there for a few metres", () => {
    const end = { lat: 46.1, lon: -30 };
    const path = [a, { lat: 46.10004, lon: -30.00004 }, end];
    for (const spot of spots) expect(toGo(path, spot)).toBeCloseTo(distanceM(spot, end), 0);
  });

  // The spots are past the first piece and before the second. Either way the foot is the bend
  // itself, so the distance must not jump when the nearest piece changes.
  it("outside a bend it is that from the bend", () => {
    const path = [a, { lat: 46.1, lon: -30 }, c];
    for (const spot of spots) expect(toGo(path, spot)).toBeCloseTo(distanceM({ lat: 46.1, lon: -30 }, c), 0);
  });
});

// From one knot over ground the speed made good counts, and below one knot made good there is no
// arrival: 3 knots astern gives "made" without a time. At half a knot the planning speed steps in.
it.each([
  ["at 5 knots along the leg", { ve: 0, vn: 5 * KNOT_MPS }, "made", true],
  ["away from the waypoint", { ve: 0, vn: -3 * KNOT_MPS }, "made", false],
  ["nearly at rest, with a planning speed", { ve: 0, vn: 0.5 * KNOT_MPS }, "planning", true],
])("%s", (_, ground, speedKind, arrives) => {
  const readout = at(46.05, -30, ground, 5 * KNOT_MPS);
  expect(readout?.speedKind).toBe(speedKind);
  expect(readout?.etaMs !== null).toBe(arrives);
  if (arrives) expect((readout?.etaMs ?? 0) - NOW).toBeCloseTo(((readout?.distM ?? 0) / (5 * KNOT_MPS)) * 1000, 0);
});

// The stops are 0.1° apart over the date line, not 359.9°; from 180° half of that is left, due
// east.
it("across 180° a leg is as long as it is", () => {
  const over = {
    ...plan,
    graph: linearGraph([
      { ...stops[0], lon: 179.95 },
      { ...stops[1], lat: 46, lon: -179.95 },
    ]),
  };
  const readout = routeProgress(over, 1, {
    ...{ position: { lat: 46, lon: 180 }, now: NOW, ground: null, planningSpeedMps: null },
  });
  expect(readout?.distM).toBeCloseTo(distanceM({ lat: 46, lon: 180 }, { lat: 46, lon: -179.95 }), -1);
  expect(readout?.bearingT).toBeCloseTo(90, 0);
});
