/*
 * Checks which numbers a window takes, refuses or calls copies, by worked cases and against a
 * plain set.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { ReplayWindow } from "./replayWindow.ts";

test("each number is taken once, in any order within the window", () => {
  const window = new ReplayWindow({});
  const take = (seq: number) => window.take("ada", seq);
  expect([4995, 4990, 5000].map(take)).toEqual(["new", "new", "new"]);
  // With 5000 the highest, 3976 is 1024 behind and too old, 3977 just within. Repeats are copies
  // from 4993 on, so 4995 is one and 4990 is old.
  expect([3976, 3977, 3977, 4995, 4990, 4994, 5000].map(take)).toEqual([
    ...["old", "new", "old", "copy", "old"],
    ...["new", "copy"],
  ]);
  expect(window.take("ben", 1)).toBe("new");
  expect(window.highWaters).toEqual({ ada: 5000, ben: 1 });
});

test("all that was taken before a restart counts as taken", () => {
  const window = new ReplayWindow({ ada: 100 });
  // Nothing up to the stored 100 is new, whether it had come or not; 92 is 8 behind and no longer
  // a copy.
  expect([92, 93, 100, 101, 99].map((seq) => window.take("ada", seq))).toEqual(["old", "copy", "copy", "new", "copy"]);
});

test("agrees with a list of all numbers", () => {
  const random = new SeededRandom(2);
  const window = new ReplayWindow({});
  const taken = new Set<number>();
  const wrong: number[] = [];
  let high = 0;
  for (let i = 0; i < 20_000; i += 1) {
    // Reaches further back than the window's 1024, so numbers are refused for age as well as for
    // repetition.
    const seq = Math.max(1, Math.floor(i / 2) - random.whole(0, 1200));
    const isNew = seq > high - 1024 && !taken.has(seq);
    if ((window.take("ada", seq) === "new") !== isNew) wrong.push(seq);
    taken.add(seq);
    high = Math.max(high, seq);
  }
  expect(wrong).toEqual([]);
});

test("the numbers of 64 devices are kept, from the oldest on they are forgotten", () => {
  const window = new ReplayWindow({});
  for (let device = 0; device < 65; device += 1) window.take(`d${device}`, 5);
  expect(Object.keys(window.highWaters)).toHaveLength(64);
  expect(window.highWaters).not.toHaveProperty("d0");
});
