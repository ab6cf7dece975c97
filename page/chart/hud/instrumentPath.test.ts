/*
 * Feeds lists of entries to `instrumentPathText` and compares its full and its short wording, from
 * a lone GPS of this device to readings of several devices.
 */
import { expect, it } from "vitest";
import { chrome } from "../../../src/i18n/en/chrome.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { instrumentPathText, type PathEntry } from "./instrumentPath.ts";

useEnglish([chrome]);

const ANNA = { deviceId: "a", name: "Anna" };
const BEN = { deviceId: "b", name: "" };

it.each<[string, string, PathEntry[]]>([
  ["", "", [{ kind: "GPS", source: null }]],
  [
    "instruments: this device",
    "instruments here",
    [
      { kind: "GPS", source: null },
      { kind: "heading", source: null },
    ],
  ],
  [
    "GPS here · instruments via Anna",
    "GPS here · via Anna",
    [
      { kind: "GPS", source: null },
      { kind: "wind", source: ANNA },
    ],
  ],
  [
    "GPS/sounder via Anna · wind via crew",
    "GPS/sounder via Anna · wind via crew",
    [
      { kind: "GPS", source: ANNA },
      { kind: "sounder", source: ANNA },
      { kind: "wind", source: BEN },
    ],
  ],
])("readings come by the path %j, in short %j", (full, short, entries) => {
  // Both forms come from the same entries. They differ where one device gives all the instruments,
  // and agree in the last row, where two devices share them.
  expect([instrumentPathText(entries), instrumentPathText(entries, true)]).toEqual([full, short]);
});
