/*
 * Checks what is told of a tide for two models, a harmonic one with a single constituent and an
 * envelope that only bounds the water. The moment asked and the wall clock are passed apart, so
 * each can be moved alone.
 */
import { expect, it } from "vitest";
import { staleDaysOf, tideForCompute, tideForStay, tideInfoOf } from "./tideFacts.ts";
import type { HarmonicTideModel, UkEnvelope } from "./tideModel.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/**
 * Lies on a boundary of ten minutes, so minutes 0 to 9 after it share one window and minute 10
 * begins the next.
 */
const slot = Date.UTC(2025, 4, 1, 10, 20);
const model: HarmonicTideModel = {
  kind: "harmonic",
  cons: [{ name: "M2", H: 1.5, g: 40, nodal: "year" }],
  z0: 2,
  datum: "LAT",
  origin: null,
  obtainedAt: slot - 3 * DAY,
};
const envelope: UkEnvelope = { kind: "uk-envelope", z0: 2.9 };

it("bounds the water of an envelope, and gives no level to compute with", () => {
  const info = tideInfoOf(envelope, slot, slot);
  const bounds = { low: 0, high: 5.8, now: 2.9, rate: 0, z0: 2.9, datum: "LAT", lowAt: slot, highAt: slot };
  expect(info).toEqual({ source: "uk-envelope", origin: null, staleDays: 0, ...bounds });
  expect(tideForCompute(info)).toEqual({ state: "unknown", why: "failed" });
});

it("tells the age of the constants by the clock, not by the moment asked", () => {
  expect(tideInfoOf(model, slot + 30 * DAY, slot).staleDays).toBe(3);
  // A clock six days before the constants were obtained gives 0, not a negative age.
  expect(staleDaysOf(model, slot - 9 * DAY)).toBe(0);
  expect(staleDaysOf({ ...model, obtainedAt: null }, slot)).toBe(0);
});

it("holds one window for the stay through ten minutes", () => {
  const stay = (minutes: number) => tideForStay(model, slot + minutes * MINUTE, 3);
  const bounds = (minutes: number) => {
    const tide = stay(minutes);
    return tide.state === "known" ? [tide.low, tide.high] : [];
  };
  const [low = 0, high = 0] = bounds(0);
  expect(high - low).toBeGreaterThan(1);
  expect(bounds(9)).toEqual([low, high]);
  expect(bounds(10)).not.toEqual([low, high]);
  // Only the bounds are shared: the level and rate still follow the moment itself.
  expect(stay(9)).not.toEqual(stay(0));
});
