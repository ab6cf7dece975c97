/*
 * Checks the arithmetic of stays as half-open spans, where a null end counts as infinity.
 */
import { expect, test } from "vitest";
import { absencesBetween, joinStays, type Stay, withoutStays } from "./stays.ts";

const stays = (...times: readonly (readonly [from: number, until: number | null])[]): readonly Stay[] =>
  times.map(([from, until]) => ({ from, until }));

test("stays that overlap or meet are one, and the others lie apart", () => {
  // Sorted by start, 5 to 7 falls inside 0 to 10, and 10 to 20 meets its end, giving 0 to 20. The
  // open stay from 30 swallows 40 to 50.
  const joined = joinStays(stays([30, null], [0, 10], [5, 7], [10, 20], [40, 50]));
  expect(joined).toEqual(stays([0, 20], [30, null]));
  expect(absencesBetween(joined)).toEqual(stays([20, 30]));
});

test.each([
  [
    "in the middle",
    [10, 20],
    [
      [0, 10],
      [20, null],
    ],
  ],
  ["at the beginning", [0, 10], [[10, null]]],
  ["to the end", [10, null], [[0, 10]]],
  ["of no time", [10, 10], [[0, null]]],
  ["all", [0, null], []],
] as const)("without a time %s the rest is left", (_, other, left) => {
  expect(withoutStays(stays([0, null]), stays(other))).toEqual(stays(...left));
});
