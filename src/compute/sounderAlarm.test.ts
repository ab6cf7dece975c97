/*
 * Pins down how an echo sounder reading becomes clearance under the keel, and how that clearance
 * becomes seconds until touch. The table feeds one 4 m reading through each reference. The later
 * tests mostly measure from the keel, so draft and transducer depth drop out and the alarm limits
 * can be set directly.
 */
import { describe, expect, test } from "vitest";
import { judgeSounderSample } from "../watch/depth/depthJudgement.ts";
import { DEFAULT_DEPTH_PARAMS } from "./depthAlarmSettings.ts";
import { type DepthSounding, sounderAlarmJudgement, sounderClearanceM, sounderWaterDepthM } from "./sounderAlarm.ts";

const NEVER = Number.POSITIVE_INFINITY;
const boat = { ...DEFAULT_DEPTH_PARAMS, transducerDepth: 0.5, alarmUkc: 0.5 };

// A positive offset replaces the set transducer depth, a negative one replaces depth and draft
// together: 4 - 1.2 = 2.8. Zero counts as no offset, so 4 + 0.5 - 1.8 = 2.7.
test.each<[string, DepthSounding, clearance: number, water: number]>([
  ["the transducer", {}, 2.7, 4.5],
  ["a transducer that says how deep it sits", { offsetM: 0.5 }, 2.7, 4.5],
  ["a transducer that says where the keel is", { offsetM: -1.2 }, 2.8, 4.6],
  ["an offset of nothing", { offsetM: 0 }, 2.7, 4.5],
  ["the surface", { reference: "surface" }, 2.2, 4],
  ["the keel", { reference: "keel" }, 4, 5.8],
])("4 m below %s", (_, reading, clearance, water) => {
  const sounding = { depthBelowTransducerM: 4, ...reading };
  expect(sounderClearanceM(sounding, 1.8, 0.5)).toBeCloseTo(clearance, 9);
  expect(sounderWaterDepthM(sounding, boat)).toBeCloseTo(water, 9);
});

describe("with so much water under the keel", () => {
  const judge = (depthBelowTransducerM: number, speed: number | null) =>
    sounderAlarmJudgement({ depthBelowTransducerM, reference: "keel" }, boat, speed, 5);

  test("enough for the way to a stop is clear", () => {
    // At 3 m/s she needs 30 m to stop, where the bottom may have risen 1.5 m: 0.5 + 1.5 = 2 m is
    // wanted.
    const judged = judge(2.7, 3);
    expect(judged).toMatchObject({ clear: true, touchSec: NEVER, bareTouchSec: NEVER, horizonSec: 10 });
    expect(judged?.aheadClearM).toBeCloseTo(1.2, 9);
  });

  test("less may be gone before she stops", () => {
    const judged = judge(1.5, 3);
    // The margin of 1 m is used up after 20 m of slope, the whole 1.5 m after 30 m, which still
    // counts as within reach.
    expect(judged?.touchSec).toBeCloseTo(20 / 3, 6);
    expect(judged?.bareTouchSec).toBeCloseTo(10, 6);
    expect(judged).toMatchObject({ clear: false, bareNow: false, aheadClearM: 0 });
  });

  // A margin of exactly zero already alarms.
  test.each([
    ["a boat that lies still has enough", judge(0.6, 0), { clear: true, touchSec: NEVER }],
    ["or too little", judge(0.5, 0), { clear: false, touchSec: 0, bareTouchSec: NEVER, horizonSec: 5 }],
    ["or none", judge(-0.1, 0), { clear: false, touchSec: 0, bareTouchSec: 0, bareNow: true }],
    ["too little needs no speed", judge(0.4, null), { touchSec: 0, horizonSec: 5, aheadClearM: 0.4 }],
  ])("%s", (_, judged, expected) => expect(judged).toMatchObject(expected));
});

test("what cannot be judged tells only whether she floats", () => {
  const deep = { depthBelowTransducerM: 9 };
  // Without a speed, a positive margin gives no judgement.
  expect(judgeSounderSample(deep, null, boat, 0)).toEqual({ result: null, afloatNow: true });
  expect(judgeSounderSample({ ...deep, noBottom: true }, 0, boat, 0)).toEqual({ result: null, afloatNow: false });
  expect(judgeSounderSample({}, 0, boat, 0)).toEqual({ result: null, afloatNow: false });
  expect(judgeSounderSample(null, 0, boat, 0)).toEqual({ result: null, afloatNow: false });
});

test("a judgement is merely shallow while the bare keel keeps water", () => {
  const judge = (depthBelowTransducerM: number) =>
    judgeSounderSample({ depthBelowTransducerM, reference: "keel" }, 0, boat, 42).result;
  // The touch is immediate, so it bears the sample's own time.
  expect(judge(0.3)).toMatchObject({ ashoreSec: NEVER, shallow: { shallow: true, clearM: 0.3 }, touch: { at: 42 } });
  expect(judge(0)).toMatchObject({ ashoreSec: 0, bareNow: true, shallow: { shallow: false } });
});
