/*
 * Checks that outside records are brought into range, and what is then passed on to the crew and
 * the grounding alarm.
 */
import { expect, test } from "vitest";
import { CAPTAIN_SETTING_KEYS, DEFAULT_PARAMS } from "./boatParams.ts";
import { alarmParams, normaliseParams, syncedParams } from "./settingsRecord.ts";

// The second column holds only what differs from the defaults. Infinity is refused, not clamped,
// so `maxRode` stays 75 and not 250. The starboard limit of 6.25 is half the 12.5 m beam of the
// longest hull, 40 m.
test.each([
  [null, {}],
  [[1], {}],
  [
    { draft: 9, loa: 2, waterLevel: -11 },
    { draft: 6, loa: 4, waterLevel: -10 },
  ],
  [{ draft: "x", scope: Number.NaN, maxRode: Number.POSITIVE_INFINITY }, {}],
  [
    { groundAlarmMode: "both", squallAlarm: "always", hazardNotices: false, trueWindFrom: "gps" },
    { groundAlarmMode: "both", squallAlarm: "on", hazardNotices: false, trueWindFrom: "gps" },
  ],
  [{ groundAlarmMode: "sonar", squallAlarm: "storm", hazardNotices: 0, trueWindFrom: 1, unknown: 1 }, {}],
  [
    { gpsAntennaFromBow: 50, gpsAntennaStarboard: -9, gpsAntennaHeight: 99 },
    { gpsAntennaFromBow: 40, gpsAntennaStarboard: -6.25, gpsAntennaHeight: 60 },
  ],
])("%j", (value, differs) => {
  expect(normaliseParams(value)).toEqual({ ...DEFAULT_PARAMS, ...differs });
});

test("only the boat's and the alarm's settings are sent, in their order", () => {
  const sent = syncedParams({ draft: 2, waterLevel: 1 });
  // Comparing arrays checks the order as well; `waterLevel` is dropped, being no captain's
  // setting.
  expect(Object.keys(sent)).toEqual(CAPTAIN_SETTING_KEYS);
  expect(sent.draft).toBe(2);
});

test("the grounding alarm always wants some water under the keel", () => {
  expect([0, 0.4, 2].map((alarmUkc) => alarmParams({ ...DEFAULT_PARAMS, alarmUkc }).alarmUkc)).toEqual([0.5, 0.5, 2]);
});
