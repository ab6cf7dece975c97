/*
 * Plays positions of one talker on one link through the snapshot, a sentence every 500 ms, and
 * checks whether they are taken for one receiver or two. Each place is a distance east of one
 * point, so a list of metres describes a whole track.
 */
import { expect, test } from "vitest";
import { localDestination } from "../geo.ts";
import { applyNmeaReading } from "./applyReading.ts";
import type { InstrumentSnapshot } from "./reading.ts";

const AT = { lat: 10, lon: -60 };

/** Sentences of one name on one link, each so many metres east: the places that counted, and how many receivers spoke. */
function heard(
  eastM: readonly number[],
  lateMs = (_i: number) => 0,
): { readonly counted: readonly number[]; readonly receivers: number } {
  let snapshot: InstrumentSnapshot = {};
  const counted = eastM.map((m, i) => {
    const stamp = { source: "RMC", talker: "GP", time: i * 500 - lateMs(i) };
    const position = { ...stamp, ...localDestination(AT.lat, AT.lon, m, 90) };
    const sentence = { raw: "", talker: "GP", type: "RMC", fields: [] };
    snapshot = applyNmeaReading(snapshot, { sentence, time: i * 500, position });
    // Turns the longitude back into metres; exact equality works because both come from the same
    // calculation.
    return eastM.find((one) => localDestination(AT.lat, AT.lon, one, 90).lon === snapshot.position?.lon) ?? Number.NaN;
  });
  return { counted, receivers: snapshot._receivers?.known.size ?? 0 };
}

const seconds = Array.from({ length: 60 }, (_, s) => s);

test.each([
  ["she drags away from one that stands still", seconds.flatMap((s) => [5, 10 + s])],
  ["she drags away from one that stands still and speaks last", seconds.flatMap((s) => [10 + s, 5])],
])("two receivers with one name are kept apart: %s", (_, eastM) => {
  const { counted, receivers } = heard(eastM);
  expect(receivers).toBe(2);
  // The last 50 sentences begin at second 35, when she is 45 m east: a place below 35 m would be
  // the still one's.
  expect(counted.slice(-50).filter((m) => m < 35)).toEqual([]);
});

// The 400 m error makes two leaps, there and back, and four are needed. At 30 m a sentence each
// step is a leap, but none goes back.
test.each([
  ["errs for a moment, again and again", seconds.map((s) => (s % 25 === 24 ? 400 : s / 10))],
  ["rounds to 18 m in one of its sentences", seconds.flatMap((s) => [s / 10, s % 2 === 0 ? 18.5 : 0])],
  ["sails fast", seconds.map((s) => s * 30)],
])("one receiver stays one that %s", (_, eastM) => {
  expect(heard(eastM)).toEqual({ counted: eastM, receivers: 1 });
});

test("one receiver stays one whose sentences now and then come late while she drags", () => {
  const isLate = (i: number) => i % 6 === 5;
  // Twenty steps of 500 ms are the 10 s of lateness: a late sentence tells a place 60 m behind.
  const eastM = seconds.map((s) => (isLate(s) ? s - 20 : s) * 3);
  expect(heard(eastM, (i) => (isLate(i) ? 10_000 : 0)).receivers).toBe(1);
});
