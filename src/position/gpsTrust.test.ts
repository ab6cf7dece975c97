/*
 * Checks how long a GPS may repeat one position before it is doubted, and what the user is then
 * told. Times are handed in as plain numbers, so minutes pass at once. The objects remember the
 * run between calls, so the order of the fixes is part of a test.
 */
import { describe, expect, it } from "vitest";
import { BoatGpsTrust, gpsHoldLine, HeldPosition, OwnGpsTrack } from "./gpsTrust.ts";

const HERE = { lat: 10, lon: 180 };

it("compares a run with its first position, across the antimeridian too", () => {
  const held = new HeldPosition();
  expect(held.see({ ...HERE, time: 0 })).toBe(0);
  expect(held.see({ lat: 10 + 5e-8, lon: -180, time: 1000 })).toBe(1000);
  // A drift in steps too small to see is still a drift.
  expect(held.see({ lat: 10 + 12e-8, lon: 180, time: 2000 })).toBe(0);
  // The same place, but observed before the last fix: the run starts over.
  expect(held.see({ lat: 10 + 12e-8, lon: 180, time: 1000 })).toBe(0);
  expect(held.see({ lat: Number.NaN, lon: 180, time: 3000 })).toBe(0);
});

describe("this device's GPS", () => {
  const figures = { acc: 5, sats: 9 };

  it("holds after a minute at one position, live for 3 min after its figures last changed", () => {
    const gps = new OwnGpsTrack();
    // The satellite count changes once, at 30 s, without breaking the run. So live ends at 30 +
    // 180 = 210 s, not at 180.
    const at = (s: number) => gps.see({ ...HERE, time: s * 1000 }, s < 30 ? figures : { ...figures, sats: 8 });
    expect(at(0)).toBeNull();
    expect(at(30)).toBeNull();
    expect(at(59)).toBeNull();
    expect(at(60)).toEqual({ since: 0, live: true });
    expect(at(209)).toEqual({ since: 0, live: true });
    expect(at(210)).toEqual({ since: 0, live: false });
  });

  it("goes on with its run after a restart", () => {
    const before = new OwnGpsTrack();
    before.see({ ...HERE, time: 1e12 }, figures);
    // `signalAt` is −1 as no change of the figures was seen yet. The same figures after the
    // restart are no change either, so the hold is not live.
    expect(before.run).toEqual({ ...HERE, since: 1e12, signal: "5||9|", signalAt: -1 });
    const after = new OwnGpsTrack(JSON.parse(JSON.stringify(before.run)));
    expect(after.see({ ...HERE, time: 1e12 + 60_000 }, figures)).toEqual({ since: 1e12, live: false });
  });
});

// Only a speed that contradicts the standstill gets the position refused; without a speed nothing
// contradicts it.
it.each([
  [0.6, false],
  [0.4, true],
  [null, true],
])("with a speed of %s m/s, accepts a boat position that repeats for 10 s: %s", (speed, accepted) => {
  const trust = new BoatGpsTrust();
  expect(trust.accept({ ...HERE, time: 0 }, speed)).toBe(true);
  expect(trust.accept({ ...HERE, time: 9999 }, speed)).toBe(true);
  expect(trust.accept({ ...HERE, time: 10_000 }, speed)).toBe(accepted);
});

// Whole minutes are cut down, 150 s to 2, but 59 s still reads as 1.
it.each([
  [59, true, undefined, "This device’s GPS is stuck (1 min): a drag won’t show until it moves again"],
  [150, false, "Boat GPS", "Boat GPS has not moved in 2 min — its position may be stale"],
  [60, false, "Nav tablet", "The GPS on Nav tablet has not moved in 1 min — its position may be stale"],
])("after %i s, live %s, on %s says “%s”", (seconds, live, whose, line) => {
  expect(gpsHoldLine({ since: 0, live }, seconds * 1000, whose)).toBe(line);
});
