/*
 * Runs a TrackMirror and a TrackObservations against a real TrackStore, so the expectations cover
 * the way from a position, a crew section or an instrument reading to what the store gives back. A
 * refusal is made by a spy that rejects a single store call; the next call reaches the store
 * again. Recording only queues, with a timer for the write, so the tests call `settled`,
 * `observationsIdle` or `flush` to write at once and wait for the outcome. Databases are not
 * shared between tests.
 */
import "../../test/made/madeDatabases.ts";
import { afterEach, expect, test, vi } from "vitest";
import { AnchorEvents } from "../alarmLog/anchorEvents.ts";
import { openTrackDatabase } from "./trackDatabase.ts";
import { TrackMirror, type TrackSection } from "./trackMirror.ts";
import { TrackObservations } from "./trackObservations.ts";
import { TrackStore } from "./trackStore.ts";

const START = 1_767_225_600_000;
/**
 * `metasOf` copies named fields only, so `by` reaches a mirrored track and `at` does not; that is
 * why `at` can be a mere filler.
 */
const STAMP = { at: [0, 0, ""] as never, by: "anna" };

let count = 0;
/**
 * Waits for `loaded`, so the first read of the empty store is over before a test adds tracks or
 * sets up a refusal.
 */
async function madeRecorder() {
  count += 1;
  const store = new TrackStore(openTrackDatabase(`recorder-${count}`));
  const mirror = new TrackMirror(store);
  await mirror.loaded;
  return { store, mirror };
}
/**
 * A negative number gives a position from before the track's start.
 */
const fix = (second: number) => ({ t: START + second * 1000, lat: 46.8, lon: -30 });

afterEach(() => vi.restoreAllMocks());

test("positions go into the open track alone, tagged with her vessel, and wait while the store refuses them", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { store, mirror } = await madeRecorder();
  expect(mirror.record(fix(1))).toBeUndefined();
  await mirror.putMeta({ id: "a", start: START, end: null, vessel: "skerry" });
  expect(mirror.record(fix(-1))).toBeUndefined();
  // Only time and place come back from `record`; the accuracy is queued with the fix and shows up
  // in the stored positions further down.
  expect(mirror.record({ ...fix(1), accuracy: 3 })).toEqual({ t: START + 1000, lat: 46.8, lon: -30 });
  expect(mirror.record(fix(1))).toBeUndefined();

  // The refused batch goes back to the front of the queue, so fix 1 is written together with fix 2
  // by the second `settled`.
  vi.spyOn(store, "putFixes").mockRejectedValueOnce(new Error("disk full"));
  await expect(mirror.settled()).rejects.toThrow("disk full");
  expect(mirror.isFailing).toBe(true);
  mirror.record(fix(2));
  await mirror.settled();
  expect(mirror.isFailing).toBe(false);
  expect(await mirror.fixesBetween(START, START + 9000)).toMatchObject([
    { vesselId: "skerry", accuracy: 3 },
    { speed: null },
  ]);
  // The end is the later of the track's start and the given time, here START + 5000. No open track
  // is left after that, so the fix at second 6 is turned away.
  await mirror.endPersonalTracks(START + 5000);
  expect(mirror.metas).toMatchObject([{ id: "a", end: START + 5000 }]);
  expect(mirror.record(fix(6))).toBeUndefined();
});

test("a store that could not be read at first is read later, and whoever begins a track meanwhile is told", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { store } = await madeRecorder();
  await store.replaceTracks([{ id: "a", start: START, end: null }], []);
  // Set before the second mirror is made, because the constructor reads the list at once and so
  // uses up this one rejection.
  vi.spyOn(store, "listTracks").mockRejectedValueOnce(new Error("busy"));
  const mirror = new TrackMirror(store);
  const track = { id: "b", start: START + 5, end: null };
  // `replaceTracks` awaits the read that is under way or was last tried, not `loaded`, so the
  // failure reaches the caller instead of being waited out.
  await expect(mirror.putMeta(track)).rejects.toThrow("busy");
  // Passes only after the pause between tries, in real time, and a second read that succeeds. That
  // read brings in "a".
  await mirror.loaded;
  await mirror.putMeta(track);
  expect(mirror.metas.map(({ id }) => id)).toEqual(["b", "a"]);
});

test("the crew's tracks are mirrored, and what was done to them here stays", async () => {
  const { store, mirror } = await madeRecorder();
  const row = (id: string, start: number, more = {}) => ({ id, start: START + start, ...STAMP, ...more });
  const section = (list: object[], open?: object): TrackSection =>
    ({ vessel: "skerry", start: null, list, cell: open ? { v: open, ...STAMP } : null }) as unknown as TrackSection;
  // "lost" has no end and is not the current track, so it ends where the next one starts: of the
  // starts 1, 5 and 10, the first above 1 is 5. "open" is the current track without an end and
  // stays open.
  await mirror.mirrorTrack(
    section([row("lost", 1), row("done", 5, { end: START + 8, endBy: "ben" })], row("open", 10)),
  );
  expect(mirror.metas).toMatchObject([
    { id: "open", end: null, vessel: "skerry", by: "anna" },
    { id: "done", end: START + 8, endBy: "ben" },
    { id: "lost", end: START + 5 },
  ]);
  // Puts a whole new record for "done", as a rename on this device would. The crew's rows carry no
  // name, so spreading them over the stored track leaves this one in place.
  await mirror.putMeta({ id: "done", start: START + 5, end: START + 8, name: "Out and back" });
  await mirror.mirrorTrack(section([row("done", 5, { end: START + 9 })]));
  // Index 1, since "open" and "lost" are still stored around it: mirroring adds and changes
  // tracks, but a row missing from the list removes nothing.
  expect((await store.listTracks())[1]).toMatchObject({ id: "done", end: START + 9, name: "Out and back" });
  // The crew goes on with it: her list still tells of its first end.
  const gaps = [[START + 9, START + 20]];
  // The same id stands in the list and in the cell. `metasOf` drops the list's row in favour of
  // the cell's, so the old end gives way to null.
  await mirror.mirrorTrack(section([row("done", 5, { end: START + 9 })], row("done", 5, { gaps })));
  expect(mirror.metas.find(({ id }) => id === "done")).toMatchObject({ end: null, gaps, name: "Out and back" });
});

test("instruments and alarms are recorded beside the track, and nothing is lost to a refusal", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { store } = await madeRecorder();
  const observations = new TrackObservations(store);
  const heard = vi.fn();
  observations.stored.add(heard);
  const depth = { time: START, source: "DBT", depthBelowTransducerM: 5 };
  observations.take({ depth, stw: { time: START, source: "VHW", speedKt: 4 } }, { dragging: true }, {}, START);
  vi.spyOn(store, "putObservations").mockRejectedValueOnce(new Error("busy"));
  // Resolves in spite of the refusal: `write` catches the error and queues the batch again, and
  // `stored` is told only after a write that succeeded.
  await observations.observationsIdle();
  expect(heard).not.toHaveBeenCalled();
  // The speed sits in the recorder's open ten seconds until `flush` takes it out; it then joins
  // the refused series in one batch, which is why the listener hears a single call.
  await observations.flush();
  expect(await store.observationsBetween(START, START + 1)).toEqual({
    frames: [{ t: START, stwKt: 4 }],
    depths: [{ t: START, depthM: 5, source: "DBT" }],
    events: [{ t: START, kind: "alarm-sounded", alarm: "drag" }],
  });
  expect(heard).toHaveBeenCalledOnce();
});

test("the boat's anchors go into the log, and the watch hears of those that stand there", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { store } = await madeRecorder();
  const observations = new TrackObservations(store);
  const command = vi.fn();
  const anchors = new AnchorEvents(observations, command);
  const anchor = { lat: 46.8, lon: -30, radiusM: 35, setAt: START };
  anchors.take([{ anchor }]);
  vi.spyOn(store, "putObservations").mockRejectedValueOnce(new Error("busy"));
  await observations.observationsIdle();
  expect(command).not.toHaveBeenCalled();
  // The same anchor is given again after the refusal, yet the log ends with one "anchor-set" and
  // the command is sent once for it.
  anchors.take([{ anchor }]);
  await observations.observationsIdle();
  anchors.take([{ anchor, raisedAt: START + 5 }]);
  await observations.observationsIdle();
  // The key holds the time the anchor was set, its position in ten-millionths of a degree (46.8
  // becomes 468000000) and the time it was raised, which stays blank while it is down. Raising it
  // therefore makes a new key, and a second command.
  const keys = (raisedAt: string) => ({
    type: "anchor.marks-seen",
    keys: [`${START}:468000000:-300000000:${raisedAt}`],
  });
  expect(command.mock.calls).toEqual([[keys("")], [keys(`${START + 5}`)]]);
  expect((await store.observationsBetween(START, START + 10)).events).toEqual([
    { t: START, kind: "anchor-set", anchor },
    { t: START + 5, kind: "anchor-raise", anchor },
  ]);
});
