import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import type { PageSettings } from "../../model/pageSettings.ts";
import { alarmSummary } from "./alarmPage.ts";

// "Off" of a choice is another word than that of an alarm in some languages.
test.each([
  ["off", "Grounding alarm off"],
  ["chart", "Grounding alarm: Chart"],
] as const)("the menu tells a grounding alarm by %s as one text", (groundAlarmMode, words) => {
  expect(alarmSummary({ params: { groundAlarmMode } } as PageSettings)).toBe(words);
});
