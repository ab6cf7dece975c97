/*
 * Checks the order that decides between shared writes: first the stamps, then the cells and seen
 * entries that are compared by them. Stamps must move forward even when the wall clock lags, and a
 * choice between two cells must be the same from either side. The helper below makes stamps from a
 * wall time, a counter and a writer.
 */
import { expect, test } from "vitest";
import { cell, mergeSeenEntry, newerCell } from "./cell.ts";
import { compareHlc, type Hlc, isHlc, observeHlc, tickHlc } from "./hlc.ts";

const at = (wall: number, logical = 0, actor = "a"): Hlc => ({ wall, logical, actor });

// At 9 the clock lags behind the stamp, and 10.9 counts as 10, so both times only the counter
// moves. At 12.5 the wall part becomes 12 and the counter starts again at 0.
test("a write made here lies after the last, whatever the wall clock says", () => {
  expect(tickHlc(at(10, 3), 9)).toEqual(at(10, 4));
  expect(tickHlc(at(10, 3), 10.9)).toEqual(at(10, 4));
  expect(tickHlc(at(10, 3), 12.5)).toEqual(at(12));
});

test("a counter at its end goes over into the next millisecond, so that there is always a next stamp", () => {
  const last = at(10, 2 ** 52);
  expect(isHlc(last)).toBe(true);
  expect(tickHlc(last, 9)).toEqual(at(11));
  expect(observeHlc(at(3), last, 9)).toEqual(at(11));
});

// The columns are the local stamp, the one seen, the wall clock and the next stamp. The highest
// wall time wins and the counter goes one past the highest counter at that time: 3 and 7 at wall
// 10 give 8. The local writer stays in the result.
test.each([
  ["one clock for all", at(10, 3), at(10, 7, "b"), 10, at(10, 8)],
  ["the other ahead", at(10, 3), at(20, 7, "b"), 15, at(20, 8)],
  ["this one ahead", at(20, 3), at(10, 7, "b"), 15, at(20, 4)],
  ["the wall clock ahead", at(10, 3), at(12, 7, "b"), 15, at(15)],
])("a stamp that was seen lies before the next: %s", (_, local, remote, t, next) => {
  expect(observeHlc(local, remote, t)).toEqual(next);
});

// A counter or wall time of 2 ** 53 - 1 is still a safe integer, but is refused because nothing
// could be counted on from it.
test("a stamp after which there would soon be none is none", () => {
  const stamps = [at(5, 7), at(5, 2 ** 53 - 1), at(2 ** 53 - 1), at(-1), at(1.5), {}];
  expect(stamps.filter(isHlc)).toEqual([at(5, 7)]);
});

// The cells stand from oldest to newest, so each must beat all before it. The third wins by its
// writer although its value sorts before "y": the value counts only when stamp and writer are
// equal.
test("the later write wins; equal stamps go by writer, then by value, from either side", () => {
  const cells = [
    cell("x", at(1)),
    cell("y", at(1)),
    cell("a", at(1), "b"),
    cell("a", at(1, 1)),
    cell("a", at(2, 0, "")),
  ];
  for (const [i, older] of cells.entries()) {
    for (const newer of cells.slice(i + 1)) {
      expect(newerCell(older, newer)).toBe(newer);
      expect(newerCell(newer, older)).toBe(newer);
    }
  }
  expect(compareHlc(at(5, 0, "b"), at(5, 0, "a"))).toBeGreaterThan(0);
});

// `first` has the later stamp, 9 against 1, and still loses, because the number is compared first.
test("of two changes of one writer the higher number counts, then the later stamp", () => {
  const [first, second, again] = [
    { seq: 1, at: at(9) },
    { seq: 2, at: at(1) },
    { seq: 2, at: at(3) },
  ];
  expect(mergeSeenEntry(first, second)).toBe(second);
  expect(mergeSeenEntry(again, second)).toBe(again);
  expect(mergeSeenEntry(undefined, first)).toBe(first);
});
