/*
 * Checks the numbers and colours that painters get from camera and style. Contour levels and land
 * shades are tested directly, while depth bands, line widths, reach and alphas are read from the
 * finished record. The reach and width tests run over several pixel ratios and zooms, because
 * limits and rounding take hold at different ones.
 */
import { expect, test } from "vitest";
import { madeCamera, madeStyle } from "../../../test/made/madeFrame.ts";
import { MAX_LEVELS } from "../field/sharedNumbers.ts";
import { MARGIN } from "../frame/frameGeometry.ts";
import { groundFills } from "../paint/groundFill.ts";
import type { ChartCover } from "./chartStyle.ts";
import { contourLevels } from "./contourLevels.ts";
import { frameMargin, paintRecord } from "./paintRecord.ts";
import { landDay, landShadeOf } from "./palettes.ts";

// 1.524 m is five whole feet, so levels are counted in feet and rounded to centimetres last: 30 ft
// gives 914, a major line. 2 m is no whole number of feet and stays metric; its first major line,
// at 1000, lies beyond the limit.
test.each([
  ["every 5 m", { intervalM: 5, maxM: 20 }, false, [500, 1000, 1500, 2000], [1000, 2000]],
  ["every 5 ft", { intervalM: 1.524, maxM: 9.2 }, true, [152, 305, 457, 610, 762, 914], [914]],
  ["metres, though depths are in feet", { intervalM: 2, maxM: 5 }, true, [200, 400], []],
  ["none", undefined, false, [], []],
  ["none without an interval", { intervalM: 0 }, false, [], []],
])("contours: %s", (_, settings, feet, expected, major) => {
  const levels = contourLevels(settings, feet);
  expect(levels.map(({ cm }) => cm)).toEqual(expected);
  expect(levels.filter((level) => level.major).map(({ cm }) => cm)).toEqual(major);
});

// At zoom 10 lines must stand 5 * 2 ** 2 = 20 m apart, so of 1 m lines each twentieth is drawn.
// The shallowest comes first, then the step is cut to land on 2000, not 2100.
test.each([
  [12, 5, [500, 1000, 1500, 2000, 2500, 3000]],
  [11, 5, [500, 1000, 2000, 3000]],
  [10, 5, [500, 2500]],
  [9, 5, [500]],
  [10, 20, [2000]],
  [11, 1, [100, 1000, 2000, 3000]],
  [10, 1, [100, 2000]],
  [9.5, 1, [100]],
  [9, 2, [200]],
  [13, 1, [100, 500, 1000, 1500, 2000, 2500, 3000]],
  [15, 1, Array.from({ length: 30 }, (_, i) => 100 * (i + 1))],
])("lines do not drown a reef: at zoom %d, each %d m", (zoom, intervalM, expected) => {
  expect(contourLevels({ intervalM, maxM: 30 }, false, zoom).map(({ cm }) => cm)).toEqual(expected);
});

// With neither a greatest depth nor a zoom, only the cap on levels ends the loop.
test("contours without an end are as many as the painters take", () => {
  expect(contourLevels({ intervalM: 1 }, false)).toHaveLength(MAX_LEVELS);
});

test("a draft deeper than shallow water leaves no band between them", () => {
  expect(paintRecord(madeCamera(), madeStyle({ draftM: 3, shallowM: 2.5 }))).toMatchObject({ vs: 250, shallow: 250 });
});

test.each<[ChartCover, number[], boolean]>([
  ["chart", [255, 255, 255, 255, 255, 255, 0], true],
  ["land", [0, 255, 255, 255, 255, 255, 0], true],
  ["all", [0, 0, 0, 0, 0, 0, 0], false],
])("imagery shows through: cover %s", (cover, alphas, isRuled) => {
  const paint = paintRecord(madeCamera(), madeStyle({ cover }));
  expect(groundFills(paint).map(([, , , alpha]) => alpha)).toEqual(alphas);
  expect(paint.rule[3] > 0).toBe(isRuled);
});

test("no line reaches beyond the margin that frames are given", () => {
  for (const dpr of [0.8, 1, 2, 3, 4, 6]) {
    for (const cover of ["chart", "all"] as const) {
      // Widths grow between zooms 12 and 17, so these two take both ends.
      for (const zoom of [8, 20]) {
        const { isoR, seamR, hw8, casing8 } = paintRecord(madeCamera({ dpr, zoom }), madeStyle({ cover }));
        expect(Math.max(isoR, seamR)).toBeLessThanOrEqual(MARGIN);
        // The 128 is half a pixel, in the same 1/256 units as the widths.
        expect(isoR * 256).toBeGreaterThanOrEqual(Math.max(...hw8) + casing8 + 128);
      }
    }
    const engraved = madeStyle({ engraved: true, lines: { intervalM: 5 } });
    const { eng, lines, seamR } = paintRecord(madeCamera({ dpr }), engraved);
    // The ring's radius stops at 10 pixels, which with 2 more gives 12, the least margin of an
    // engraved frame.
    expect(Math.max(...(eng?.ring ?? []).map(Math.abs)) + 2).toBeLessThanOrEqual(frameMargin(engraved));
    expect([lines, seamR]).toEqual([[], 0]);
  }
});

test.each([1, 2, 3])("the coast leads before the depth lines at %i pixels to one, by day and at night", (dpr) => {
  for (const night of [false, true]) {
    const { eng } = paintRecord(madeCamera({ dpr }), madeStyle({ engraved: true, night }));
    const [coast = 0, ...hairs] = eng?.hw8 ?? [];
    // Tightest at ratio 1, where the coast is 192 and the hairs are held at their floor of 96.
    expect(coast).toBeGreaterThanOrEqual(2 * Math.max(...hairs));
    expect(eng?.inkCoast[3]).toBeGreaterThanOrEqual(eng?.inkMajor[3] ?? 256);
  }
  for (const zoom of [8, 14, 17]) {
    const { hw8 } = paintRecord(madeCamera({ dpr, zoom }), madeStyle());
    // Major lines are two thirds of the coast, a ratio of 1.5; 1.4 leaves room for rounding.
    expect(hw8[0]).toBeGreaterThan(1.4 * hw8[1]);
  }
});

test("land is shaded as the user likes it, by day", () => {
  // A missing or unusable shade becomes 40; others are limited to 0 to 100 and rounded.
  expect([undefined, Number.NaN, 250, -3, 60.4].map(landShadeOf)).toEqual([40, 40, 100, 0, 60]);
  expect([0, 40, 100].map(landDay)).toEqual([
    [231, 214, 175],
    [226, 204, 156],
    [219, 190, 128],
  ]);
  // The record counts an absent shade as 0, not 40, and ignores it at night.
  const land = (night: boolean) => paintRecord(madeCamera(), madeStyle({ engraved: true, night })).eng?.land;
  expect([land(false), land(true)]).toEqual([
    [231, 214, 175],
    [52, 47, 39],
  ]);
});
