/*
 * Runs demandOf over a table of armed watches and facts. Each row lists only what differs from a
 * quiet device without alarm sources, and its expected demand is laid over an empty one. The whole
 * demand is compared, so a group or member that nobody asked for fails the row too.
 */
import { expect, test } from "vitest";
import { ALL_GROUPS, bit } from "../../../crew/relayGroups.ts";
import type { AlarmSources } from "../../alarms/crewFeeds.ts";
import { type CrewDemand, type DemandFacts, demandOf, NO_DEMAND } from "./crewDemand.ts";

const QUIET: DemandFacts = {
  ...{ tracking: false, ashore: false, trackFromBoat: false, boatFrom: [] },
  ...{ live: false, speech: 0, weather: false, notices: false },
};
/**
 * NO_DEMAND has its screen on, while the quiet facts have it off.
 */
const NOTHING = { ...NO_DEMAND, live: false };

// The masks are unions over the watches: an anchor watch fed by a member takes position, heading
// and attitude, while a sounder on own instruments only puts position and depth on stand-by.
test.each<[string, Partial<AlarmSources>, Partial<DemandFacts>, Partial<CrewDemand>]>([
  ["an anchor watch on the own GPS asks for nothing", { anchor: ["gps"] }, {}, {}],
  ["a depth alarm on it asks for a stand-by", { grounding: ["gps"] }, {}, { standbyFix: true }],
  [
    "own instruments are stood by for, a member's are taken",
    { anchor: ["device:m2"], sounder: ["instruments"] },
    {},
    {
      groups: bit("position") | bit("heading") | bit("attitude"),
      standby: bit("position") | bit("depth"),
      fixFrom: ["m2"],
    },
  ],
  ["the track takes everything aboard", {}, { tracking: true }, { groups: ALL_GROUPS }],
  ["ashore it takes nothing", {}, { tracking: true, ashore: true }, {}],
  ["unless it follows the boat", {}, { tracking: true, ashore: true, trackFromBoat: true }, { groups: ALL_GROUPS }],
  ["notices take the boat's GPS", {}, { notices: true, boatFrom: ["boat-gps"] }, { groups: bit("position") }],
  ["or the member that she is seen by", {}, { notices: true, boatFrom: ["m3"] }, { fixFrom: ["m3"] }],
  ["ashore there are no notices", {}, { notices: true, ashore: true, boatFrom: ["m3"] }, {}],
  ["the anchor is no member", {}, { live: true, boatFrom: ["anchor"] }, { live: true }],
])("%s", (_, sources, facts, demand) => {
  const none: AlarmSources = { anchor: [], grounding: [], sounder: [], weather: [] };
  expect(demandOf({ ...none, ...sources }, { ...QUIET, ...facts })).toEqual({ ...NOTHING, ...demand });
});
