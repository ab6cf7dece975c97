/*
 * Runs vesselNames over small lists and compares its labels in list order; each vessel's position
 * serves as its id, since the result is keyed by id and equal ids would merge.
 */
import { beforeAll, expect, it } from "vitest";
import { account } from "../../../src/i18n/en/account.ts";
import { settings as settingWords } from "../../../src/i18n/en/settings.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { syncedParams } from "../../../src/settings/settingsRecord.ts";
import { vesselNames } from "./vesselNames.ts";

beforeAll(() => useEnglish([account, settingWords]));

const vessel = (name: string, loa: number | null = null, draft: number | null = null) => ({
  ...{ name, settings: syncedParams({ loa, draft }) },
});

// A fact is added only where a namesake differs in it: two nameless boats, both 12 m long, with
// drafts of 2 and 1.5, show the draft and leave the length out.
it.each([
  ["other names", [vessel("Duck", 12), vessel("", 12)], ["Duck", "Vessel without a name"]],
  ["one size", [vessel("", 12, 2), vessel("", 12, 1.5)], ["… · Draft 2.0 m", "… · Draft 1.5 m"]],
  ["one name", [vessel("Duck", 12), vessel("Duck", 8), vessel("Swan", 8)], ["Duck · 12.0 m", "Duck · 8.0 m", "Swan"]],
  ["a known size and none", [vessel(""), vessel("", 9)], ["…", "… · 9.0 m"]],
  [
    "nothing known but a captain",
    [vessel(""), { ...vessel(""), crew: { crewId: "c", captain: "Ben" } }],
    ["…", "… · Ben"],
  ],
])("tells vessels apart that have %s", (_, vessels, names) => {
  const told = vesselNames(vessels.map((one, id) => ({ ...one, id: String(id) })));
  expect([...told.values()]).toEqual(names.map((name) => name.replace("…", "Vessel without a name")));
});
