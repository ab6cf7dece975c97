/*
 * Checks the wording of dates, clock times and lengths of time against fixed moments, so no result
 * depends on the machine's clock or time zone. The tests of clock times and stretches build their
 * inputs with one helper and compare them with a shared late evening, which sets calendar days and
 * elapsed hours at odds. The current language is state shared between tests: the expected texts
 * are English, except in the German test, which switches over and back.
 */
import { expect, test } from "vitest";
import {
  clockFromNow,
  clockText,
  dateText,
  dayRange,
  durationText,
  localTime,
  monthRange,
  offsetText,
} from "./dateWords.ts";
import { deFormat } from "./de/format.ts";
import { setLang } from "./index.ts";

/**
 * The added Z makes Date.parse read the text as UTC, and the offset of 0 leaves it there, so
 * "2026-06-10T23:30" gives hours 23 wherever the test runs.
 */
const at = (iso: string) => localTime(Date.parse(`${iso}Z`), 0);
/**
 * Half an hour before midnight on a Wednesday, so that a time only 40 minutes later already counts
 * as tomorrow.
 */
const now = at("2026-06-10T23:30");

test("a zone moves the clock and the day", () => {
  expect(localTime(Date.parse("2026-12-31T23:30Z"), 60)).toMatchObject({
    year: 2027,
    month: 0,
    day: 1,
    weekday: 5,
    hours: 0,
  });
  // Going back 210 minutes is 3 h 30 min: 01:00 on 1 March becomes 21:30 on 28 February, as 2026
  // is no leap year.
  expect(localTime(Date.parse("2026-03-01T01:00Z"), -210)).toMatchObject({ month: 1, day: 28, hours: 21, minutes: 30 });
  // The offset of -1 puts moment 0 before 1970, and the clock must wrap to 23:59 instead of
  // turning negative.
  expect([0, 90, -1].map((zone) => clockText(localTime(0, zone)))).toEqual(["00:00", "01:30", "23:59"]);
});

test("clock times are told from today", () => {
  // The wording follows the difference in day numbers. 12 and 16 June are 2 and 6 days on, where a
  // weekday is enough; 17 June is 7 and would repeat today's Wednesday, so it takes a date.
  // Yesterday, at -1, takes a date too.
  const cases = [
    ["2026-06-10T07:05", "07:05"],
    ["2026-06-11T00:10", "tomorrow 00:10"],
    ["2026-06-12T06:20", "Fri 06:20"],
    ["2026-06-16T06:20", "Tue 06:20"],
    ["2026-06-17T06:20", "17 Jun, 06:20"],
    ["2026-06-09T06:20", "9 Jun, 06:20"],
    ["2027-01-02T06:20", "2 Jan 2027, 06:20"],
  ] as const;
  for (const [time, text] of cases) expect(clockFromNow(at(time), now)).toBe(text);
  expect(dateText(at("2025-06-10T00:00"), now)).toBe("10 Jun 2025");
});

test("stretches of days and months leave out what both ends share", () => {
  expect(dayRange(at("2026-06-03T00:00"), at("2026-06-09T00:00"), now)).toBe("3–9 Jun");
  expect(dayRange(at("2026-05-28T00:00"), at("2026-06-03T00:00"), now)).toBe("28 May – 3 Jun");
  // Only the end outside the year of now shows its year, so the closing day stays a bare "3 Jan".
  expect(dayRange(at("2025-12-30T00:00"), at("2026-01-03T00:00"), now)).toBe("30 Dec 2025 – 3 Jan");
  expect(monthRange(at("2025-06-01T00:00"), null)).toBe("Jun 2025 – now");
  expect(monthRange(at("2025-06-01T00:00"), at("2026-07-01T00:00"))).toBe("Jun 2025 – Jul 2026");
  expect(monthRange(at("2025-06-01T00:00"), at("2025-07-01T00:00"))).toBe("Jun – Jul 2025");
  expect(monthRange(at("2025-06-01T00:00"), at("2025-06-30T00:00"))).toBe("Jun 2025");
});

test("both days of a German stretch are ordinals", () => {
  setLang("de", deFormat);
  const words = dayRange(at("2026-06-03T00:00"), at("2026-06-09T00:00"), now);
  // Switching back before the expectation keeps a failed comparison from leaving German on for
  // later tests.
  setLang("en");
  // dayRange passes the first day as the bare number 3, so its full stop has to come from the
  // German range pattern, while the one after 9 comes with the closing date.
  expect(words).toBe("3.–9. Juni");
});

test("offsets are rough, lengths are not", () => {
  // Under a day, minutes are rounded to tens: 114 is 1 h and 5.4 tens, so 50 min, while 115 has
  // 5.5 tens, which round to 6 and carry into 2 h. From a day on, whole hours are rounded: 47 h 40
  // min becomes 48 h, or 2 d.
  const offsets = [
    [0.4, "now"],
    [59.4, "in 59 min"],
    [-64, "1 h ago"],
    [114, "in 1 h 50 min"],
    [115, "in 2 h"],
    [-1440, "1 d ago"],
    [47 * 60 + 40, "in 2 d"],
    [50 * 60, "in 2 d 2 h"],
  ] as const;
  for (const [minutes, text] of offsets) expect(offsetText(minutes)).toBe(text);
  // Rounding comes before the choice of unit, so 59.6 s turns into 60 and reads "1 min", and 3599
  // s turns into 60 minutes and reads "1 h". A negative length is held at 0. Unlike offsets,
  // lengths under a day keep their exact minutes, as in "3 h 5 min".
  const lengths = [
    [-5, "0 s"],
    [59.4, "59 s"],
    [59.6, "1 min"],
    [3599, "1 h"],
    [11_100, "3 h 5 min"],
    [86_399, "1 d"],
    [187_200, "2 d 4 h"],
  ] as const;
  for (const [seconds, text] of lengths) expect(durationText(seconds)).toBe(text);
});
