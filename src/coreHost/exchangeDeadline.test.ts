/*
 * Runs a deadline of 30 s of quiet on a made clock, with bytes every 10 s until a given time.
 */
import { expect, test } from "vitest";
import { MadeClock } from "../../test/made/madeClock.ts";
import { ExchangeDeadline } from "./exchangeDeadline.ts";

test.each([
  ["nothing ever came", 0, 30_000],
  ["the last byte came after a minute", 60_000, 90_000],
  ["bytes come without end", Number.POSITIVE_INFINITY, 600_000],
])("%s", (_, untilMs, lateAtMs) => {
  const clock = new MadeClock();
  const late: number[] = [];
  const deadline = new ExchangeDeadline(clock, 30_000, () => late.push(clock.m));
  const began = clock.m;
  while (late.length === 0) {
    clock.pass(10_000);
    if (clock.m - began <= untilMs) deadline.heard();
  }
  deadline.clear();
  clock.pass(3_600_000);
  // The list holds a single time: the hour after clear adds no second call.
  expect(late).toEqual([began + lateAtMs]);
});
