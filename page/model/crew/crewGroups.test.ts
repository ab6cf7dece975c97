/*
 * Builds one crew of six devices and checks both how crewGroups orders people and their devices,
 * and what CrewRoster.link says of how three of them are heard. Both read the same roster, whose
 * first id is this device.
 */
import { expect, test } from "vitest";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { madeCrewView, madeMember, madeOwnCrew } from "../../../test/made/madeCrewView.ts";
import { crewGroups } from "./crewGroups.ts";
import { CrewRoster } from "./crewRoster.ts";

useEnglish(Object.values(NAMESPACES));

test("people stand in order, each with their devices", () => {
  const { self } = madeCrewView();
  const view = madeCrewView({
    at: 100_000,
    self: { ...self, name: "Ann", account: "ann" },
    crew: madeOwnCrew({ captainId: "cap" }),
    members: [
      madeMember("guest", { name: "Zoe", label: "Zoe's tablet" }),
      madeMember("a-tab", {
        name: "Carl",
        account: "carl",
        label: "A tablet",
        path: "relay",
        quietMs: 500,
        live: true,
      }),
      madeMember("cap", { name: "Carl", account: "carl", label: "Phone", path: "lan", quietMs: 90_000 }),
      madeMember("ben", { name: "Ben", account: "ben" }),
      madeMember("own", { name: "Ann", account: "ann" }),
    ],
  });
  const roster = new CrewRoster(view);
  // Accounts serve as their own names, so the order can be read off the keys.
  const groups = crewGroups(roster, (account) => account);
  // Carl's group comes before Ben's because it holds the captain, and "cap" before "a-tab" for the
  // same reason, though "A tablet" would sort before "Phone".
  expect(groups.map(({ key, devices }) => [key, ...devices])).toEqual([
    ["ann", self.id, "own"],
    ["carl", "cap", "a-tab"],
    ["ben", "ben"],
    ["device:guest", "guest"],
  ]);
  // heardAt is the view's time less quietMs: 100000 - 500 = 99500, and 100000 - 90000 = 10000.
  expect(["a-tab", "cap", "ben"].map((id) => roster.link(id))).toEqual([
    { kind: "internet", heardAt: 99_500 },
    { kind: "quiet", heardAt: 10_000 },
    { kind: "connecting", heardAt: null },
  ]);
});
