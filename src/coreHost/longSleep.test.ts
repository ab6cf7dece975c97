/*
 * Moves three clocks by hand through a row of steps and asks one LongSleep after each. The rows
 * build on each other, since every answer counts from the call before.
 */
import { expect, test } from "vitest";
import { LongSleep } from "./longSleep.ts";

const HOURS = 4 * 3_600_000;

test("a sleep of hours is told once, when it is over; a short one and a clock that is set never", () => {
  let [t, m, up] = [1e12, 5000, 90_000];
  const sleep = new LongSleep({ now: () => t, mono: () => m, uptimeMs: () => up });
  const steps: [name: string, wallMs: number, monoMs: number, uptimeMs: number, isOver: boolean][] = [
    ["a step", 5000, 5000, 5000, false],
    ["a nap", 90_000, 5000, 90_000, false],
    ["a clock set ahead", HOURS, 5000, 5000, false],
    ["a night", HOURS, 5000, HOURS, true],
    ["the step after it", 5000, 5000, 5000, false],
    ["a night on a system whose monotonic clock goes on", HOURS, HOURS, HOURS, true],
    ["the step after that", 5000, 5000, 5000, false],
  ];
  for (const [name, wallMs, monoMs, uptimeMs, isOver] of steps) {
    // The nap leaves 85_000 ms in the uptime's lead, still under the limit of 120_000 when the
    // clock is set ahead.
    [t, m, up] = [t + wallMs, m + monoMs, up + uptimeMs];
    expect([name, sleep.isOver()]).toEqual([name, isOver]);
  }
});
