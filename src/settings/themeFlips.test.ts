/*
 * Checks the moments at which the theme flips, with the search starting at noon UTC on a June day.
 */
import { expect, test } from "vitest";
import { themeFlips } from "./themeFlips.ts";

const NOON = Date.UTC(2026, 5, 21, 12);
const hourUtc = (timeMs: number) => new Date(timeMs).getUTCHours();
const MINUTE_MS = 60_000;

test("without a position night falls at 19:00 and ends at 07:00, told within a second", () => {
  const { night, flips } = themeFlips({ mode: "auto", at: null }, NOON, 2, hourUtc);
  expect(night).toBe(false);
  // Flips come up to a second late, so flooring gives whole hours: 19:00 is 7 hours after noon,
  // 07:00 is 19.
  expect(flips.map((timeMs) => Math.floor((timeMs - NOON) / MINUTE_MS / 60))).toEqual([7, 19, 31, 43]);
  for (const timeMs of flips) expect(timeMs % (60 * MINUTE_MS)).toBeLessThanOrEqual(1000);
});

test("a chosen theme never changes, and neither does that under the midnight sun", () => {
  expect(themeFlips({ mode: "night", at: null }, NOON)).toEqual({ night: true, flips: [] });
  expect(themeFlips({ mode: "auto", at: { lat: 75, lon: 20 } }, NOON, 5).flips).toEqual([]);
});

test("at a position it changes with the sun there", () => {
  const { flips } = themeFlips({ mode: "auto", at: { lat: 46.8, lon: -30 } }, NOON, 1);
  expect(flips).toHaveLength(2);
  // At 30° west the sun runs two hours behind UTC, so sunset falls later than 20:30 UTC.
  expect((flips[0] ?? 0) - NOON).toBeGreaterThan(8.5 * 60 * MINUTE_MS);
});
