import { expect, it } from "vitest";
import { heldWaterAt, modelReaches } from "./heldWater.ts";

it.each([
  ["Lake Drummond", -76.45, 36.6, true],
  ["the same a turn further", -76.45 + 360, 36.6, true],
  ["the Elizabeth River at Norfolk", -76.29, 36.85, false],
  ["Lake Okeechobee", -80.8, 26.95, true],
  ["above the dam of the Chickahominy", -77, 37.44, true],
  ["below it", -76.93, 37.4, false],
])("knows whether %s is held", (_, lon, lat, isHeld) => {
  expect(heldWaterAt(lon, lat)).toBe(isHeld);
});

it("keeps a model to its side of a lock, and to two kilometres", () => {
  const [outside, inside] = [
    { lon: -80.262, lat: 27 },
    { lon: -80.272, lat: 27 },
  ];
  expect(modelReaches(outside, inside.lon, inside.lat)).toBe(false);
  expect(modelReaches(inside, outside.lon, outside.lat)).toBe(false);
  expect(modelReaches(inside, inside.lon - 0.01, 27)).toBe(true);
  expect(modelReaches(outside, outside.lon, 27.0179)).toBe(true);
  expect(modelReaches(outside, outside.lon, 27.0181)).toBe(false);
});
