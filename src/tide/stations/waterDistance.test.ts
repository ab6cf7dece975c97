/*
 * Checks the distance by water against the real coast of California and in the open Pacific, and
 * the land mask beneath it on known cells and short written runs. The helper measures both
 * distances between the same two places, so a test can look at what land adds. One test lowers the
 * limit of the store that all tests share, and must put it back.
 */
import { expect, it } from "vitest";
import { haversine } from "../../geo.ts";
import { cell, decodeMaskBlock } from "./landMask.ts";
import { excessField, fieldHeld, keepFields, waterKm } from "./waterDistance.ts";

/** The effective and the straight distance from the first place to the second. */
function both([lon, lat]: readonly [number, number], [toLon, toLat]: readonly [number, number]) {
  const km = haversine(lat, lon, toLat, toLon) / 1000;
  // The first place is the station. The second is handed over as its offset in degrees, and the
  // straight distance goes along for waterKm to build on.
  return { km, eff: waterKm(lon, lat, toLon - lon, toLat - lat, km) };
}

it("is the straight distance in open water, also past the edge of the field", () => {
  for (const to of [
    [-150, 30.3],
    [-149.5, 30.2],
    [-148, 30],
  ] as const) {
    const { km, eff } = both([-150, 30], to);
    // Equal to the last digit: open water must add nothing at all, not merely little.
    expect(eff).toBe(km);
  }
});

it("grows where land lies between", () => {
  // From the ocean off San Francisco: into the bay through the Golden Gate, and over the peninsula's hills.
  const sea = [-122.53, 37.65] as const;
  const upTheCoast = both(sea, [-122.56, 37.8]);
  const acrossTheLand = both(sea, [-122.33, 37.65]);
  expect(upTheCoast.eff).toBeCloseTo(upTheCoast.km, 6);
  // The straight way is only about 17.6 km, so the way by water must come out at more than 32 km.
  expect(acrossTheLand.eff).toBeGreaterThan(acrossTheLand.km + 15);
});

it("fades to nothing at the station", () => {
  const inland = [-121.98, 37.65] as const;
  const near = both(inland, [-121.98, 37.651]);
  expect(both(inland, inland).eff).toBe(0);
  expect(near.eff).toBeLessThan(near.km * 10);
});

it("keeps the fields used last", () => {
  const [a, b, c] = [-150.1, -150.2, -150.3];
  keepFields(2);
  // Using the first field again makes the second the one longest unused, so the third pushes that
  // one out. A store that dropped the oldest entry would lose the first instead.
  for (const lon of [a, b, a, c]) excessField(lon, 30);
  expect([a, b, c].map((lon) => fieldHeld(lon, 30))).toEqual([true, false, true]);
  keepFields(128);
});

it("reads the mask by cell, and open sea where it has no block", () => {
  // Cells count hundredths of a degree, so -12245 and 3770 stand for 122.45° west and 37.70°
  // north.
  expect([cell(-12245, 3770), cell(-12270, 3770), cell(-15000, 3000)]).toEqual([1, 0, 0]);
  expect([cell(-12245 + 36000, 3770), cell(-12270 - 36000, 3770)]).toEqual([1, 0]);
});

// Runs start with water, so a leading 0 lets land begin at the first cell. A run past the end is
// cut at the 10,000 cells of the block, and one that is not a number ends the reading with the
// cells before it kept.
it.each([
  ["0,200,300", 200, [1, 1, 0]],
  ["5,9999999", 10_000 - 5, [0, 1, 1]],
  ["0,10,x,5", 10, [1, 0, 0]],
])("reads the runs %s", (text, land, at) => {
  const block = decodeMaskBlock(text) as Uint8Array;
  expect(block.reduce((sum, value) => sum + value, 0)).toBe(land);
  expect([0, 199, 200].map((i) => block[i])).toEqual(at);
});
