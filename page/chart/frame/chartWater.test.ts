/*
 * Checks the calibration against a charted depth of 5 m: first the sums and their limits, then
 * boats that offer no depth to compare with.
 */
import { expect, it } from "vitest";
import { emptyProbeResult } from "../../../src/compute/anchoring/depthProbe.ts";
import { calibrateWaterLevel } from "./chartWater.ts";

const nothing = emptyProbeResult({ id: 1, lon: 2, lat: 46 }, "", "known", true);
const fiveMetres = { ...nothing, known: true, water: true, currentDepth: 5 };

// Old correction plus measured less charted depth: 1 + 4.5 - 5 = 0.5. NaN fails both range
// comparisons and so ends as a problem.
it.each([
  [5.6, 0, { waterLevel: 0.6 }],
  [4.5, 1, { waterLevel: 0.5 }],
  [15.4, 0, { problem: expect.stringContaining("10.4") }],
  [Number.NaN, 0, { problem: expect.any(String) }],
])("%s m where the chart says 5 m, corrected by %s m, gives %o", (measuredM, waterLevel, found) => {
  expect(calibrateWaterLevel(measuredM, { isHeard: true, depth: fiveMetres }, { waterLevel })).toEqual(found);
});

it("corrects nothing where the chart tells no depth at the boat, or only that of her last known spot", () => {
  const boats = [
    { isHeard: true, depth: null },
    { isHeard: true, depth: nothing },
    { isHeard: false, depth: fiveMetres },
  ];
  // The last boat has a usable depth, so it is refused for not being heard alone.
  for (const boat of boats) expect(calibrateWaterLevel(5, boat, { waterLevel: 0 })).toHaveProperty("problem");
});
