/*
 * Checks that two lengths read differently in the chosen unit: 2 m and 2.1336 m in feet are 6.6 ft
 * and 7 ft, while 2.1336 m and 2.1 m need a second decimal. The unit is shared by the whole
 * module, so it is set back to metres after each case.
 */
import { afterEach, expect, test } from "vitest";
import { setUnits } from "../../../../src/units.ts";
import { settingTexts } from "./captainSettingsDialog.ts";

afterEach(() => setUnits({ length: "m" }));

test.each([
  ["ft", 2, 2.1336, ["6.6 ft", "7 ft"]],
  ["m", 2, 2.1, ["2 m", "2.1 m"]],
  ["m", 2.1336, 2.1, ["2.13 m", "2.10 m"]],
] as const)("in %s a draft of %s m and one of %s m read %j", (length, captain, mine, texts) => {
  setUnits({ length });
  expect(settingTexts("draft", { captain: { draft: captain }, mine: { draft: mine } })).toEqual(texts);
});
