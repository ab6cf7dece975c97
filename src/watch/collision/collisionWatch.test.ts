/*
 * Plays pictures second by second into a `CollisionWatch` and collects whom it alerts, then checks
 * `echoReports` by itself. The first test is about a vessel that a full picture leaves out between
 * her reports: her judgement has to survive the gaps, or her hits would never add up. The second
 * shows when the count of possible echoes of the own boat grows and when it falls back to 0.
 */
import { describe, expect, it } from "vitest";
import type { AisSnapshot, AisTarget } from "../../data/ais/aisTarget.ts";
import { localDestination, offsetMetres } from "../../geo.ts";
import { KNOT_MPS } from "../../units.ts";
import { CollisionWatch } from "./collisionWatch.ts";
import type { OwnState } from "./judge/collisionAssessment.ts";
import { echoReports } from "./judge/ownEcho.ts";
import { startTrack } from "./judge/vesselTrack.ts";

const HERE = { lat: 50, lon: -2 };
const OWN: OwnState = {
  ...HERE,
  ...{ posSigmaM: 4, ve: 0, vn: 2, velSigmaMps: 0.1, loaM: 12, beamM: 4, underWay: true },
};
const OWN_MMSI = 999;
const SHIP = 1;

const target = (mmsi: number, t: number, fields: Partial<AisTarget>): AisTarget => ({
  ...{ mmsi, t, source: "local", cls: "A", name: null, callsign: null, type: 70, dim: [100, 20, 8, 8] },
  ...HERE,
  ...fields,
});

describe("in a picture that has no room for every vessel", () => {
  it.each([
    ["the own boat in one of its places", 511, 511],
    ["thousands about", 3000, 512],
  ])("a ship steered onto the boat is told of: %s", (_, others, places) => {
    const watch = new CollisionWatch();
    const told: number[] = [];
    for (let s = 0; s <= 30; s += 1) {
      const own = { ...OWN, ...offsetMetres(HERE, 0, OWN.vn * s) };
      // After 200 seconds this is 0, and boat and ship have the same offset from `HERE`: a meeting
      // at one point.
      const eastM = 10 * KNOT_MPS * (200 - s);
      const at = offsetMetres(HERE, eastM, OWN.vn * 200);
      // She reports every ten seconds; the others push her out of the picture in between.
      const ship = s % 10 === 0 ? [target(SHIP, s, { ...at, sog: 10, cog: 270 })] : [];
      const targets = Array.from({ length: places - ship.length }, (_, i) => {
        // With 511 others the same numbers return every second. With 3000 the window moves on by
        // 512, from 1000 at second 0 to 1512 at second 1.
        const mmsi = 1000 + ((s * places + i) % others);
        return target(mmsi, s, { ...localDestination(HERE.lat, HERE.lon, 20_000, mmsi), sog: 3, cog: 90 });
      });
      // The own identity takes the last place: 511 targets and this one make 512.
      const identity = places === 512 ? [] : [{ mmsi: OWN_MMSI, time: s * 1000, uncertaintyMs: 0 }];
      const time = { now: s, receivedAt: s * 1000, clock: { gpsTime: s * 1000, at: s * 1000, uncertaintyMs: 0 } };
      const picture = { ...time, targets: [...ship, ...targets], own: identity } as AisSnapshot;
      told.push(...watch.update(picture, own, s * 1000).map((vessel) => vessel.target.mmsi));
    }
    // Two counting reports are needed, so the one at second 10 is the earliest that can alert.
    // Those at 20 and 30 add nothing, as the encounter is already marked as alerted.
    expect(told).toEqual([SHIP]);
  });
});

it.each([
  ["as fast as the boat", 0, 10],
  ["that turns away, and begins anew", 90, 0],
])("one more report %s", (_, cog, reports) => {
  const report = target(2, 0, { sog: OWN.vn / KNOT_MPS, cog });
  expect(echoReports(9, startTrack(report, 0, ""), report, OWN)).toBe(reports);
});
