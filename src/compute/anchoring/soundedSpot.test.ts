/*
 * Checks how a charted spot is judged anew once its water has been measured. The charted answer
 * comes from the cell verdict for 3 m below the datum, with a test's own fields laid over it. The
 * tide now stands at 1.2 m, so a measured 4.2 m agrees with the chart, and other readings move the
 * verdict.
 */
import { expect, test } from "vitest";
import { DEFAULT_PARAMS } from "../../settings/boatParams.ts";
import { evaluateCell } from "./cellVerdict.ts";
import type { ProbeAnswer } from "./depthProbe.ts";
import { spotWithSounderDepth } from "./soundedSpot.ts";

const BOAT = { ...DEFAULT_PARAMS, loa: 12, draft: 1.8, rollerHeight: 1, scope: 5, maxRode: 75, dangerClearance: 10 };
const TIDE = { low: 0, high: 2, now: 1.2, rate: 0, z0: 1, datum: "LAT" };

/** Charted 3 m below the datum. */
function charted(roomM: number, fields: Partial<ProbeAnswer> = {}): ProbeAnswer {
  const judged = evaluateCell(3, TIDE, true, roomM, 0, BOAT);
  return { type: "probeResult", id: 1, lat: 1, lon: 2, inGrid: true, tideStatus: "known", ...judged, ...fields };
}

test("deeper water than charted takes more chain and a wider circle, and needs the room for it", () => {
  // 8.2 m less 1.2 m of tide is 7 m below the datum, and 9 m at high water. With the roller 1 m up
  // and a scope of 5 that takes (9 + 1) * 5 = 50 m.
  const sounded = spotWithSounderDepth(charted(60), 8.2, BOAT);
  expect(sounded).toMatchObject({ feasible: false, currentDepth: 8.2, highDepth: 9, rodeDeployed: 50 });
  expect(spotWithSounderDepth(charted(300), 8.2, BOAT)).toMatchObject({ feasible: true, rodeDeployed: 50 });
  expect(spotWithSounderDepth(charted(300), 3.4, BOAT).shortfall).toBeGreaterThan(0);
  const { feasible, rodeDeployed, reason } = charted(60);
  expect(spotWithSounderDepth(charted(60), 4.2, BOAT)).toMatchObject({ feasible, rodeDeployed, reason });
});

test.each<[what: string, fields: Partial<ProbeAnswer>, expected: Partial<ProbeAnswer>]>([
  ["confirms a charted depth", { feasible: false, unconfirmed: "depth", reason: "?" }, { feasible: true }],
  [
    "confirms no dangers",
    { feasible: false, unconfirmed: "checking", reason: "Checking" },
    { feasible: false, unconfirmed: "checking", reason: "Checking" },
  ],
])("a measured depth %s", (_, fields, expected) => {
  const sounded = spotWithSounderDepth(
    charted(300, { uncertain: { depth: 3, sigma: 1, draft: 2 }, ...fields }),
    4.2,
    BOAT,
  );
  expect(sounded).toMatchObject(expected);
  // The first row does not list `unconfirmed`, so the match above would pass with the mark still
  // there.
  expect([sounded.uncertain, sounded.unconfirmed]).toEqual([undefined, expected.unconfirmed]);
});

test("a pier in the way keeps its name, and without a tide nothing is judged anew", () => {
  expect(spotWithSounderDepth(charted(30, { reason: "A pier is in the way" }), 4.5, BOAT).reason).toMatch(/pier/);
  const waiting = charted(300, { tideStatus: "failed" });
  // The very same object must come back, not an equal copy.
  expect(spotWithSounderDepth(waiting, 8, BOAT)).toBe(waiting);
});
