/*
 * Checks how one fix is built from an instrument snapshot: which accuracy wins, when motion joins
 * the position, and when there is no fix at all. The readings share one talker and one time, so a
 * case can break one condition by changing one field. Unless told otherwise, `read` looks at them
 * 1 s after they were taken.
 */
import { expect, it } from "vitest";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import { boatGpsFix, phoneSigmaM } from "./boatGpsFix.ts";

const gps = { source: "RMC", talker: "GP", time: 10_000 };
const position = { ...gps, lat: 10, lon: -60 };
const motion = { ...gps, sogMps: 2, cogTrueDeg: 45 };
const hdop = { hdop: 2, talker: "GP", time: 10_000 };

const read = (instruments: InstrumentSnapshot, now = 11_000) => boatGpsFix(instruments, now, 5000);

it("puts position, motion and the receiver's error together", () => {
  const stamp = { observedAt: 9000, uncertaintyMs: 20, deviceId: "@local" };
  expect(read({ position: { ...position, ...stamp, errorM: 12 }, motion: { ...motion, ...stamp }, hdop })).toEqual({
    lat: 10,
    lon: -60,
    accuracy: 12,
    sigmaM: 12 / Math.SQRT2,
    heading: 45,
    speed: 2,
    time: 10_000,
    ...stamp,
  });
});

// A reported error is split over two axes, so 3 m gives 3 / √2 ≈ 2.12, while HDOP 2 × 5 m = 10 m
// already counts as the error of one. The stale HDOP is 11 000 − 6000 = 5000 ms old: the limit
// itself is too old.
it.each<[string, InstrumentSnapshot, number, number]>([
  ["none", {}, 5, 5],
  ["the HDOP", { hdop }, 10, 10],
  ["another receiver's HDOP", { hdop: { ...hdop, talker: "GN" } }, 5, 5],
  ["a stale HDOP", { hdop: { ...hdop, time: 6000 } }, 5, 5],
  ["a reported error before the HDOP", { hdop, gpsError: { ...gps, horizontalErrorM: 3 } }, 3, 3 / Math.SQRT2],
  ["an error of 0, which is none", { hdop, gpsError: { ...gps, horizontalErrorM: 0 } }, 10, 10],
])("takes the accuracy from %s", (_, instruments, accuracy, sigmaM) => {
  expect(read({ position, ...instruments })).toMatchObject({ accuracy, sigmaM });
});

it.each([
  ["another talker", { talker: "GN" }],
  ["another device", { deviceId: "a1" }],
  ["another moment", { time: 8500 }],
])("takes no motion from %s", (_, other) => {
  expect(read({ position, motion: { ...motion, ...other } })).toMatchObject({ heading: null, speed: null });
});

it("is nothing once the position is 5 s old, or stamped in the future", () => {
  // Taken at 10 000, the position has its last fresh millisecond at 14 999.
  expect(read({ position }, 14_999)).not.toBeNull();
  expect(read({ position }, 15_000)).toBeNull();
  expect(read({ position }, 9999)).toBeNull();
  expect(read({ motion })).toBeNull();
});

it("assumes 10 m of a phone that gives no accuracy", () => {
  expect(phoneSigmaM(null)).toBeCloseTo(6.62, 2);
});
