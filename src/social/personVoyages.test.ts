/*
 * Checks that voyages are parsed row by row, so that one bad row costs only itself, while a null
 * answer makes the whole result null.
 */
import { expect, test } from "vitest";
import { parsePersonVoyages } from "./personVoyages.ts";

test("the boat that somebody is aboard stands first, then the one left last; what makes no sense is left out", () => {
  const boat = (vessel: string, from_ms: number, to_ms: number | null) => ({ vessel, name: null, from_ms, to_ms });
  const boats = [boat("old", 1, 5), boat("now", 3, null), boat("newer", 2, 9), { vessel: "no times" }];
  const trip = { id: "t", vessel: "old", start_ms: 1, end_ms: 5, sketch: [[1, 2], [3, 4, 1], ["x"]] };
  const answer = { trips: [trip, { id: "t2" }], boats: { old: "Old", newer: 7 } };
  const read = parsePersonVoyages(boats, answer, 10);
  expect(read?.boats.map(({ vessel }) => vessel)).toEqual(["now", "newer", "old"]);
  // The 1 in third place opens a second stretch at [3, 4], and ["x"] is dropped because it is no
  // point.
  expect(read?.trips.map(({ id, sketch }) => [id, sketch])).toEqual([["t", [[[1, 2]], [[3, 4, 1]]]]]);
  // The name 7 is no text, so "newer" gets no entry.
  expect([...(read?.names ?? [])]).toEqual([["old", "Old"]]);
  expect(parsePersonVoyages([], {}, 10)?.trips).toEqual([]);
  expect([parsePersonVoyages(null, answer, 10), parsePersonVoyages(boats, null, 10)]).toEqual([null, null]);
});
