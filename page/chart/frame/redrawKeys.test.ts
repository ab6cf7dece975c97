/*
 * Compares the keys of two states: they must be equal where the panel would look the same, and
 * differ where a figure, a source or a freshness would show otherwise.
 */
import { expect, test } from "vitest";
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { crewUiKey, hudKey, instrumentPanelKey, positionPanelKey } from "./redrawKeys.ts";

const reading = { source: "a", talker: "II", time: 1000 };
const readings: InstrumentSnapshot = {
  depth: { ...reading, depthBelowTransducerM: 5.02 },
  position: { ...reading, lat: 46.83, lon: -29.99 },
  trueWindDirection: { ...reading, directionTrueDeg: 200.2, speedKt: 12.02, speedMps: 6.2 },
};

// Depth is counted in steps of 0.1 m: 5.02 and 4.98 both round to 50 steps, 5.11 to 51. In the
// last case nothing changes but the clock, which makes the readings 6000 ms old.
test.each<[string, InstrumentSnapshot, number, boolean]>([
  ["a depth that changes under the display's step", { depth: { ...reading, depthBelowTransducerM: 4.98 } }, 1000, true],
  ["a depth that shows another figure", { depth: { ...reading, depthBelowTransducerM: 5.11 } }, 1000, false],
  ["another source", { depth: { ...reading, source: "b", depthBelowTransducerM: 5 } }, 1000, false],
  ["a newer reading of the same", { depth: { ...reading, time: 1500, depthBelowTransducerM: 5 } }, 1500, true],
  ["a reading that grew old", {}, 7000, false],
])("%s", (_name, change, now, isSame) => {
  const key = (given: InstrumentSnapshot, at: number) => [
    instrumentPanelKey(given, {}, at),
    hudKey(given, {}, true, at),
  ];
  const before = key(readings, 1000);
  const after = key({ ...readings, ...change }, now);
  expect(after.map((text, i) => text === before[i])).toEqual([isSame, isSame]);
});

test("the position panel shows a thousandth of a minute", () => {
  const key = (lat: number) => positionPanelKey({ position: { ...reading, lat, lon: -29.99 } }, {}, 1000, 5000);
  // At 60 000 steps a degree, 46.83 is step 2809800; 46.830001 is 2809800.06 and rounds to the
  // same, while 46.83002 is 2809801.2 and rounds to the next.
  expect(key(46.830001)).toBe(key(46.83));
  expect(key(46.83002)).not.toBe(key(46.83));
});

test("a member's row is drawn anew when the device falls silent for two minutes, and not later", () => {
  const key = (quietMs: number) =>
    crewUiKey({
      self: { id: "me" },
      crew: null,
      members: [{ id: "a", name: "Ann", label: "", kind: "phone", quietMs }],
    });
  expect(key(119_999)).toBe(key(1000));
  expect(key(120_000)).not.toBe(key(119_999));
  // Past the limit the length of the silence no longer counts.
  expect(key(900_000)).toBe(key(120_000));
});
