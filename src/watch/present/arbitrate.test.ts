/*
 * Checks how a set of alarm facts becomes one presented alarm, its sound and its words. Most cases
 * lay a few facts over the empty set and call `arbitrate`, so a result shows which fact won and
 * what title, tone and body it got. The rest call the helpers for stall text, notices, rings and
 * beeper limits directly. Wording is compared in English, and the language is state shared by the
 * tests, so it is put back after each one.
 */
import { afterEach, describe, expect, test } from "vitest";
import { useCoreLang } from "../../i18n/coreLangs.ts";
import { ALARM_SOUNDS, beepHz, beepIntervalMs, sirenLevelOf } from "../../sound/alarmSounds.ts";
import type { DepthTouch } from "../depth/depthTouch.ts";
import type { CoreRequest } from "../request.ts";
import { actionsFor } from "./alarmKinds.ts";
import { holdRingsUnderAlarm, noticeRequest } from "./alarmSound.ts";
import { LOST } from "./alarmWords.ts";
import { type AlarmFacts, arbitrate, NO_ALARM_FACTS, spokenOn, stallText } from "./arbitrate.ts";
import { DEADMAN } from "./deadman.ts";

// The last test switches to German. Resetting here rather than in that test's body also covers the
// case where one of its expectations fails.
afterEach(() => {
  useCoreLang("en");
});

/**
 * `bareSec` defaults to infinity, which makes a touch shallow but not aground. With `at` 0, the
 * time left at moment `m` is `sec` less `m` in seconds.
 */
const touch = (sec: number, bareSec = Number.POSITIVE_INFINITY): DepthTouch => ({
  sec,
  bareSec,
  horizonSec: 40,
  at: 0,
  afloat: false,
});
const SHALLOW = touch(20);
/**
 * Due later than SHALLOW, 30 s against 20 s, so a case where it leads proves that aground outranks
 * sooner.
 */
const AGROUND = touch(30, 30);
const drag = { title: "DRAG", body: "out", level: 0.5 };
const owed = (line: string, due = true) => ({ due, line });
/**
 * The line is not null, so `choose` uses it as the body and does not call `stallText`. The other
 * fields let the same object be passed to `stallText` itself.
 */
const stall = { ...owed("stopped"), kind: "NO_GPS", watch: "anchor", fullTracking: true, plain: "" } as const;
const source = { kind: "sounder-stall", title: "NO DEPTH", line: "quiet", spoken: "noDepth" } as const;

describe("the one alarm presented", () => {
  // The columns are the case's name, the facts, then the expected kind, title, spoken key and
  // `heard`. `heard` is null for depth, drag and weather, since it names just the owed warnings.
  test.each<[string, Partial<AlarmFacts>, string, string, string, string | null]>([
    [
      "chart and sounder alike",
      { grounding: SHALLOW, sounder: SHALLOW, drag },
      "grounding",
      "SHALLOW — chart",
      "shallow",
      null,
    ],
    [
      "the one aground first",
      { grounding: SHALLOW, sounder: AGROUND },
      "sounder",
      "AGROUND — sounder",
      "shallow",
      null,
    ],
    ["the sooner first", { grounding: touch(9), sounder: touch(8) }, "sounder", "SHALLOW — sounder", "shallow", null],
    ["drag over weather", { drag, weather: { text: "squall" }, stall }, "drag", "DRAG", "drag", null],
    [
      "weather over lag",
      { weather: { text: "squall" }, coreLag: owed("late") },
      "weather",
      "WEATHER WARNING",
      "weather",
      null,
    ],
    [
      "lag over a stop",
      { coreLag: owed("late"), stall },
      "core-lag",
      "BACKGROUND PROCESS RUNNING BEHIND",
      "lag",
      "coreLag",
    ],
    [
      "lag that was heard",
      { coreLag: owed("late", false), stall },
      "anchor-stall",
      "ANCHOR WATCH STOPPED",
      "anchorStopped",
      "stall",
    ],
    [
      "a stop over data loss",
      { stall: { ...stall, watch: "grounding" }, dataLoss: owed("blind") },
      "grounding-stall",
      "GROUNDING WATCH STOPPED",
      "groundingStopped",
      "stall",
    ],
    [
      "data loss over silence",
      { dataLoss: owed("blind"), source },
      "grounding-stall",
      "GROUNDING ALARM: NO DEPTH DATA",
      "dataLoss",
      "dataLoss",
    ],
    ["silence last", { stall: { ...stall, due: false }, source }, "sounder-stall", "NO DEPTH", "noDepth", "source"],
  ])("%s", (_, facts, kind, title, spoken, heard) => {
    const decision = arbitrate({ ...NO_ALARM_FACTS, m: 0, ...facts });
    expect(decision).toMatchObject({ alarm: { kind, title }, spoken, heard });
  });

  test("nothing", () => {
    // A stall and a data loss that are present but no longer due must not be presented.
    const decision = arbitrate({ ...NO_ALARM_FACTS, m: 0, stall: { ...stall, due: false }, dataLoss: owed("", false) });
    expect(decision).toEqual({ alarm: null, sound: null, heard: null, spoken: null });
  });
});

const soundOf = (facts: Partial<AlarmFacts>, m = 0) => arbitrate({ ...NO_ALARM_FACTS, m, ...facts }).sound;

test("each tone has its own fields", () => {
  const siren = { tone: "siren", level: 0.5, vibrate: [0, 700, 300], priority: 4 };
  // The level of 0.5 comes from the drag fact and replaces the siren's own level of 1.
  expect(soundOf({ drag })).toEqual({ ...siren, cycle: { words: "Anchor. Anchor.", lang: "en" } });
  const chime = { tone: "chime", level: 0.45, vibrate: [0, 90, 140, 90, 1600], priority: 4 };
  expect(soundOf({ stall })).toEqual({ ...chime, once: true });
  // The most urgent touch sets the beeps, whichever alarm is shown. 10 s later it is due in 10 of 40 s.
  const beeper = { urgency: 0.75, hz: 1285, intervalMs: 392.5 };
  // The charted touch stays first although the sounder's is more urgent. The seconds are passed on
  // as measured at `at`, not as left at `m`, because the host counts down itself.
  const touches = [
    { sec: 30, horizonSec: 40, at: 0 },
    { sec: 20, horizonSec: 40, at: 0 },
  ];
  expect(soundOf({ grounding: AGROUND, sounder: SHALLOW }, 10_000)).toMatchObject({
    tone: "depth",
    ...beeper,
    touches,
  });
  // Infinity means no touch within the horizon: it adds no urgency and reaches the host as null.
  expect(soundOf({ sounder: { ...SHALLOW, sec: Number.POSITIVE_INFINITY } })).toMatchObject({
    urgency: 0,
    touches: [{ sec: null }],
  });
});

test.each([
  [touch(0, 0), 0, "The keel is touching bottom now."],
  [touch(20, 20), 500, "The keel is predicted to touch bottom in 20 s."],
  [touch(5), 6000, "Less water under the keel now than the clearance you set."],
  [touch(5), 100, "Less water under the keel than the clearance you set is predicted in 5 s."],
  [{ ...touch(5), afloat: true }, 6000, "Shallow water near. The boat speed is unknown, so no time can be given."],
])("what a depth alarm says: %o after %i ms", (grounding, m, body) => {
  // Seconds are rounded up: 20 s seen after 500 ms leaves 19.5 and reads "20 s". A time already
  // past reads as now, unless the speed is unknown, when no time is given.
  expect(arbitrate({ ...NO_ALARM_FACTS, m, grounding }).alarm?.body).toBe(body);
});

test("why a watch stopped", () => {
  const noGps = (fields: object, context = {}) => stallText({ ...stall, ...fields }, context);
  const action = { anchorNoFixAction: "Look at the phone." };
  // The age is rounded to whole minutes and is at least 1: 150,000 ms is 2.5 and gives 3, while
  // 20,000 ms would round to 0 and gives 1.
  expect(noGps({}, { ...action, fixAgeMs: 150_000 })).toMatch(/^No position for 3 min: .* Look at the phone\.$/);
  expect(noGps({}, { ...action, fixAgeMs: 20_000 })).toMatch(/^No position for 1 min/);
  // The action belongs to the anchor watch, so a grounding stall ignores it and takes its general
  // text.
  expect(noGps({ watch: "grounding" }, action)).toMatch(/grounding alarm cannot see the boat.*the sky\.$/);
  expect(noGps({ fullTracking: false })).toMatch(/the sky\. If a GPS test app/);
  expect(noGps({ kind: "GPS_OFF" })).toMatch(/^Location is switched off/);
  expect(noGps({ kind: "NONE", plain: "all well" })).toBe("all well");
});

test("what is wrong, presented or not", () => {
  const silent = { anchor: true, sounder: true };
  const facts = { ...NO_ALARM_FACTS, m: 0, drag, sounder: SHALLOW, coreLag: owed("", false), silent };
  // Unlike `arbitrate`, this lists conditions that are masked or already heard: the lag is
  // included with `due` false. The order is that of the checks in `spokenOn`.
  expect(spokenOn({ ...facts, stall })).toEqual(["drag", "shallow", "lag", "anchorStopped", "noPosition", "noDepth"]);
  expect(spokenOn({ ...NO_ALARM_FACTS, m: 0, stall: { ...stall, kind: "NONE" } })).toEqual([]);
});

test("a weather warning is answered by its own three buttons", () => {
  expect(actionsFor("weather").map(({ id, op }) => `${op} ${id}`)).toEqual([
    "weather silence-1h",
    "weather silence-8h",
    "weather disable",
  ]);
  const facts = { ...NO_ALARM_FACTS, m: 0, weather: { text: "" } };
  // `silenceable` looks for a button whose id is exactly "silence", so the timed ids do not count.
  expect(arbitrate(facts).alarm?.silenceable).toBe(false);
});

test("the beeper, the siren's level and the sounds offered keep their limits", () => {
  // Urgency is clamped to 0 to 1, which keeps the pitch between 760 and 1460 Hz.
  expect([-1, 0, 1, 2].map(beepHz)).toEqual([760, 760, 1460, 1460]);
  expect([0, 1, 9].map(beepIntervalMs)).toEqual([1300, 90, 90]);
  // Numbers are held between 0.2 and 1. What is not a usable number, such as NaN or the string
  // "1", gives full loudness.
  expect([0.05, 0.4, 3, Number.NaN, "1"].map(sirenLevelOf)).toEqual([0.2, 0.4, 1, 1, 1]);
  const offered = ALARM_SOUNDS.map(({ sound, ms }) => [sound, Math.round(ms)]);
  const last = [
    ["chime", 400],
    ["hazard", 345],
    ["vessel", 1500],
  ];
  expect(offered).toEqual([["siren", 1520], ["depth", 2414], ...last]);
});

test("rings of calls fall silent under an alarm", () => {
  const rings: CoreRequest[] = [{ kind: "ring", call: { id: "1" } }, { kind: "ring", call: null }, { kind: "notice" }];
  // These keep the original objects. `holdRingsUnderAlarm` puts a changed copy into the array, so
  // `call` still shows the ring as it was.
  const [call, ...others] = rings;
  holdRingsUnderAlarm(rings, { priority: 3 });
  expect(rings).toEqual([call, ...others]);
  // Priority 4 is the lowest that counts as an alarm. The ring without a call and the notice stay
  // as they are.
  holdRingsUnderAlarm(rings, { priority: 4 });
  expect(rings).toEqual([{ ...call, silent: true }, ...others]);
  expect(noticeRequest("vessel", 7)).toEqual({
    kind: "notice",
    tone: "vessel",
    m: 7,
    priority: 1,
    refuseMuted: true,
    vibrate: [0, 200, 250, 200, 250, 200],
    words: "Collision.",
    lang: "en",
  });
});

test("a host's words for a dead core follow the language, and leave the application's name to it", () => {
  // The spread reads the properties now, so this copy keeps its English words while later reads of
  // `DEADMAN` follow the language.
  const english = { ...DEADMAN };
  expect(english.lost.open).toBe("Not watching: open {app}");
  useCoreLang("de");
  expect(DEADMAN.alarm.title).not.toBe(english.alarm.title);
  expect(LOST.anchor.title).toBe(DEADMAN.alarm.title);
  expect(DEADMAN.channels[0]?.name).not.toBe(english.channels[0]?.name);
});
