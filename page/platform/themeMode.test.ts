/*
 * Checks that the theme catches up with the sun when a position arrives, even if the timer set for
 * the sunset never fired.
 */
import { afterEach, expect, test, vi } from "vitest";
import { ThemeMode } from "./themeMode.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a device that slept through the sunset is dark with its next position", () => {
  const root = { dataset: {}, classList: { toggle: () => {} }, style: { setProperty: () => {} } };
  vi.stubGlobal("document", { documentElement: root, querySelector: () => null, addEventListener: () => {} });
  vi.useFakeTimers({ now: Date.UTC(2026, 5, 1, 12) });
  const theme = new ThemeMode();
  theme.setFix(43, 0);
  expect(theme.theme).toBe("day");
  // Its timers did not run.
  vi.setSystemTime(Date.UTC(2026, 5, 1, 23));
  // The position has not moved, so nothing new is kept; comparing the theme due now with the one
  // shown brings the change.
  theme.setFix(43, 0);
  expect(theme.theme).toBe("night");
});
