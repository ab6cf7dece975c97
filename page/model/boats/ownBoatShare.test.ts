/*
 * Checks which boat `boatHere` names: the vessel this device is aboard comes first, the active one
 * counts only while her GPS is heard, otherwise null.
 */
import { expect, test } from "vitest";
import { boatHere, type OwnBoatsParts } from "./ownBoatShare.ts";

test.each([
  ["the boat that this device is aboard", "aboard", true, "aboard"],
  ["the one in use, while her GPS is heard", null, true, "in use"],
  ["none ashore: the chart shows where she lies", null, false, null],
])("the boat herself is %s", (_, vesselId, hearsHer, here) => {
  const parts = { boats: { list: [], vesselId }, vessels: { active: { id: "in use" } } };
  expect(boatHere(parts as unknown as OwnBoatsParts, hearsHer)).toBe(here);
});
