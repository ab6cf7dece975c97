/*
 * Drives one DepthFeed by hand-set clock steps and checks its verdicts, its episodes and what it
 * tells the hub. Each step runs lapse, then instruments, then view, so readings that grew too old
 * are gone before new ones are judged. The feed reads the tide through a closure and the armed
 * watches through a shared object, so a test changes either one between steps without building a
 * new feed. Hub calls are collected as strings in the order they came. All of this state is made
 * afresh before each test.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { madeDepthFact, madeDepthWindow } from "../../../test/made/madeDepthWindow.ts";
import { NO_TIDE } from "../../compute/tideDatum.ts";
import { localDestination } from "../../geo.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import type { TideState } from "../../tide/tideModel.ts";
import { DepthFeed, type DepthFeedHub } from "./depthFeed.ts";

const HERE = { lat: 60, lon: 24 };
const WALL = 1_700_000_000_000;
/**
 * Both clocks advance together here, WALL apart, so a reading stamped WALL + 500 also has the
 * monotonic time 500. Only the restart test sets them apart.
 */
const at = (m: number) => ({ t: WALL + m, m });
const known = (now: number, rate = 0): TideState => ({ state: "known", ...NO_TIDE, now, rate });

let tide: TideState;
let told: string[];
let armed: { grounding: boolean; sounder: boolean };
let feed: DepthFeed;

beforeEach(() => {
  tide = known(0);
  told = [];
  // The hub holds this very object as its watch, so tests must change its fields; a new object
  // assigned here later would not reach the feed.
  armed = { grounding: true, sounder: true };
  const tell = (what: string) => () => {
    told.push(what);
  };
  const hub: DepthFeedHub = {
    watch: armed,
    groundFix: (m) => told.push(`fix ${m}`),
    groundBeat: tell("beat"),
    boatKnown: tell("boat known"),
    sounderBeat: (m) => told.push(`sounder ${m}`),
    boatGpsHeard: tell("boat gps"),
    changed: tell("changed"),
  };
  // The closure looks the variable up at each call, so assigning another tide is enough for the
  // next judgement to use it.
  feed = new DepthFeed({ at: () => tide }, hub);
});

const self = (m: number, fields: Partial<BoatPosition> = {}): BoatPosition => ({
  ...HERE,
  time: WALL + m,
  accuracy: 5,
  speed: 0,
  heading: null,
  ...fields,
});
const sounding = (m: number, depthBelowTransducerM: number): InstrumentSnapshot => ({
  depth: { source: "DPT", talker: "SD", time: WALL + m, depthBelowTransducerM },
});

/**
 * A step without a snapshot takes a held sounding away, because a missing depth differs from the
 * last one. Tests that want to keep a sounding pass it again.
 */
function step(m: number, position: BoatPosition | null, snapshot: InstrumentSnapshot = {}) {
  feed.lapse(at(m));
  feed.instruments(at(m), snapshot, position, false);
  return feed.view(at(m));
}

/** She lies still until then: one fix proves nothing. */
function lieStill(m: number) {
  step(m - 1000, self(m - 1000));
  return step(m, self(m));
}

/** Ten metres of water, a bar of half a metre 60 m to the north. */
const window = () => madeDepthFact(madeDepthWindow(HERE, (_, north) => (north > 60 ? 0.5 : 10)));

test("a boat that runs up to a charted bar is told in time, and counted down", () => {
  feed.depthWindowRead(at(0), window());
  const northward = (m: number, metres: number) =>
    self(m, { ...localDestination(60, 24, metres, 0), speed: 4, heading: 0 });
  const alarms: number[] = [];
  for (let s = 1; s <= 24; s++) {
    // She starts south of HERE and makes 4 m each second. At s = 13 she is 12 m north, 48 m from
    // the bar, and nothing sounds yet. At s = 14 there are 44 m left, which is 11 s, and at s = 24
    // there are 4 m, which is 1 s.
    const { grounding } = step(s * 1000, northward(s * 1000, 4 * s - 40));
    if (grounding.alarm) alarms.push(Math.round(grounding.shownSec ?? Number.NaN));
  }
  // She needs 47 m to a stop.
  expect(alarms).toEqual([11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1]);
  // The fix alone would ask for a step only at 29 000. The shown seconds need one about a second
  // on.
  expect(feed.due(24_000)).toBeLessThanOrEqual(25_002);
});

test("a falling sounder alarms, and a Silence outlives a restart", () => {
  lieStill(0);
  step(500, self(500), sounding(500, 5));
  // At rest a touch needs three readings in a row. These are the first two, and the one at 1000
  // completes the run.
  for (const m of [600, 800]) step(m, self(m), sounding(m, 1.7));
  const { sounder, sounderGap } = step(1000, self(1000), sounding(1000, 1.7));
  expect([sounder.alarm, sounder.bareNow, sounderGap]).toEqual([true, true, null]);
  feed.sounder.mute(at(1500));
  const stored = JSON.parse(JSON.stringify(feed.snapshot()));
  // Neither restore nor view calls the hub, so its watch is enough here.
  feed = new DepthFeed({ at: () => tide }, { ...({} as DepthFeedHub), watch: armed });
  // The monotonic clock has begun again at 10 while the wall clock went on. The 30 s since the
  // mute at 1500 can therefore only be counted by wall time, and 90 s of the lock remain.
  feed.restore({ t: WALL + 31_500, m: 10 }, stored, false);
  expect(feed.view({ t: WALL + 31_500, m: 10 }).sounder).toMatchObject({ muted: true, lockRemainingSec: 90 });
});

describe("an echo of little water", () => {
  const FISH = 1;
  const NO_BOTTOM = 0;
  // In the second row the reading without a bottom ends the run of touches. Otherwise the two
  // echoes, 3 s apart, would pass as one lasting touch. In the fourth row two readings exactly
  // 2000 ms apart are just enough.
  test.each<[string, depthsM: number[], everyMs: number, speed: number, alarms: boolean]>([
    ["of one reading is a fish for a boat at rest", [9, FISH, 9, 9, FISH, 9], 1000, 0, false],
    [
      "now and then is one also where the bottom is out of reach",
      [9, FISH, NO_BOTTOM, FISH, NO_BOTTOM],
      1500,
      0,
      false,
    ],
    ["of three readings in a row is none", [9, FISH, FISH, FISH], 500, 0, true],
    ["that lasts for two seconds is none", [9, FISH, FISH], 2000, 0, true],
    ["alarms a boat under way at once", [9, FISH], 1000, 2, true],
  ])("%s", (_, depthsM, everyMs, speed, alarms) => {
    const moving = (m: number) => self(m, { ...localDestination(60, 24, (speed * m) / 1000, 0), speed, heading: 0 });
    // Nineteen fixes come first, so that her speed is established before the first sounding is
    // judged.
    for (let m = 1000; m < 20_000; m += 1000) step(m, moving(m));
    const heard = depthsM.map((depthM, i) => {
      const m = 20_000 + i * everyMs;
      const reading = { source: "DPT", talker: "SD", time: WALL + m, depthBelowTransducerM: depthM };
      const depth = { ...reading, ...(depthM === NO_BOTTOM && { noBottom: true as const }) };
      return step(m, moving(m), { depth }).sounder.alarm;
    });
    expect(heard.includes(true)).toBe(alarms);
  });
});

describe("which readings count", () => {
  const taken = (m: number, position: BoatPosition) => {
    // The key is the held fix object itself, so a changed identity means that the position was
    // accepted.
    const before = feed.hazardBasis(at(m)).fixKey;
    step(m, position);
    return feed.hazardBasis(at(m)).fixKey !== before;
  };

  test.each([
    ["younger than 5 s", self(5001), true],
    ["5 s old", self(5000), false],
    ["from the future", self(10_001), false],
    ["without a place", self(10_000, { lat: Number.NaN }), false],
  ])("a fix %s", (_, position, expected) => expect(taken(10_000, position)).toBe(expected));

  test("a fix never goes back within its source, by the clock that both were stamped on", () => {
    const boat = { id: "boat-gps:local:local:GP:GP" };
    expect(taken(10_000, self(10_000, boat))).toBe(true);
    // GPS time is known from now on, and this device's clock was ten minutes fast.
    expect(taken(11_000, self(11_000, { ...boat, observedAt: WALL - 600_000 }))).toBe(true);
    // Its own time is later than that of the held fix, but its observedAt is 1 ms earlier, and
    // that decides. An equal observedAt, as in the next line, is accepted.
    expect(taken(11_500, self(11_200, { ...boat, observedAt: WALL - 600_001 }))).toBe(false);
    expect(taken(11_600, self(11_300, { ...boat, observedAt: WALL - 600_000 }))).toBe(true);
    // Another source has no order to keep with the last one: this fix is older than the held one,
    // yet only 3 s old.
    expect(taken(12_000, self(9000))).toBe(true);
  });

  test("a sounding must be fresh and newer", () => {
    step(10_000, null, sounding(5000, 9));
    expect(told).not.toContain("sounder 5000");
    step(10_000, null, sounding(5001, 9));
    step(10_001, null, sounding(5000, 8));
    // The beat carries the time of the reading, 5001, not that of the step, 10 000.
    expect(told.filter((what) => what.startsWith("sounder"))).toEqual(["sounder 5001"]);
  });
});

test("in a GPS gap the window is held for 20 s, then the boat is lost", () => {
  const fact = window();
  feed.depthWindowRead(at(0), fact);
  expect(feed.depthNeed(at(0))).toBeNull();
  lieStill(1000);
  expect(feed.depthNeed(at(1000))).toMatchObject({ fix: { ...HERE, speed: 0, heading: null }, groundAlarmSec: 5 });
  expect(feed.due(1000)).toBe(6000);
  expect(step(5999, self(1000)).ground.ground?.clear).toBe(true);
  // The same position is offered again, but lapse has just dropped it at an age of 5000 ms, and it
  // is now too old to be taken back.
  expect(step(6000, self(1000)).ground).toEqual({ groundGap: "course-unknown" });
  // The gap is counted from the fix's own time: 1000 + 20 000.
  expect([feed.depthNeed(at(6000)), feed.due(6000)]).toEqual(["hold", 21_000]);
  expect(step(20_999, null).grounding.arm).toBe("armed");
  expect(step(21_000, null).grounding.arm).toBe("pending");
  expect([feed.depthNeed(at(21_000)), feed.due(21_000)]).toEqual([null, null]);
});

test("an old sounding lapses by itself", () => {
  lieStill(0);
  expect(step(1, self(1), sounding(0, 5)).sounderGap).toBeNull();
  expect(step(4999, self(4999), sounding(0, 5)).sounderGap).toBeNull();
  // The unchanged reading is not taken a second time, so its age alone ends it.
  expect(step(5000, self(5000), sounding(0, 5)).sounderGap).toBe("no-depth");
});

test("a step with the same readings judges nothing again, yet a resting boat keeps her watch alive", () => {
  feed.depthWindowRead(at(0), window());
  step(0, self(0));
  told.length = 0;
  const verdict = feed.groundVerdict;
  // Verdicts are compared by identity: an equal but new object would mean that the ground was
  // judged again.
  step(500, self(0));
  expect([told, feed.groundVerdict === verdict]).toEqual([[], true]);

  // A last-known place is accepted though it is an hour old, and its fix is told at the time of
  // the step.
  const resting = self(-3_600_000, { kind: "last-known" });
  step(1000, resting);
  const rested = feed.groundVerdict;
  // The tide was last judged at 0 and the threshold is 0.005 m. The step at 0.004 leaves that mark
  // where it was, so small changes add up until one passes it.
  for (const [now, isJudged] of [
    [0.004, false],
    [0.006, true],
  ] as const) {
    told.length = 0;
    tide = known(now);
    step(2000, resting);
    expect([told, feed.groundVerdict !== rested]).toEqual([["fix 2000", "beat"], isJudged]);
  }
  expect(feed.hazardBasis(at(2000)).fix).toBeNull();
  expect(feed.collisionMotion).toBeNull();
});

test("the tide is told on the datum that the window was built on", () => {
  const fact = madeDepthFact(madeDepthWindow(HERE, () => 3, { tide: { ...NO_TIDE, z0: 1 } }));
  tide = { ...known(0.5), z0: 0.4 } as TideState;
  lieStill(0);
  feed.depthWindowRead(at(0), fact);
  // 3 m below mean water, which stands 0.1 m under the level now.
  expect(feed.groundVerdict.ground?.clearM).toBeCloseTo(3.1 - 1.8, 6);
  tide = { state: "none" };
  // Assigning a tide judges nothing by itself; this call makes the feed compare it with the one
  // last judged on.
  feed.tideResolved(at(0));
  expect(feed.groundVerdict.ground?.clearM).toBeCloseTo(3 - 1.8, 6);
  tide = { state: "unknown", why: "failed" };
  feed.tideResolved(at(0));
  expect(feed.groundVerdict).toEqual({ groundGap: "tide-failed" });
});

test("the window is read ahead only for an armed grounding watch", () => {
  for (let m = 0; m <= 5000; m += 1000) {
    step(m, self(m, { ...localDestination(60, 24, 0.003 * m, 90), speed: 3, heading: 90 }));
  }
  expect(feed.depthNeed(at(5000))).toMatchObject({
    fix: { speed: expect.closeTo(3, 1), heading: expect.closeTo(90, 0) },
  });
  // The need is worked out from the watch at each call, so the same fix is now asked for as if she
  // lay still.
  armed.grounding = false;
  expect(feed.depthNeed(at(5000))).toMatchObject({ fix: { speed: 0, heading: null } });
});

test("settings are taken where they are valid, and only then kept", () => {
  const command = { type: "anchor.settings", hazardNotices: true, groundAlarmMode: "both", draft: 2.2, alarmUkc: -1 };
  feed.depthSettings(at(0), command);
  expect([feed.hazardNotices, feed.groundAlarmMode, feed.params.draft, feed.params.alarmUkc]).toEqual([
    true,
    "both",
    2.2,
    0,
  ]);
  told.length = 0;
  // The two invalid values are passed over and the others equal what is held, so nothing is
  // reported as changed.
  feed.depthSettings(at(1), { ...command, groundAlarmMode: "loud", hazardNotices: null });
  expect(told).toEqual([]);
  const next = new DepthFeed({ at: () => tide }, { ...({} as DepthFeedHub), watch: armed });
  next.restore(at(0), JSON.parse(JSON.stringify(feed.snapshot())), true);
  expect(next.snapshot()).toEqual(feed.snapshot());
});
