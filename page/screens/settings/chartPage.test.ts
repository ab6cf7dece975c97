import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { DEFAULT_PREFS, type PagePrefs } from "../../../src/settings/pagePrefs.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { chartPage } from "./chartPage.ts";
import type { SettingSliders } from "./settingRows.ts";

test("in the standard look depth lines follow the slider with and without official charts in view", () => {
  const settings = {
    prefs: { ...DEFAULT_PREFS, chartLook: "standard" } as PagePrefs,
    setPrefs: (change: Partial<PagePrefs>) => Object.assign(settings.prefs, change),
  };
  const set = new Map<string, (value: number) => void>();
  const sliders = { row: (row: { key: string; set: (value: number) => void }) => set.set(row.key, row.set) };
  chartPage(settings as unknown as PageSettings, sliders as unknown as SettingSliders);
  set.get("contourInterval")?.(20);
  const { contourInterval, standardCharted } = settings.prefs;
  expect([contourInterval, standardCharted.interval]).toEqual([20, 20]);
});
