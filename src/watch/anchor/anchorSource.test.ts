/*
 * Checks how a GPS source is read, keyed and labelled, how a radius is rounded and bounded, and
 * how a point of uncertain place is measured. Rejected input gives undefined, while the null key
 * stands for this device's own GPS.
 */
import { expect, it } from "vitest";
import { judgedDistanceM, MAX_ANCHOR_RADIUS_M, radiusMeters } from "./anchorCircle.ts";
import { parseAnchorSource, SELF_SOURCE, sameSource, sourceKey, sourceLabel } from "./anchorSource.ts";

it.each<[unknown, string | null | undefined, string]>([
  [{ kind: "self", id: "a" }, null, "This device"],
  [{ kind: "boat" }, "boat", "Boat GPS"],
  [{ kind: "device", id: "a1" }, "device:a1", "Ann's phone"],
  [{ kind: "device", id: "b2" }, "device:b2", "A crew device"],
  [{ kind: "device", id: "a b" }, undefined, ""],
  [{ kind: "device", id: "a".repeat(65) }, undefined, ""],
  ["boat", undefined, ""],
])("reads the source %j", (value, key, label) => {
  const source = parseAnchorSource(value);
  expect(source && sourceKey(source)).toBe(key);
  expect(source ? sourceLabel(source, (id) => (id === "a1" ? "Ann's phone" : "")) : "").toBe(label);
  expect(source && sameSource(source, SELF_SOURCE)).toBe(source && key === null);
});

it.each([
  [0.74, undefined],
  [0.75, 1],
  [9.74, 9.5],
  [9.75, 10],
  [12.5, 13],
  [340.4, 340],
  [340.5, undefined],
  ["35", undefined],
])("brings the radius %j to %j", (radius, metres) => {
  expect(MAX_ANCHOR_RADIUS_M).toBe(340);
  expect(radiusMeters(radius)).toBe(metres);
});

it("takes the least distance where only the point's own distance is known", () => {
  const centre = { lat: 0, lon: 0 };
  const point = { lat: 0.0001, lon: 0 };
  expect(judgedDistanceM(centre, point)).toBeCloseTo(11.12, 2);
  // The place lies 5 m from the point in an unknown direction: 11.12 - 5 = 6.12. With 15 m it is
  // 15 - 11.12 = 3.88.
  expect(judgedDistanceM(centre, { ...point, withinM: 5 })).toBeCloseTo(6.12, 2);
  expect(judgedDistanceM(centre, { ...point, withinM: 15 })).toBeCloseTo(3.88, 2);
});
