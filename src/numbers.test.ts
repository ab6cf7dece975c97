/*
 * Pins the edge cases of the number helpers: rounding, even counts, empty lists and input that is
 * no finite number.
 */
import { expect, test } from "vitest";
import { clamp, earliest, isPositiveNumber, median, quantile, round } from "./numbers.ts";

test("the earliest deadline is rounded up, and what is no number is passed over", () => {
  expect(earliest(10.2, undefined, 12, null, Number.NaN)).toBe(11);
  expect(earliest(undefined, Number.POSITIVE_INFINITY, "5")).toBeUndefined();
});

test("the median is the mean of the two middle values, the 0.5 quantile the lower of them", () => {
  const values = [10, 9, 100, 1];
  expect(median(values)).toBe(9.5);
  // Sorted, the list is 1, 9, 10, 100; floor(3 * 0.5) picks index 1.
  expect(quantile(values, 0.5)).toBe(9);
  // Sorting works on a copy, so the caller's order stays.
  expect(values).toEqual([10, 9, 100, 1]);
  expect(median([3, 1, 2])).toBe(2);
  expect(quantile([1, 2, 3, 4, 5], 0.95)).toBe(4);
  expect(quantile([], 0.5)).toBe(0);
});

test("halves round up, also below zero", () => {
  // Math.round takes -12.5 to -12, hence -1.2.
  expect([round(1.25, 1), round(-1.25, 1), round(12.5, 0)]).toEqual([1.3, -1.2, 13]);
});

test("a value that is no number passes a clamp unchanged, and is not positive", () => {
  // NaN fails both comparisons and falls through.
  expect([clamp(-1, 0, 5), clamp(9, 0, 5), clamp(Number.NaN, 0, 5)]).toEqual([0, 5, Number.NaN]);
  expect([0, 1, Number.POSITIVE_INFINITY, "1"].map(isPositiveNumber)).toEqual([false, true, false, false]);
});
