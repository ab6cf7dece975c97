/*
 * Plays a main process that speaks, falls silent and hangs, on a fake clock, and checks when the
 * pulse ends it.
 */
import { afterEach, expect, test, vi } from "vitest";
import { MainPulse } from "./mainPulse.ts";

afterEach(() => {
  vi.useRealTimers();
});

test("a main process that hangs is ended after a minute, if a watch is set and it ever spoke", () => {
  vi.useFakeTimers();
  let isWatching = false;
  const end = vi.fn();
  const pulse = new MainPulse({ isWatching: () => isWatching, end });
  isWatching = true;
  // Nothing was heard yet, so no look is even scheduled.
  vi.advanceTimersByTime(3_600_000);
  for (let seconds = 0; seconds < 600; seconds += 5) {
    pulse.heard();
    vi.advanceTimersByTime(5000);
  }
  isWatching = false;
  vi.advanceTimersByTime(3_600_000);
  expect(end).not.toHaveBeenCalled();
  pulse.heard();
  isWatching = true;
  // Twelve silent looks, one each 5 seconds, are still allowed; the thirteenth, after 65 seconds,
  // ends the process.
  vi.advanceTimersByTime(60_000);
  expect(end).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  expect(end).toHaveBeenCalledOnce();
});
