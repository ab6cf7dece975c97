/*
 * Checks how graduate chooses its steps and words its figures, with edges whose pixel places are a
 * plain linear function of the minutes.
 */
import { expect, it } from "vitest";
import { setLang } from "../../../src/i18n/index.ts";
import { graduate } from "./graduation.ts";

it.each([
  ["west of Greenwich", -30 * 60 - 10, -30 * 60 + 10, ["30° 10′", "30° 05′", "30°", "29° 55′", "29° 50′"]],
  [
    "a parallel far up",
    62 * 60 + 0.015,
    62 * 60 + 0.125,
    ["62° 00.02′", "62° 00.04′", "62° 00.06′", "62° 00.08′", "62° 00.10′", "62° 00.12′"],
  ],
  ["over the date line", 170 * 60, 190 * 60, ["170°", "175°", "180°", "175°", "170°"]],
])("the figures %s", (_where, fromMin, toMin, texts) => {
  // West of Greenwich 20 minutes take 800 px, 40 px each: 0.5′ is the first step to reach 12 px
  // for a bar, and 5′ the first to reach 130 px for a figure.
  const lengthPx = 800;
  const placeOf = (minutes: number) => ((minutes - fromMin) / (toMin - fromMin)) * lengthPx;
  const { bars, figures } = graduate({ fromMin, toMin, lengthPx, placeOf });
  expect(figures.map(({ text }) => text)).toEqual(texts);
  // Each figure stands where a bar begins or ends.
  const ends = bars.flat();
  for (const { at } of figures) expect(Math.min(...ends.map((end) => Math.abs(end - at)))).toBeLessThan(0.01);
});

it("runs the same way up an edge, where latitudes fall along it", () => {
  // More minutes mean a smaller pixel here, so the bar from 2780 to 2782 has its ends at 600 and
  // 580 and must come back as 580 to 600.
  const placeOf = (minutes: number) => 10 * (2840 - minutes);
  const { bars } = graduate({ fromMin: 2840, toMin: 2780, lengthPx: 600, placeOf });
  for (const [from, to] of bars) expect(to).toBeGreaterThanOrEqual(from);
});

it("writes parts of a minute with the shown language's decimal mark", () => {
  setLang("de");
  const { figures } = graduate({
    fromMin: 62 * 60,
    toMin: 62 * 60 + 0.05,
    lengthPx: 800,
    placeOf: (min) => 16_000 * (min - 3720),
  });
  // Set back before the assertion, so that a failing one does not leave German to later tests.
  setLang("en");
  expect(figures.map(({ text }) => text)).toContain("62° 00,02′");
});
