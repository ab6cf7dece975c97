/*
 * Drives a DeadCoreGuard with made-up times and checks when it shows the dead core's line and when
 * it chimes. The guard reads no clock, so minutes of silence pass at once. One table covers a core
 * that simply falls silent; the other tests cover answers, the host's sleep and cores that end
 * repeatedly. Polling changes the guard's chime state, so times must be given in rising order.
 */
import { expect, test } from "vitest";
import { DEADMAN, type DeadmanRecord } from "../present/deadman.ts";
import { DeadCoreGuard, type GuardedOutput } from "./guards.ts";

const MINUTE = 60_000;
const record = (watching: boolean, armed: boolean): DeadmanRecord => ({ ...DEADMAN, watching, armed });
/**
 * Leaves the key out when there is no record, so that the guard keeps the one it had.
 */
const out = (deadman?: DeadmanRecord): GuardedOutput => ({ watchLine: "Anchored", ...(deadman && { deadman }) });

/** At which of the minutes the guard chimes, and at which it shows its line. */
function polled(guard: DeadCoreGuard<GuardedOutput>, minutes: readonly number[]) {
  const said = minutes.map((minute) => ({ minute, shown: guard.poll(minute * MINUTE) }));
  const at = (test: (shown: GuardedOutput) => boolean) =>
    said.flatMap(({ minute, shown }) => (shown && test(shown) ? [minute] : []));
  return { lines: at(({ watchLine }) => watchLine === DEADMAN.watchLine), chimes: at(({ sound }) => Boolean(sound)) };
}

/**
 * Chosen around the limits: 0.5 is exactly the stale time and still shows nothing, 2 is the first
 * chime, and 17 is the reminder 15 minutes after it.
 */
const MINUTES = [0, 0.5, 1, 2, 2.1, 10, 16.9, 17, 17.1, 60];

test.each([
  ["nothing heard yet", [], [], []],
  ["nothing watched", [out(record(false, false))], [], []],
  ["an alarm that is off", [out(record(true, false))], [1, 2, 2.1, 10, 16.9, 17, 17.1, 60], []],
  ["an armed watch", [out(record(true, true))], [1, 2, 2.1, 10, 16.9, 17, 17.1, 60], [2, 17]],
  ["the record carried on", [out(record(true, true)), out()], [1, 2, 2.1, 10, 16.9, 17, 17.1, 60], [2, 17]],
])("a core falls silent: %s", (_, heard, lines, chimes) => {
  const guard = new DeadCoreGuard<GuardedOutput>();
  for (const output of heard) guard.answered(output, 0);
  expect(polled(guard, MINUTES)).toEqual({ lines, chimes });
});

test("an answer ends the silence, and the host's own sleep is none", () => {
  const guard = new DeadCoreGuard<GuardedOutput>();
  guard.answered(out(record(true, true)), 0);
  expect(polled(guard, [2, 3]).chimes).toEqual([2]);
  guard.heard(4 * MINUTE);
  expect(polled(guard, [4.5, 6]).chimes).toEqual([6]);
  // Silence now counts from minute 20, so 20.5 is just 30 seconds and not yet stale.
  guard.resumed(20 * MINUTE);
  expect(polled(guard, [20.5])).toEqual({ lines: [], chimes: [] });
});

test("a core that ends again and again is told every two minutes, but its own alarm goes before the chime", () => {
  const guard = new DeadCoreGuard<GuardedOutput>();
  const sound = DEADMAN.sound;
  const seen = (sounds: boolean) => {
    const chimes: number[] = [];
    guard.answered(out(record(true, true)), 0);
    // Each lives for three seconds.
    for (let second = 0; second < 300; second += 5) {
      guard.replaced(second * 1000);
      // Three seconds is less than the 30 that prove a new core, so this does not end the silence
      // counted from 0.
      guard.answered({ ...out(), sound: sounds ? sound : null }, (second + 3) * 1000);
      if (guard.poll((second + 4) * 1000)?.sound) chimes.push(second);
    }
    return chimes;
  };
  // The poll at 119 s is too early, the one at 124 s chimes, and the next chime needs 120 s more,
  // at 244 s.
  expect([seen(true), seen(false)]).toEqual([[], [120, 240]]);
  // The next one lives.
  for (let second = 300; second < 600; second += 5) guard.answered(out(), second * 1000);
  expect(guard.poll(600_000)).toBeNull();
});
