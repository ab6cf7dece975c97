/*
 * Runs the keeping and finding of verdicts on a map in memory, passed in for the device's own
 * texts.
 */
import { expect, test } from "vitest";
import { keepVerdict, verdictOf } from "./selfTestVerdict.ts";

test("a verdict holds for its own device and build; the last few are remembered", () => {
  const stored = new Map<string, string>();
  const texts = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  };
  keepVerdict("a", "failed", texts);
  keepVerdict("b", "failed", texts);
  keepVerdict("a", "passed", texts);
  expect(["a", "b", "c"].map((key) => verdictOf(key, texts))).toEqual(["passed", "failed", null]);
  // Keeping "a" again put it before "b", so the fifth key pushes out "b".
  for (const key of ["c", "d", "e"]) keepVerdict(key, "passed", texts);
  expect(["a", "b"].map((key) => verdictOf(key, texts))).toEqual(["passed", null]);
  // Broken JSON, a number and a list of unusable rows must each read as no verdict.
  for (const broken of ["{", "7", '[["a", "maybe"], null]']) {
    for (const key of stored.keys()) stored.set(key, broken);
    expect(verdictOf("a", texts)).toBe(null);
  }
});
