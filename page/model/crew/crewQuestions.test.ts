/*
 * Checks the sentences asked or shown before this device leaves a crew, joins one, disbands it or
 * signs out. Made views go through the word builders, and the English texts are matched mostly by
 * their start or end, since several sentences are joined into one line. The helpers give members
 * alarm sources, which decide whose alarms are said to lose their feed.
 */
import { expect, test } from "vitest";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { AlarmSources } from "../../../src/watch/alarms/crewFeeds.ts";
import { madeCrewView, madeMember, madeOwnCrew } from "../../../test/made/madeCrewView.ts";
import { crewDisbandWords, crewJoinWords, crewLeaveWords, crewSignOutLines } from "./crewQuestions.ts";

useEnglish(Object.values(NAMESPACES));

const { self } = madeCrewView();
const anchor = { lat: 1, lon: 2, radiusM: 30, setAt: 5 };
/**
 * One source in any of anchor, grounding or sounder is enough to count as fed, so grounding alone
 * will do.
 */
const reads = (id: string): AlarmSources => ({ anchor: [], grounding: [`device:${id}`], sounder: [], weather: [] });
/**
 * By default the member's alarm reads this device, so it counts as fed by it. The spread comes
 * last, so a test can put other sources in place.
 */
const named = (id: string, more = {}) => madeMember(id, { label: id, alarmSources: reads(self.id), ...more });

test("leaving says who goes along, and whose alarm that stops", () => {
  // Tablet reads Phone, which leaves too, so its alarm loses its feed as Plotter's does. Phone
  // reads this device but is among those that leave, so it is not named as left without.
  const members = [named("Plotter"), named("Tablet", { alarmSources: reads("Phone") }), named("Phone")];
  // "gone" matches no member and is therefore worded as "another of your devices". Three members
  // against two that disembark means that somebody stays, which the sentence on a new captain
  // needs.
  const crew = madeOwnCrew({ anchor, disembarks: ["Phone", "gone"], watchFromCrew: true });
  const { lines } = crewLeaveWords(madeCrewView({ members, crew }));
  expect(lines).toEqual([
    expect.stringMatching(
      /^All your devices leave the vessel: this device, Phone and another of your devices\. .*crew/,
    ),
    expect.stringMatching(/^Your devices let go.* Plotter and Tablet use this device’s.* This device’s own alarm/),
    "Another device in the crew becomes captain. Tracks already on each device stay on it.",
  ]);
});

test.each([
  [
    "one that is heard watches the anchor",
    { live: true },
    ["gps"],
    "The other devices keep their anchor watch as it is.",
  ],
  ["none watches it", { live: true }, [], "No other device watches the anchor."],
  ["the one that did is not heard", { live: false }, ["gps"], "stop here."],
])("who leaves a boat at anchor reads whether the others watch: %s", (_, heard, sources, end) => {
  // B's grounding reads B itself, which stays, so no sentence about lost feeds follows and the
  // line can end with the words on the anchor watch. For a watcher that is not heard those words
  // are empty, and the line ends one sentence earlier.
  const members = [madeMember("B", { ...heard, alarmSources: { ...reads("B"), anchor: sources } })];
  const view = madeCrewView({ members, crew: madeOwnCrew({ anchor }) });
  // Both builders put the anchor in their second line, so one index serves for both.
  for (const lines of [crewLeaveWords(view).lines, crewSignOutLines(view, "phone")]) {
    expect(lines[1]?.endsWith(end)).toBe(true);
  }
});

const [BOARD, ASK, INVITE] = [
  "board Vela again from the Aboard button.",
  "from the Aboard button, or someone in the crew invites it.",
  "you need an invite from the crew.",
];
// On an owned boat editable decides between coming back freely and an invite; on a boat of nobody
// it is whether others stay. With B and C aboard and C disembarking, 2 > 1 still leaves somebody.
test.each([
  ["her owner alone", { owned: true, editable: true }, [], [], BOARD],
  ["her owner, with a mate aboard", { owned: true, editable: true }, ["B"], [], ASK],
  ["a mate", { owned: true, editable: false }, ["B"], [], INVITE],
  ["a mate with all devices", { owned: true, editable: false }, ["B", "C"], ["C"], INVITE],
  ["a mate, last of all", { owned: true, editable: false }, [], [], INVITE],
  ["the last one on a boat of nobody", { owned: false, editable: true }, [], [], BOARD],
  ["who sold her while aboard", { owned: true, editable: true }, [], [], INVITE],
  ["the captain of a boat of nobody, with others aboard", { owned: false, editable: true }, ["B"], [], INVITE],
])("who leaves is told how to come back: %s", (who, whose, others, disembarks, end) => {
  const vessel = { id: "v", name: "Vela", values: {}, edit: "", ...whose };
  const members = others.map((id) => named(id));
  // The row's title is input too: the word "sold" in it sets isSold, which asks for an invite even
  // from an owner who may edit. Rewording that title changes the case.
  const { lines } = crewLeaveWords(
    madeCrewView({ members, crew: madeOwnCrew({ vessel, disembarks }) }),
    who.includes("sold"),
  );
  expect(lines[0]).toMatch(/To come back, /);
  expect(lines[0]?.endsWith(end)).toBe(true);
});

test("a device alone aboard leaves with two lines", () => {
  // The spaces around the name check that it is trimmed before it goes into the sentence.
  const vessel = { id: "v", name: " Vela ", values: {}, edit: "", editable: true, owned: true };
  const { lines } = crewLeaveWords(madeCrewView({ crew: madeOwnCrew({ vessel }) }));
  // Without an anchor, fed alarms or a watch from the crew the middle line is empty and is
  // dropped, so two remain of three.
  expect(lines).toEqual([
    expect.stringMatching(/^This device leaves Vela\. Tracking stops: no track records until/),
    "Tracks already on this device stay on it.",
  ]);
});

test("disbanding and signing out say what stops", () => {
  const members = ["A", "B", "C"].map((id) => named(id));
  const view = madeCrewView({ members, crew: madeOwnCrew({ anchor, disbandStops: ["It stops."] }) });
  // The first line names the devices and the last says what stays; disbandStops stands between
  // them word for word, after the anchor.
  expect(crewDisbandWords(view).lines.slice(1, 3)).toEqual([
    "The boat’s anchor circle goes from every device.",
    "It stops.",
  ]);
  // The names are joined pair by pair: "A’s" and "B’s" first, then that result and "C’s", which
  // gives two "and" and no comma.
  expect(crewSignOutLines(view, "phone")[2]).toMatch(/^A’s and B’s and C’s alarms take/);
  expect(crewSignOutLines(madeCrewView(), "phone")).toEqual([]);
});

test.each([
  ["nothing, where it ends nothing", null, {}, null],
  ["what is shared, by a link", null, { fromLink: true }, /^Join this crew\? The crew will see/],
  [
    "that the anchor alarm goes off",
    null,
    { name: "Ada", anchorAlarmOn: true },
    /^Join Ada’s crew\? .* switches the alarm off/,
  ],
  ["that the present crew is left", madeOwnCrew(), { name: "Ada" }, /^Leave this crew and join\? .* calls\.$/],
  ["both", madeOwnCrew(), { anchorAlarmOn: true }, /^Leave this crew and join\? .* switches the alarm off/],
])("who joins a crew is told %s", (_, crew, how, words) => {
  // The defaults ask for nothing: no name, no link, alarm off. With no crew either, the answer is
  // null; each of the other rows changes at least one of these.
  const question = crewJoinWords(madeCrewView({ crew }), { name: "", fromLink: false, anchorAlarmOn: false, ...how });
  // Title and lines become one string so that a pattern can span both. A missing question would
  // give an empty string, which fails these patterns.
  if (words === null) expect(question).toBeNull();
  else expect([question?.title, ...(question?.lines ?? [])].join(" ")).toMatch(words);
});
