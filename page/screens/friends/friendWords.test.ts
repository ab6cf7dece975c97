/*
 * Checks the words that tell which boat another sailor is aboard, with each age and distance
 * measured from a fixed moment and place so that the expected lines stay the same from run to run.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { parseLiveBoatRow } from "../../../src/social/liveBoat.ts";
import type { FollowedBoat } from "../../model/friends/friend.ts";
import { followedLine, friendLine } from "./aboardLine.ts";

const NOW = Date.parse("2026-05-01T12:00:00Z");
const HOUR_MS = 3_600_000;
const boat: FollowedBoat = {
  ...{ name: "Gannet", isShown: true, live: true, at: { lat: 50.1, lon: 0 }, fixedAtMs: NOW - HOUR_MS },
};

test.each<[FollowedBoat | null, string]>([
  [null, "Not aboard a boat"],
  [{ ...boat, isShown: false }, "Aboard Gannet · not shown now"],
  [{ ...boat, live: false }, "Aboard Gannet · last seen 1 h ago"],
  [{ ...boat, at: null }, "Aboard Gannet · Live"],
  [boat, "Aboard Gannet · Live · 6.0 NM N"],
])("where a followed sailor is: %o", (aboard, line) => {
  // In the last case the boat lies 0.1 degree of latitude north of the user, which is 6 minutes
  // and so 6.0 NM.
  expect(followedLine({ id: "b", name: "Ben", photo: null, aboard }, { lat: 50, lon: 0 }, NOW)).toBe(line);
});

test("a friend is on the boat that was heard last", () => {
  const seen = (name: string, ageMs: number) =>
    parseLiveBoatRow(
      { ...{ vessel_id: name, name, lon: 1, lat: 1 }, fixed_at: NOW - ageMs, friend_ids: ["ben"] },
      NOW,
    ) ?? [];
  // The boat heard an hour ago comes first, so taking the first match would name Puffin and fail.
  const boats = [seen("Puffin", HOUR_MS), seen("Gannet", 1000)].flat();
  expect(friendLine("ben", boats, NOW)).toBe("Aboard Gannet · Live");
  expect(friendLine("ben", boats.slice(0, 1), NOW)).toBe("Aboard Puffin · last seen 1 h ago");
  expect(friendLine("eve", boats, NOW)).toBe("Not aboard a boat");
});
