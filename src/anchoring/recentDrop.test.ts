/*
 * Builds synthetic one-second tracks that end at a fixed time and feeds them to the drop finder,
 * the audio window, the bow track and the speed profile. Expected times are mostly written as
 * seconds before that end, so the number of positions after an event gives its age.
 */
import { expect, test } from "vitest";
import { distanceM, localDestination } from "../geo.ts";
import { DEFAULT_PARAMS } from "../settings/boatParams.ts";
import type { TimedFix } from "./anchorLanding.ts";
import { bowTrack } from "./bowTrack.ts";
import { RECENT_MS, recentAudioWindow, suggestDropBack } from "./recentDrop.ts";
import { speedProfile } from "./speedProfile.ts";

const SPOT = { lat: 43, lon: 16 };
const NOW = Date.UTC(2026, 6, 1, 18);

/** So many metres north of the spot, second by second; the last one is now. */
const way = (...metres: readonly number[]): TimedFix[] =>
  metres.map((north, i) => {
    const t = NOW - (metres.length - 1 - i) * 1000;
    return { t, ...localDestination(SPOT.lat, SPOT.lon, north, 0), accuracy: 2 };
  });
/**
 * Leaves out `from` and includes `to`, so ramps can be chained without a doubled position: 0 to
 * 200 by 2 gives 100 values, 2 to 200.
 */
const ramp = (from: number, to: number, step: number): number[] =>
  Array.from(
    { length: Math.round(Math.abs(to - from) / step) },
    (_, i) => from + Math.sign(to - from) * step * (i + 1),
  );
const seconds = (t: number) => Math.round((NOW - t) / 1000);

const HULL = { fromBowM: 5, maxRodeM: 60 };

// Each pair is the age of drop and back in seconds. Returning from 200 to 165 by 0.5 takes 70
// positions, hence 70; six more of swinging make it 76 and 6. Without a turn the drop falls on the
// first position.
test.each([
  ["one that turns back", way(0, ...ramp(0, 200, 2), ...ramp(200, 165, 0.5)), [70, 0]],
  [
    "one that turns back, and swings",
    way(0, ...ramp(0, 200, 2), ...ramp(200, 165, 0.5), ...ramp(165, 171, 1)),
    [76, 6],
  ],
  ["one that sails on", way(0, ...ramp(0, 200, 2)), [100, 0]],
  ["a single position", way(0), [0, 0]],
  ["none", [], [0, 0]],
])("the drop on a track: %s", (_, fixes, [drop, back]) => {
  const { dropT, backT } = suggestDropBack(fixes, NOW, HULL);
  // A precision of -1 accepts a difference below 5 seconds.
  expect([seconds(dropT), seconds(backT)]).toEqual([expect.closeTo(drop ?? 0, -1), expect.closeTo(back ?? 0, -1)]);
});

test("what can be looked at reaches from the first sound or position to the last", () => {
  const fixes = way(...ramp(0, 60, 1));
  const span = { t0: NOW - 2 * RECENT_MS, t1: NOW - 30_000 };
  expect(recentAudioWindow([span], fixes, NOW)).toEqual({ t0: NOW - RECENT_MS, t1: NOW });
  expect(recentAudioWindow([], fixes, NOW)).toEqual({ t0: NOW - 59_000, t1: NOW });
  // This sound ended before the window began, so nothing is left to span.
  expect(recentAudioWindow([{ t0: 0, t1: 10 }], [], NOW)).toBeNull();
});

test("the boat's GPS tells the way of her bow while her compass is heard", () => {
  const hull = { ...DEFAULT_PARAMS, loa: 12, gpsAntennaFromBow: 9 };
  const boat = way(...ramp(0, 200, 1)).filter(({ t }) => seconds(t) < 20 || seconds(t) > 45);
  const heading = { t: NOW - 150_000, headingDeg: 90, headingTrue: true };
  const track = bowTrack(boat, [heading], hull);
  const [first] = track.fixes;
  expect([track.fromBowM, first && distanceM(first, boat[0] ?? SPOT)]).toEqual([0, expect.closeTo(9, 1)]);
  // The heading is too old from 75 seconds ago on.
  expect(track.gap(NOW - 190_000, NOW - 100_000)).toBeNull();
  expect(track.gap(NOW - 100_000, NOW - 50_000)).toMatchObject({ heading: false });
  const steered = bowTrack(boat, [heading, { ...heading, t: NOW - 70_000 }], hull);
  // Positions are missing between 46 and 19 seconds ago, which makes 27 seconds; the later heading
  // covers both sides.
  expect(steered.gap(NOW - 100_000, NOW)).toEqual({ ms: 27_000, heading: true });
  expect(bowTrack(boat, [], { ...hull, gpsAntennaFromBow: null })).toMatchObject({ fromBowM: 6, fixes: boat });
});

test("her speed is that of some seconds, whatever a single position says", () => {
  const speeds = speedProfile(way(...ramp(0, 40, 2)));
  expect(speeds.map(({ speed }) => speed)).toEqual(speeds.map(() => expect.closeTo(2, 1)));
  // Without this, an empty profile would pass the comparison above.
  expect(speeds).toHaveLength(20);
});
