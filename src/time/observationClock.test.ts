/*
 * Pins down how a clock is anchored to GPS time, runs on from there and forgets it. Most tests
 * pass the monotonic time `m` by hand, so no real time goes by and the results are exact. Fixes go
 * through `disciplineFix`, which may refuse them, while `discipline` sets an anchor directly;
 * `now` then shows what was believed, and undefined means that no GPS time is known.
 */
import { expect, test } from "vitest";
import { ObservationClock } from "./observationClock.ts";

const G = Date.UTC(2026, 5, 1, 12);

function anchored(uncertaintyMs = 50): ObservationClock {
  const clock = new ObservationClock();
  clock.discipline(G, 1000, uncertaintyMs);
  return clock;
}

test("without a fix the device's own clock stands in, and only where it is asked for", () => {
  const clock = new ObservationClock();
  expect(clock.now(5)).toBeUndefined();
  expect(clock.nowOrDevice(77, 5)).toEqual({ gpsTime: 77, uncertaintyMs: 1000 });
  expect(clock.stamp({ time: 77, wall: 77, m: 5 })).toEqual({ time: 77 });
  expect(clock.stamp({ time: 77, wall: 77, m: 5, observedAt: 70 })).toEqual({
    time: 77,
    observedAt: 70,
    uncertaintyMs: 1,
  });
});

test("GPS time runs on with a growing error, and back only for receipts that waited", () => {
  const clock = anchored();
  // The error grows by 50 millionths of the time since the anchor: 60 000 ms add 3 ms to the 50.
  expect(clock.now(61_000)).toEqual({ gpsTime: G + 60_000, uncertaintyMs: 53 });
  expect(clock.now(999)).toBeUndefined();
  expect(clock.at(999)?.gpsTime).toBe(G - 1);
  expect(clock.at(999)?.uncertaintyMs).toBeGreaterThan(50);
  // The reading waited 200 ms between its receipt at 500 and 700, when it was seen, so 200 ms come
  // off the G + 60 000 of that moment.
  expect(clock.stamp({ time: 500, wall: 700, m: 61_000 })).toEqual({
    time: 500,
    observedAt: G + 59_800,
    uncertaintyMs: 53,
  });
});

test("a coarse offer waits until the anchor has aged past it", () => {
  const clock = anchored(100);
  const hours5 = 18_000_000;
  // Five hours add 900 ms to the anchor's error of 100. One millisecond before that it is still
  // just under 1000, so the offer is turned down; at equal errors the new offer wins.
  clock.discipline(0, 999 + hours5, 1000);
  expect(clock.now(1000 + hours5)?.gpsTime).toBe(G + hours5);
  clock.discipline(0, 1000 + hours5, 1000);
  expect(clock.now(1000 + hours5)).toEqual({ gpsTime: 0, uncertaintyMs: 1000 });
});

// A negative error, a time that is no number, and a receipt before the anchor's own at 1000. The
// errors of 1 ms would otherwise beat the anchor's 50.
test.each([
  [0, 2000, -1],
  [Number.NaN, 2000, 1],
  [0, 999, 1],
])("the offer %d at %d with an error of %d is ignored", (gpsTime, m, uncertaintyMs) => {
  const clock = anchored();
  clock.discipline(gpsTime, m, uncertaintyMs);
  expect(clock.now(1000)?.gpsTime).toBe(G);
});

test("a fix is carried on to its receipt, never back", () => {
  const clock = new ObservationClock();
  clock.disciplineFix({ gpsTime: G, fixTime: G + 200, wall: G, m: 10 });
  // The fix time lies 200 ms after the receipt, and the GPS time is left as it was. Without an
  // error of its own a fix counts as good to 1000 ms.
  expect(clock.now(10)).toEqual({ gpsTime: G, uncertaintyMs: 1000 });
  clock.disciplineFix({ gpsTime: G + 1000, fixTime: G + 1000, wall: G + 1300, m: 1010, uncertaintyMs: 100 });
  expect(clock.now(1010)).toEqual({ gpsTime: G + 1300, uncertaintyMs: 100 });
});

const MINUTE = 60_000;
const WEEKS_1024 = 1024 * 7 * 24 * 60 * MINUTE;

/**
 * Of each position: when it came, how far its own stamp is from GPS time then, and how old it is said to be. `toldMs`: how
 * far off GPS time the clock is after each; null: it knows none.
 */
test.each<{
  what: string;
  wallAheadMs?: number;
  /**
   * Where the second number falls by as much as the first one rises, the receiver's stamp stands
   * still: the same position is sent again.
   */
  fixes: readonly (readonly [atMs: number, stampAheadMs: number, saidAgeMs?: number])[];
  toldMs: readonly (number | null)[];
}>([
  { what: "an old position", fixes: [[0, -10 * MINUTE]], toldMs: [null] },
  {
    what: "an old position that is repeated as new",
    fixes: [0, 2000, 6000, 60_000].map((atMs) => [atMs, -10 * MINUTE - atMs]),
    toldMs: [null, null, null, null],
  },
  {
    what: "an old position that is repeated, and was taken for new the first time",
    fixes: [0, 2000, 6000, 60_000].map((atMs) => [atMs, -10 * MINUTE - atMs, atMs]),
    toldMs: [null, null, null, null],
  },
  {
    what: "old positions that come in a rush",
    fixes: [0, 100, 200].map((atMs) => [atMs, -10 * MINUTE + atMs * 40]),
    toldMs: [null, null, null],
  },
  {
    what: "an old one between good ones",
    fixes: [
      [0, 0],
      [1000, -3 * MINUTE],
      [2000, 0],
    ],
    toldMs: [0, 0, 0],
  },
  {
    what: "a receiver that knows better than this device",
    wallAheadMs: 3 * 60 * MINUTE,
    fixes: [0, 3000, 6000].map((atMs) => [atMs, 0]),
    toldMs: [null, null, 0],
  },
  { what: "a receiver whose count of weeks began anew", fixes: [[0, -WEEKS_1024]], toldMs: [0] },
])("GPS time by $what", ({ wallAheadMs = 0, fixes, toldMs }) => {
  const clock = new ObservationClock();
  const told = fixes.map(([m, stampAheadMs, saidAgeMs = 0]) => {
    const wall = G + m + wallAheadMs;
    // The device's clock may be wrong by `wallAheadMs`, so the fix time is counted back from
    // `wall`, and the receiver's stamp from true GPS time.
    clock.disciplineFix({ gpsTime: G + m + stampAheadMs, fixTime: wall - saidAgeMs, wall, m });
    const now = clock.now(m);
    return now ? now.gpsTime - G - m : null;
  });
  expect(told).toEqual(toldMs);
});

test("a receiver that knows better than this device is believed at once after a sleep", () => {
  const clock = new ObservationClock();
  const hear = (t: number, m: number) => {
    clock.step({ t, m });
    clock.disciplineFix({ gpsTime: t - 300 + 10 * MINUTE, fixTime: t - 300, wall: t, m });
    return clock.now(m)?.gpsTime;
  };
  expect([hear(G, 0), hear(G + 6000, 6000)]).toEqual([undefined, G + 6000 + 10 * MINUTE]);
  // The wall clock went on by 54 s and the monotonic one by 1 s, so the step drops the anchor. The
  // fix is from after the leap, and one is enough here, where the first hearing needed a second.
  expect(hear(G + MINUTE, 7000)).toBe(G + 11 * MINUTE);
});

test("a fix that was on its way when the device's clock was set tells no GPS time", () => {
  const clock = new ObservationClock();
  clock.step({ t: G, m: 0 });
  const wall = G + 3000 + MINUTE;
  clock.step({ t: wall, m: 3000 });
  // The clock was set ahead by a minute when it read G + 3000. The fix time of G + 2000 lies
  // before that, so its apparent age of 61 s means nothing.
  clock.disciplineFix({ gpsTime: G + 2000, fixTime: G + 2000, wall, m: 3000, uncertaintyMs: 100 });
  expect(clock.now(3000)).toBeUndefined();
});

test("a reading moves back by its age, and one from the future has none", () => {
  const clock = anchored(1000);
  const reading = { time: 0, observedAt: G + 1500, uncertaintyMs: 1000, depthM: 4 };
  // The reading seems to lie 1500 ms ahead, but the two errors of 1000 ms allow for 2000, which
  // leaves an age of 500. The 3000 ms below are more than both errors explain.
  expect(clock.project(reading, 9000, 1000)).toEqual({ ...reading, time: 8500 });
  expect(clock.project({ ...reading, observedAt: G + 3000 }, 9000, 1000)).toBeUndefined();
});

test("a wall time is found on the monotonic clock once there is a reader", () => {
  const clock = new ObservationClock();
  expect(clock.monotonicAt(5000)).toBe(5000);
  clock.setMonotonic(() => ({ wall: 9000, m: 400 }));
  // 8900 is 100 ms before the reader's wall time, hence 100 ms before its 400.
  expect(clock.monotonicAt(8900)).toBe(300);
});
