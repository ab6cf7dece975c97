/*
 * Drives the alarms of the watch through made-up time and checks what they show, sound, log and
 * keep for a restart. The tests share one mutable alarms object, made anew before each test, and
 * small helpers that turn a count of milliseconds into a clock, an input or a reading. A typical
 * test sets the depth mode, arms a watch, feeds steps and instrument readings, then evaluates and
 * looks at what is presented. Evaluating changes what the alarms remember, so the order and the
 * times of the calls are part of each case.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { madeDepthFact, madeDepthWindow } from "../../../test/made/madeDepthWindow.ts";
import type { CrewSources } from "../../crew/crewInstrumentStore.ts";
import { localDestination } from "../../geo.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import type { DragFacts } from "../anchor/anchorWatch.ts";
import type { CoreInput } from "../input.ts";
import { Alarms } from "./alarms.ts";
import { type ArmedSection, NO_WATCH, nextWatch, type WatchFacts } from "./armedWatch.ts";
import { NO_FEEDS } from "./crewFeeds.ts";
import { DragLine } from "./watchText.ts";

/**
 * The time of day here is 15:06:40 UTC, so the minute changes 20 s into a test. The source test
 * below relies on that.
 */
const WALL = 1_750_000_000_000;
/**
 * Wall time and monotonic time advance together, so t - m is WALL at every moment. That difference
 * is kept as bootAt, and a record restored on this clock therefore counts as the same boot.
 */
const at = (m: number) => ({ t: WALL + m, m, z: 0 });
const CALM: DragFacts = {
  sounding: false,
  title: "DRAG",
  body: "",
  level: 1,
  line: "",
  chimeDoubts: [],
  judged: 0,
  judgedFixAt: 0,
  boatProblem: null,
  isOwnOutside: false,
  doubts: [],
};
const NOWHERE: WatchFacts = {
  anchor: false,
  source: null,
  sourceKey: null,
  tracking: false,
  sim: null,
  position: false,
  depth: false,
};

/**
 * The helpers read this variable at each call, so a test that puts a restarted or specially made
 * object here can go on using them.
 */
let alarms: Alarms;
beforeEach(() => {
  alarms = new Alarms(null);
});

const step = (m: number, input: Partial<CoreInput> = {}) => alarms.step(at(m), { kind: "wake", ...at(m), ...input });
const settings = (m: number, fields: object) =>
  step(m, { kind: "command", cmd: { type: "anchor.settings", ...fields } });
const evaluate = (m: number, drag: Partial<DragFacts> = {}) => alarms.evaluate(at(m), { ...CALM, ...drag });
/**
 * Asking for the title is a full evaluation with its effects: a warning may count as shown from
 * this moment on.
 */
const titles = (m: number, drag?: Partial<DragFacts>) => evaluate(m, drag).presented.alarm?.title ?? null;
/**
 * The trip through JSON leaves what a stored record could hold. It is taken at 50_000, so a first
 * step at 51_000 is a break of 1 s, within the 15 s that still count as the same run.
 */
const restart = () => new Alarms(JSON.parse(JSON.stringify(alarms.snapshot(at(50_000)))));
const depth = (m: number, depthBelowTransducerM: number): InstrumentSnapshot => ({
  depth: { source: "DPT", talker: "SD", time: WALL + m, depthBelowTransducerM },
});
const lying = (m: number): BoatPosition => ({ lat: 0, lon: 0, accuracy: 5, speed: 0, heading: null, time: WALL + m });

/** The sounder alarm sounds from the given second on: at rest a fish gives an echo or two. */
function shoal(fromSecond: number, anchor = false): void {
  const startSecond = fromSecond - 10;
  // The mode has to be set before arming, because armed() hands the depth feed's current mode to
  // nextWatch.
  settings(startSecond * 1000, { groundAlarmMode: "sounder", draft: 2, alarmUkc: 1 });
  // When the same things are armed already, this changes nothing and resets no stall, so a test
  // may call shoal twice under one anchor watch.
  alarms.armed(at(startSecond * 1000), { ...NOWHERE, depth: true, anchor });
  for (let s = startSecond + 1; s <= fromSecond; s += 1) {
    step(s * 1000);
    // With fromSecond 10, seconds 1 to 7 read 9 m and seconds 8, 9 and 10 read 1 m: the third
    // shallow echo sets the alarm off.
    alarms.instruments(at(s * 1000), depth(s * 1000, s < fromSecond - 2 ? 9 : 1), {}, lying(s * 1000), null, false);
  }
}

describe("what is armed", () => {
  const held = (watch: Partial<ArmedSection>) => ({ ...NO_WATCH, ...watch });
  // The columns are what was armed before, the facts that differ from NOWHERE, the mode, and
  // whether grounding and sounder are armed afterwards.
  test.each<[string, Partial<ArmedSection>, Partial<WatchFacts>, Parameters<typeof nextWatch>[2], boolean, boolean]>([
    ["no mode yet: as it was", { grounding: true }, { depth: true }, null, true, false],
    ["nothing there yet", {}, {}, "both", false, false],
    ["a position arms the chart's", {}, { position: true }, "both", true, false],
    ["a depth arms both", {}, { depth: true }, "both", true, true],
    ["stale feeds disarm nothing", { grounding: true, sounder: true }, {}, "both", true, true],
    ["the mode does", { grounding: true, sounder: true }, { position: true, depth: true }, "chart", true, false],
    [
      "a simulated GPS bars the sounder",
      { sounder: true },
      { sim: "gps", position: true, depth: true },
      "both",
      true,
      false,
    ],
    ["a simulated display bars both", { grounding: true }, { sim: "display", position: true }, "both", false, false],
  ])("%s", (_, watch, facts, mode, grounding, sounder) => {
    // Neither judge is in the middle of an episode, so the outcome rests on the held watch, the
    // facts and the mode.
    const inEpisode = { grounding: false, sounder: false };
    expect(nextWatch(held(watch), { ...NOWHERE, ...facts }, mode, inEpisode)).toMatchObject({ grounding, sounder });
  });
});

test("a source under a new name is the same; another one starts afresh", () => {
  const on = (m: number, source: string, sourceKey: string) =>
    alarms.armed(at(m), { ...NOWHERE, anchor: true, source, sourceKey });
  on(0, "Ann's phone", "device:1");
  on(40_000, "Anna's phone", "device:1");
  // The silence still counts from 0, which is 15:06:40. Had the new name started it afresh at
  // 40_000, the line would say 15:07.
  expect(evaluate(50_000).presented.watchLine).toBe("No position from Anna's phone since 15:06");
  on(60_000, "Bo's phone", "device:2");
  expect(evaluate(61_000).presented.watchLine).toBe("");
  const unknown = { acc: null, sog: null, cog: null, hdg: null, observedAt: null };
  const fix = { kind: "crew-fix", source: "device", lat: 43, lon: 16, ...unknown, ageMs: 1000 } as const;
  // The source key is now device:2, so crewFix drops the fix from "1" and takes the one from "2".
  // The status then appears 45 s after 100_000, at first without a warning.
  alarms.crewFacts(at(100_000), [
    { ...fix, from: "1" },
    { ...fix, from: "2" },
  ]);
  expect(evaluate(144_000).presented.sourceStatus).toBeNull();
  expect(evaluate(145_000).presented.sourceStatus).toMatchObject({ warning: null });
  expect(evaluate(280_000).presented).toMatchObject({ sourceStatus: { warning: { tone: "chime" } } });
});

describe("Raise and Silence", () => {
  // The alarm began at WALL + 10_000. A Raise ends what began no later than itself, so one
  // millisecond earlier it ends nothing, yet it is logged all the same with an empty list.
  test.each<[string, number, string, string | null]>([
    ["before it began", WALL + 9999, "", "AGROUND — sounder"],
    ["when it began", WALL + 10_000, "sounder", null],
  ])("a crew's Raise %s", (_, raisedAt, ended, title) => {
    shoal(10);
    expect(titles(10_000)).toBe("AGROUND — sounder");
    alarms.crewFacts(at(10_500), [{ kind: "crew-raise", from: "1", name: "Ann", at: raisedAt }]);
    const { presented, logs } = evaluate(10_500);
    expect(logs).toContainEqual({ kind: "alarm-ended", reason: "crew-raise", at: raisedAt, ended });
    expect(presented.alarm?.title ?? null).toBe(title);
  });

  test("a stop that a louder alarm masks outlives a Silence, and sets no timer until then", () => {
    shoal(10);
    // The anchor is armed at 10_000 and no fix follows, so by 131_000 the stop is more than 120 s
    // old and waits behind the drag alarm.
    alarms.armed(at(10_000), { ...NOWHERE, anchor: true, depth: true });
    const drag = { sounding: true };
    for (let m = 15_000; m <= 130_000; m += 5000) evaluate(m, drag);
    step(131_000);
    expect(titles(131_000, drag)).toBe("DRAG");
    expect(evaluate(131_001, drag).due).toBeNull();
    // This press meets DRAG on the screen, so it does not answer the stop underneath, which comes
    // up as soon as the drag ends.
    step(131_002, { kind: "command", cmd: { type: "anchor.silence" } });
    expect(titles(131_003)).toBe("ANCHOR WATCH STOPPED");
    expect(evaluate(131_004).presented).toMatchObject({ alarm: { title: "ANCHOR WATCH STOPPED" }, sound: null });
  });

  test("a Silence for the sounder's alarm leaves a position that was lost again its reminder", () => {
    const silence = (m: number) => step(m, { kind: "command", cmd: { type: "anchor.silence" } });
    shoal(10, true);
    silence(10_000);
    expect(titles(131_000)).toBe("ANCHOR WATCH STOPPED");
    silence(132_000);
    // The count of judged positions rises to 1, so a position has come again. That it stays at 1
    // from here on means it is lost once more.
    evaluate(200_000, { judged: 1 });
    const lost = { judged: 1 };
    expect(titles(330_000, lost)).toBeNull();
    shoal(400, true);
    expect(titles(400_000, lost)).toBe("AGROUND — sounder");
    silence(401_000);
    expect([titles(402_000, lost), titles(1_229_000, lost)]).toEqual([null, null]);
    // The reminder comes 15 minutes after 330_000, at about 1_230_000. Had the Silence at 401_000
    // answered the stop as well, it would not be due until 1_301_000.
    expect(titles(1_231_000, lost)).toBe("ANCHOR WATCH STOPPED");
  });

  test("a hand that hammers on Silence answers no warning that the first press uncovered", () => {
    const silence = (m: number) => step(m, { kind: "command", cmd: { type: "anchor.silence" } });
    alarms.armed(at(0), { ...NOWHERE, anchor: true });
    const drag = { sounding: true };
    expect([titles(130_000), titles(140_000, drag)]).toEqual(["ANCHOR WATCH STOPPED", "DRAG"]);
    // The first press uncovers the stop at 141_000. Presses 400 and 1900 ms later are ignored, and
    // the one at 2000 ms answers it, though it follows the press before by just 100 ms.
    const shown = [141_000, 141_400, 142_900, 143_000].map((m) => {
      silence(m);
      return titles(m);
    });
    expect(shown).toEqual([...Array(3).fill("ANCHOR WATCH STOPPED"), null]);
  });

  test("a weather warning that was silenced is quiet until the next one", () => {
    const warn = (m: number, sounding: boolean) => step(m, { kind: "weather", sounding, text: "Squall.", status: "W" });
    warn(1, true);
    expect([titles(1), evaluate(1).presented.watchLine]).toEqual(["WEATHER WARNING", "W"]);
    step(2, { kind: "command", cmd: { type: "anchor.silence" } });
    // Still the same warning: sounding has not changed, so weatherWord carries the ended mark
    // over. The word at 4 that nothing sounds drops the mark, and the one at 5 begins a new
    // warning.
    warn(3, true);
    expect(titles(3)).toBeNull();
    warn(4, false);
    warn(5, true);
    expect(titles(5)).toBe("WEATHER WARNING");
  });
});

test("a depth alarm that stood down by itself is told, in the words of the moment", () => {
  shoal(10);
  evaluate(10_000);
  // The echo stays at 1 m, so it is not deeper water that ends the alarm.
  for (let s = 11; s <= 80; s += 1) {
    step(s * 1000);
    alarms.instruments(at(s * 1000), depth(s * 1000, 1), {}, lying(s * 1000), null, false);
    evaluate(s * 1000);
  }
  expect(titles(80_000)).toBeNull();
  expect(evaluate(80_000).presented.watchLine).toBe("AGROUND — sounder · stood down");
});

test("a depth alarm that fell silent because the boat turned away does not stand down later", () => {
  alarms = new Alarms(null, true, { at: () => ({ state: "none" }), take: () => false });
  settings(0, { groundAlarmMode: "chart", draft: 2, alarmUkc: 1 });
  alarms.armed(at(0), { ...NOWHERE, position: true });
  // Merely shallow water 60 m to the north.
  const sea = madeDepthFact(madeDepthWindow({ lat: 60, lon: 24 }, (_, north) => (north > 60 ? 2.5 : 10)));
  alarms.depth.depthWindowRead(at(0), sea);
  const seen = { sounded: 0, silent: 0, stoodDown: 0 };
  for (let s = 1; s <= 100; s += 1) {
    const m = s * 1000;
    step(m);
    // She stops 30 m short of it, with a fix too poor to be sure of the water about her.
    const place = localDestination(60, 24, Math.min(30, 4 * s - 40), 0);
    const way = { ...lying(m), ...place, accuracy: s < 17 ? 5 : 40, speed: s < 17 ? 4 : 0, heading: 0 };
    alarms.instruments(at(m), {}, {}, way, null, false);
    const { presented, logs } = evaluate(m);
    if (presented.alarm) seen.sounded += 1;
    else if (seen.sounded > 0) seen.silent += 1;
    if (presented.watchLine !== "" || logs.some(({ kind }) => kind === "stand-down")) seen.stoodDown += 1;
  }
  expect(seen).toEqual({ sounded: expect.any(Number), silent: expect.any(Number), stoodDown: 0 });
  expect(seen.sounded).toBeGreaterThan(2);
  // The silence has to last this long for a belated stand-down to show: the sounder's alarm in the
  // test above was given 70 s for its own.
  expect(seen.silent).toBeGreaterThan(70);
});

describe("a restart", () => {
  test("before the first clock gives back what it was made with", () => {
    // The record is restored by the first step. Until then snapshot() hands it back untouched, so
    // a save that comes early cannot replace it with an empty state.
    const saved = { watch: { anchor: true }, anything: 1 };
    expect(new Alarms(saved).snapshot(at(0))).toEqual(saved);
    expect(new Alarms("no record").snapshot(at(0))).toMatchObject({ watch: NO_WATCH });
  });

  test("goes on with what was armed and heard", () => {
    shoal(10);
    evaluate(10_000);
    alarms = restart();
    step(51_000);
    const { presented } = evaluate(51_000);
    expect(presented.alarm?.title).toBe("AGROUND — sounder");
    expect(presented.sound?.speech).toBeUndefined();
  });

  test("on a clock that began anew nothing is overdue or early", () => {
    alarms.armed(at(0), { ...NOWHERE, anchor: true });
    alarms = restart();
    const t = WALL + 3_600_000;
    // The stored savedM of 50_000 lies ahead of this clock's 2000, so the record is from another
    // run and the anchor's times are rebased to 2000. The stop is then due 120 s later, at about
    // 122_000.
    alarms.step({ t, m: 2000 }, { kind: "wake" });
    expect(alarms.evaluate({ t: t + 118_000, m: 120_000 }, CALM).presented.alarm).toBeNull();
    expect(alarms.evaluate({ t: t + 120_001, m: 122_001 }, CALM).presented.alarm?.title).toBe("ANCHOR WATCH STOPPED");
  });

  test("with nonsense for a record does no harm", () => {
    const parts = [
      "watch",
      "instrumentSources",
      "anchor",
      "grounding",
      "stall",
      "source",
      "weather",
      "spoken",
      "bootAt",
    ];
    // Each value stands in every part at once, inside a proper record, so that it gets past the
    // constructor and reaches the readers of the parts.
    for (const value of [null, 7, "x", [], { kind: 3, since: "x", fix: null, on: 1, at: {} }]) {
      alarms = new Alarms(Object.fromEntries(parts.map((part) => [part, value])));
      step(1000);
      expect(titles(1000)).toBeNull();
    }
  });
});

test("what the alarms rest on is named by its crew device, through its silence, until the crew is left", () => {
  const relay = (deviceId: string) => ({ deviceId, name: "", heard: 0 });
  const sources: CrewSources = { position: relay("a"), depth: relay("b") };
  const snapshot: InstrumentSnapshot = {
    ...depth(1000, 9),
    position: { source: "GGA", talker: "GP", time: WALL, lat: 0, lon: 0 },
  };
  const boat = { ...lying(1000), id: "boat-gps:a::GP:" };
  settings(1000, { groundAlarmMode: "both" });
  alarms.armed(at(1000), { ...NOWHERE, position: true, depth: true });
  alarms.instruments(at(1000), snapshot, sources, boat, "crew", false);
  expect(alarms.sources({ kind: "boat" }, snapshot, sources)).toEqual({
    anchor: ["device:a"],
    grounding: ["device:a"],
    sounder: ["device:b", "device:a"],
    weather: [],
  });
  // Empty readings with the same crew id are a silence, and the names are held. At 52_000 the crew
  // id is null, which means the crew was left, and they are dropped.
  alarms.instruments(at(2000), {}, {}, null, "crew", false);
  const named = { positionFromCrew: "boat", boatFromCrew: "a", depthFromCrew: "b" };
  expect(alarms.depthView(at(2000))).toMatchObject(named);
  expect([alarms.watchFromCrew("crew"), alarms.watchFromCrew("other"), alarms.crewBoatSource("crew")]).toEqual([
    true,
    false,
    true,
  ]);
  alarms = restart();
  step(51_000);
  expect(alarms.depthView(at(51_000))).toMatchObject(named);
  alarms.instruments(at(52_000), {}, {}, null, null, false);
  expect(alarms.snapshot(at(52_000))).toMatchObject({ instrumentSources: { crewId: NO_FEEDS.crewId, boat: false } });
  expect(alarms.watchFromCrew("crew")).toBe(false);
});

test("a distance in the notification changes every two seconds at most", () => {
  const line = new DragLine();
  const shown = (
    [
      [0, "10 m"],
      [1000, "11 m"],
      [1500, "12 m"],
      [2000, "13 m"],
      [2500, "14 m"],
      [2600, null],
      [2700, "15 m"],
    ] as const
  ).map(([m, text]) => {
    line.take(m + 10_000, text);
    return [line.shown, line.due];
  });
  // When the held text may next change. "11 m" at 11_000 must wait until 12_000, and "12 m" is
  // never shown because "13 m" has replaced it by then. A null clears the line at once, and the
  // text after it shows without waiting.
  const free = [null, 12_000, 12_000, null, 14_000, null, null];
  expect(shown).toEqual(["10 m", "10 m", "10 m", "13 m", "13 m", null, "15 m"].map((text, i) => [text, free[i]]));
});
