/*
 * Checks the ages that come out when the least of the recent lags is taken for the error of the
 * sender's clock. Each stream has one message a second and is run in order through a fresh
 * LeastLag, whose answer is taken off the message's own lag.
 */
import { expect, test } from "vitest";
import { LeastLag } from "./leastLag.ts";

/** The age that each message is given on its receipt. A message is when it was sent, on its sender's clock, and received. */
function agesMs(messages: readonly (readonly [sentMs: number, receivedMs: number])[]): number[] {
  const lag = new LeastLag();
  return messages.map(([sent, received]) => received - sent - lag.note(received - sent, received));
}

const everySecond = (count: number, lagOf: (s: number) => number, from = 0) =>
  Array.from({ length: count }, (_, i) => [(from + i) * 1000, (from + i) * 1000 + lagOf(i)] as const);

test.each([0, -90_000, 7000])("a clock that is %d ms off counts from the first message on", (errorMs) => {
  const ages = agesMs(everySecond(40, (s) => errorMs + (s % 3) * 100));
  expect(ages.slice(0, 4)).toEqual([0, 100, 200, 0]);
});

test("what waited on a link that stalls keeps its age", () => {
  // The messages of ten seconds come at once.
  const ages = agesMs(everySecond(60, (s) => (s >= 30 && s < 40 ? (39 - s) * 1000 : 0)));
  expect(ages.slice(30, 41)).toEqual([9000, 8000, 7000, 6000, 5000, 4000, 3000, 2000, 1000, 0, 0]);
});

test("a sender whose clock is set back is late for less than a position lasts", () => {
  // The lag leaps from -17 750 to 250 ms as the stamp falls back by 17 s. The late row that begins
  // at second 40 is 3000 ms old at second 43, and its least lag then becomes the new base.
  const clockMs = (s: number) => (s < 40 ? 18_000 : 0);
  const ages = agesMs(Array.from({ length: 60 }, (_, s) => [s * 1000 + clockMs(s), s * 1000 + 250] as const));
  expect(ages.slice(38, 45)).toEqual([0, 0, 18_000, 18_000, 18_000, 0, 0]);
});

test.each([
  ["at once", (s: number) => (s < 30 ? 0 : 10_000)],
  ["bit by bit", (s: number) => Math.min(Math.max(0, (s - 30) * 500), 10_000)],
])("on a link that becomes ten seconds slow %s no position is given out for a new one", (_, lagOf) => {
  // Even at second 59 the 32 kept lags reach back to second 28, before the link slowed, so the
  // least is still 0.
  expect(agesMs(everySecond(60, lagOf)).slice(52)).toEqual(Array.from({ length: 8 }, () => 10_000));
});

test("a clock that goes too fast is followed", () => {
  // The oldest of 32 kept lags is 31 messages back, so the age settles at 31 * 10 = 310 ms.
  const ages = agesMs(everySecond(2000, (s) => s * 10));
  expect(Math.max(...ages)).toBeLessThan(400);
});
