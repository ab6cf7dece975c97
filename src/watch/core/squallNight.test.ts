/*
 * Lets a boat lie at anchor for hours of made time while a local data service answers the device's
 * weather requests, and checks when the squall warning sounds, ends and stays away. Each round of
 * lie gives a fix, answers the waiting requests and moves the clock by half a minute. Restarted
 * devices are kept in a list, because soundings are counted over the logs of them all. Most checks
 * lean on the rhythm of the squall lines, one in every EVERY_MIN minutes.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { DataService } from "../../../standin/data/service.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { fromUtf8 } from "../../bytes.ts";
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import type { CoreRequest } from "../request.ts";

// vi.hoisted runs before the imports, so the global is already set when the modules load.
vi.hoisted(() => vi.stubGlobal("__QM_WEATHER__", "on"));

const BOAT = OBJECTS.westBay;
const MINUTE = 60_000;
const WARNING = "weather: WEATHER WARNING";
/** A squall line comes so often; the first is near enough for a warning after about ten minutes. */
const EVERY_MIN = 180;

let clock: MadeClock;
let service: DataService;
let device: MadeDevice;
/** The device and those that it was before its restarts. */
let devices: MadeDevice[];

beforeEach(() => {
  clock = new MadeClock(5000);
  service = new DataService(clock.now(), new Map());
  device = new MadeDevice(clock);
  devices = [device];
  // Stands in for a host that reports its power; the last test leaves it out on purpose.
  device.receive({ kind: "power", anchor: true });
  device.command("weather.settings", { mode: "on", user: true, distance: "km" });
});

function restart(): void {
  device = device.restart();
  devices.push(device);
}

function answer({ kind, id, url, headers }: CoreRequest): void {
  if (kind !== "http" || typeof url !== "string") return;
  // A request for part of a file must keep its Range, or the service would be asked for the whole
  // of it.
  const range = (headers as Record<string, string> | undefined)?.Range;
  // Cuts off the root and the one character after it, which leaves the path that the service
  // knows.
  const { status, body } = service.answer(url.slice(API_ROOT.length + 1), range, clock.now());
  device.receive({ kind: "fetched", id, ok: status < 300, status, body: fromUtf8(body) });
}

/** Until then, or until that many minutes have passed. */
function lie(minutes: number, until = () => false): void {
  // The clock moves only at the end of a round, so lie(1) gives two fixes, half a minute apart,
  // and a return through until leaves the clock at the moment the condition came true.
  for (const end = clock.m + minutes * MINUTE; clock.m < end; clock.pass(MINUTE / 2)) {
    device.receive({
      kind: "fix",
      source: "gps",
      lat: BOAT.lat,
      lon: BOAT.lon,
      fixTime: clock.now(),
      acc: 4,
      speed: 0,
    });
    // An answer may lead to further requests; they join the same list and are answered in this
    // round too.
    for (let next = device.requests.shift(); next; next = device.requests.shift()) answer(next);
    if (until()) return;
  }
}

const sounds = () => device.out.alarm?.kind === "weather";

function lieUntilWarned(): void {
  // 195 minutes: one full interval and a quarter of an hour to spare, wherever in the rhythm the
  // wait begins.
  lie(EVERY_MIN + 15, sounds);
  expect(sounds()).toBe(true);
}

const soundings = () =>
  devices.flatMap(({ log }) => log).filter((row) => row.kind === "alarm-decision" && row.sounds === true).length;

it("a squall line that closes on the boat sounds once, for ten seconds", () => {
  lieUntilWarned();
  expect(device.out.alarm).toMatchObject({
    title: "WEATHER WARNING",
    body: expect.stringMatching(/^Squall line \d+ km W/),
  });
  expect(device.out.sound).toMatchObject({ tone: "weather", level: 0.55 });
  expect(device.state).toMatchObject({
    weather: { running: true, silence: [{ k: "warning", cell: "line-1", stage: ["audible"] }] },
    alarmSources: { weather: ["network", "gps"] },
  });
  // One millisecond past the ten seconds. The sound and the alarm are gone, while the watch line
  // still tells of the squall.
  clock.pass(10_001);
  expect(device.out).toMatchObject({ alarm: null, sound: null, watchLine: expect.stringContaining("Squall line") });
  device.command("i18n.lang", { lang: "nl" });
  expect(device.out.watchLine).toContain("Windbuienlijn");
  device.command("i18n.lang", { lang: "en" });
  // The same squall line must not warn twice; the second warning comes only with the next line,
  // within the 180 minutes below.
  lie(40);
  expect(device.alarms).toEqual([WARNING]);
  expect(device.state?.weather).toMatchObject({ status: null, blind: null, alarmText: null });
  lie(EVERY_MIN);
  expect(device.alarms).toEqual([WARNING, WARNING]);
});

// The warning falls at about ten minutes, so 9 to 12 put the restart close around it. Each case
// lies for 60 minutes in all, too short for a second line.
it.each([1, 9, 10, 11, 12, 20, 30])(
  "a restart after %i minutes neither misses a warning nor sounds anew",
  (minutes) => {
    lie(minutes);
    restart();
    lie(60 - minutes);
    expect(soundings()).toBe(1);
  },
);

it("a restart goes on sounding, but not after the device itself was started anew", () => {
  lieUntilWarned();
  restart();
  expect(sounds()).toBe(true);
  clock.pass(10_001);
  expect(sounds()).toBe(false);

  lieUntilWarned();
  // Its monotonic clock begins near 0 again.
  const wall = clock.now();
  clock.m = 1000;
  // The lead is set so that clock.now() gives the same wall time as before; only the monotonic
  // clock has gone back.
  clock.wallAheadMs = wall - 1000;
  restart();
  expect(sounds()).toBe(false);
  lie(1);
  expect(device.alarms).toEqual([]);
});

it("a Silence ends it, and so do the notification's buttons for as long as they say", () => {
  lieUntilWarned();
  device.command("anchor.silence");
  expect([sounds(), device.out.sound]).toEqual([false, null]);
  expect(device.log).toContainEqual({ kind: "alarm-ended", alarm: "weather", reason: "silence" });
  restart();
  lie(100);
  expect(device.alarms).toEqual([]);

  lieUntilWarned();
  device.command("weather.action", { action: "silence-8h", from: "notification" });
  expect(sounds()).toBe(false);
  restart();
  // Seven hours span more than two intervals without a warning. Four more bring the total to
  // eleven, three past the end of the eight, and exactly one warning is due.
  lie(7 * 60);
  expect(device.alarms).toEqual([]);
  lie(4 * 60);
  expect(device.alarms).toEqual([WARNING]);
});

it("what was switched off at the alarm stays off until the user says otherwise", () => {
  lieUntilWarned();
  device.command("weather.action", { action: "disable", from: "notification" });
  restart();
  // Without user: true this does not count as the user's word, so the mode stays off.
  device.command("weather.settings", { mode: "on" });
  lie(200);
  expect([device.alarms, device.state?.weather]).toMatchObject([[], { mode: "off", running: false }]);
  device.command("weather.settings", { mode: "on", user: true });
  lie(EVERY_MIN);
  expect(device.alarms).toEqual([WARNING]);
});

it("also warns where the host says nothing of its power, as browsers do", () => {
  device = new MadeDevice(clock);
  devices = [device];
  device.command("weather.settings", { mode: "on", user: true });
  lie(1);
  expect(device.state?.weather?.running).toBe(false);
  // With no power reported, the weather watch starts with the dropped anchor and stops once it is
  // raised.
  device.command("anchor.drop", { lat: BOAT.lat, lon: BOAT.lon, radius: 60 });
  lieUntilWarned();
  device.command("anchor.raise");
  lie(1);
  expect(device.state?.weather?.running).toBe(false);
});
