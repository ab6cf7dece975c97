/*
 * Checks how stored theme values are read, how day or night is resolved from them, and the sun
 * times underneath.
 */
import { expect, test } from "vitest";
import { sunTimes } from "../time/daylight.ts";
import { parseThemeRecord, resolveTheme } from "./themeRecord.ts";

// One bad coordinate, out of range or not a number, drops the whole position but leaves a valid
// mode standing.
test.each([
  [undefined, { mode: "auto", at: null }],
  [
    { mode: "dusk", at: { lat: 91, lon: 0 } },
    { mode: "auto", at: null },
  ],
  [
    { mode: "night", at: { lat: 50, lon: "1" } },
    { mode: "night", at: null },
  ],
  [
    { mode: "day", at: { lat: 50, lon: -4, extra: 1 } },
    { mode: "day", at: { lat: 50, lon: -4 } },
  ],
])("%j parses as %j", (value, record) => {
  expect(parseThemeRecord(value)).toEqual(record);
});

test("without a position the local hour decides, with one the sun does", () => {
  const noon = Date.UTC(2026, 11, 25, 12);
  expect([6, 7, 18, 19].map((hour) => resolveTheme("auto", noon, null, hour))).toEqual([
    "night",
    "day",
    "day",
    "night",
  ]);
  // At 80° north the December sun stays down, so local hour 12 is overruled.
  expect(resolveTheme("auto", noon, { lat: 80, lon: 0 }, 12)).toBe("night");
  expect(resolveTheme("auto", Date.UTC(2026, 5, 25, 0), { lat: 80, lon: 0 }, 0)).toBe("day");
});

test("the sun over Greenwich, and the solar day far east of it", () => {
  const sun = sunTimes(Date.UTC(2026, 2, 20, 12), 51.48, 0);
  if (typeof sun === "string") throw new Error(sun);
  // Published for that day: 06:03 and 18:14 UTC.
  expect(Math.abs(sun.rise - Date.UTC(2026, 2, 20, 6, 3))).toBeLessThan(180_000);
  expect(Math.abs(sun.set - Date.UTC(2026, 2, 20, 18, 14))).toBeLessThan(180_000);
  // Solar noon at 170° east is near 00:40 UTC, so 23:00 UTC belongs to the next solar day, whose
  // sunrise is around 18:45 UTC.
  const east = sunTimes(Date.UTC(2026, 2, 20, 23), -18, 170);
  expect(typeof east !== "string" && east.rise > Date.UTC(2026, 2, 20, 12)).toBe(true);
});
