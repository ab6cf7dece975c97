/*
 * Plays made-up fixes and times into one BoatAhead per test and measures how far the shown place
 * lies from the start or the fix. Each call of at leaves the place that the next one eases from,
 * so the order of calls matters.
 */
import { expect, test } from "vitest";
import { distanceM, localDestination } from "../../../src/geo.ts";
import { BoatAhead } from "./boatAhead.ts";

const START = { lat: 46.8, lon: -30 };
const EASTWARDS = { ve: 3, vn: 0 };
const eastM = (metres: number) => localDestination(START.lat, START.lon, metres, 90);

test("between two positions a boat goes on as she went, for as long as a position counts", () => {
  const ahead = new BoatAhead();
  const gone = (now: number) => distanceM(START, ahead.at(now, { ...START, time: 0 }, EASTWARDS));
  expect([1000, 2000].map(gone)).toEqual([expect.closeTo(3, 1), expect.closeTo(6, 1)]);
  // The age is capped at FRESHNESS_MS.position: 15 m at 3 m/s is five seconds' way, not sixty.
  expect(gone(60_000)).toBeCloseTo(15, 1);
});

test("a new position that differs a little draws her there without a jump; a far one at once", () => {
  const ahead = new BoatAhead();
  ahead.at(0, { ...START, time: 0 }, EASTWARDS);
  const fix = { ...eastM(10), time: 100 };
  const first = distanceM(fix, ahead.at(100, fix, EASTWARDS));
  // Carried on, she is at 0.3 m; 0.5 ** (100 / 250) leaves about 76% of the 9.7 m gap, so some 7.4
  // m.
  expect(first).toBeGreaterThan(5);
  for (let now = 200; now <= 2000; now += 100) ahead.at(now, { ...fix, time: now }, EASTWARDS);
  expect(distanceM(fix, ahead.at(2100, { ...fix, time: 2100 }, EASTWARDS))).toBeLessThan(3);
  const far = { ...eastM(500), time: 2200 };
  expect(distanceM(far, ahead.at(2200, far, EASTWARDS))).toBeCloseTo(0, 3);
});

test("one that lies still is where her position says", () => {
  const ahead = new BoatAhead();
  ahead.at(0, { ...START, time: 0 }, { ve: 0, vn: 0 });
  const fix = { ...eastM(4), time: 50 };
  expect(distanceM(fix, ahead.at(50, fix, { ve: 0, vn: 0 }))).toBeCloseTo(0, 3);
});
