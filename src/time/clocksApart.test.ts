/*
 * Feeds pairs of wall time `t` and monotonic time `m` to the clocks and checks the jumps between
 * them. Each reading is compared with the one before, so the order of the calls matters.
 */
import { expect, test } from "vitest";
import { ClocksApart } from "./clocksApart.ts";
import { ObservationClock } from "./observationClock.ts";

test("a sleep and a clock that is set are noticed once, a drifting clock never", () => {
  const apart = new ClocksApart();
  const seen = (
    [
      [1000, 0],
      [2000, 1000],
      // Slept for ten minutes, which the monotonic clock did not count.
      [603_000, 2000],
      [604_000, 3000],
      [4000, 4000],
      [6900, 5000],
      [9800, 6000],
    ] as const
  ).map(([t, m]) => apart.since({ t, m }));
  // The lead goes from 1000 to 601,000, then back to 0. The last two steps drift by 1900 each,
  // within the 2000 allowed, and do not add up.
  expect(seen).toEqual([0, 0, 600_000, 0, -601_000, 0, 0]);
});

test("GPS time does not run on through a sleep", () => {
  const clock = new ObservationClock();
  clock.step({ t: 0, m: 0 });
  clock.discipline(5000, 0, 100);
  clock.step({ t: 1000, m: 1000 });
  expect([clock.apartMs, clock.now(1000)?.gpsTime]).toEqual([0, 6000]);
  clock.step({ t: 62_000, m: 2000 });
  expect([clock.apartMs, clock.now(2000)]).toEqual([60_000, undefined]);
  clock.discipline(67_000, 2000, 100);
  clock.step({ t: 63_000, m: 3000 });
  expect([clock.apartMs, clock.now(3000)?.gpsTime]).toEqual([0, 68_000]);
});
