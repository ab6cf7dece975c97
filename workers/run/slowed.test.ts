/*
 * Checks how a factor is read from a worker's name, and how SlowDown stretches work on a made
 * clock.
 */
import { expect, test } from "vitest";
import { SlowDown, slowFactor } from "./slowed.ts";

test.each([
  ["chart;workerSlow=4", 4],
  ["chart;workerSlow=2.5;blocks=test", 2.5],
  ["chart;workerSlow=0.5", 1],
  ["chart;workerSlow=x", 1],
  ["chart", 1],
  [undefined, 1],
])("a worker named %s is slowed by %d", (name, factor) => {
  expect(slowFactor(name)).toBe(factor);
});

test("measured work takes so many times as long, work within it counts once, and short work is saved up", () => {
  let ms = 0;
  // The clock moves on whenever it is looked at, as while a worker is kept busy.
  const slow = new SlowDown(3, () => {
    ms += 0.125;
    return ms;
  });
  const pass = (taken: number) => {
    ms += taken;
  };
  const work = (taken: number) => slow.run(() => slow.run(() => pass(taken)));
  // The clock shows 10.125 ms of work, so 20.25 are owed: 20 are waited at once, 0.25 stay.
  work(10);
  expect(ms).toBeGreaterThanOrEqual(30);
  expect(ms).toBeLessThan(32);
  const before = ms;
  // Owes 2.25 more, 2.5 in all: below the least wait of 4.
  work(1);
  expect(ms - before).toBeLessThan(2);
  // Now 4.75 are owed and 4 are waited.
  work(1);
  expect(ms - before).toBeGreaterThanOrEqual(6);
});
