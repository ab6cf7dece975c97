/*
 * Checks the pure functions behind a time-line card with times and levels worked out by hand:
 * where a picked or keyed time lands, where labels find room, and how a tide is put into words.
 * Times are offsets from one fixed midnight, so no result hangs on the clock of the machine. Units
 * are shared module state, which the tide tests set anew before they read any text.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { setUnits } from "../../../src/units.ts";
import { levelAt, type TimelineCurve, type TimeRange } from "../../model/tide/timelineData.ts";
import { staleWords } from "./tideTimeline.ts";
import { TIDE_FLAVOR } from "./timelineFlavor.ts";
import { labelled, leftBetween } from "./timelinePlot.ts";
import { keyedTime, pickedTime } from "./timeScrub.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const MIDNIGHT = Date.UTC(2026, 5, 1);
/** Three minutes past a whole step. */
const NOW = MIDNIGHT + 12 * HOUR + 3 * MINUTE;
/**
 * Runs from 09:03 to 60:03 after MIDNIGHT, so neither end is a whole step and a pick beyond it
 * must round inwards, to 09:10 or 60:00.
 */
const RANGE: TimeRange = { from: NOW - 3 * HOUR, to: NOW + 48 * HOUR };

function curveOf(levels: readonly number[]): TimelineCurve {
  const points = levels.map((h, i) => ({ t: MIDNIGHT + i * 10 * MINUTE, h }));
  const source = () => "";
  return { kind: "curve", lat: 0, lon: 0, source, staleDays: 0, staleLimitDays: 365, points, extremes: [] };
}

describe("a time that is picked", () => {
  it.each([
    ["goes by ten minutes", NOW + HOUR, MIDNIGHT + 13 * HOUR],
    ["is now, close to now", NOW + MINUTE, null],
    ["stops at the last whole step within the curve", RANGE.to + HOUR, MIDNIGHT + 60 * HOUR],
    ["stops at the first one", RANGE.from - HOUR, MIDNIGHT + 9 * HOUR + 10 * MINUTE],
  ])("%s", (_, at, picked) => expect(pickedTime(at, RANGE, NOW)).toBe(picked));

  // Keys move from the exact 12:03 without rounding or clamping; that is left to pickedTime. Null
  // leads back to now, while undefined marks a key that is not handled.
  it.each([
    ["ArrowRight", false, NOW + HOUR],
    ["ArrowRight", true, NOW + 10 * MINUTE],
    ["ArrowDown", false, NOW - HOUR],
    ["PageDown", false, NOW - 24 * HOUR],
    ["End", false, RANGE.to],
    ["Home", false, null],
    ["a", false, undefined],
  ])("is led on by %s, with Shift: %s", (key, shiftKey, at) => {
    expect(keyedTime({ key, shiftKey }, NOW, RANGE)).toBe(at);
  });
});

// For [20, 110] the edge at 2 is covered, and the next start is 20 + 19 + 2 = 41, whose words end
// at 76, before the label that begins at 91.
it.each([
  ["at the edge", [90, 200], 2],
  ["after the label that lies there", [20, 110], 41],
  ["behind two that are close to each other", [20, 60, 160], 81],
  ["nowhere", [20, 60, 100], null],
])("which side is the flood is said %s", (_, labels, left) => {
  expect(leftBetween(labels, 35, 140)).toBe(left);
});

it("of two high waters on a narrow curve, whose labels would lie on each other at its edge, the first is named", () => {
  const high = (t: number) => ({ t, h: 1, kind: "high" as const });
  // The label for 45 is only 26 from the one at 19, less than the 38 two halves need, so it is
  // dropped.
  const middles = labelled({ extremes: [high(2), high(45), high(90)] }, (at) => Math.max(19, at));
  expect(middles.map(({ t, middle }) => [t, middle])).toEqual([
    [2, 19],
    [90, 90],
  ]);
});

describe("a tide in words", () => {
  // The first test leaves feet set; the readings below expect metres.
  beforeEach(() => setUnits({ length: "m" }));

  it("is told more finely where it rises by little, and by one place in feet", () => {
    // Spans of 0.8 m and exactly 1 m: only a span below one metre gets the second decimal.
    const [small, large] = [curveOf([0.2, 1]), curveOf([0, 1])];
    expect([TIDE_FLAVOR.value(0.5, small), TIDE_FLAVOR.value(0.5, large)]).toEqual(["0.50 m", "0.5 m"]);
    setUnits({ length: "ft" });
    expect(TIDE_FLAVOR.value(0.5, small)).toBe("1.6 ft");
  });

  // The reading is taken at the middle point, so the trend compares the outer two: 0.001 m in
  // twenty minutes is 0.003 m an hour, below the slack rate of 0.01.
  it.each([
    [[2, 2.0005, 2.001], "2.00 m slack"],
    [[2, 2.2, 2.4], "2.20 m ↑ rising"],
    [[2.4, 2.2, 2], "2.20 m ↓ falling"],
  ])("%j reads %s", (levels, words) => {
    expect(TIDE_FLAVOR.reading(curveOf(levels), MIDNIGHT + 10 * MINUTE)).toBe(words);
  });

  it("stays beyond the ends of its curve as it was there", () => {
    const curve = curveOf([1, 2, 4]);
    const at = (minutes: number) => levelAt(curve, MIDNIGHT + minutes * MINUTE);
    expect([-60, 5, 15, 20, 90].map(at)).toEqual([1, 1.5, 3, 4, 4]);
  });

  it.each([
    [59.6, "60 days"],
    [60, "2 months"],
    [400, "13 months"],
  ])("constants of %d days are %s old", (days, age) => expect(staleWords(days)).toContain(age));
});
