/*
 * Checks what a `PromiseLru` with room for two keeps and what it drops. Every maker records its
 * key, so the final list also shows that the second request for "a" was answered without making it
 * again.
 */
import { expect, test } from "vitest";
import { PromiseLru } from "./promiseLru.ts";

const nextTask = () => new Promise((resolve) => setTimeout(resolve, 5));

test("a few results are kept, the last used longest; failed ones and those not worth it are not", async () => {
  const made: string[] = [];
  const kept = new PromiseLru<number>(2, (value) => value > 0);
  const get = (key: string, value: number | Error = 1) =>
    kept.get(key, async () => {
      made.push(key);
      if (value instanceof Error) throw value;
      return value;
    });
  await get("a");
  await get("b");
  await get("a");
  await get("c");
  expect(["a", "b", "c"].map((key) => kept.has(key))).toEqual([true, false, true]);
  await expect(get("d", new Error("no"))).rejects.toThrow("no");
  await get("e", 0);
  // Dropping runs in promise callbacks, which are done once a timer fires.
  await nextTask();
  expect([kept.has("d"), kept.has("e"), made]).toEqual([false, false, ["a", "b", "c", "d", "e"]]);
});
