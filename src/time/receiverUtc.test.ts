/*
 * Checks how the receivers' UTC corrects a computer's clock that is hours off, and when that
 * correction is dropped. Every report is heard at the same wall time, so only its offset, its
 * order and whether it is dated matter. The last test covers the step before, in which a sentence
 * becomes such a report.
 */
import { expect, test } from "vitest";
import { ReceiverUtc } from "./receiverUtc.ts";
import { sentenceUtc } from "./utcLabel.ts";

const WALL = Date.UTC(2026, 2, 1, 12);
const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const WEEKS_1024 = 7168 * DAY;

type Told = readonly [aheadMs: number, dated?: boolean];

function heard(...told: readonly Told[]): ReceiverUtc {
  const receivers = new ReceiverUtc();
  for (const [aheadMs, dated = true] of told) receivers.hear({ ms: WALL + aheadMs, dated }, WALL);
  return receivers;
}
/**
 * Three reports are the fewest that can set `aheadMs`.
 */
const thrice = (...told: Told) => [told, told, told];

// Whole spans of 1024 weeks come off first, which leaves -6 hours of the weeks row. What then lies
// within a quarter of an hour of whole days counts as 0, as the -7 days do. The first dated report
// throws out the undated ones, and a followed offset stands while one of the nine kept reports
// agrees with it.
test.each<[string, readonly Told[], number | null]>([
  ["three hours behind the receiver", thrice(3 * HOUR), 3 * HOUR],
  ["days and hours behind", thrice(3 * DAY + 6 * HOUR), 3 * DAY + 6 * HOUR],
  ["some minutes off, which is the same tide", thrice(-600_000), 0],
  ["right, and the receiver's date is wrong", thrice(-7 * DAY), 0],
  ["six hours ahead of a receiver that begins to count its weeks anew", thrice(-WEEKS_1024 - 6 * HOUR), -6 * HOUR],
  ["known by one garbled sentence alone", [[5 * HOUR]], null],
  ["known by the time of day alone", thrice(-4 * HOUR, false), -4 * HOUR],
  ["known by a date too", [...thrice(-4 * HOUR, false), ...thrice(2 * DAY - 4 * HOUR)], 2 * DAY - 4 * HOUR],
  [
    "told differently by two receivers",
    [
      ...thrice(3 * HOUR),
      ...Array(4)
        .fill([[9 * HOUR], [3 * HOUR]])
        .flat(),
    ],
    3 * HOUR,
  ],
])("a clock that is %s", (_, told, aheadMs) => {
  expect(heard(...told).aheadMs).toBe(aheadMs);
});

test.each([
  ["some seconds", 0, 5000, false],
  ["some hours", 0, -3 * HOUR, true],
  ["some seconds, and is hours off", 3 * HOUR, 5000, true],
])("a clock that was set by %s is right until it is told otherwise", (_, aheadMs, byMs, isInDoubt) => {
  const receivers = heard(...thrice(aheadMs));
  receivers.clocksApart(byMs);
  // The wait is counted from the first step, here at 0, and is over at 10 000 exactly, though
  // nobody has told the hour.
  const seen = [0, 9000, 10_000].map((m) => {
    receivers.step(m);
    return receivers.isAwaited;
  });
  expect([receivers.aheadMs, ...seen]).toEqual([null, isInDoubt, isInDoubt, false]);
});

test("a sentence tells the hour with its own date, or on the nearest day", () => {
  const rmc = (date: string) => ["110000", "A", "", "", "", "", "", "", date];
  expect(sentenceUtc("RMC", rmc("270226"), WALL)).toEqual({ ms: WALL - 2 * DAY - HOUR, dated: true });
  // No date, a 32nd day and a date cut short all leave just the time of day, and 11:00 is nearest
  // to noon on the same day.
  for (const date of ["", "320126", "2702"]) {
    expect(sentenceUtc("RMC", rmc(date), WALL)).toEqual({ ms: WALL - HOUR, dated: false });
  }
});
