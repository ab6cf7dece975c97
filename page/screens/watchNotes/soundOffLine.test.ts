/*
 * Runs one minute of the line's one-second checks on a fake clock, with stubs for the few browser
 * globals it needs.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SoundOffLine } from "./soundOffLine.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("window", { addEventListener: () => {} });
  vi.stubGlobal("document", { createElement: () => ({}) });
  vi.stubGlobal("requestAnimationFrame", () => 0);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a page that nobody touches all night asks for its sound once", () => {
  const prime = vi.fn();
  // It never reports being primed, so only the line's own memory can keep `prime` to one call.
  const audio = { running: false, primed: false, resume: () => {}, prime, onStateChange: () => () => {} };
  new SoundOffLine({ audio, needsPageAudio: () => true });
  vi.advanceTimersByTime(60_000);
  expect(prime).toHaveBeenCalledTimes(1);
});
