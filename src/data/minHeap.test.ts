/*
 * Pushes 5000 seeded keys and pops them all. That is more than the first room holds, so growth is
 * covered, and keys from so small a range must repeat.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { ascending } from "../numbers.ts";
import { MinHeap } from "./minHeap.ts";

test("pairs come out by their keys, however many there are", () => {
  const random = new SeededRandom(1);
  const keys = Array.from({ length: 5000 }, () => random.whole(0, 900));
  const heap = new MinHeap();
  for (const key of keys) heap.push(key, key * 2);
  const popped = keys.map(() => heap.pop());
  expect(popped.map(([key]) => key)).toEqual([...ascending(keys)]);
  expect(popped.every(([key, value]) => value === key * 2)).toBe(true);
  expect(heap.length).toBe(0);
});
