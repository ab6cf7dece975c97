/*
 * Checks that a bare time of day lands on the day nearest to a reference time, that position texts
 * come only in pairs, and that a difference in precision alone does not make two positions differ.
 */
import { expect, test } from "vitest";
import { differ, positionFields, sentenceObservationTime } from "./utcLabel.ts";

/**
 * Just past midnight: 23:59:59.5 put on this day lies almost 24 hours ahead, more than half a day,
 * so its label loses one day.
 */
const NOW = Date.UTC(2026, 0, 25, 0, 0, 0, 400);
const rmc = (time: string, date: string) => [time, "A", "", "", "", "", "", "", date];

test.each([
  ["the day before, just after midnight", "GGA", ["235959.50"], Date.UTC(2026, 0, 24, 23, 59, 59, 500)],
  ["the fifth field of GLL", "GLL", ["", "", "", "", "000001"], Date.UTC(2026, 0, 25, 0, 0, 1)],
  ["the day before by its date, too", "RMC", rmc("235959", "240126"), Date.UTC(2026, 0, 24, 23, 59, 59)],
  ["a date one day behind", "RMC", rmc("000001", "240126"), Date.UTC(2026, 0, 25, 0, 0, 1)],
  ["a date 1024 weeks back", "RMC", rmc("000000", "110606"), Date.UTC(2026, 0, 25)],
  ["no date", "RMC", rmc("000001", ""), Date.UTC(2026, 0, 25, 0, 0, 1)],
  ["ZDA, which sends the time alone", "ZDA", ["000002", "24", "01", "2026"], Date.UTC(2026, 0, 25, 0, 0, 2)],
])("%s", (_, type, fields, label) => {
  expect(sentenceObservationTime(type, fields, NOW)).toBe(label);
});

// The other way round: at 23:59:59.400 the midnight of the same day lies more than half a day
// back, so a day is added.
test("late in the evening a label just after midnight is tomorrow's", () => {
  expect(sentenceObservationTime("GGA", ["000000"], NOW - 1000)).toBe(Date.UTC(2026, 0, 25));
});

test.each(["240000", "000060", "00000", "000000.", "006000", ""])("%j is no time", (time) => {
  expect(sentenceObservationTime("GGA", [time], NOW)).toBeUndefined();
});

test("the position texts of a sentence, where it has both", () => {
  expect(positionFields("GLL", ["1000.0", "N", "06000.0", "W"])).toEqual(["1000.0", "06000.0"]);
  expect(positionFields("RMC", ["", "A", "1000.0", "N", "06000.0", "W"])).toEqual(["1000.0", "06000.0"]);
  expect(positionFields("GGA", ["", "1000.0", "N", "", "W"])).toBeUndefined();
  expect(positionFields("GST", ["", "1", "2", "3"])).toBeUndefined();
});

// With unequal decimals the distance must exceed one step of the coarser text: 0.0004 stays within
// 0.001, 0.0011 does not. With equal decimals any distance counts.
test.each([
  ["1000.1234", "1000.123", false],
  ["1000.1231", "1000.122", true],
  ["1000.123", "1000.125", true],
  ["1000.12", "1000.12", false],
  ["x", "1000.12", false],
])("%s and %s differ: %s", (a, b, answer) => {
  expect(differ([a, "0"], [b, "0"])).toBe(answer);
});
