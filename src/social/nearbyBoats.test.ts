/*
 * Checks the merging of three lists of boats into one, with its cut-off, order and marks.
 */
import { expect, it } from "vitest";
import { nearbyBoatList } from "./nearbyBoats.ts";

const boat = (id: string, lat: number, more: object = {}) => ({
  ...{ id, name: id, cover: null, lat, lon: 0, live: true, fixedAt: 7, friend: false, flotilla: false },
  ...more,
});

// 5 nautical miles are 9260 m, so "far", a whole degree away, drops out.
it("lists the boats within the distance, the nearest first, and marks a friend before whom one follows", () => {
  const both = boat("both", 0.05);
  const list = nearbyBoatList({ lat: 0, lon: 0 }, 5, {
    public: [boat("b", 0.02), boat("a", 0.02), both, boat("silent", 0.01, { live: false })],
    shared: [boat("both", 0.05, { friend: true }), boat("fleet", 0.03, { flotilla: true })],
    followed: [both, boat("far", 1), boat("a", 0.02)],
  });
  // "a" and "b" are equally far, so the name decides. "both" is in all three lists, and the shared
  // one, taken last, gives the mark.
  expect(list.map(({ id, mark, seenAt }) => [id, mark, seenAt])).toEqual([
    ["silent", null, 7],
    ["a", "following", null],
    ["b", null, null],
    ["fleet", "flotilla", null],
    ["both", "friend", null],
  ]);
  expect(list[0]?.distM).toBeCloseTo(1112, 0);
});
