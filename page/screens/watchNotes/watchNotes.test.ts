/*
 * Tests the lines about the anchor watch together with the models that feed them: pauses read from
 * log rows, the undo of a raise, the mark of the judged position, the host's alarm and the vessels
 * nobody can judge. Most tests hand a fake watch, host or core to the real class, push states
 * through it and read what reached the status line. Times are built from one fixed local midnight,
 * so the expected clock times hold in whatever time zone the tests run.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { deAnchorConsole } from "../../../src/i18n/de/anchorConsole.ts";
import { setLang, type Worded, worded } from "../../../src/i18n/index.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";
import { madeTexts } from "../../../test/made/madeTexts.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import { fixRow } from "../../model/anchor/fixRow.ts";
import { NativeAnchorAlarm } from "../../model/anchor/nativeAnchorAlarm.ts";
import type { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";
import { RaiseUndo } from "../../model/anchor/raiseUndo.ts";
import { sourceFixMark } from "../../model/anchor/sourceFixMark.ts";
import { gapsFromLogRows, watchGapText } from "../../model/anchor/watchGaps.ts";
import { clockHere } from "../../model/timeHere.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import type { PageHost } from "../../platform/pageHost.ts";
import { followLeftOut } from "./leftOutLine.ts";
import { followVesselWatch } from "./vesselWatchLine.ts";
import { WatchGapLine } from "./watchGapLine.ts";

vi.mock("../../../storage/alarmLog/alarmLog.ts", () => ({ logAlarmRow: () => {} }));

const MIN = 60_000;
/**
 * Local midnight of 10 June: months count from 0.
 */
const DAY = new Date(2030, 5, 10).getTime();
/**
 * Hours and minutes are simply added up, so `at(-1, 50)` is ten minutes before midnight, 23:50 on
 * 9 June, and `at(49)` is 01:00 on 12 June.
 */
const at = (hours: number, minutes = 0) => DAY + (hours * 60 + minutes) * MIN;

// Several pauses are summed, 3 min and 1 min to 4 min, and "since" names the earliest start even
// where it is not listed first.
test.each([
  [[], ""],
  [[[at(10), at(10, 3)]], "Anchor watch paused from 10:00 to 10:03 (3 min)"],
  [[[at(-1, 50), at(0, 10)]], "Anchor watch paused from 9 Jun, 23:50 to 10 Jun, 00:10 (20 min)"],
  [
    [
      [at(10), at(10, 3)],
      [at(9), at(9, 1)],
    ],
    "Anchor watch paused 2 times, 4 min in all, since 09:00",
  ],
])("gaps %j", (gaps, words) => {
  expect(
    watchGapText(
      gaps.map(([from = 0, to = 0]) => ({ from, to })),
      at(12),
    ),
  ).toBe(words);
});

const row = (minutes: number, kind: string, data: object): AlarmLogEvent => ({
  t: at(0, minutes),
  kind,
  source: "core",
  data: data as AlarmLogEvent["data"],
});
/**
 * The pause starts before the row does, by the age in `beatAgeMs`: a stall told at minute 10 with
 * an age of 1 min began at minute 9.
 */
const stall = (minutes: number, unjudgedMin = 1) =>
  row(minutes, "liveness", { verdict: "stall", reason: `anchor:NO_GPS beatAgeMs=${unjudgedMin * MIN} fixAgeMs=0` });
/**
 * A stall of another watch. It bears on the anchor watch only where `more` adds an
 * `anchorBeatAgeMs`.
 */
const grounding = (minutes: number, more = "") =>
  row(minutes, "liveness", { verdict: "stall", reason: `grounding:NO_GPS beatAgeMs=${MIN} fixAgeMs=0${more}` });
const judged = (minutes: number) => row(minutes, "anchor-watch", { type: "judge", action: "inside" });
const ok = (minutes: number) => row(minutes, "liveness", { verdict: "ok", reason: "ok" });

// Expected pauses are in minutes after midnight. A stall without an end gives none yet. A second
// one soon after goes on with the first, [9, 15], but one 20 min later closes the first at its own
// telling, [9, 10], and opens [29, 35]. A judged position ends a pause, a position merely taken
// does not. In the case behind another watch, the anchor's age at minute 6 gives the start 5, and
// the row at 9 without that age ends it. From 9.9 to 10.2 is 18 s, too short to tell.
test.each([
  ["one that goes on", [stall(10)], []],
  ["told again in time", [stall(10), stall(11, 1), ok(15)], [[9, 15]]],
  [
    "told again long after",
    [stall(10), stall(30, 1), ok(35)],
    [
      [9, 10],
      [29, 35],
    ],
  ],
  ["ended by a judged position", [stall(10), judged(12), ok(20)], [[9, 12]]],
  ["not ended by a position that was taken", [stall(10), row(12, "fix", {}), ok(20)], [[9, 20]]],
  ["an end alone", [ok(5)], []],
  ["another watch's", [grounding(5), ok(9)], []],
  ["behind another watch's", [grounding(5), grounding(6, ` anchorBeatAgeMs=${MIN}`), grounding(9), ok(20)], [[5, 9]]],
  ["too short to tell", [stall(10, 0.1), ok(10.2)], []],
  [
    "the phone's, cut where something was judged",
    [
      row(30, "native-service", {
        kind: "native-gps-gap-end",
        reason: `startTimeMs=${at(0, 10)} endTimeMs=${at(0, 20)}`,
      }),
      judged(12),
    ],
    [[10, 20]],
  ],
])("pauses in a log: %s", (_, rows, expected) => {
  const gaps = gapsFromLogRows(rows).map(({ from, to }) => [from, to].map((time) => (time - DAY) / MIN));
  expect(gaps).toEqual(expected);
});

const VIEW = {
  anchor: { lat: 43, lon: 16, time: 1 },
  circle: null,
  radius: 30,
  dragging: false,
  source: { kind: "self" },
};
/**
 * Has just the members that these tests touch, hence the cast. `tell` calls the hearers by hand,
 * after a test has changed a field.
 */
const watchOf = (state: object): PageAnchorWatch => {
  const hearers: (() => void)[] = [];
  const watch = {
    state: { ...VIEW, ...state },
    armed: true,
    alarmOn: true,
    onChange: (hear: () => void) => hearers.push(hear),
    pause: vi.fn(),
    resume: vi.fn(),
    tell: () => {
      for (const hear of hearers) hear();
    },
  };
  return watch as unknown as PageAnchorWatch;
};

describe("the line of pauses", () => {
  let line: Worded | null;
  // Words may be a function, so they are worked out at each reading, as the page would do.
  const shown = () => line && worded(line);
  let texts: DeviceTexts;
  // Lines made within one test share `texts`: making a second one stands for opening the page
  // again, since the constructor reads the unread pauses from there.
  const made = (host: Partial<PageHost>) =>
    new WatchGapLine({
      host: { isBackgroundCapable: false, ownsAnchorWatch: false, onArmConfirmed: () => () => {}, ...host } as PageHost,
      watch: watchOf({}),
      texts,
      status: {
        show: (_, text) => {
          line = text;
        },
      },
    });
  beforeEach(() => {
    line = null;
    texts = madeTexts();
    vi.useFakeTimers({ now: at(12) });
    // `touched` counts only while the page is visible. None of these tests calls `follow`, so the
    // stub needs no listeners.
    vi.stubGlobal("document", { visibilityState: "visible" });
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  test("keeps the eight newest, each once, until somebody has been there for ten minutes", () => {
    const gaps = made({});
    // Nine pauses, at 0 to 8 o'clock: the one at midnight falls out, which leaves eight since
    // 01:00.
    for (let i = 0; i < 9; i += 1) gaps.add({ from: at(i), to: at(i, 1) });
    // The same pause again is merged away, and the next one, of no length, is not taken.
    gaps.add({ from: at(8), to: at(8, 1) });
    gaps.add({ from: at(9), to: at(9) });
    const words = "Anchor watch paused 8 times, 8 min in all, since 01:00";
    // Three hours untouched clear nothing, because the countdown starts at the first touch.
    vi.advanceTimersByTime(180 * MIN);
    expect(shown()).toBe(words);
    gaps.touched();
    vi.advanceTimersByTime(9 * MIN);
    // A second touch does not start the ten minutes anew: 9 min and 1 min more are enough.
    gaps.touched();
    expect(shown()).toBe(words);
    vi.advanceTimersByTime(MIN);
    expect(shown()).toBeNull();
  });

  test("tells a pause again to who opens the page anew, until somebody was there to read it", () => {
    const words = "Anchor watch paused from 04:10 to 04:50 (40 min)";
    made({}).add({ from: at(4, 10), to: at(4, 50) });
    // Forgets what the first line said, so that the words below can only come from the second.
    line = null;
    const morning = made({});
    expect(shown()).toBe(words);
    // The touch removes the stored copy at once but leaves the line standing, so only a page
    // opened after it has nothing to tell.
    morning.touched();
    expect(shown()).toBe(words);
    line = null;
    made({});
    expect(shown()).toBeNull();
  });

  test.each([false, true])("hears the core's rows and events as one, whoever watches: the host %s", (owns) => {
    // Hides the outer `line` in this test; `shown` still reads the outer one, which holds the
    // words.
    const line = made({ isBackgroundCapable: owns, ownsAnchorWatch: owns });
    // Begins at 10:00, two minutes before the row, and shows nothing while it goes on. The event
    // up to 10:59 and the end at 11:00 then overlap and become one hour.
    line.noteNativeEvent({ kind: "native-liveness", reason: `anchor:NO_GPS beatAgeMs=${2 * MIN}`, time: at(10, 2) });
    expect(shown()).toBeNull();
    line.noteEvent({ type: "gap", action: "resume", from: at(10), to: at(10, 59) });
    line.noteNativeEvent({ kind: "native-liveness", reason: "ok", time: at(11) });
    expect(shown()).toBe("Anchor watch paused from 10:00 to 11:00 (1 h)");
  });

  test("reads in the language that is chosen while it stands", () => {
    made({}).add({ from: at(4, 10), to: at(4, 50) });
    setLang("de", deAnchorConsole);
    expect(shown()).toContain("Ankerwache");
    // The language is shared by the whole module, and later tests expect English.
    setLang("en");
  });
});

test("a raised anchor can be undone for a moment, and set again until the next one", () => {
  vi.useFakeTimers();
  // Backs `texts`, so the test can see that nothing stays stored after the drop.
  const kept = new Map<string, string>();
  const texts = madeTexts(kept);
  const told: unknown[] = [];
  const undo = new RaiseUndo({ texts, onChange: (...what) => told.push(what) });
  undo.note({ type: "anchor", action: "raise", snapshot: { anchor: 1 }, by: "Ann" });
  // Long enough for the second flag to fall, while the first stays.
  vi.advanceTimersByTime(30_000);
  expect(told).toEqual([
    [true, true, "Ann"],
    [true, false, "Ann"],
  ]);
  // A new object on the same texts finds the snapshot, as after opening the page again.
  expect(new RaiseUndo({ texts, onChange: () => {} }).snapshot).toEqual({ anchor: 1 });
  undo.note({ type: "anchor", action: "drop" });
  expect([told.at(-1), kept.size]).toEqual([[false, false, null], 0]);
  vi.useRealTimers();
});

/**
 * East of the anchor in VIEW by 0.0003° of longitude, which at 43° north is about 24.4 m and so
 * within the radius of 30.
 */
const FIX = { lat: 43, lon: 16.0003, time: at(3, 7) };
// Only the fields named in a row are compared. A stuck position is told as stuck even though it is
// quiet too, and the label stays empty for this device's own position while it is neither.
test.each([
  [{ judgedFix: null }, null],
  [{ judgedFix: FIX }, { label: "", silent: false, device: null }],
  [
    { judgedFix: FIX, judgedFixQuiet: true },
    { label: "GPS · no position since 03:07", silent: true },
  ],
  [
    { judgedFix: FIX, judgedFixQuiet: true, judgedFixHeld: true },
    { label: "GPS · GPS stuck since 03:07", silent: true },
  ],
  [
    { judgedFix: FIX, source: { kind: "device", id: "d" } },
    { label: "GPS", device: "d" },
  ],
])("the mark of the judged position for %j", (state, expected) => {
  const mark = sourceFixMark({ ...VIEW, ...state } as unknown as DragView, () => "GPS");
  if (expected) expect(mark).toMatchObject(expected);
  else expect(mark).toBeNull();
  expect(clockHere(FIX.time)).toBe("03:07");
});

test("the host's alarm is set once for an anchor, and a refused setting is sent again", async () => {
  const asked: string[] = [];
  // The host refuses until the first telling is over; the next one must ask for the alarm again,
  // and the one after that must not.
  let refuses = true;
  const host = {
    start: async () => void asked.push("start"),
    stop: async () => void asked.push("stop"),
    setAnchorAlarm: async ({ off }: { off: boolean }) => {
      asked.push(`alarm ${off ? "off" : "on"}`);
      if (refuses) throw new Error("not now");
    },
  } as unknown as PageHost;
  const watch = watchOf({}) as unknown as { armed: boolean; tell: () => void };
  new NativeAnchorAlarm(host, watch as unknown as PageAnchorWatch);
  const tell = async () => {
    watch.tell();
    // Lets the refused promise reach its handler before the watch tells again.
    await Promise.resolve();
    await Promise.resolve();
  };
  await tell();
  refuses = false;
  await tell();
  await tell();
  watch.armed = false;
  await tell();
  expect(asked).toEqual(["alarm on", "start", "alarm on", "stop"]);
});

test("a position's row says how far it is from the anchor, and how old it was", () => {
  const fix = { ...FIX, heading: null, course: 90 };
  expect(fixRow(watchOf({}), fix, FIX.time + 900)).toMatchObject({
    ...{ ageMs: 900, heading: null, accuracy: null, anchored: true, radiusM: 30 },
    distanceToAnchorM: expect.closeTo(24.4, 1),
  });
});

test("vessels that nobody can judge are told of, and only as long as some are heard", () => {
  const collision = { on: true, reds: [], judging: [211_000_001], named: null, cards: [], own: null } as const;
  const lines: (string | null)[] = [];
  const status = { show: (_: string, text: string | null) => lines.push(text) };
  // Three states in turn: judged normally, speed missing while one vessel is heard, speed missing
  // with none heard. Only the middle one deserves a line.
  const states = [collision, { ...collision, missing: "speed" }, { ...collision, missing: "speed", judging: [] }];
  // Hands over all the states while subscribing, so the lines are complete when
  // `followVesselWatch` returns.
  const onWatchState = (hear: (state: WatchState) => void) => {
    for (const state of states) hear({ collision: state } as unknown as WatchState);
    return () => {};
  };
  followVesselWatch({ onWatchState }, status as never);
  expect(lines).toEqual([null, "No warning of vessels: the GPS tells no speed", null]);
});

test("anchorings that the log lacks are told until somebody has read it", () => {
  // Replaced by the real hearer once `followLeftOut` subscribes.
  let tell = (_state: WatchState) => {};
  const command = vi.fn();
  const shown = vi.fn<StatusStack["show"]>();
  const onWatchState = (hear: typeof tell) => {
    tell = hear;
    return () => {};
  };
  followLeftOut({ onWatchState, command }, { show: shown });
  const state = (marksLeftOut?: object) => ({ drag: { ...VIEW, marksLeftOut } }) as unknown as WatchState;
  tell(state({ count: 3, from: at(1), to: at(49) }));
  // Skips the severity, the third argument of `show`.
  const [, words, , press] = shown.mock.lastCall ?? [];
  expect(typeof words === "function" && words()).toContain("missing from the log: 3 (10–12 Jun 2030)");
  press?.run();
  expect(command).toHaveBeenCalledWith({ type: "anchor.left-out-seen" });
  // Without `marksLeftOut` the count is 0, and that, not the press, takes the line away.
  tell(state());
  expect(shown.mock.lastCall?.[1]).toBeNull();
});
