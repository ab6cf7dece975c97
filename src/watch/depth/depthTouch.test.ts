/*
 * Checks the countdown arithmetic of a predicted keel touch with fixed numbers: how the seconds
 * run down, which word and urgency they give, when the shown count next drops, and which of two
 * touches leads.
 */
import { describe, expect, test } from "vitest";
import {
  type DepthTouch,
  depthAlarmWord,
  depthTiming,
  firstLeads,
  isAground,
  nextCountChangeMs,
  shownSec,
  urgency,
} from "./depthTouch.ts";

const NEVER = Number.POSITIVE_INFINITY;
const touch = (sec: number, bareSec: number): DepthTouch => ({ sec, bareSec, horizonSec: 10, at: 0, afloat: false });

// A count of 2 s reaches 0 after 2000 ms. For a boat known to float it turns into not a number
// there, so the last of the three grounding checks is false.
test("the count runs down to now, but never for a boat that is known to float", () => {
  expect([0, 1500, 9000].map((ms) => shownSec(2, ms, false))).toEqual([2, 0.5, 0]);
  expect([0, 1500, 2000].map((ms) => shownSec(2, ms, true))).toEqual([2, 0.5, Number.NaN]);
  expect([5, 0, NEVER, Number.NaN].map(depthTiming)).toEqual(["IN", "NOW", "NO_TIME", "NO_TIME"]);
  expect([isAground(2, 2, 2000, false), isAground(2, 2, 1000, true), isAground(2, 2, 2000, true)]).toEqual([
    true,
    true,
    false,
  ]);
});

// 4.0000005 s is later than 4 s, but by less than the millionth of a second within which two
// counts are the same moment.
test("a bare keel that touches no later makes it a grounding", () => {
  expect([4.0000005, 6, NEVER].map((bare) => depthAlarmWord(4, bare))).toEqual(["AGROUND", "SHALLOW", "SHALLOW"]);
});

test.each([
  [10, 10, 0, 0],
  [10, 10, 5000, 0.5],
  [0, 10, 0, 1],
  [NEVER, 10, 0, 0],
  [3, 0, 0, 0],
])("the urgency of a touch in %d s of %d after %d ms", (sec, horizon, elapsed, expected) => {
  expect(urgency(sec, horizon, elapsed)).toBe(expected);
});

// 5.3 s is shown as 6 and drops to 5 after 300 ms; the extra millisecond makes 301.
test.each([
  [5.3, 0, 301],
  [5, 0, 1001],
  [5, 4500, 501],
  [0, 0, -1],
  [NEVER, 0, -1],
])("%d s after %d ms are next shown otherwise in %d ms", (sec, elapsed, expected) => {
  expect(nextCountChangeMs(sec, elapsed)).toBe(expected);
});

describe("of two touches", () => {
  test.each([
    ["a grounding leads shallow water, however late", touch(3, NEVER), touch(9, 9), false],
    ["the sooner leads", touch(3, NEVER), touch(2, NEVER), false],
    ["the first leads a tie", touch(3, NEVER), touch(3, NEVER), true],
    ["any leads none", touch(NEVER, NEVER), touch(8, NEVER), false],
  ])("%s", (_, a, b, expected) => expect(firstLeads(a, b, 0)).toBe(expected));
});
