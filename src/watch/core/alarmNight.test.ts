/*
 * Runs a made device through nights at anchor, second by second, and checks what it shows, sounds
 * and logs. Each test sends commands and feeds fixes or NMEA sentences, then lets the made clock
 * pass, so a silence is simply time that passes with nothing fed. The checks read the latest
 * output in `device.out`, the state and log, and `device.alarms`, a running list of the alarms
 * raised as "kind: title". Device and clock belong together: a fix is stamped with the clock's
 * time, and the thresholds are reached by passing time a little beyond them. Some tests restart
 * the device halfway to see what a watch remembers.
 */
import { beforeEach, expect, it } from "vitest";
import { busSentences, gpsSentences } from "../../../test/made/madeBoat.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { localDestination } from "../../geo.ts";
import { DeadCoreGuard } from "../host/guards.ts";
import type { CoreOutput } from "../watchState.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const MINUTE = 60_000;

/**
 * Both are replaced before each test, so no test inherits a watch. A test that calls `restart()`
 * must assign the result to `device`, because the helpers below act on whatever this variable
 * holds.
 */
let clock: MadeClock;
let device: MadeDevice;

beforeEach(() => {
  // The start value shows up in identities further down: ten seconds of `lie` lead from 5000 to
  // 15000, hence "test@15000" in the test of the chime.
  clock = new MadeClock(5000);
  device = new MadeDevice(clock);
});

/**
 * The bearing swings between 87 and 93 degrees with the clock, at 20 m about a metre to either
 * side. Without it the positions would be identical, and after five minutes the boat's GPS would
 * count as standing still.
 */
const placed = (distanceM: number) => localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90 + Math.sin(clock.m) * 3);

/** Seconds pass on this device's own GPS. */
function lie(seconds: number, distanceM = 20): void {
  for (let i = 0; i < seconds; i += 1) {
    // The fix comes before its second passes, so when the loop ends the last position is already
    // one second old.
    device.receive({ kind: "fix", source: "gps", ...placed(distanceM), fixTime: clock.now(), acc: 4, speed: 0 });
    clock.pass(1000);
  }
}

/** Seconds pass on the boat's instruments. */
function sound(seconds: number, depthM: number): void {
  for (let i = 0; i < seconds; i += 1) {
    const boat = { ...placed(20), speedMps: 0, courseDeg: 0, headingDeg: 0 };
    // RMC brings the position and DPT only a depth, so every round feeds the anchor watch and the
    // sounder alike. The boat stays 20 m from the anchor, whatever the depth.
    for (const sentence of [gpsSentences.rmc(boat, clock.now()), busSentences.dpt(depthM)]) {
      device.receive({ kind: "nmea", sentence });
    }
    clock.pass(1000);
  }
}

/**
 * The radius of 35 m is what the distances in the tests are measured against: 20 m lies inside, 60
 * m outside.
 */
const drop = (source = "self") => device.command("anchor.drop", { ...ANCHOR, radius: 35, source: { kind: source } });

it("a dragging boat sounds the siren with its words, until a Silence, and a Raise ends the watch", () => {
  drop();
  lie(10);
  expect(device.out).toMatchObject({ alarm: null, sound: null, liveness: { stall: "NONE" } });
  lie(5, 60);
  expect(device.out.alarm).toMatchObject({ kind: "drag", title: "DRAGGING ANCHOR", silenceable: true });
  const cycle = { words: "Anchor. Anchor.", lang: "en" };
  expect(device.out.sound).toMatchObject({ tone: "siren", level: 1, priority: 4, cycle });
  device.command("anchor.silence");
  // She still lies outside the circle. A Silence takes away alarm and sound but not the watch,
  // whose line goes on telling the distance.
  lie(2, 61);
  expect(device.out).toMatchObject({ alarm: null, sound: null });
  expect(device.out.watchLine).toMatch(/^Drag alarm silenced · 61 m/);
  device.command("anchor.raise");
  expect(device.state?.armed).toMatchObject({ anchor: false });
  expect(device.log).toContainEqual({ kind: "alarm-ended", reason: "raise", at: null, ended: "" });
});

it("the siren sounds for an anchor that was raised by mistake, and restored", () => {
  drop();
  lie(10);
  device.command("anchor.raise");
  const raise = device.state?.drag?.events?.find(({ event }) => event.action === "raise");
  // The snapshot kept with the raise event is all that the restore is given; the anchor's place is
  // not sent again.
  device.command("anchor.restore", { snapshot: raise?.event.snapshot });
  lie(10);
  lie(5, 60);
  expect(device.alarms).toEqual(["drag: DRAGGING ANCHOR"]);
});

it("an alarm that is switched off and on again tells anew what was silenced, and a GPS that says nothing", () => {
  const switchAlarm = () => {
    for (const on of [false, true]) device.command("anchor.alarm", { on });
  };
  drop();
  lie(10);
  lie(5, 60);
  device.command("anchor.silence");
  lie(5, 60);
  expect(device.out.alarm).toBeNull();
  switchAlarm();
  lie(5, 60);
  expect(device.out.alarm?.kind).toBe("drag");
  // The watch now listens to the boat's GPS, which never speaks in this test. The 185 seconds
  // below are just over the three minutes such a source is allowed.
  drop("boat");
  switchAlarm();
  // Empties the list in place, so that the drag alarms told so far don't count in the last check.
  device.alarms.length = 0;
  clock.pass(185_000);
  expect(device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: NO POSITION"]);
});

it("a falling echo sounder wakes the crew, masks the siren, and one Silence quiets both", () => {
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "sounder", draft: 2, alarmUkc: 1 });
  drop("boat");
  // The sounder has to be armed by good depths first: 9 m against a draft of 2. Only then does the
  // fall to 1 m count as a grounding.
  sound(20, 9);
  expect(device.state?.armed).toMatchObject({ anchor: true, sounder: true, grounding: false, source: "Boat GPS" });
  sound(3, 1);
  expect(device.out.alarm).toMatchObject({ kind: "sounder", title: "AGROUND — sounder" });
  expect(device.out.sound).toMatchObject({ tone: "depth", urgency: 1, intervalMs: 90, touches: [{ sec: 0 }] });
  device.command("anchor.silence");
  sound(2, 1);
  expect(device.out).toMatchObject({ alarm: null, sound: null });
  // It keeps beeping until then; the words were said once.
  expect(device.alarms).toEqual(["sounder: AGROUND — sounder"]);
});

it("a receiver that tells no speed does not keep an anchored boat from the sounder's alarm", () => {
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "sounder", draft: 2 });
  drop();
  for (const depthM of [9, 1, 1]) {
    device.receive({ kind: "nmea", sentence: busSentences.dpt(depthM) });
    lie(3);
  }
  expect(device.alarms).toEqual(["sounder: AGROUND — sounder"]);
});

it("a boat under way is judged although her speed comes a moment after her position", () => {
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "sounder", draft: 2 });
  for (let s = 0; s < 20; s += 1) {
    const boat = { ...localDestination(43.5, 16.25, 3 * s, 90), speedMps: 3, courseDeg: 90, headingDeg: 90 };
    // GGA tells a position without a speed and VTG a speed without a position, so for a moment in
    // every round the newest position has no speed of its own.
    for (const sentence of [gpsSentences.gga(boat, clock.now()), gpsSentences.vtg(boat), busSentences.dpt(30)]) {
      device.receive({ kind: "nmea", sentence });
    }
    clock.pass(1010);
  }
  expect(device.state?.depth).toMatchObject({ sounderGap: null, sounder: { arm: "armed" } });
});

it("a watch without GPS chimes once, again after fifteen minutes, and not anew after a restart", () => {
  drop();
  lie(10);
  // The last fix is 111 seconds old after this, enough for the line but not for the chime. The 15
  // seconds that follow take it past two minutes.
  clock.pass(110 * 1000);
  expect(device.out.watchLine).toMatch(/^No GPS position for \d+ s$/);
  clock.pass(15_000);
  expect(device.alarms).toEqual(["anchor-stall: ANCHOR WATCH STOPPED"]);
  expect(device.out.watchLine).toMatch(/^Not watching: open Quillomarn\nNo GPS position for over two minutes/);
  expect(device.state?.drag).toMatchObject({ distanceStale: true });
  // The restarted device begins with an empty list of alarms. The first chime fell at most 15
  // seconds before, so after 14 minutes it is still too early for the second, and one minute later
  // it is due.
  device = device.restart();
  clock.pass(14 * MINUTE);
  expect(device.alarms).toEqual([]);
  clock.pass(MINUTE);
  expect(device.alarms).toEqual(["anchor-stall: ANCHOR WATCH STOPPED"]);
  clock.pass(30 * MINUTE);
  expect(device.alarms).toHaveLength(1);
  lie(3);
  expect(device.out).toMatchObject({ liveness: { stall: "NONE" }, watchLine: "" });
});

it("location that is switched on again has a moment for its first position: nobody is told to move the device", () => {
  const switchLocation = (state: string) => device.receive({ kind: "gps", state });
  drop();
  lie(10);
  switchLocation("off");
  clock.pass(3 * MINUTE);
  expect(device.out.alarm?.body).toMatch(/^Location is switched off/);
  device.alarms.length = 0;
  switchLocation("on");
  // The last fix is more than four minutes old by now. The wait has to count from the moment
  // location came back, or this minute would raise the alarm at once.
  clock.pass(MINUTE);
  lie(5);
  expect([device.alarms, device.out.alarm]).toEqual([[], null]);
});

it.each(["self", "boat"])("an hour without the positions of %s is told as a gap once they are back", (source) => {
  const hear = source === "self" ? lie : () => sound(3, 9);
  drop(source);
  hear(3);
  const from = clock.now();
  clock.pass(60 * MINUTE);
  hear(3);
  const gaps = device.log.filter(({ type }) => type === "gap");
  expect(gaps).toMatchObject([{ action: "resume" }]);
  // `from` was read one second after the last position was fed, so the gap may begin a little
  // earlier than it.
  expect(Math.abs(Number(gaps[0]?.from) - from)).toBeLessThan(2000);
});

it("the boat's GPS that falls silent is told by a line, and after three minutes by one warning", () => {
  drop("boat");
  sound(20, 9);
  clock.pass(50_000);
  expect(device.out.watchLine).toMatch(/^No position from Boat GPS since \d\d:\d\d$/);
  expect(device.alarms).toEqual([]);
  // With the 50 seconds before, the silence is now 186 seconds long. Unlike the device's own GPS,
  // this one brings no second chime in the half hour that follows.
  clock.pass(135_000);
  expect(device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: NO POSITION"]);
  clock.pass(30 * MINUTE);
  expect(device.alarms).toHaveLength(1);
  sound(3, 9);
  expect(device.out.watchLine).toBe("");
});

it("a boat's GPS that repeats one position is told by a line after five minutes, and by one chime in a watch", () => {
  drop("boat");
  const repeat = (minutes: number) => {
    // A fixed bearing instead of `placed`: each sentence must carry the very same position.
    const boat = { ...localDestination(ANCHOR.lat, ANCHOR.lon, 20, 90), speedMps: 0, courseDeg: 0, headingDeg: 0 };
    for (let i = 0; i < 60 * minutes; i += 1) {
      device.receive({ kind: "nmea", sentence: gpsSentences.rmc(boat, clock.now()) });
      clock.pass(1000);
    }
  };
  repeat(4.9);
  expect([device.out.watchLine, device.alarms]).toEqual(["", []]);
  repeat(1);
  expect(device.out.watchLine).toMatch(/^Boat GPS has not moved in 5 min/);
  expect(device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: GPS STANDS STILL"]);
  sound(5, 9);
  expect(device.out.watchLine).toBe("");
  device = device.restart();
  // Six minutes are enough for the line to return, but the chime was spent before the restart, and
  // the watch remembers that.
  repeat(6);
  expect(device.out.watchLine).toMatch(/^Boat GPS has not moved/);
  expect(device.alarms).toEqual([]);
});

it("an anchor watch that stops after the grounding watch has a chime, too", () => {
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "chart" });
  drop();
  // Its depths never load, so the grounding watch judges nothing.
  lie(70);
  expect(device.out.watchLine).toMatch(/The grounding alarm lost the tide or depth data/);
  lie(60);
  expect(device.out.alarm?.body).toMatch(/^The grounding alarm lost the tide or depth data/);
  expect(device.alarms).toEqual(["grounding-stall: GROUNDING WATCH STOPPED"]);
  // Now the fixes stop as well. The second chime keeps the kind of the first, but its title names
  // both watches.
  clock.pass(125_000);
  expect(device.alarms).toEqual([
    "grounding-stall: GROUNDING WATCH STOPPED",
    "grounding-stall: ANCHOR AND GROUNDING WATCH STOPPED",
  ]);
});

it("a tide that could not be read is told once, however often the GPS pauses meanwhile", () => {
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "chart" });
  drop();
  // Longitude comes first here, the other way round than in `ANCHOR`.
  const place = [ANCHOR.lon, ANCHOR.lat];
  device.receive({ kind: "tide", place, source: { state: "unknown", why: "failed" } });
  for (let pause = 0; pause < 4; pause += 1) {
    lie(10);
    clock.pass(8000);
  }
  expect(device.alarms).toEqual(["grounding-stall: GROUNDING ALARM: NO DEPTH DATA"]);
});

it("a warning stays on the screen, silent and behind the siren, until it is answered", () => {
  /** Ten readings of the wind a second. */
  const blow = (seconds: number) => {
    for (let i = 0; i < 10 * seconds; i += 1) {
      // Depths alone, never a position: the core is kept busy ten times a second while its own GPS
      // is silent, and the warning must neither be lost nor repeated.
      device.receive({ kind: "nmea", sentence: busSentences.dpt(9 + (i % 2)) });
      clock.pass(100);
    }
  };
  const shown = () => [device.out.alarm?.title, device.out.sound?.tone];
  drop();
  lie(10);
  blow(180);
  expect(device.alarms).toEqual(["anchor-stall: ANCHOR WATCH STOPPED"]);
  expect(shown()).toEqual(["ANCHOR WATCH STOPPED", undefined]);
  device.command("alarm.test", { sound: "siren" });
  expect(shown()).toEqual(["TEST: DRAGGING ANCHOR", "siren"]);
  blow(15);
  expect(shown()).toEqual(["ANCHOR WATCH STOPPED", undefined]);
  device.command("anchor.silence");
  expect(shown()).toEqual([undefined, undefined]);
  drop("boat");
  sound(20, 9);
  clock.pass(200_000);
  expect(shown()).toEqual(["ANCHOR WATCH: NO POSITION", undefined]);
  device.command("i18n.lang", { lang: "de" });
  expect(shown()).toEqual(["ANKERWACHE: KEINE POSITION", undefined]);
  device.command("i18n.lang", { lang: "en" });
  // A single position from the boat takes the warning away; no Silence is needed.
  sound(1, 9);
  expect(shown()).toEqual([undefined, undefined]);
});

it("a page with a chart is told what it says nowhere else: a state that is not kept, and a GPS that is doubtful", () => {
  const notes = () => device.state?.presentation?.notes;
  drop("boat");
  sound(10, 9);
  expect(notes()).toEqual([]);
  device.receive({ kind: "host", event: "storage-failed", store: "kv" });
  expect(notes()).toEqual(["The background process could not save its state. The watch goes on. Free some storage."]);
  for (let i = 0; i < 310; i += 1) {
    const boat = { ...ANCHOR, speedMps: 0, courseDeg: 0, headingDeg: 0 };
    device.receive({ kind: "nmea", sentence: gpsSentences.rmc(boat, clock.now()) });
    clock.pass(1000);
  }
  expect(notes()?.[0]).toMatch(/^Boat GPS has not moved in 5 min/);
});

it("a sounder beyond its range is no alarm, and one that had spoken steadily is", () => {
  // Hands over the alarms told so far and empties the list, so each check sees only its own phase.
  const alarms = () => device.alarms.splice(0);
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "sounder", draft: 2 });
  // Each round lasts four minutes, 3 seconds with a depth and 237 without, an hour in all. Such
  // scraps never make the sounder one to be missed; the 65 steady seconds afterwards do.
  for (let i = 0; i < 15; i += 1) {
    sound(3, 190);
    lie(237);
  }
  expect(alarms()).toEqual([]);
  sound(65, 90);
  for (let i = 0; i < 5; i += 1) {
    lie(237);
    sound(3, 190);
  }
  expect(alarms()).toEqual(["sounder-stall: SOUNDER ALARM: NO DEPTH"]);
});

it("a test of the chime is heard until a real alarm sounds", () => {
  drop();
  lie(10);
  device.command("alarm.test", { sound: "chime" });
  expect(device.out.alarm).toMatchObject({ title: "TEST: ANCHOR WATCH STOPPED", actions: [], silenceable: false });
  expect(device.out.sound).toMatchObject({ test: "test@15000", speech: { text: "Anchor watch stopped." } });
  clock.pass(4000);
  expect(device.out).toMatchObject({ alarm: null, sound: null });
  // The level asked for is below the floor: 0.05 is raised to 0.2, so that a test can still be
  // heard.
  device.command("alarm.test", { sound: "siren", level: 0.05 });
  expect(device.out.sound).toMatchObject({ level: 0.2 });
  lie(5, 60);
  expect(device.out.alarm).toMatchObject({ title: "DRAGGING ANCHOR" });
});

it("a host's guard takes over from a core that died with a watch set", () => {
  drop();
  lie(10, 60);
  device = device.restart();
  expect(device.out.alarm?.kind).toBe("drag");
  const guard = new DeadCoreGuard<CoreOutput>();
  // The guard gets its times as arguments, apart from the made clock. Counted from this answer,
  // exactly 30 seconds are still tolerated and one millisecond more is not.
  guard.answered(device.out, 0);
  expect(guard.poll(30_000)).toBeNull();
  expect(guard.poll(30_001)).toMatchObject({
    alarm: null,
    sound: null,
    watchLine: expect.stringMatching(/^Not watching: open Quillomarn\n/),
  });
  // The dead core's siren was dropped at the first step; after two minutes a single chime follows.
  // Its priority is the largest signed 32-bit number, 2147483647.
  expect(guard.poll(120_000)).toMatchObject({
    alarm: { title: "ANCHOR WATCH STOPPED" },
    sound: { tone: "chime", once: true, priority: 2 ** 31 - 1 },
  });
});
