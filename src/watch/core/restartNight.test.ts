/*
 * Runs a whole device against a made clock and checks what survives when its core ends and comes
 * back: settings, circle, alarms, Silences and links. Helpers feed one fix or one pair of
 * sentences per second and move the clock on, so durations in the tests are counts of seconds. The
 * variables clock and device are made anew for each test, and a restart must be assigned back to
 * device, since helpers and checks read that variable at the moment they are called.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { busSentences, gpsSentences } from "../../../test/made/madeBoat.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { localDestination } from "../../geo.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const MINUTE = 60_000;

let clock: MadeClock;
let device: MadeDevice;

beforeEach(() => {
  clock = new MadeClock(5000);
  device = new MadeDevice(clock);
});

/**
 * The default bearing is worked out anew at each call from clock.m and swings between 87 and 93
 * degrees, so the position varies while the distance stays the same. A bearing that is given, such
 * as 90, yields the very same point each time.
 */
const boatAt = (distanceM: number, bearing = 90 + Math.sin(clock.m) * 3) => ({
  ...localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, bearing),
  ...{ speedMps: 0, courseDeg: 0, headingDeg: 0 },
});

/** Seconds pass on this device's own GPS. */
function lie(seconds: number, distanceM: number, bearing?: number): void {
  // The fix comes before the second passes, so lie(10, 20) gives ten fixes at 20 m and ends one
  // second after the last.
  for (let i = 0; i < seconds; i += 1) {
    const { lat, lon } = boatAt(distanceM, bearing);
    device.receive({ kind: "fix", source: "gps", lat, lon, fixTime: clock.now(), acc: 4 });
    clock.pass(1000);
  }
}

/** Seconds pass on the boat's instruments. */
function sound(seconds: number, depthM: number): void {
  for (let i = 0; i < seconds; i += 1) {
    for (const sentence of [gpsSentences.rmc(boatAt(20), clock.now()), busSentences.dpt(depthM)]) {
      device.receive({ kind: "nmea", sentence });
    }
    clock.pass(1000);
  }
}

const drop = (radius: number, kind = "self") => device.command("anchor.drop", { ...ANCHOR, radius, source: { kind } });

/** The computer is away for so long; its monotonic clock runs on. */
function restartAfter(awayMs: number): void {
  // Unlike a bare device.restart(), this ends the old device first and lets the time pass before
  // the new one exists.
  device.end();
  clock.pass(awayMs);
  device = device.restart();
}

it("the circle, the draft and a Silence are those of before", () => {
  device.command("anchor.settings", { hullM: 12, groundAlarmMode: "sounder", draft: 3 });
  drop(20, "boat");
  sound(20, 9);
  device = device.restart();
  // Draft 3 and the circle were given only to the device before the restart, so an alarm at 2 m of
  // depth shows that the draft came along.
  sound(10, 2);
  expect(device.out.alarm).toMatchObject({ kind: "sounder" });
  device.command("depth.silence");
  device = device.restart();
  sound(10, 2);
  expect(device.out.alarm).toBeNull();
  // The circle is 20 m, so both distances lie outside it. The first round must raise the drag
  // alarm; the second runs after a Silence and a restart and must stay quiet.
  for (const distanceM of [30, 31]) {
    for (let i = 0; i < 5; i += 1) {
      device.receive({ kind: "nmea", sentence: gpsSentences.rmc(boatAt(distanceM), clock.now()) });
      clock.pass(1000);
    }
    // Held at 30 m, she is left in peace at 31 m, also after a restart.
    expect(device.out.alarm?.kind).toBe(distanceM === 30 ? "drag" : undefined);
    device.command("anchor.silence");
    device = device.restart();
  }
});

describe("after a break of a minute and a half", () => {
  it.each([
    ["runs on", 0],
    ["began anew, and stands where it stood", 1.5 * MINUTE],
  ])("the siren of a boat that drags sounds anew where the monotonic clock %s", (_, uncountedMs) => {
    drop(35);
    lie(10, 20);
    lie(60, 60);
    // The wall clock gains 90 seconds in both rows. With uncountedMs 0 the monotonic clock passes
    // them too; with 90 000 the wall lead takes them all and restartAfter gets 0.
    clock.wallAheadMs += uncountedMs;
    restartAfter(1.5 * MINUTE - uncountedMs);
    // Both sides of the stand-down are held: the siren still sounds after 115 seconds at 62 m, and
    // by 125 seconds the alarm has stood down.
    lie(115, 62);
    expect(device.out).toMatchObject({ alarm: { kind: "drag" }, sound: { tone: "siren" } });
    lie(10, 62);
    expect(device.out.watchLine).toMatch(/^Drag alarm stood down/);
  });

  it("a boat that is aground is told so again", () => {
    device.command("anchor.settings", { hullM: 12, groundAlarmMode: "sounder", draft: 2 });
    drop(35, "boat");
    sound(20, 9);
    // A depth of 1 m against a draft of 2 m puts her aground before the break, and the same depth
    // after it must raise the alarm again.
    sound(10, 1);
    restartAfter(1.5 * MINUTE);
    sound(10, 1);
    expect(device.out).toMatchObject({ alarm: { kind: "sounder" }, sound: { tone: "depth" } });
  });
});

it("the boat's Signal K server is asked again without a page", () => {
  const url = "ws://10.0.0.5:3000/signalk/v1/stream";
  // Reads device at each call, so the second count is taken from the restarted device.
  const asked = () => device.requests.filter((request) => `${request.url}`.startsWith(url));
  device.command("instruments.link", { link: { url, selfContext: null } });
  expect(asked()).toHaveLength(1);
  device = device.restart();
  clock.pass(1000);
  expect(asked()).toHaveLength(1);
});

it("a GPS that repeats its position to the centimetre leaves no gap behind, and no watch that stopped", () => {
  drop(35);
  lie(20, 20);
  // The fixed bearing makes 1200 fixes, twenty minutes of them, with exactly the same position.
  lie(1200, 20, 90);
  device = device.restart();
  lie(10, 20, 90);
  expect(device.alarms).toEqual([]);
  const gap = device.log.find(({ type }) => type === "gap");
  // If there were no gap row, both ends would be NaN and the comparison would fail, so this also
  // demands that the row exists.
  expect(Number(gap?.to) - Number(gap?.from)).toBeLessThan(6000);
});

it("a stop that was silenced is told again when the alarm is switched on, and after a new start", () => {
  // Takes the alarms out of the list, so each check sees only those that came since the last one.
  const told = () => device.alarms.splice(0);
  const stopped = ["anchor-stall: ANCHOR WATCH STOPPED"];
  drop(35);
  lie(10, 20);
  clock.pass(3 * MINUTE);
  expect(told()).toEqual(stopped);
  device.command("anchor.silence");
  clock.pass(20 * MINUTE);
  expect(told()).toEqual([]);
  // Off and then on again: the Silence given before no longer holds, and the stop is told within
  // three minutes.
  for (const on of [false, true]) device.command("anchor.alarm", { on });
  clock.pass(3 * MINUTE);
  expect(told()).toEqual(stopped);
  device.command("anchor.silence");
  restartAfter(MINUTE);
  clock.pass(3 * MINUTE);
  expect(told()).toEqual(stopped);
  // A core that ended and came back at once keeps the Silence, unless somebody started the application.
  for (const isStarted of [false, true]) {
    device.command("anchor.silence");
    device = device.restart();
    if (isStarted) device.receive({ kind: "watch", op: "started" });
    clock.pass(20 * MINUTE);
    // Only the first alarm is compared, so repeats within the twenty minutes do no harm.
    expect(told().slice(0, 1)).toEqual(isStarted ? stopped : []);
  }
});

it.each([
  ["self", "anchor-stall: ANCHOR WATCH STOPPED"],
  ["boat", "anchor-stall: ANCHOR WATCH: NO POSITION"],
])("who wakes by a chime about the %s GPS reads why, also when the core has come back meanwhile", (source, told) => {
  drop(35, source);
  // No position is ever given here, so the first alarm comes from the passing of time alone.
  while (device.alarms.length === 0) clock.pass(1000);
  expect(device.alarms).toEqual([told]);
  device = device.restart();
  clock.pass(MINUTE);
  // The restarted device does not announce the alarm a second time, yet its output still shows the
  // kind and title.
  expect(device.alarms).toEqual([]);
  expect(`${device.out.alarm?.kind}: ${device.out.alarm?.title}`).toBe(told);
  device.command("anchor.silence");
  device = device.restart();
  clock.pass(MINUTE);
  expect(device.out.alarm).toBeNull();
});
