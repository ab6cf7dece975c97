/*
 * Checks recentLanding and soundingAt against one made-up track with a fix each second. find turns
 * plain seconds into drop and back times and passes them on with a fixed charted depth, so each
 * expected value can be worked out by hand from the track.
 */
import { expect, test } from "vitest";
import { distanceM, localDestination } from "../geo.ts";
import { DEFAULT_PARAMS } from "../settings/boatParams.ts";
import type { TimedFix } from "./anchorLanding.ts";
import { recentLanding, soundingAt } from "./recentLanding.ts";

const SPOT = { lat: 43, lon: 16 };
/**
 * At one metre a second, the seconds of sinking equal the depth plus the roller's height.
 */
const PARAMS = { ...DEFAULT_PARAMS, anchorDropRate: 1, rollerHeight: 1, maxRode: 60 };
const at = (second: number) => Date.UTC(2026, 6, 1, 18) + second * 1000;

/** She goes south over the spot, lies there from the tenth second to the thirtieth, and backs down 40 m to the north. */
const TRACK: TimedFix[] = Array.from({ length: 101 }, (_, second) => {
  const northM = second < 10 ? 10 - second : Math.min(40, Math.max(0, second - 30));
  return { t: at(second), ...localDestination(SPOT.lat, SPOT.lon, northM, 0), accuracy: 2 };
});

/**
 * gapMs stands in for the track's own gap check; a hole in fixes alone does not set it off.
 */
function find(dropS: number, backS: number, depthM: number, fixes = TRACK, gapMs = 0) {
  const gap = () => (gapMs > 0 ? { ms: gapMs, heading: true } : null);
  const track = { fixes, gap, fromBowM: { drop: 5, set: 8 } };
  return recentLanding(track, { dropT: at(dropS), backT: at(backS) }, PARAMS, () => ({ depthM, from: "chart" }));
}

// Sinking 11 m from second 25 ends at 36, when the device is 6 m north; the bow, 5 m further
// south, is at 1 m. Backed down, the bow is at 40 - 8 = 32 m, so 31 m away.
test("the anchor lies under the bow as she was when it reached the ground", () => {
  // It goes down 10 m and the roller's height, while she begins to back down.
  const found = find(25, 90, 10);
  if (!found.ok) expect.unreachable(found.missing);
  expect(found.landed.t).toBe(at(36));
  expect(distanceM(found.placed.anchor, localDestination(SPOT.lat, SPOT.lon, 1, 0))).toBeLessThan(0.1);
  expect(found.placed.rode).toBeCloseTo(31, 0);
});

/**
 * Keeps the fixes at both 25 s and 60 s, so drop and back are found but the landing at 36 s is
 * not.
 */
const HOLE = TRACK.filter(({ t }) => t <= at(25) || t >= at(60));
test.each([
  ["drop", find(-60, 90, 10)],
  ["back", find(25, 160, 10)],
  ["between", find(25, 90, 10, TRACK, 20_000)],
  ["landing", find(25, 90, 10, HOLE)],
  ["sinking", find(95, 98, 10)],
])("says which positions are missing: %s", (missing, found) => {
  expect(found).toMatchObject({ ok: false, missing });
});

// At second 9 the soundings are 7, 1 and 5 s away, so the second wins; the one at -5 is 14 s away,
// over the 10 s margin.
test.each([
  ["the nearest", [at(2), at(8), at(14)].map((t, i) => ({ t, depthM: i + 1 })), 2],
  ["none of another place", [{ t: at(9), depthM: 3, lat: 1, lon: 1 }], null],
  ["none of long ago", [{ t: at(-5), depthM: 3 }], null],
  ["none without a bottom", [{ t: at(9), noBottom: true } as const], null],
])("of soundings it takes %s", (_, depths, depthM) => {
  expect(soundingAt(depths, at(9))?.depthM ?? null).toBe(depthM);
});
