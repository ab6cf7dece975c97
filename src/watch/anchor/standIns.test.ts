import { expect, it } from "vitest";
import { localDestination } from "../../geo.ts";
import { StandIns } from "./standIns.ts";

const HERE = { lat: 43.5, lon: 16.25 };
const ADDRESS = "10.0.0.9";

it.each<[string, boolean, readonly number[], string]>([
  ["well away from this device in her circle", true, [90], "another boat's"],
  ["well away from this device, which is out of the circle and may be ashore", false, [90], "guess"],
  ["no further than both may err", true, [50], "guess"],
  ["well away, and nearer for a moment", true, [90, 50], "another boat's"],
  ["well away, and then where this device is", true, [90, 20], "guess"],
])("an address that tells a place %s", (_, isInside, places, whose) => {
  const standIns = new StandIns();
  for (const farM of places) {
    const place = localDestination(HERE.lat, HERE.lon, farM, 0);
    standIns.compare(ADDRESS, place, { ...HERE, accuracyM: 5, isInside, m: 0 }, 12);
  }
  expect(standIns.whose(ADDRESS)).toBe(whose);
});
