/*
 * Checks the age of readings on the wall clock, given as a number, and on GPS time, given as a
 * clock with its error bound. The later tests build on that age: the limit for fresh readings, the
 * greatest time between two of them, and the longer life of some true winds.
 */
import { expect, test } from "vitest";
import { observationAge, observationFresh, observationSeparation, trueWindFreshnessMs } from "./freshness.ts";

const CLOCK = { gpsTime: 10_000, uncertaintyMs: 100 };

test.each([
  [1500, 500],
  [1000, 0],
  [900, undefined],
])("on the wall clock at %d the reading of 1000 is %s ms old", (now, age) => {
  expect(observationAge({ time: 1000 }, now)).toBe(age);
});

// Of a crew device both errors are added; this device's own readings are stamped on the clock that is asked.
test.each([
  [9000, 1150, 1000],
  [10_100, 50, 100],
  [10_200, undefined, 200],
])("observed at %d a crew reading is %s ms old and an own one %d", (observedAt, crew, own) => {
  // The bounds add up to 150. At 9000 the crew reading is 1000 + 150 old, at 10,100 it is -100 +
  // 150, and at 10,200 it lies further ahead than the errors explain.
  const reading = { time: 0, observedAt, uncertaintyMs: 50 };
  expect(observationAge(reading, CLOCK)).toBe(crew);
  expect(observationAge({ ...reading, deviceId: "@local" }, CLOCK)).toBe(own);
});

test("a reading without an honest error bound has no age on GPS time", () => {
  expect(observationAge({ time: 0, observedAt: 9000 }, CLOCK)).toBeUndefined();
  expect(observationAge({ time: 0, observedAt: 9000, uncertaintyMs: -1 }, CLOCK)).toBeUndefined();
});

test("fresh is younger than the limit, by GPS time where the reading has one", () => {
  expect(observationFresh({ time: 0 }, 4999, 5000)).toBe(true);
  expect(observationFresh({ time: 0 }, 5000, 5000)).toBe(false);
  expect(observationFresh({ time: 0 }, 4999, 5000, CLOCK)).toBe(true);
  // GPS time wins over the wall clock here: 9000 + 100 is past the limit, though by wall time the
  // age is 0.
  expect(observationFresh({ time: 0, observedAt: 1000, uncertaintyMs: 0 }, 0, 5000, CLOCK)).toBe(false);
  expect(observationFresh(undefined, 0, 5000)).toBe(false);
});

test("two devices' readings may lie further apart than their times say", () => {
  const a = { time: 0, observedAt: 1000, uncertaintyMs: 50, deviceId: "a" };
  const later = { time: 0, observedAt: 1300, uncertaintyMs: 100, deviceId: "a" };
  expect(observationSeparation(a, later)).toBe(300);
  // One device's error is shared by both its readings and left out; between two devices it is 300
  // + 50 + 100.
  expect(observationSeparation(a, { ...later, deviceId: "b" })).toBe(450);
});

test("a true wind computed from the GPS's motion lasts longer", () => {
  expect([{ source: "GPS" }, { source: "MWD" }, undefined].map(trueWindFreshnessMs)).toEqual([30_000, 5000, 5000]);
});
