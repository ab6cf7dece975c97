/*
 * Runs crewFedAlarm over a table of armed alarms and crew feeds, and compares the alarm it picks
 * and the words for its source, or null where nothing rests on the crew. Each row lays its own
 * flags over ARMED, so it names just what it switches on.
 */
import { expect, test } from "vitest";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { madeCrewView, madeMember, madeOwnCrew } from "../../../test/made/madeCrewView.ts";
import { crewFedAlarm } from "./crewFedAlarm.ts";

useEnglish(Object.values(NAMESPACES));

const crew = madeCrewView({ crew: madeOwnCrew(), members: [madeMember("b", { name: "Ben", kind: "iPhone" })] });
const ARMED = { anchor: false, grounding: false, sounder: false, sourceKey: null };
const BOAT = { positionFromCrew: "boat", boatFromCrew: "b", depthFromCrew: "b" };

test.each([
  [
    "an anchor by another's GPS",
    { anchor: true, grounding: true, sourceKey: "device:b" },
    BOAT,
    ["anchor", "Ben’s phone"],
  ],
  ["an anchor by the boat's", { anchor: true, sourceKey: "boat" }, BOAT, ["anchor", "Boat GPS · via Ben’s phone"]],
  [
    "the own GPS, and depths by the crew",
    { anchor: true, grounding: true },
    BOAT,
    ["grounding", "Boat GPS · via Ben’s phone"],
  ],
  ["the sounder alone", { sounder: true }, BOAT, ["sounder", "sounder · via Ben’s phone"]],
  ["nothing armed", {}, BOAT, null],
  ["nothing from the crew", { grounding: true }, {}, null],
] as const)("%s", (_, armed, depth, expected) => {
  // Three fields stand for a whole WatchState, hence the cast. Without drag its alarmOff counts as
  // not set, so an armed anchor with a source is looked at first.
  const fed = crewFedAlarm({ crew, armed: { ...ARMED, ...armed }, depth } as unknown as WatchState);
  expect(fed && [fed.alarm, fed.from]).toEqual(expected);
});
