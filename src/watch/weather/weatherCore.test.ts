/*
 * Drives a WeatherCore through whole sessions against a data service held in memory, on a clock
 * that moves when a test moves it. A step hands the core the shared clock, boat, instruments and
 * crew facts, then drains its logs and requests. An HTTP request is answered at once and the
 * answer goes back in as a nested step, so a chain of fetches is complete when the outer call
 * returns. Events and asked paths pile up in shared arrays that the tests read, and the state is
 * laid out anew before each test.
 */
import { beforeEach, expect, it } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { DataService } from "../../../standin/data/service.ts";
import { fromUtf8 } from "../../bytes.ts";
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import type { StepClock } from "../context.ts";
import type { CrewFact } from "../crew/crewFacts.ts";
import type { CoreInput } from "../input.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import type { WeatherSilence } from "./crewSilences.ts";
import { WeatherCore } from "./weatherCore.ts";

/** A radar frame is made just now; the next one comes in two minutes. */
const START = 14_583_334 * 120_000;
const MINUTE = 60_000;
/**
 * The time from one reading of the weather to the next; passing exactly this much makes the next
 * reading due.
 */
const EVERY_MS = 90_000;

let service: DataService;
let core: WeatherCore;
/**
 * `t` stamps positions and warnings, while `m` carries the deadlines that `due` returns. Both have
 * to move together, as in `pass`.
 */
let c: StepClock;
/**
 * Null stands for no position at all. Accuracy, speed and heading may be left out, since `step`
 * fills them in.
 */
let boat: Partial<BoatPosition> | null;
let instruments: InstrumentSnapshot;
let louder: boolean;
let facts: CrewFact[];
let log: CoreLogRow[];
/** Name and reason of each event. */
let events: [name: string, reason: string | null][];
let asked: string[];

beforeEach(() => {
  service = new DataService(START, new Map());
  core = new WeatherCore(null, true);
  c = { t: START, m: 7000 };
  boat = OBJECTS.westBay;
  instruments = {};
  louder = false;
  [facts, log, events, asked] = [[], [], [], []];
});

/**
 * The position is stamped with the current time, so it does not age while a boat is set.
 */
function step(input: CoreInput = { kind: "wake" }): void {
  const place = boat && { ...boat, lat: boat.lat ?? 0, lon: boat.lon ?? 0, time: c.t };
  core.step(c, input, louder, facts, instruments, place && { accuracy: 5, speed: 0, heading: null, ...place });
  // Emptied before the requests are served: serving steps the core again, and the same crew facts
  // would be handed over twice.
  facts = [];
  log.push(...core.takeLogs());
  for (const request of core.takeRequests()) {
    if (request.kind === "event")
      events.push([`${request.name}`.replace("native-weather-", ""), request.reason as string]);
    else if (request.kind === "http") serve(request);
  }
}

/**
 * Answers within the running step. The nested step may ask for more, which is how one wake gets
 * from the list of feeds to the tile.
 */
function serve({ id, url, headers }: CoreRequest): void {
  const path = `${url}`.slice(API_ROOT.length + 1);
  // Cut down to the kind of thing asked for, so that expectations do not hang on feed names or
  // frame times.
  asked.push(path.replace(/^weather\/v1\/|standin.*/g, ""));
  const { status, body } = service.answer(path, (headers as { Range?: string } | undefined)?.Range, c.t);
  step({ kind: "fetched", id, ok: status < 300, status, body: fromUtf8(body) });
}

const command = (type: string, fields: object = {}) => step({ kind: "command", cmd: { type, ...fields } });

function pass(ms: number): void {
  c = { t: c.t + ms, m: c.m + ms };
  step();
}

/**
 * The order does not matter to the core: it runs once the host is active and the mode is on, here
 * with the second command, whose step already reads the weather.
 */
function turnOn(): void {
  command("weather.host", { active: true, anchored: true });
  command("weather.settings", { mode: "on", user: true });
}

const eventsOf = (...names: string[]) => events.filter(([name]) => names.includes(name));
const sounding = () => core.presentation(c).sounding;

/** Until the warning sounds. */
function warn(): void {
  // At most 40 readings, which is an hour of the scene. The clock stays at the step where the
  // sound began, and tests measure from there.
  for (let i = 0; i < 40 && !sounding(); i += 1) pass(EVERY_MS);
  expect(sounding()).toBe(true);
}

it("judges nothing in a build without it, and still keeps what the user sets", () => {
  core = new WeatherCore(null, false);
  turnOn();
  pass(EVERY_MS);
  expect(core.view(c)).toMatchObject({ mode: "on", running: false });
  expect([asked, core.armed, core.sources, core.due(c)]).toEqual([[], false, [], null]);
  // The settings are marked for saving although the judge may not run, so the choice is not lost.
  expect(core.takePersist()).toBe("durable");
  expect(core.snapshot()).toMatchObject({ mode: "on", active: true, anchored: true });
});

it("reads the feeds, then the pointer, then the boat's tile, and nothing again that it holds", () => {
  turnOn();
  expect(asked).toEqual(["feeds.json", "feed/", "cells/"]);
  // The reading fixes the next deadline from its own start, and one millisecond before it nothing
  // is asked.
  expect(core.due(c)).toBe(c.m + EVERY_MS);
  pass(EVERY_MS - 1);
  expect(asked).toHaveLength(3);
  pass(1);
  pass(EVERY_MS);
  // At 90 s the pointer still names the frame that is held, so no tile follows. At 180 s the frame
  // of 120 s is out, and its tile is fetched.
  expect(asked.slice(3)).toEqual(["feed/", "feed/", "cells/"]);
  pass(6 * 60 * MINUTE);
  expect(asked.at(-3)).toBe("feeds.json");
});

it("warns with all that it was judged by, and of the outcome two hours later", () => {
  // Sets the unit alone, without a mode, and leaves the judge off. The expected text is in km
  // because of it.
  core.step(c, { kind: "command", cmd: { type: "weather.settings", distance: "km" } }, false, [], {}, null);
  turnOn();
  warn();
  const [[, detail] = []] = eventsOf("warning");
  expect(detail).toMatch(
    /^warning audible: Squall line \d+ km W, closing\. Expected in about \d+ minutes\. \| edge line-1 edge 1\d\.\d km back \d+\.\d km close10 12\.0 km eta 1\d\.\d min core45 \d\d\.\d km core50 \d\d\.\d km max 56 flashes 40 frame \d{13} boat 46\.8300,-29\.9930$/,
  );
  const decided = log.find(({ kind }) => kind === "alarm-decision");
  expect(decided).toMatchObject({ decision: "warning", sounds: true, cell: "line-1", stage: "audible", masked: false });
  expect(log.findLast(({ kind }) => kind === "squall-shadow")).toMatchObject({ liveWouldSound: true, blind: false });
  const warnedAt = c.t;
  // The alarm's deadline lies 10,000 ms ahead and `due` adds one, which comes before the next
  // reading at 90,000 ms.
  expect(core.due(c)).toBe(c.m + 10_001);
  pass(10_001);
  expect(eventsOf("stand-down")).toHaveLength(1);

  const wind = (speedKt: number, ms: number) => {
    instruments = {
      trueWindDirection: { source: "MWD", talker: "WI", time: c.t, speedKt, speedMps: 0, directionTrueDeg: 225 },
    };
    pass(ms);
  };
  // The readings are stamped 10,001, 11,001 and 12,001 ms after the warning, and each is taken by
  // a step one second after its stamp.
  for (const speedKt of [31, 31, 31]) wind(speedKt, 1000);
  const hit = "squall-hit hit wind=31.0kn from=225 peak=31.0kn pressureRise=- anchored=true";
  expect(log).toContainEqual({ kind: "nmea-comment", message: hit });
  expect(core.sources).toEqual(["network", "instruments", "gps"]);
  pass(warnedAt + 120 * MINUTE - 1 - c.t);
  expect(eventsOf("outcome")).toEqual([]);
  pass(1);
  // Equal to the stamp of the third reading, 12,001 ms after the warning; the step that takes that
  // reading runs at 13,001.
  const hitAt = warnedAt + 10_001 + 2000;
  const outcome = `weather-outcome warned ${warnedAt} "${decided?.reason}": max wind 31.0 kn at ${hitAt}, squall hit at ${hitAt}`;
  expect(eventsOf("outcome")).toEqual([["outcome", outcome]]);
});

it("a run of failures is told once, and so is its end; the age of what is held tells in the meantime", () => {
  turnOn();
  service.fault = "unavailable";
  // Four refusals and then a short answer are one run of failures: the event carries the reason of
  // the first, and the change of fault adds none.
  for (let i = 0; i < 4; i += 1) pass(EVERY_MS);
  service.fault = "short";
  pass(EVERY_MS);
  expect(eventsOf("fetch-failed", "fetch-ok", "blind")).toEqual([["fetch-failed", "503"]]);
  for (let i = 0; i < 4; i += 1) pass(EVERY_MS);
  expect(events.at(-1)).toEqual(["blind", expect.stringMatching(/^since:\d+$/)]);
  service.fault = undefined;
  pass(EVERY_MS);
  expect(eventsOf("fetch-ok", "blind").slice(-2)).toEqual([
    ["fetch-ok", null],
    ["blind", null],
  ]);
  service.fault = "damaged";
  pass(EVERY_MS);
  expect(eventsOf("fetch-failed").at(-1)?.[1]).toMatch(/^\w*Error: /);
});

it("an answer that never comes holds it up no longer than the next reading", () => {
  turnOn();
  const lose = () => {
    // Takes the request and drops it unanswered. No position is given here, but the one held is at
    // most 180 s old and still usable.
    core.step(c, { kind: "wake" }, false, [], {}, null);
    return core.takeRequests().length;
  };
  c = { t: c.t + EVERY_MS, m: c.m + EVERY_MS };
  expect([lose(), lose()]).toEqual([1, 0]);
  expect(core.due(c)).toBe(c.m + EVERY_MS);
  c = { t: c.t + EVERY_MS, m: c.m + EVERY_MS };
  expect(lose()).toBe(1);
});

it("blind without a place after ten minutes, and at once outside every feed; a place ends the wait", () => {
  boat = null;
  turnOn();
  // Six readings make 9 minutes, still within the wait; the seventh, at 10.5 minutes, is past it.
  for (let i = 0; i < 6; i += 1) pass(EVERY_MS);
  expect([asked, core.view(c).blind]).toEqual([[], null]);
  pass(EVERY_MS);
  expect(core.view(c).blind).toBe("position");
  boat = { lat: 50, lon: 0 };
  // A second is enough, because a place that becomes known brings the next reading forward. The
  // list names no feed for this place, so nothing more is asked.
  pass(1000);
  expect([asked, core.view(c).blind]).toEqual([["feeds.json"], "here"]);
});

it("while the sources are blind nothing is warned of, however long", () => {
  turnOn();
  const answer = service.answer.bind(service);
  service.answer = (path, range, now) => {
    const given = answer(path, range, now);
    // The pattern has one group, so `$10` is that group followed by a zero: the lightning time
    // becomes 0 and the rest of the answer stays as it was.
    const text = fromUtf8(given.body).replace(/("lightning":{"t":)\d+/, "$10");
    return { ...given, body: Uint8Array.from(text, (letter) => letter.charCodeAt(0)) };
  };
  for (let i = 0; i < 25; i += 1) pass(EVERY_MS);
  expect([core.view(c).blind, eventsOf("warning", "held")]).toEqual(["lightning-yet", []]);
});

it("a louder alarm holds the warning back until it ends, without spending the quiet hour", () => {
  louder = true;
  turnOn();
  for (let i = 0; i < 10; i += 1) pass(EVERY_MS);
  expect(eventsOf("held").at(-1)?.[1]).toMatch(/^warning masked: Squall/);
  // `lastSound` still at 0 shows that a masked warning has not started the hour of quiet.
  expect([sounding(), core.snapshot().lastSound]).toEqual([false, 0]);
  louder = false;
  pass(EVERY_MS);
  expect(sounding()).toBe(true);
  const held = eventsOf("held").length;
  command("weather.host", { active: false });
  expect(sounding()).toBe(false);
  const ended = eventsOf("outcome").map(([, line]) => line?.startsWith("weather-outcome (watch ended) warned "));
  // Warnings held back are followed up too, so there is one outcome for each of them and one for
  // the warning that sounded.
  expect(ended).toEqual(Array.from({ length: held + 1 }, () => true));
  // The warning is new to a judge that begins anew, but it sounded within the hour.
  command("weather.host", { active: true });
  expect(eventsOf("held").at(-1)?.[1]).toMatch(/^warning quiet-hour: Squall/);
});

const SILENCE: WeatherSilence = { k: "warning", cell: "line-1", stage: ["audible", "soon"] };
/**
 * `late` marks a press that is heard afterwards; `at` is then compared with the time the sound
 * began.
 */
const pressed = (at: number, late: boolean, silence = SILENCE): CrewFact => ({
  kind: "crew-silence",
  ...{ from: "m1", name: "Ann", at, late, silence: { drag: null, weather: [silence] } },
});

it.each([
  ["pressed now", () => [pressed(c.t, false)], true],
  ["of another warning", () => [pressed(c.t, false, { ...SILENCE, cell: "line-2" })], false],
  ["of another stage", () => [pressed(c.t, false, { ...SILENCE, stage: ["near"] })], false],
  ["heard late, pressed while it sounded", () => [pressed(c.t, true)], true],
  ["heard late, pressed before it began", () => [pressed(c.t - 5001, true)], false],
])("a crew member's Silence %s", (_, crew, ends) => {
  turnOn();
  warn();
  c = { t: c.t + 5000, m: c.m + 5000 };
  facts = crew();
  step();
  expect([sounding(), eventsOf("crew-silenced")]).toEqual(ends ? [false, [["crew-silenced", "m1"]]] : [true, []]);
});

it("a live Silence of the crew lasts as long as its warning; one that is heard late silences nothing more", () => {
  for (const late of [false, true]) {
    core = new WeatherCore(null, true);
    // The clock runs on from the first round, so the service has to begin its scene again at the
    // present time.
    service = new DataService(c.t, new Map());
    turnOn();
    warn();
    facts = [pressed(c.t, late)];
    step();
    // A judge that begins anew gives the warning again.
    command("weather.host", { active: false });
    command("weather.host", { active: true });
    expect(eventsOf("held").at(-1)?.[1]).toMatch(late ? /^warning quiet-hour: / : /^warning held: /);
  }
});

it("whoever switches it off at the alarm is told of the squall no longer", () => {
  turnOn();
  warn();
  expect(eventsOf("status").at(-1)).toMatchObject(["status", expect.stringContaining("Squall")]);
  command("weather.action", { action: "disable" });
  expect(eventsOf("status").at(-1)?.[1]).toBeNull();
});

it("a Raise ends what sounded when it was made", () => {
  turnOn();
  warn();
  const began = c.t;
  c = { t: c.t + 1000, m: c.m + 1000 };
  // A Raise made one millisecond before the sound began cannot have meant it, and it goes on. One
  // made at the same millisecond ends it.
  core.endByRaise(c, began - 1, "crew-raise");
  expect(sounding()).toBe(true);
  core.endByRaise(c, began, "crew-raise");
  expect(sounding()).toBe(false);
  // What is told before the step is not lost in it.
  step();
  expect(log).toContainEqual({ kind: "alarm-ended", alarm: "weather", reason: "crew-raise", at: began });
});

it("a Silence here goes on to the crew with the warning that it silenced", () => {
  turnOn();
  const press: CoreInput = { kind: "command", cmd: { type: "anchor.silence", weather: ["other"] } };
  // With nothing sounding the very same object comes back, not a copy.
  expect(core.augmentSilence(c, press)).toBe(press);
  warn();
  const own = { k: "warning", cell: "line-1", stage: ["audible"] };
  const told = core.augmentSilence(c, press);
  // The key that was already in the command stays, and the silenced warning's own is added after
  // it.
  expect(told.cmd).toEqual({ type: "anchor.silence", weather: ["other", own] });
  step(told);
  expect(sounding()).toBe(false);
});
