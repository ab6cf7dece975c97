/*
 * Plays scenarios on a hand-fed clock to pin down when a stopped watch or a silent source counts,
 * and how often it chimes. WatchLiveness names the reason for a stop from the ages of fixes and
 * judgements, StallEpisode takes such reasons and decides which chimes are due, and SourceSilence
 * does the like for a source. State carries over from call to call, and several tests pass it
 * through a snapshot into a new object, as a restart does.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { SourceSilence, StallEpisode, WatchLiveness } from "./liveness.ts";

const MINUTE = 60_000;

describe("a watch", () => {
  let watch: WatchLiveness;
  beforeEach(() => {
    watch = new WatchLiveness();
    watch.arm(0);
  });

  // Two minutes are still within bounds, one ms more is not. In the second row the fix is exactly
  // 120,000 ms old and passes, so the blame falls on the judge; in the third both are too old, and
  // the missing fix is what gets named.
  test.each([
    [120_000, 0, "NONE"],
    [120_001, 1, "APP_NOT_CHECKING"],
    [120_001, 0, "NO_GPS"],
  ])("judged %i ms ago, its fix at %i: %s", (m, fixAt, stall) => {
    watch.onFix(fixAt);
    expect(watch.evaluate(m)).toBe(stall);
  });

  test("location off counts at once, but not on a remote source", () => {
    watch.onGpsDisabled();
    expect(watch.evaluate(1)).toBe("GPS_OFF");
    watch.remoteSource(true, 1);
    watch.onGpsDisabled();
    expect(watch.evaluate(2)).toBe("NONE");
  });

  test("a GPS that was lost and is back leaves the judge its time, and chimes no second stop", () => {
    expect(watch.evaluate(10 * MINUTE)).toBe("NO_GPS");
    // No beat is given here. The fixes that return at minute 10 start the judge's two minutes
    // anew, so minute 12 still passes and 12.1 does not.
    for (let m = 10 * MINUTE; m <= 12 * MINUTE; m += 1000) watch.onFix(m);
    const later = [10, 12, 12.1].map((minute) => watch.evaluate(minute * MINUTE));
    expect(later).toEqual(["NONE", "NONE", "APP_NOT_CHECKING"]);
  });

  test("a remote source's silence is not the core's", () => {
    watch.remoteSource(true, 0);
    expect(watch.evaluate(10 * MINUTE)).toBe("NONE");
    watch.onFix(10 * MINUTE);
    expect([watch.beatAgeMs(10 * MINUTE), watch.evaluate(10 * MINUTE)]).toEqual([0, "NONE"]);
    for (let m = 10 * MINUTE; m <= 12 * MINUTE + 1; m += 30_000) watch.onFix(m);
    expect(watch.evaluate(12 * MINUTE + 1)).toBe("APP_NOT_CHECKING");
  });

  test("an input that is owed counts until the next judgement, whatever the source", () => {
    watch.owe(1000);
    watch.owe(5000);
    // The change of source restarts the fix age and the beat interval at 90 s, but the first debt
    // stands: 100,000 - 1000 = 99,000 ms. The second owe does not move it.
    watch.remoteSource(false, 90_000);
    expect(watch.detail(100_000)).toBe("beatAgeMs=99000 owedMs=99000 fixAgeMs=10000 lastBeatIntervalMs=0");
    watch.onBeat(100_000);
    expect(watch.detail(100_000)).toBe("beatAgeMs=0 fixAgeMs=10000 lastBeatIntervalMs=10000");
  });

  test("goes on after a restart, and on a clock that began anew from its start", () => {
    watch.onBeat(50_000);
    const stored = JSON.parse(JSON.stringify(watch.snapshot()));
    const next = new WatchLiveness();
    next.restore(stored, 60_000);
    expect([next.beatAgeMs(60_000), next.fixAgeMs(60_000)]).toEqual([10_000, 60_000]);
    // The stored beat at 50 s lies ahead of a clock that reads 2 s. After the rebase both ages
    // count from 2 s, which makes them 1 s at 3 s.
    next.restore(stored, 2000);
    next.rebase(2000);
    expect([next.beatAgeMs(3000), next.fixAgeMs(3000)]).toEqual([1000, 1000]);
  });
});

test("a silent source has a line from 45 s on and one warning, another once this device is outside, and only heard silence counts", () => {
  const source = new SourceSilence();
  source.arm(0, 777);
  expect([source.lineSince(44_999), source.lineSince(45_000)]).toEqual([-1, 777]);
  const next = new SourceSilence();
  // 100 s of silence were heard before the restart, so 80 s more complete the three minutes; the
  // time between the two clocks' readings counts for nothing.
  next.restore(source.snapshot(), 5_000_000, 100_000);
  expect([next.lineSince(5_000_000), next.warnDue(5_079_999), next.warnDue(5_080_000)]).toEqual([777, false, true]);
  next.heard();
  expect([next.warnDue(6_000_000), next.warnDue(6_000_000, true)]).toEqual([false, true]);
  next.heard(true);
  next.restore(next.snapshot(), 6_000_000, 6_000_000);
  expect(next.warnDue(6_000_000, true)).toBe(false);
  next.onFix(6_000_000, 888);
  expect([next.lineSince(6_045_000), next.warnDue(6_180_000)]).toEqual([888, false]);
});

test.each([
  ["a position", {}, [false, true, false]],
  ["a sounder's depth, for which words must come steadily", { isForEach: true }, [false, false, false]],
])("%s that spoke for a moment is told once more when it is silent for a quarter of an hour", (_, more, due) => {
  const source = new SourceSilence({ steadyMs: MINUTE, gapMs: 10_000, ...more });
  source.arm(0, 777);
  source.heard();
  source.onFix(10 * MINUTE, 888);
  const next = new SourceSilence({ steadyMs: MINUTE, gapMs: 10_000, ...more });
  next.restore(JSON.parse(JSON.stringify(source.snapshot())), 11 * MINUTE, 11 * MINUTE);
  // The single fix at minute 10 is too short to end the told silence, yet it earns one reminder 15
  // minutes later, at minute 25, which the restart does not move. With isForEach it earns none.
  const told = [24.9, 25].map((minute) => next.warnDue(minute * MINUTE));
  next.heard();
  expect([...told, next.warnDue(60 * MINUTE)]).toEqual(due);
});

test.each([
  ["the source itself, for three minutes", false, 3],
  ["what may be another boat's, for an hour", true, 60],
])("a silence that was told is another one once it had ended for long enough: %s", (_, isGuess, minutes) => {
  const source = new SourceSilence();
  source.arm(0, 777);
  source.heard();
  const speakFor = (fromM: number, ms: number) => {
    for (let m = fromM; m <= fromM + ms; m += 30_000) {
      source.onFix(m, 888);
      source.guess(m, isGuess);
    }
    return source.warnDue(fromM + ms + 10 * MINUTE);
  };
  // The first speech is one 30 s step short of the needed time, the second just reaches it. Minute
  // 90 leaves a gap even after the longer first speech, which ends at 69.5, so the two do not add
  // up.
  expect([speakFor(10 * MINUTE, minutes * MINUTE - 30_000), speakFor(90 * MINUTE, minutes * MINUTE)]).toEqual([
    false,
    true,
  ]);
});

/** One evaluation of the episode: whether a chime is due, and heard unless something louder sounds. */
function observe(stall: StallEpisode, minute: number, kind: Parameters<StallEpisode["observe"]>[1], more = {}) {
  // A masked chime is not answered with heard, so it is still due at the next observation.
  const { anchor = kind !== "NONE", masked = false } = more as { anchor?: boolean; masked?: boolean };
  const due = stall.observe(minute * MINUTE, kind, anchor);
  if (due && !masked) stall.heard(minute * MINUTE);
  return due;
}

describe("the chimes of a stopped watch", () => {
  let stall: StallEpisode;
  beforeEach(() => {
    stall = new StallEpisode();
  });

  test("one at once, one after a quarter of an hour, and one for each other reason", () => {
    const due = [0, 1, 14.9, 15, 16, 60].map((minute) => observe(stall, minute, "NO_GPS"));
    expect(due).toEqual([true, false, false, true, false, false]);
    expect(observe(stall, 61, "GPS_OFF")).toBe(true);
  });

  test("a stop that goes without a judgement, or for a moment, and comes back is the same", () => {
    observe(stall, 0, "NO_GPS");
    expect([observe(stall, 1, "NONE"), observe(stall, 7, "NO_GPS")]).toEqual([false, false]);
    // Six minutes without a stop changed nothing, as no judgement came in between. Now one has
    // come, but the next pauses are too short, and minute 15 brings the reminder of the chime at
    // minute 0.
    stall.beat();
    expect([observe(stall, 8, "NONE"), observe(stall, 9, "NO_GPS")]).toEqual([false, false]);
    expect([observe(stall, 14, "NONE"), observe(stall, 15, "NO_GPS")]).toEqual([false, true]);
  });

  test("two reasons that take turns are told once each, with one reminder", () => {
    const due = Array.from({ length: 30 }, (_, minute) => {
      stall.beat();
      return observe(stall, minute, minute % 2 ? "APP_NOT_CHECKING" : "NO_GPS");
    });
    // The second reason's chime at minute 1 restarts the quarter hour, so the shared reminder
    // falls on 16.
    expect(due.flatMap((isDue, minute) => (isDue ? [minute] : []))).toEqual([0, 1, 16]);
  });

  test("one that comes back for a moment is told once more each time that it then lasts, answered or not", () => {
    observe(stall, 0, "NO_GPS");
    stall.silence(MINUTE);
    observe(stall, 9, "NO_GPS");
    stall.beat();
    observe(stall, 10, "NONE");
    const next = new StallEpisode();
    next.restore(JSON.parse(JSON.stringify(stall.snapshot())), 11 * MINUTE);
    // The Silence gave up the first reminder, but the return at minute 11 starts a quarter hour of
    // its own and is told at 26; likewise the one at 62 is told at 77.
    expect([11, 25.9, 26, 60].map((minute) => observe(next, minute, "NO_GPS"))).toEqual([false, false, true, false]);
    observe(next, 61, "NONE");
    expect([62, 77].map((minute) => observe(next, minute, "NO_GPS"))).toEqual([false, true]);
  });

  test("while the grounding watch stays stopped, the anchor watch's next stop is told once it lasts", () => {
    const chart = { anchor: false };
    observe(stall, 0, "APP_NOT_CHECKING", chart);
    observe(stall, 1, "NO_GPS");
    stall.silence(2 * MINUTE);
    observe(stall, 40, "APP_NOT_CHECKING", chart);
    stall.beat();
    // For the anchor, minute 40 was a pause although the grounding watch stayed stopped, so its
    // quarter hour runs from 41 to 56.
    expect([41, 55.9, 56, 90].map((minute) => observe(stall, minute, "NO_GPS"))).toEqual([false, false, true, false]);
  });

  test.each([
    ["no position", ["NONE", "NO_GPS"], [false, true]],
    ["a grounding watch that lacks its chart", ["APP_NOT_CHECKING", "APP_NOT_CHECKING"], [true, true]],
  ] as const)("location that was switched off and on as the cure, with %s: it is told anew", (_, kinds, due) => {
    for (const [minute, kind] of (["APP_NOT_CHECKING", "NO_GPS", "GPS_OFF"] as const).entries()) {
      expect(observe(stall, minute, kind)).toBe(true);
    }
    // Both reasons chimed only minutes ago, and the end of GPS_OFF makes them new again. In the
    // second row the anchor joins at minute 5, which earns a further chime.
    expect([observe(stall, 3, kinds[0], { anchor: false }), observe(stall, 5, kinds[1])]).toEqual(due);
  });

  test("a GPS that is switched off again is told again", () => {
    observe(stall, 0, "GPS_OFF");
    stall.beat();
    expect([observe(stall, 1, "NONE"), observe(stall, 2, "GPS_OFF")]).toEqual([false, true]);
  });

  test("what a louder alarm masks stays owed, through a Silence too", () => {
    observe(stall, 0, "NO_GPS", { masked: true });
    stall.silence(1);
    expect([observe(stall, 1, "NO_GPS", { masked: true }), stall.remaining(MINUTE)]).toEqual([true, 0]);
    observe(stall, 2, "NO_GPS");
    // The reminder counts from the start of the stop at minute 0, not from the chime heard at
    // minute 2: 15 - 2 = 13.
    expect(stall.remaining(2 * MINUTE)).toBe(13 * MINUTE);
    observe(stall, 15, "NO_GPS", { masked: true });
    stall.silence(16 * MINUTE);
    expect(observe(stall, 16, "NO_GPS", { masked: true })).toBe(true);
    stall.silence(Number.NEGATIVE_INFINITY);
    expect(observe(stall, 17, "NO_GPS")).toBe(false);
  });

  test("a Silence after the first chime gives up the reminder", () => {
    observe(stall, 0, "NO_GPS");
    stall.silence(10 * MINUTE);
    // Here -1 means that no further chime is to come, unlike 0, which means one is due now.
    expect([observe(stall, 20, "NO_GPS"), stall.remaining(20 * MINUTE)]).toEqual([false, -1]);
  });

  test("an anchor watch that joins a stopped grounding watch chimes anew, each time it had gone on for minutes", () => {
    const chart = { anchor: false };
    const due = [0, 20].map((minute) => observe(stall, minute, "APP_NOT_CHECKING", chart));
    expect([...due, stall.anchorLeads]).toEqual([true, true, false]);
    expect([observe(stall, 21, "APP_NOT_CHECKING"), stall.anchorLeads]).toEqual([true, true]);
    expect(observe(stall, 22, "APP_NOT_CHECKING")).toBe(false);
    const next = new StallEpisode();
    next.restore(JSON.parse(JSON.stringify(stall.snapshot())), 23 * MINUTE);
    expect([observe(next, 23, "APP_NOT_CHECKING"), observe(next, 36, "APP_NOT_CHECKING")]).toEqual([false, true]);
    next.beat();
    // The anchor's stop is seen at 36 and 38, two minutes apart, and stays quiet; then at 38 and
    // 44, six minutes apart, and chimes anew.
    const isAlone = (minute: number) => (minute === 37 || minute === 43 ? chart : {});
    const later = [37, 38, 43, 44].map((minute) => observe(next, minute, "APP_NOT_CHECKING", isAlone(minute)));
    expect(later).toEqual([false, false, false, true]);
  });
});
