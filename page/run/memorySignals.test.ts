/*
 * Checks who notices that memory can be given back: failure messages, with times handed in, and a
 * page out of sight, with fake timers.
 */
import { expect, test, vi } from "vitest";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { noteFailure, onCollectGarbage, watchSight } from "./memorySignals.ts";

test("failures for want of memory empty the caches, once for all that come together", () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const emptied = vi.fn();
  whenMemoryShort(emptied);
  // Answers the count of all calls so far, not just this one's.
  const after = (message: string, nowMs: number) => {
    noteFailure(message, nowMs);
    return emptied.mock.calls.length;
  };
  expect(after("Failed to fetch", 0)).toBe(0);
  expect(after("Array buffer allocation failed", 1000)).toBe(1);
  // 2000 is only 1000 ms after the last telling, under the 30 000 that must pass; 40 000 is 39 000
  // after it.
  expect(after("Out of memory", 2000)).toBe(1);
  expect(after("Out of memory", 40_000)).toBe(2);
});

test("a page tidies up once it is out of sight for a while", () => {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { hidden: false });
  const tidied = vi.fn();
  onCollectGarbage(tidied);
  watchSight(page as unknown as Document);
  const show = (isShown: boolean, ms: number) => {
    page.hidden = !isShown;
    page.dispatchEvent(new Event("visibilitychange"));
    vi.advanceTimersByTime(ms);
    return tidied.mock.calls.length;
  };
  // 50 000 ms stays under the 60 000 needed, and showing the page clears that timer; 70 000 goes
  // past it.
  expect([show(false, 50_000), show(true, 100_000), show(false, 70_000)]).toEqual([0, 0, 1]);
  vi.useRealTimers();
});
