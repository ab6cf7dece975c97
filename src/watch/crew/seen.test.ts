/*
 * Pins down eviction order at capacity 2: repeating "a" returns false without refreshing its
 * place, so "c" pushes out "a", not "b".
 */
import { expect, it } from "vitest";
import { Seen } from "./seen.ts";

it("forgets the key that was met first, though it was met again", () => {
  const seen = new Seen(2);
  expect(["a", "b", "a", "c"].map((key) => seen.fresh(key))).toEqual([true, true, false, true]);
  expect(["a", "b", "c"].map((key) => seen.has(key))).toEqual([false, true, true]);
  seen.clear();
  expect([seen.has("c"), seen.fresh("c")]).toEqual([false, true]);
});
