import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { DEFAULT_PREFS, type PagePrefs } from "../../../src/settings/pagePrefs.ts";
import { shallowWaterM } from "../../../src/settings/shallowWater.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { chartPage } from "./chartPage.ts";
import type { SettingSliders } from "./settingRows.ts";

test("in the standard look depth lines follow the slider with and without official charts in view", () => {
  const settings = {
    params: DEFAULT_PARAMS,
    prefs: { ...DEFAULT_PREFS, chartLook: "standard" } as PagePrefs,
    // Merges into the same object that the page reads, so a later setter sees what an earlier one
    // wrote.
    setPrefs: (change: Partial<PagePrefs>) => Object.assign(settings.prefs, change),
  };
  // Collects the setter of each slider under its key, in place of drawing a row.
  const set = new Map<string, (value: number) => void>();
  const sliders = { row: (row: { key: string; set: (value: number) => void }) => set.set(row.key, row.set) };
  chartPage(settings as unknown as PageSettings, sliders as unknown as SettingSliders);
  set.get("contourInterval")?.(20);
  // Comes after the interval on purpose: the 20 set before must survive in the record that this
  // call writes.
  set.get("deepest")?.(50);
  const { contourInterval, contourMaxDepth, standardCharted } = settings.prefs;
  expect([contourInterval, contourMaxDepth, standardCharted]).toEqual([
    20,
    50,
    { on: true, interval: 20, deepest: 50 },
  ]);
});

// A draft of 1.8 m gives 5 m and one of 5.5 m gives 7.5 m. A depth chosen by the user wins, even
// where it is less than the draft.
test.each([
  ["a keel of 1.8 m", { draft: 1.8 }, {}, 5],
  ["a deep one", { draft: 5.5 }, {}, 7.5],
  ["the user's choice", { draft: 5.5 }, { shallowDepth: 3 }, 3],
])("shallow water for %s", (_, boat, prefs, metres) => {
  expect(shallowWaterM({ ...DEFAULT_PARAMS, ...boat }, prefs)).toBeCloseTo(metres);
});
