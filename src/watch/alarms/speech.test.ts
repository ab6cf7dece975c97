/*
 * Drives Speech one step at a time on made-up monotonic times and compares the requests that each
 * step adds with the words or operations expected. Readings and wall times are offsets from one
 * GPS time, so the age of a depth follows from two small numbers. Clock, store and Speech are made
 * anew before each test. A test that plays a restart builds another Speech over the same store,
 * which then holds the settings but not the engine's readiness.
 */
import { beforeEach, expect, test } from "vitest";
import type { DepthReading } from "../../nmea/reading.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import type { CoreHost } from "../context.ts";
import type { CoreInput } from "../input.ts";
import type { CoreRequest } from "../request.ts";
import { calloutConfig, Speech } from "./speech.ts";

const GPS = 1_750_000_000_000;
let clock: ObservationClock;
let store: Map<string, string>;
let speech: Speech;
const host: CoreHost = {
  kvGet: (key) => store.get(key),
  // Map.set returns the map, so has(key) makes this answer true.
  kvPut: (key, value) => store.set(key, value ?? "").has(key),
  random: (count) => new Uint8Array(count),
};

beforeEach(() => {
  clock = new ObservationClock();
  clock.discipline(GPS, 0, 1);
  store = new Map();
  speech = new Speech(clock, host);
});

const reading = (m: number, depthBelowTransducerM: number, more: Partial<DepthReading> = {}): DepthReading => ({
  source: "DPT",
  talker: "SD",
  time: GPS + m,
  observedAt: GPS + m,
  uncertaintyMs: 1,
  depthBelowTransducerM,
  ...more,
});

/** The requests of one step: what is said, or the operation. */
function step(m: number, depth: DepthReading | null, input: Partial<CoreInput> = {}, priority?: number): string[] {
  const requests: CoreRequest[] = [];
  const sound = priority === undefined ? null : { priority };
  speech.step({ kind: "wake", t: GPS + m, m, ...input }, depth, sound, requests);
  // Only a request to speak carries a text; "prepare" and "stop" show as their operation.
  return requests.map(({ op, text }) => String(text ?? op));
}
const command = (type: string, fields: object = {}) => ({ kind: "command", cmd: { type, ...fields } });
const tts = (event: string, more: object) => ({ kind: "tts", event, ...more });
/**
 * No depth is passed here, so nothing is said yet and the first utterance of a test gets count 1
 * in its id.
 */
function begin(fields: object = {}): void {
  expect(step(0, null, command("speech.configure", { source: "depth", ...fields }))).toEqual(["prepare"]);
  step(0, null, tts("ready", { ready: true }));
}

test.each([
  ["3.27 m", 3.27, "m", "three point two"],
  ["an exact tenth", 3.3, "m", "three point three"],
  ["feet", 3, "ft", "nine point eight"],
])("a depth is rounded to the shoal side: %s", (_, metres, lengthUnit, words) => {
  begin({ lengthUnit });
  expect(step(100, reading(100, metres))).toEqual([words]);
});

test("a depth is called out when it moved enough, 3 s after the last, and every 15 s", () => {
  begin();
  let count = 0;
  const heard = (s: number, depth: number) => {
    const m = s * 1000 + 100;
    const [said] = step(m, reading(s * 1000, depth));
    if (said !== undefined) count += 1;
    // The id must equal the one Speech built from the step's time and its count of utterances.
    // Otherwise the callout would stay pending, and a "stop" would come before the next words.
    step(m, reading(s * 1000, depth), tts("done", { id: `speech-${m}-${count}` }));
    return said;
  };
  const depths = [3, 3.2, 3.3, 3.3, 3.3, 3.2];
  const [first, moved] = ["three point zero", "three point three"];
  // From 3 m a move must reach 0.225 m: 3.2 is too little, and 3.3 is enough at 2100 but waits for
  // 100 + 3000 = 3100.
  expect(depths.map((depth, s) => heard(s, depth))).toEqual([first, undefined, undefined, moved, undefined, undefined]);
  // The last callout was at 3100, so the same figure is due again at 18100, not at 17100.
  expect([12, 17, 18, 19].map((s) => heard(s, 3.3))).toEqual([undefined, undefined, moved, undefined]);
});

test("a callout that has not begun is dropped when the depth is another, not when a newer reading bears it out", () => {
  begin();
  expect(step(100, reading(0, 3))).toEqual(["three point zero"]);
  // 3.02 still rounds to 3.0, so the pending words hold; 3.1 changes them, yet is too small a move
  // for a new callout.
  expect(step(200, reading(200, 3.02))).toEqual([]);
  expect(step(300, reading(300, 3.1))).toEqual(["stop"]);
});

test("no callout of an old depth, of no bottom, or while no GPS time is known", () => {
  begin();
  expect(step(2000, reading(0, 3))).toEqual([]);
  expect(step(2000, reading(2000, 3, { noBottom: true }))).toEqual([]);
  expect(speech.due()).toBeNull();
  expect(step(2000, reading(500, 3))).toEqual(["three point zero"]);
  // The reading is 1500 ms old and counts as a little over 1502 with the uncertainties, so it
  // passes the 2000 ms limit after 498 ms more.
  expect(speech.due()).toBe(2498);
  speech = new Speech(new ObservationClock(), host);
  expect(step(2001, reading(2001, 3))).toEqual([]);
});

test("a device whose clock is only good to a second still says its own depth", () => {
  clock = new ObservationClock();
  clock.disciplineFix({ gpsTime: GPS, fixTime: GPS, wall: GPS, m: 0 });
  speech = new Speech(clock, host);
  begin();
  const own = reading(900, 3, { uncertaintyMs: 1000, deviceId: "@local" });
  expect(step(1000, own)).toEqual(["three point zero"]);
});

test("an alarm stops what is said, and drops what falls due", () => {
  begin();
  step(100, reading(0, 3));
  step(300, reading(0, 3), tts("started", { id: "speech-100-1" }));
  expect(step(1000, reading(1000, 3), {}, 1)).toEqual([]);
  expect(step(1001, reading(1000, 3), {}, 4)).toEqual(["stop"]);
  // The callout is made and dropped within this step, but it counts as spoken. That is why the
  // same 6 m stays unsaid at 4500, after the alarm.
  expect(step(4000, reading(4000, 6), {}, 4)).toEqual([]);
  expect(step(4500, reading(4000, 6))).toEqual([]);
});

test("a text is said once the engine is ready, unless it went stale", () => {
  expect(step(0, null, command("speech.speak", { text: " " }))).toEqual([]);
  const measured = { text: "Two miles", observation: { observedAt: GPS, uncertaintyMs: 1 } };
  expect(step(0, null, command("speech.speak", measured))).toEqual(["prepare"]);
  expect(step(1000, null, tts("ready", { ready: true }))).toEqual(["Two miles"]);
  expect(step(1500, null, command("speech.stop"))).toEqual(["stop"]);
  step(1600, null, tts("ready", { ready: false }));
  expect(step(1700, null, command("speech.speak", measured))).toEqual(["prepare"]);
  // The observation is now over 2000 ms old, so the waiting text is dropped unsent and needs no
  // "stop".
  expect(step(2100, null, tts("ready", { ready: true }))).toEqual([]);
});

test("a page that comes later is asked for its voice too: nobody answered before", () => {
  begin();
  speech = new Speech(clock, host);
  expect(step(100, reading(100, 3))).toEqual(["prepare"]);
  expect(step(200, reading(200, 3))).toEqual([]);
  // The settings are unchanged, but a configure command asks again even while an earlier "prepare"
  // is unanswered.
  expect(step(300, reading(300, 3), command("speech.configure", { source: "depth" }))).toEqual(["prepare"]);
  expect(step(400, reading(400, 3), tts("ready", { ready: true }))).toEqual(["three point zero"]);
});

test("the settings are checked, and survive a restart", () => {
  // 5000 is capped at 2000, 0.4 rounds to zero and so falls back to 3000, and an unknown unit
  // becomes metres.
  expect(calloutConfig({ depthFreshMs: 5000, gapMs: 0.4, heartbeatMs: 9000.4, lengthUnit: "fm" })).toEqual({
    source: "none",
    lengthUnit: "m",
    draftM: 0,
    transducerDepthM: 0,
    depthFreshMs: 2000,
    gapMs: 3000,
    heartbeatMs: 9000,
  });
  begin({ draftM: 2, transducerDepthM: 0.5 });
  speech = new Speech(clock, host);
  expect([speech.boat, speech.demandGroups > 0]).toEqual([{ draft: 2, transducerDepth: 0.5 }, true]);
  store.set("speech.config", "{");
  expect(new Speech(clock, host).demandGroups).toBe(0);
});
