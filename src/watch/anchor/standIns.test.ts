/*
 * Places sightings on one line north of a fixed anchor and checks what StandIns makes of an
 * address that speaks for the boat. The first two tests feed places through compare and then ask
 * whose, so the verdict rests on what compare kept. The last one reads saved boats back through
 * parseSourceMemory.
 */
import { expect, it } from "vitest";
import { localDestination } from "../../geo.ts";
import { parseSourceMemory } from "./sourceMemory.ts";
import { StandIns } from "./standIns.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const RADIUS_M = 35;
const ADDRESS = "10.0.0.9";
const north = (farM: number) => localDestination(ANCHOR.lat, ANCHOR.lon, farM, 0);

it.each<[string, ownM: number, places: readonly number[], string]>([
  ["outside her circle, while this device has her inside", 10, [90], "another boat's"],
  ["outside her circle, as this device does, which may be ashore", -60, [90], "guess"],
  ["in her circle, while this device may be in the dinghy", -20, [30], "guess"],
  ["outside her circle, but no further than both may err", 25, [40], "guess"],
  ["outside her circle, and one near by", 10, [90, 60], "another boat's"],
  ["outside her circle, and one where this device is", 10, [90, 20], "guess"],
])("an address that tells a place %s", (_, ownM, places, whose) => {
  const standIns = new StandIns();
  // A hull of 12 m and an accuracy of 5 m let two GPS aboard differ by 22 m; another boat must lie
  // beyond 35 + 12 = 47 m from the anchor.
  const own = { ...north(ownM), m: 0, accuracyM: 5, hullM: 12, anchor: ANCHOR, radiusM: RADIUS_M };
  for (const farM of places) standIns.compare(ADDRESS, north(farM), own);
  expect(standIns.whose(ADDRESS, north(places.at(-1) ?? 0), RADIUS_M)).toBe(whose);
});

it("one that speaks from elsewhere than the boat that was told apart may be hers, which drags", () => {
  const standIns = new StandIns();
  const own = { ...ANCHOR, m: 0, accuracyM: 5, hullM: 12, anchor: ANCHOR, radiusM: RADIUS_M };
  standIns.compare(ADDRESS, north(60), own);
  // She was told apart at 60 m: 90 is 30 m off, within the radius of 35, but 100 is 40 m off.
  expect([90, 100].map((farM) => standIns.whose(ADDRESS, north(farM), RADIUS_M))).toEqual(["another boat's", "guess"]);
});

it("after a restart each lies where it was told apart; an address that an earlier build kept alone is left out", () => {
  const boat = { ...north(60), isForGood: true };
  const saved = { savedAt: 1, savedM: 1, toldM: 1, otherBoats: [ADDRESS, [ADDRESS, north(60)], [ADDRESS, boat]] };
  expect(parseSourceMemory(saved)?.otherBoats).toEqual([[ADDRESS, boat]]);
});
