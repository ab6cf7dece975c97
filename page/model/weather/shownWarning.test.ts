/*
 * Plays the watch's events into a ShownWarning and reads back its warning, its status and what it
 * told its host. Timers are faked, so a warning whose end never comes can be carried past its
 * limit without waiting.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { WATCH_WEATHER_THRESHOLDS } from "../../../src/watch/weather/thresholds.ts";
import { ShownWarning } from "./shownWarning.ts";

const log = vi.fn();
const switchedOff = vi.fn();
let weather: ShownWarning;
const hear = (event: string, reason = "") => weather.hear({ kind: `native-${event}`, reason });

beforeEach(() => {
  vi.useFakeTimers();
  log.mockClear();
  weather = new ShownWarning({ changed: () => {}, log, switchedOff });
  // Vitest runs a function returned from beforeEach after the test, which brings the real clock
  // back.
  return () => vi.useRealTimers();
});

test("a warning shows its words until it ends", () => {
  hear("weather-warning", "warning audible: Squall in 20 min | cell 7 at 3 km");
  expect(weather.warning).toBe("Squall in 20 min");
  hear("weather-held", "warning held: Squall in 10 min");
  hear("weather-status", "Storm 12 km west");
  expect([weather.warning, weather.status]).toEqual(["Squall in 20 min", "Storm 12 km west"]);
  hear("weather-off", "disabled");
  expect(weather.warning).toBeNull();
  expect(switchedOff).toHaveBeenCalledOnce();
  // Nothing follows the colon, so the words are null; null after null is no change and logs
  // nothing.
  hear("weather-warning", "warning audible: ");
  expect(log.mock.calls).toEqual([["alarm-sounded"], ["alarm-stood-down"]]);
});

test("one whose end is lost goes by itself", () => {
  hear("weather-warning", "warning audible: Squall");
  // One second short of the limit, which is burstMs plus 10 s; the next step ends one second past
  // it.
  vi.advanceTimersByTime(WATCH_WEATHER_THRESHOLDS.burstMs + 9000);
  expect(weather.warning).toBe("Squall");
  vi.advanceTimersByTime(2000);
  expect(weather.warning).toBeNull();
});
