/*
 * Checks how VelocityPairing estimates a velocity at a given moment, how it bounds the error and
 * when it drops its history. Stamps share one deviceId, and times are in ms.
 */
import { expect, it } from "vitest";
import { acceleration, VelocityPairing } from "./velocityPairing.ts";

const seen = (time: number, ve: number, vn = 0) => ({ time, ve, vn, deviceId: "@local" });
const moment = (time: number) => ({ time, deviceId: "@local" });

it("interpolates between two observations and bounds the error by their change", () => {
  const pairing = new VelocityPairing();
  // The later observation goes in first, so the pairing has to sort them by time.
  pairing.add(seen(1000, 2), "boat");
  pairing.add(seen(0, 0), "boat");
  const paired = pairing.at(moment(250));
  expect(paired?.velocity.ve).toBeCloseTo(0.5, 9);
  // The fitted slope is 2 m/s over 1000 ms; 250 ms from the nearest observation that makes 0.5
  // m/s.
  expect(paired?.errorMps).toBeCloseTo((2 / 1000) * 250, 9);
  expect(pairing.at(moment(1000))).toMatchObject({ velocity: { ve: 2, vn: 0 }, errorMps: 0 });
});

it("knows no bound from a single observation, but needs none at its own instant", () => {
  const pairing = new VelocityPairing();
  expect(pairing.at(moment(0))).toBeNull();
  pairing.add(seen(0, 3), "boat");
  expect(pairing.at(moment(400))?.errorMps).toBe(Number.POSITIVE_INFINITY);
  expect(pairing.at(moment(0))?.errorMps).toBe(0);
});

it.each([
  ["another source", () => seen(100, 9), "device"],
  ["a clock set back", () => seen(-60_000, 9), "boat"],
  ["5 s", () => seen(5001, 9), "boat"],
])("forgets what it saw before %s", (_, next, source) => {
  const pairing = new VelocityPairing();
  pairing.add(seen(0, 1), "boat");
  pairing.add(next(), source);
  // Moment 0 is the first observation's own instant: were it still held, this would be 1.
  expect(pairing.at(moment(0))?.velocity.ve).toBe(9);
});

it("fits the acceleration to all observations", () => {
  // Mean time is 1000 and spread 2,000,000, so ve gives 2000 / 2,000,000 = 0.001 m/s per ms.
  expect(acceleration([seen(0, 0, 1), seen(1000, 1, 1), seen(2000, 2, 1)])).toEqual({ ve: 0.001, vn: 0 });
  expect(acceleration([seen(0, 0), seen(0, 5)])).toBeNull();
});
