/*
 * Drives a WatchPresenter against a fake shell, player and window, each of which writes what it
 * was asked into the one list `done`. The order across sound, note and window can thus be checked
 * in a single comparison. `did` hands the list over and empties it, so each expectation sees just
 * what happened since the last call. Time moves only when a test changes `now`, and the guard is
 * polled by hand, not by a timer.
 */
import { beforeEach, expect, test } from "vitest";
import type { GuardFrame, TimedSound, WatchStatus } from "../src/coreHost/hostMessages.ts";
import { useCoreLang } from "../src/i18n/coreLangs.ts";
import { GUARDS } from "../src/watch/host/guardTimings.ts";
import { type AlarmKind, made } from "../src/watch/present/alarmKinds.ts";
import { DEADMAN } from "../src/watch/present/deadman.ts";
import { WatchPresenter } from "./watchPresenter.ts";

/** All that was done, in words. */
let done: string[];
let noted: string;
/** What was told of this computer. */
let hindrances: unknown[];
let now: number;
let watch: WatchPresenter;

beforeEach(() => {
  done = [];
  hindrances = [];
  now = 1_000_000;
  // Makes a fake that takes no notice of its arguments and notes down one fixed word.
  const does = (what: string) => () => void done.push(what);
  watch = new WatchPresenter({
    shell: {
      notify: ({ title, body }) => {
        done.push(`note ${title}`);
        noted = body;
        return { close: does("note closed"), on: () => {} };
      },
      // The hindrance is reported at once, inside the call, so `["lid"]` lands in `hindrances`
      // right after the `true` that set the watch.
      blockSleep: (hindered) => {
        done.push("awake");
        hindered(["lid"]);
        return does("may sleep");
      },
    },
    player: { present: (sound) => done.push(sound ? sound.tone : "silent"), stop: does("stop") },
    hindrances: { watch: (on) => hindrances.push(on), systemDoes: (found) => hindrances.push(found) },
    window: () => ({
      show: does("show"),
      keepAbove: (on) => done.push(`above ${on}`),
      flash: (on) => done.push(`flash ${on}`),
    }),
    silenceCore: does("core silenced"),
    endService: does("service ended"),
    busyChanged: () => {},
    log: () => {},
    now: () => now,
  });
});

const siren: TimedSound = { tone: "siren", level: 1, vibrate: [], priority: 4, outM: 0 };
/**
 * An armed watch. With `null` as the kind, both alarm and sound become null; otherwise the siren
 * goes with the alarm.
 */
const status = (kind: AlarmKind | null, title = "Dragging"): WatchStatus => ({
  armed: true,
  alarm: kind && made(kind, title, "40 m"),
  sound: kind && siren,
});

function did(): string[] {
  const all = done;
  done = [];
  return all;
}

test("an alarm that sounds while a silent warning stands comes forward, too", () => {
  // The sound is taken out, which leaves an alarm that is shown but not heard. The second, equal
  // report must not raise a second note.
  watch.setWatch({ ...status("anchor-stall", "Stopped"), sound: null });
  watch.setWatch({ ...status("anchor-stall", "Stopped"), sound: null });
  expect(did().filter((what) => what.startsWith("note"))).toEqual(["note Stopped"]);
  watch.setWatch(status("drag"));
  // The old note is closed before the new one is shown, since the presenter keeps hold of one
  // alarm note only.
  expect(did().filter((what) => what.startsWith("note"))).toEqual(["note closed", "note Dragging"]);
});

test("the key for silence stands in the notification in the alarm's language", () => {
  useCoreLang("fr");
  watch.setWatch(status("drag"));
  // The note's text was put together inside `setWatch`, so the language can go back before the
  // check. A failing check then leaves no French behind for later tests.
  useCoreLang("en");
  expect(noted).toMatch(/^40 m\nSilence\u00a0: /);
});

test("an alarm brings the window forward once, until it is over", () => {
  watch.setWatch(status("drag"));
  expect(did()).toEqual(["awake", "siren", "note Dragging", "show", "above true", "flash true"]);
  watch.setWatch(status("drag", "Still dragging"));
  watch.setWatch(status("grounding", "Shallow"));
  // A new title or even a new kind only reaches the player. The window is not pulled forward again
  // while an alarm that sounds is up.
  expect(did()).toEqual(["siren", "siren"]);
  watch.setWatch(status(null));
  expect(did()).toEqual(["silent", "note closed", "flash false", "above false"]);
  watch.setWatch({ armed: false, alarm: null, sound: null });
  expect(did()).toEqual(["may sleep", "silent"]);
  // Once for the whole watch: the reports in between neither block sleep again nor restart the
  // search for hindrances.
  expect(hindrances).toEqual([true, ["lid"], false]);
});

test("an alarm silenced in the shell stays silent until it is over or another one comes", () => {
  watch.setWatch(status("drag"));
  did();
  watch.silenceAlarm();
  expect(did()).toEqual(["stop", "core silenced"]);
  // The first drag is still the silenced kind, so the player gets null. Grounding lifts the
  // silence, and the drag after it sounds again because nothing remembers the earlier press.
  for (const kind of ["drag", "grounding", "drag"] as const) watch.setWatch(status(kind));
  expect(did()).toEqual(["silent", "siren", "siren"]);
});

test("a watch that the system ends is heard, and without one nothing is", () => {
  // Array elements are evaluated from left to right, so `did` sees what `ended` has just caused.
  expect([watch.ended(), did()]).toEqual([false, []]);
  watch.setWatch(status(null));
  did();
  expect([watch.ended(), did()]).toEqual([true, ["chime"]]);
});

test("a system that sleeps under a watch is heard, and a siren sounds on once it wakes", () => {
  // Drops what `act` itself caused and answers only what falling asleep adds. The four calls below
  // share one presenter, so each builds on the state that the one before left.
  const heard = (act: () => void) => {
    act();
    did();
    watch.sleeps();
    return did();
  };
  expect(heard(() => {})).toEqual([]);
  expect(heard(() => watch.setWatch(status(null)))).toEqual(["chime"]);
  expect(heard(() => watch.setWatch(status("drag")))).toEqual([]);
  // A siren that was silenced would not go on after waking, so the chime is due here although the
  // alarm is still up.
  expect(heard(() => watch.silenceAlarm())).toEqual(["chime"]);
});

const frame = (fields: Partial<GuardFrame>): GuardFrame => ({
  deadman: { ...DEADMAN, watching: true, armed: true },
  alarm: null,
  sound: null,
  watchLine: "",
  ...fields,
});

/** Polls as the process does. Answers the minute of each thing that was done. */
function pollFor(minutes: number): string[] {
  // Leaves out the player's silence and the ending of the service, which the guard's polling
  // repeats here and which would bury the rest. Times are minutes since the start, rounded to a
  // tenth.
  const seen: string[] = [];
  for (const start = now; now < start + minutes * 60_000; ) {
    now += GUARDS.pollMs;
    watch.pollCoreGuard();
    for (const what of did())
      if (what !== "silent" && what !== "service ended") seen.push(`${((now - start) / 60_000).toFixed(1)} ${what}`);
  }
  return seen;
}

test("a core that fell silent loses its siren, and the prepared chime sounds twice", () => {
  const alarm = made("drag", "Dragging", "40 m");
  watch.heardFromCore(frame({ alarm, sound: siren }));
  watch.setWatch(status("drag"));
  did();
  const raised = [`note ${DEADMAN.alarm.title}`, "show", "above true", "flash true"];
  const released = ["note closed", "flash false", "above false"];
  // The lost siren is released first, at 0.6 minutes. The guard's own alarm comes at 2.0 and once
  // more fifteen minutes later, each time taken down by 2.1 and 17.1, and nothing follows up to
  // minute 20.
  expect(pollFor(20)).toEqual([
    ...released.map((what) => `0.6 ${what}`),
    ...["chime", ...raised].map((what) => `2.0 ${what}`),
    ...released.map((what) => `2.1 ${what}`),
    ...["chime", ...raised].map((what) => `17.0 ${what}`),
    ...released.map((what) => `17.1 ${what}`),
  ]);
  // The core's next word counts at once.
  watch.heardFromCore(frame({ alarm, sound: siren }));
  // The guard was presenting, so the first frame is applied straight from `heardFromCore`. The
  // next one is only noted as a sign of life, as reports then come through `setWatch` again.
  expect(did()).toEqual(["siren", "note Dragging", "show", "above true", "flash true"]);
  watch.heardFromCore(frame({ alarm, sound: siren }));
  expect(did()).toEqual([]);
});

test("a main process that was frozen itself does not blame the core", () => {
  watch.heardFromCore(frame({}));
  // Five minutes between two polls is far beyond two poll intervals, so the presenter takes the
  // gap for its own and restarts the guard's count.
  now += 300_000;
  watch.pollCoreGuard();
  expect(did()).toEqual([]);
});

test("a service that hangs with a watch set is ended after a minute, and not while the computer sleeps", () => {
  watch.heardFromCore(frame({}));
  now += 300_000;
  // The first poll spots the gap and restarts the count. The twelve that follow do not pass the
  // limit, which must be exceeded and not just reached; the poll after the loop does.
  for (let seconds = 0; seconds <= 60; seconds += 5) {
    watch.pollCoreGuard();
    now += GUARDS.pollMs;
  }
  expect(did()).not.toContain("service ended");
  watch.pollCoreGuard();
  expect(did()).toContain("service ended");
  // Without this the next poll would find the same long silence and end the new service as well.
  watch.serviceReplaced();
  watch.pollCoreGuard();
  expect(did()).toEqual([]);
});
