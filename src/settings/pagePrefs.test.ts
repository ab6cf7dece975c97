/*
 * Feeds stored records through `readPrefs` and compares the whole result, so a field that changes
 * unasked fails too. One record is also written back with `keepPrefs` and read again, to show what
 * survives a save.
 */
import { expect, test } from "vitest";
import { DEFAULT_NMEA, normaliseNmeaSettings } from "../nmea/connectionSettings.ts";
import { DEFAULT_PARAMS } from "./boatParams.ts";
import { DEFAULT_PREFS, keepPrefs, readPrefs } from "./pagePrefs.ts";

const read = (record: object) => readPrefs(JSON.stringify(record));

// Null is a store without the record; `[]` and `7` are valid JSON but no records.
test.each([null, "{", "[]", "7"])("what is stored as %s reads as the defaults", (text) => {
  const { prefs, vessel1, deviceWind } = readPrefs(text);
  expect(prefs).toEqual(DEFAULT_PREFS);
  expect(vessel1).toMatchObject({ settings: { loa: null, maxRode: DEFAULT_PARAMS.maxRode }, nmea: DEFAULT_NMEA });
  expect(deviceWind).toBeNull();
});

// Numbers out of range are clamped, other types take the default. Hidden kinds come out in the
// order of `PLACE_KINDS`, without unknown ones. `draft` vanishes from `params` because it belongs
// to the vessel, while `scope` 99 stops at 10.
test.each([
  [{ basemap: "satellite" }, { basemap: "none" }],
  [
    { basemap: "all", chartLook: "modern" },
    { basemap: "all", chartLook: "traditional" },
  ],
  [{ landShade: 47.6 }, { landShade: 48 }],
  [{ landShade: 250 }, { landShade: 100 }],
  [{ landShade: "dark" }, { landShade: 40 }],
  [{ alarmVolume: 0 }, { alarmVolume: 0.2 }],
  [{ placeKindsHidden: ["caution", "castle", "harbour"] }, { placeKindsHidden: ["harbour", "caution"] }],
  [{ fromBow: { drop: -1, set: "2" } }, { fromBow: { drop: 0, set: null } }],
  [{ layers: { ais: false, __proto__x: true } }, { layers: { ...DEFAULT_PREFS.layers, ais: false } }],
  [{ units: { length: "ft", speed: "c" } }, { units: { length: "ft", distance: "nm", speed: "kn", avg: "live" } }],
  [{ params: { draft: 2, scope: 99 } }, { params: { ...DEFAULT_PREFS.params, scope: 10 } }],
])("%j reads as %j", (stored, expected) => {
  // The spread is shallow, so an expected `layers`, `units` or `params` has to be written out
  // whole.
  expect(read(stored).prefs).toEqual({ ...DEFAULT_PREFS, ...expected });
});

test("an older record's vessel is handed over, and is gone once the record is written anew", () => {
  const old = { params: { draft: 2.4 }, nmea: { enabled: 1, host: "boat" }, trueWindFrom: "gps", encOnly: true };
  const { prefs, vessel1, deviceWind } = read(old);
  expect(vessel1.settings).toMatchObject({ draft: 2.4, trueWindFrom: "gps" });
  expect(vessel1.nmea).toEqual({ ...DEFAULT_NMEA, enabled: true, host: "boat" });
  // True only for "gps"; a record without `trueWindFrom` gives null, as after the rewrite below.
  expect(deviceWind).toBe(true);
  let kept = "";
  keepPrefs({ getItem: () => kept, setItem: (_, text) => (kept = text) }, prefs);
  expect(readPrefs(kept)).toMatchObject({ prefs, deviceWind: null });
  expect(kept).not.toMatch(/nmea|trueWindFrom|encOnly|draft/);
});

// Text that is no number ends at 1, as 0 does; a missing port gets 10_110 instead.
test.each([
  [0, 1],
  [70_000, 65_535],
  ["x", 1],
  [undefined, 10_110],
])("port %s is kept as %i", (port, expected) => {
  expect(normaliseNmeaSettings({ port }).port).toBe(expected);
});
