/*
 * Pins named places on both sides of locks and dams as held or not, then checks that a model is
 * refused across a lock even well within its range. Several places come in close pairs, such as
 * the two sides of the Ballard locks, so an edge that slips past its lock fails by name. The rings
 * and the distance limit are the real ones of heldWater.ts.
 */
import { expect, it } from "vitest";
import { heldWaterAt, modelReaches } from "./heldWater.ts";

it.each([
  ["Lake Drummond", -76.45, 36.6, true],
  ["the same a turn further", -76.45 + 360, 36.6, true],
  ["the Elizabeth River at Norfolk", -76.29, 36.85, false],
  ["Lake Okeechobee", -80.8, 26.95, true],
  ["above the dam of the Chickahominy", -77, 37.44, true],
  ["below it", -76.93, 37.4, false],
  ["Lake Union", -122.335, 47.64, true],
  ["the ship canal above the Ballard locks", -122.39, 47.662, true],
  ["Lake Washington at Renton", -122.21, 47.505, true],
  ["Shilshole Bay below the Ballard locks", -122.403, 47.668, false],
  ["Elliott Bay", -122.36, 47.61, false],
  ["the Duwamish", -122.31, 47.53, false],
  ["the Charles River basin", -71.08, 42.357, true],
  ["Boston Harbor", -71.053, 42.366, false],
  ["the Mystic River", -71.075, 42.388, false],
  ["Gatun Lake", -79.85, 9.18, true],
  ["the Culebra Cut", -79.65, 9.05, true],
  ["Balboa", -79.567, 8.955, false],
  ["Limon Bay", -79.92, 9.33, false],
  ["the Chagres below Gatun", -79.97, 9.29, false],
  ["the Hudson at Waterford", -73.675, 42.787, true],
  ["the Hudson at Albany", -73.745, 42.65, false],
  ["the Columbia at Hood River", -121.51, 45.715, true],
  ["the Columbia below Bonneville", -121.97, 45.63, false],
  ["Lake Winnipesaukee", -71.33, 43.6, true],
  ["the Piscataqua", -70.75, 43.08, false],
])("knows whether %s is held", (_, lon, lat, isHeld) => {
  expect(heldWaterAt(lon, lat)).toBe(isHeld);
});

it("keeps a model to its side of a lock, and to two kilometres", () => {
  // These points are about 990 m apart, so distance alone would let the model through. The refusal
  // comes from the eastern edge of the Okeechobee ring, which runs along -80.27 at this latitude.
  const [outside, inside] = [
    { lon: -80.262, lat: 27 },
    { lon: -80.272, lat: 27 },
  ];
  expect(modelReaches(outside, inside.lon, inside.lat)).toBe(false);
  expect(modelReaches(inside, outside.lon, outside.lat)).toBe(false);
  expect(modelReaches(inside, inside.lon - 0.01, 27)).toBe(true);
  // 0.0179° of latitude is about 1.99 km and 0.0181° about 2.01 km, so these two lines bracket the
  // limit of 2000 m.
  expect(modelReaches(outside, outside.lon, 27.0179)).toBe(true);
  expect(modelReaches(outside, outside.lon, 27.0181)).toBe(false);
});
