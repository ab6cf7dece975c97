/*
 * Fake timers step through the wait to show that an answer ends it before `goOn` is called, and
 * that a wait without an answer ends after half a second.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { TideState } from "../../../src/tide/tideModel.ts";
import { TidePatience } from "./tidePatience.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const PENDING: TideState = { state: "unknown", why: "pending" };

it("the chart waits half a second for its tide, and again wherever the next one has to be read", () => {
  const goOn = vi.fn();
  const patience = new TidePatience(goOn);
  for (const tide of [{ state: "none" }, { state: "unknown", why: "failed" }] as const) {
    expect(patience.waitsFor(PENDING)).toBe(true);
    vi.advanceTimersByTime(400);
    expect([patience.waitsFor(PENDING), patience.waitsFor(tide)]).toEqual([true, false]);
    // Longer than the patience: a timer that the answer had not cleared would fire here and call
    // `goOn`.
    vi.advanceTimersByTime(1000);
  }
  expect(goOn).not.toHaveBeenCalled();
  patience.waitsFor(PENDING);
  vi.advanceTimersByTime(500);
  expect(goOn).toHaveBeenCalledTimes(1);
  expect(patience.waitsFor(PENDING)).toBe(false);
});
