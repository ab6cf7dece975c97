/*
 * Checks how recent heel and trim readings are gathered and found again by time. The first test
 * feeds each returned history into the next call, since an update gives back a new array and
 * leaves the old one alone. The table then searches one fixed snapshot, whose latest reading
 * stands outside its history.
 */
import { expect, test } from "vitest";
import { nearestNmeaAttitude, updateAttitudeHistory } from "./attitudeHistory.ts";
import type { AttitudeReading } from "./reading.ts";

const attitude = (time: number, more: Partial<AttitudeReading> = {}): AttitudeReading => ({
  ...{ source: "XDR", talker: "II", time, heelDeg: 1, trimDeg: 2 },
  ...more,
});

test("the history keeps ten seconds of complete attitudes, each once, and at most 32", () => {
  const { trimDeg: _, ...heelOnly } = attitude(2000);
  expect(updateAttitudeHistory(undefined, heelOnly, 2000)).toBeUndefined();
  const first = updateAttitudeHistory(undefined, attitude(1000), 1000);
  expect(updateAttitudeHistory(first, attitude(1000), 1000)).toEqual([attitude(1000)]);
  // At 11,000 the reading is exactly 10,000 ms old, which still counts. One millisecond later it
  // goes, and an emptied history is undefined, not an empty array.
  expect(updateAttitudeHistory(first, undefined, 11_000)).toEqual([attitude(1000)]);
  expect(updateAttitudeHistory(first, undefined, 11_001)).toBeUndefined();
  let history: readonly AttitudeReading[] | undefined;
  for (let i = 0; i < 40; i += 1) history = updateAttitudeHistory(history, attitude(i), i);
  expect(history?.map(({ time }) => time)).toEqual(Array.from({ length: 32 }, (_, i) => i + 8));
});

// At 1500 two readings are 500 ms away and the later wins. An uncertainty of 501 ms on top of 500
// ms apart just misses the window of 1000.
test.each<[string, number, number, object, number | undefined]>([
  ["the nearest", 1400, 1000, {}, 1000],
  ["the later of two as near", 1500, 1000, {}, 2000],
  ["the latest one, not yet in the history", 2900, 1000, {}, 3000],
  ["none within the window", 4001, 1000, {}, undefined],
  ["at the window's edge", 4000, 1000, {}, 3000],
  ["another device's fix, by both errors", 3500, 1000, { observedAt: 0, uncertaintyMs: 501 }, undefined],
  ["no time", Number.NaN, 1000, {}, undefined],
  ["no window", 1000, -1, {}, undefined],
])("%s", (_, time, staleMs, fix, found) => {
  const snapshot = { _attitudeHistory: [attitude(1000), attitude(2000)], attitude: attitude(3000) };
  expect(nearestNmeaAttitude(snapshot, time, staleMs, fix)?.time).toBe(found);
});
