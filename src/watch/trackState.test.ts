/*
 * Checks how a TrackState turns switch commands, host answers, fixes and the crew document into a
 * demand to record, a view for the host and a hint to persist. Inputs go in through step,
 * taggedAboard and observe, and the results come out of view, takePersist and snapshot. Both view
 * and takePersist change the state they read, so the order of calls inside a test is part of what
 * it checks. The last tests cover the plain functions for the tag text and the notification's
 * line.
 */
import { describe, expect, onTestFinished, test } from "vitest";
import { fr } from "../i18n/fr/core.ts";
import { setLang } from "../i18n/index.ts";
import type { BoatTrack } from "./crew/document/boatTrack.ts";
import type { CoreInput } from "./input.ts";
import { encodeTrackTag, readTrackTag, recordingLine, type TrackDocument, TrackState } from "./trackState.ts";

/**
 * Wall time and monotonic time start far apart, so code that mixed the two clocks would miss the
 * expected numbers.
 */
const T = 1_700_000_000_123;
const M = 5000;

/**
 * Moves both clocks together; the spread comes last, so a test can set the wall clock alone.
 */
const at = (afterMs: number, input: Partial<CoreInput> = {}): CoreInput => ({
  kind: "wake",
  t: T + afterMs,
  m: M + afterMs,
  ...input,
});
const hostSays = (afterMs: number, recording: boolean) => at(afterMs, { kind: "track-host", recording });
const switched = (on: boolean) => at(0, { kind: "command", cmd: { type: "crew.track", on } });

function crew(track: Partial<BoatTrack> = {}): TrackDocument {
  const stamp = { wall: T, logical: 0, actor: "a" };
  return { crewId: "c", track: { v: { id: "t1", start: T, by: "a", ...track }, at: stamp, by: "a" } };
}

function alone(): TrackState {
  const track = new TrackState();
  track.step(switched(true), null);
  return track;
}

const view = (track: TrackState, doc: TrackDocument | null = null) => track.view(doc, null, null, false, null);

describe("a device alone", () => {
  test("records when it is switched on, and says so for good", () => {
    const track = alone();
    // The first view with a demand starts the attempt from the wall clock: 0 becomes T, plus 1.
    // The rev starts the same way.
    expect(view(track)).toMatchObject({ boat: true, record: true, service: true, attempt: T + 1, rev: T + 1 });
    expect(track.takePersist()).toBe("durable");
    expect(track.takePersist()).toBe(false);
    expect(new TrackState(track.snapshot()).recording(null)).toBe(true);
  });

  test("belongs to the crew's track once there is a crew", () => {
    const track = alone();
    // With a crew document the step clears the device's own switch even though the command says
    // on, so leaving the crew later does not bring the recording back.
    track.step(switched(true), crew({ end: T + 1 }));
    expect(track.recording(crew({ end: T + 1 }))).toBe(false);
    expect(track.recording(null)).toBe(false);
    expect(track.recording(crew())).toBe(true);
  });
});

test("a host that cannot record is asked again after 30 s, whatever the wall clock does", () => {
  const track = alone();
  const { attempt } = view(track);
  track.step(hostSays(0, false), null);
  expect(track.due({ t: T, m: M })).toBe(M + 30_000);
  // On the monotonic clock this is 34,999, one short of the retry at 35,000, while the wall clock
  // has gone back an hour.
  track.step(at(29_999, { t: T - 3_600_000 }), null);
  expect(view(track).attempt).toBe(attempt);
  track.step(at(30_000, { t: T - 3_600_000 }), null);
  expect(view(track).attempt).toBe(attempt + 1);
  expect(track.due({ t: T, m: M })).toBeNull();
});

test("the view stays one object until it shows something else, or the host disarmed", () => {
  const track = alone();
  const first = view(track);
  track.step(at(1000), null);
  expect(view(track)).toBe(first);
  track.step(hostSays(2000, true), null);
  const hosted = view(track);
  expect(hosted).toMatchObject({ hosted: true, rev: first.rev + 1 });
  // A disarm changes no shown field, yet it forces one new object with the next rev.
  track.step(at(3000, { kind: "watch", op: "disarm" }), null);
  expect(view(track)).toEqual({ ...hosted, rev: hosted.rev + 1 });
  // The same cells, read anew from the store.
  const inCrew = view(track, crew());
  // Each crew() call builds new cells, so the check by identity fails and only the equal JSON text
  // keeps the object.
  expect(view(track, crew())).toBe(inCrew);
});

test("the first time aboard is kept at once, later ones every minute", () => {
  const track = new TrackState();
  // Taking the hint after every tag lets each result tell of that tag alone.
  const dirtyAfter = (time: number, doc = crew()) => {
    track.taggedAboard(time, doc);
    return track.takePersist();
  };
  expect([T - 1, T + 0.5, "x"].map((time) => dirtyAfter(time as number))).toEqual([false, false, false]);
  expect(dirtyAfter(T + 1, crew({ end: T + 5 }))).toBe(false);
  expect(track.aboardAt).toBeNull();
  // T is the first and is saved at once. 30 s later only memory moves on, 61 s passes the minute,
  // and the last time is older than the one held.
  expect([T, T + 30_000, T + 61_000, T + 60_000].map((time) => dirtyAfter(time))).toEqual([
    "durable",
    false,
    "lazy",
    false,
  ]);
  expect(track.aboardAt).toEqual({ id: "t1", t: T + 61_000 });
  expect(dirtyAfter(T + 62_000, crew({ id: "t2" }))).toBe("durable");
  expect(new TrackState(track.snapshot()).aboardAt).toEqual({ id: "t2", t: T + 62_000 });
});

test("a track's start is the one given last", () => {
  const track = new TrackState();
  const later = { wall: T + 9, logical: 0, actor: "a" };
  const doc = { ...crew(), trackStart: { v: { id: "t1", start: T - 500 }, at: later, by: "a" } };
  track.taggedAboard(T - 500, doc);
  expect(track.aboardAt).toEqual({ id: "t1", t: T - 500 });
});

test("fixes are aboard over known ground, and where open water was last known", () => {
  const track = new TrackState();
  const tag = (ground: "water" | "coast" | "land" | null, { took = true, ashore = false, stopped = false } = {}) =>
    track.observe({ fix: { took, ground }, view: { ashore } }, stopped);
  expect(tag(null)).toBe(false);
  expect(tag("water")).toBe(true);
  expect(track.takePersist()).toBe("lazy");
  expect(tag(null)).toBe(true);
  // A fix that was not taken is not aboard, but its water still counts as the last known ground.
  expect(tag("water", { took: false })).toBe(false);
  expect(tag("water", { ashore: true })).toBe(false);
  // A stop without known ground forgets the open water, so the next unknown fix is not aboard
  // either.
  expect(tag(null, { stopped: true })).toBe(false);
  expect(tag(null)).toBe(false);
  expect(tag("coast", { stopped: true })).toBe(true);
  expect(track.observe({ fix: null, view: { ashore: false } }, false)).toBeNull();
});

test("the tag and its scope travel as one text", () => {
  expect(encodeTrackTag(null, null)).toBeNull();
  expect(encodeTrackTag(true, null)).toBe(encodeURIComponent("[true,null]"));
  expect(readTrackTag(encodeTrackTag(false, "böat, 2") ?? "")).toEqual({ aboard: false, vesselId: "böat, 2" });
  // The first text fails to decode, the second decodes but is no JSON, and the third is absent;
  // each gives an empty object instead of throwing.
  expect(["%", "[1,", undefined].map(readTrackTag)).toEqual([{}, {}, {}]);
});

test.each([
  [false, "Ada", true, null],
  [true, "Ada", null, null],
  [true, null, true, "Quillomarn is recording the track."],
  [true, "Ada", false, "Track is on, but this device cannot record it yet. Quillomarn will try again."],
  [true, "Ada", true, "Ada’s track is on: this device is recording it. Ada’s crew sees where it is."],
  [true, "", true, "The boat’s track is on: this device is recording it. The boat’s crew sees where it is."],
])("recording %s on %j, host %s: %s", (recording, boat, host, line) => {
  expect(recordingLine(recording, boat, host)).toBe(line);
});

test("a boat without a name is no name with an article in front", () => {
  // The language is shared by the module, so the reset is registered before the change and runs
  // even if the expectation fails.
  onTestFinished(() => setLang("en"));
  setLang("fr", fr);
  expect(recordingLine(true, "")).toContain("La trace du bateau est active");
});
