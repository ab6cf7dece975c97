/*
 * Checks which way aboard wayAboard picks, and whom it asks, from whose the vessel is and who is
 * on her.
 */
import { expect, test } from "vitest";
import { wayAboard } from "./wayAboard.ts";

const [OWN, OTHERS] = [false, true];
// An empty device name still leads to "ask", and goes before Ann: only null means none aboard.
test.each([
  ["an own one with nobody aboard", OWN, null, null, { way: "begin" }],
  ["an own one with a guest aboard", OWN, null, "Ben", { way: "ask", who: "Ben" }],
  ["another's, whose crew would not be asked", OTHERS, null, "Ann", { way: "invite" }],
  ["another's that nobody is seen on", OTHERS, null, null, { way: "invite" }],
  ["another's with an own device aboard, which has no name", OTHERS, "", "Ann", { way: "ask", who: "" }],
])("how this device comes aboard %s", (_, isOthers, ownDevice, person, way) => {
  expect(wayAboard({ isOthers, ownDevice, person })).toEqual(way);
});
