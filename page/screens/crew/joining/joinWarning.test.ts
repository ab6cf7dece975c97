/*
 * Checks both limits from either side: without a way to the crew 9 s is silent and 10 s warns,
 * with one 29 s and 30 s. An answer silences even 60 s.
 */
import { expect, test } from "vitest";
import { joinWarning } from "./joinWarning.ts";

test.each([
  [9, false, false, null],
  [10, false, false, "crew.noPath"],
  [29, true, false, null],
  [30, true, false, "crew.scan.codeFailed"],
  [60, true, true, null],
])("after %i s, reachable: %s, answered: %s, it says %s", (waitedS, reachable, answered, words) => {
  expect(joinWarning({ pairing: { answered }, reachable }, waitedS * 1000)).toBe(words);
});
