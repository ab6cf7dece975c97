/*
 * Checks the status, the lines and the people that a boat's card gets in each of the three cases:
 * shared, public and away. The fixtures follow the path of the real data: boatCardSocial turns a
 * boat and what is known of her into people and photos, and the facts functions put the words
 * around that. Time is passed in as a fixed number, so ages and liveness come out the same on each
 * run.
 */
import { expect, test } from "vitest";
import type { BoatProfile } from "../../../../src/social/boatProfile.ts";
import type { LiveBoat, PublicBoat } from "../../../../src/social/liveBoat.ts";
import { parseSharingStatus } from "../../../../src/social/sharingStatus.ts";
import { awayBoatFacts, boatCardSocial, publicBoatFacts, sharedBoatFacts } from "./boatCardFacts.ts";

const NOW = 1_800_000_000_000;

const ben = { id: "ben", name: "Ben", photo: "face" };
const profile: BoatProfile = {
  ...{ name: "Gannet", about: null, photos: [], people: [ben], journey: false },
  owner: { id: "olga", name: "Olga", photo: null, aboard: null },
};
/**
 * The overrides are spread last, so they win over the defaults.
 */
const liveBoat = (more: Partial<LiveBoat> = {}): LiveBoat => ({
  ...{ id: "g", name: "Gannet", lon: 0, lat: 0, heading: 87, speed: 2.6, fixedAt: NOW, track: [], callToken: null },
  ...{ lease: { mine: false, tier: 2, at: null }, flotillaIds: [], friendIds: ["ben"], crew: [], mine: false },
  ...{ fixedTier: 2, placed: null, ...more },
});
/**
 * One friend is known from the profile alone and another from this map alone, so both sources are
 * tested.
 */
const known = { profile, read: "ok", own: "ann", friends: new Map([["cara", "Cara"]]) } as const;
const factsOf = (more: Partial<LiveBoat> = {}) => {
  const boat = liveBoat(more);
  return sharedBoatFacts(boat, boatCardSocial(boat, known), null, NOW);
};

test.each([
  ["a friend's that is in a flotilla too", { flotillaIds: ["f"] }, "Friend’s boat · Live"],
  ["a flotilla's", { friendIds: [], flotillaIds: ["f"] }, "Flotilla boat · Live"],
  ["an own one", { mine: true }, "Your boat · Live"],
])("%s says so", (_, more, status) => {
  expect(factsOf(more).status).toBe(status);
});

test("everybody aboard stands there once, and who is no friend any more does not", () => {
  // " ben" equals a person already shown once trimmed and in lower case, so only the other name
  // stays as crew. The id "gone" is in neither source and is dropped.
  const { crew, social } = factsOf({ crew: [" ben", "Dora"], friendIds: ["ben", "cara", "gone"] });
  expect([crew, social?.people.map(({ id }) => id)]).toEqual([["Dora"], ["ben", "cara"]]);
  // The owner can be written to, also ashore.
  expect(social?.message.map(({ id }) => id)).toEqual(["ben", "cara", "olga"]);
});

test("a speed is told while it is hers, and a course while she is under way", () => {
  // 2.6 m/s are about 5.05 kn, shown as 5.1. At 0.1 m/s she is below half a knot and loses her
  // course; an hour after the last fix she is not live and loses the line.
  expect(factsOf().lines).toEqual([["SOG", "5.1 kn · 087°"]]);
  expect(factsOf({ speed: 0.1 }).lines).toEqual([["SOG", "0.2 kn"]]);
  expect(factsOf({ fixedAt: NOW - 3_600_000 }).lines).toEqual([]);
});

test("an own boat tells where her place comes from, and who is aboard by name alone", () => {
  const lines = [
    ["Crew", "Dora"],
    ["Placed by", "Ben"],
  ];
  expect(factsOf({ mine: true, crew: ["Dora"], placed: { by: "Ben" } })).toMatchObject({ lines, social: null });
});

test("a boat of all sailors shows what she looks like before her profile is read", () => {
  const boat: PublicBoat = {
    ...{ id: "p", name: "Solveig", cover: "photo", lat: 0, lon: 0, live: false, fixedAt: NOW - 7_200_000 },
    ...{ speed: 3, heading: 0, isNearby: false, aboard: [ben] },
  };
  // Without a profile the cover is the only photo.
  const social = boatCardSocial(boat, { ...known, profile: null, read: "reading" });
  const { status, lines } = publicBoatFacts(boat, social, "3 May", NOW);
  expect([social.photos, status]).toEqual([["photo"], "Quillomarn boat · Last seen 2 h ago"]);
  expect(lines).toEqual([["Track", "since 3 May"]]);
  expect(publicBoatFacts({ ...boat, isNearby: true }, social, null, NOW).status).toMatch(/^Boat nearby · /);
});

test.each([
  ["nothing of her", null, false, "Not shown to other sailors"],
  ["an own one without a status", null, true, "Quillomarn boat"],
  ["one shown to boats nearby", { share: "nearby" }, true, "Boat nearby"],
  ["one that sends", { share: "nearby", live: true }, true, "Boat nearby · Live"],
])("away from the chart, with %s", (_, status, preview, line) => {
  // With `boat` null, the status line rests on the sharing status, the preview and the state of
  // the read.
  const away = { profile: null, read: "ok", boat: null, status: parseSharingStatus(status) } as const;
  expect(awayBoatFacts({ id: "g", name: "Gannet", preview }, away, "ann", NOW).status).toBe(line);
});
