/*
 * Pins the rules for a boat's depth figures, the alarm modes, the arming of the sounder watch and
 * the lookahead, by calling pure functions on literal input.
 */
import { expect, test } from "vitest";
import {
  alarmKeel,
  chartAlarmOn,
  DEFAULT_DEPTH_PARAMS,
  depthParamsFrom,
  isGroundAlarmMode,
  sounderAlarmOn,
  sounderWatchWanted,
} from "./depthAlarmSettings.ts";
import { alarmLookaheadDistanceM, alarmLookaheadTimeSec } from "./stopping.ts";

test("only valid figures are taken over those held", () => {
  const held = { ...DEFAULT_DEPTH_PARAMS, draft: 2.1, alarmUkc: 0.4 };
  // A draft of 0 and a clearance of -1 fall back to 2.1 and 0.4, and the text "9" is not
  // converted. Only the water level may be negative, so -2 is taken.
  expect(depthParamsFrom({ draft: 0, alarmUkc: -1, waterLevel: -2, groundAlarmSec: "9" }, held)).toEqual({
    ...held,
    waterLevel: -2,
  });
  expect(depthParamsFrom("text", held)).toEqual(held);
  expect(alarmKeel(held)).toBeCloseTo(2.5);
});

test("the mode turns each judge on", () => {
  const on = (["off", "chart", "sounder", "both"] as const).map((groundAlarmMode) => [
    chartAlarmOn({ groundAlarmMode }),
    sounderAlarmOn({ groundAlarmMode }),
  ]);
  expect(on).toEqual([
    [false, false],
    [true, false],
    [false, true],
    [true, true],
  ]);
  expect(["both", "Both", "", null].map(isGroundAlarmMode)).toEqual([true, false, false, false]);
});

// Each row names only the facts that differ from the idle ones in the test body, where a mode is
// on and nothing else holds.
test.each([
  ["stays as it was until a mode is said", { alarmOn: null, requested: true, virtualGps: true }, true],
  ["arms on a reading", { freshReading: true }, true],
  ["outlives a stale feed", { requested: true }, true],
  ["waits for a reading", {}, false],
  ["never arms for a simulated boat", { requested: true, freshReading: true, virtualGps: true }, false],
  ["ends with its mode", { alarmOn: false, requested: true, episodeHeld: true }, false],
])("the sounder watch %s", (_, facts, expected) => {
  const idle = { alarmOn: true, virtualGps: false, requested: false, episodeHeld: false, freshReading: false };
  expect(sounderWatchWanted({ ...idle, ...facts })).toBe(expected);
});

// Distance is speed times time throughout: 3 m/s for 10 s gives 30 m. A negative or unreadable
// speed counts as 0 yet keeps the 5 s of reaction.
test.each([
  [3, 5, 30, 10],
  [0, 5, 0, 5],
  [-1, 5, 0, 5],
  [Number.NaN, 5, 0, 5],
  [3, Number.NaN, 15, 5],
])("at %d m/s and a reaction of %d s she runs %d m for %d s", (speed, reaction, distance, time) => {
  expect(alarmLookaheadDistanceM(speed, reaction)).toBeCloseTo(distance, 9);
  expect(alarmLookaheadTimeSec(speed, reaction)).toBeCloseTo(time, 9);
});
