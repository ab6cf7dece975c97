/*
 * Tests the way from stored positions to a drawn line, with client, answers and stores joined in
 * one thread. madeTrail passes each request straight to TrailAnswers and hands the result back to
 * the client as a message event, so no worker runs. The tests put positions into a store, ask
 * through the client and mostly compare times.
 */
import "../../test/made/madeDatabases.ts";
import { expect, test } from "vitest";
import { SourceHistoryDb } from "../../storage/history/sourceHistoryDb.ts";
import { SourceHistoryStore } from "../../storage/history/sourceHistoryStore.ts";
import { openTrackDatabase } from "../../storage/tracks/trackDatabase.ts";
import { TrackStore } from "../../storage/tracks/trackStore.ts";
import { TrailClient, type TrailDrawing, type TrailPort, type TrailRequest } from "../../storage/tracks/trailClient.ts";
import { buffersOf, TrailAnswers } from "./trailAnswers.ts";

const START = 1_767_225_600_000;
const MINUTE = 60_000;
const END = START + 48 * 60 * MINUTE;
const NOW = END + 60 * MINUTE;
/**
 * Numbers the databases, so that no test finds another's positions.
 */
let names = 0;

function madeTrail() {
  names += 1;
  const track = new TrackStore(openTrackDatabase(`trail-${names}`));
  const database = new SourceHistoryDb(`trail-history-${names}`, `trail-peers-${names}`);
  const answers = new TrailAnswers({ track, history: database });
  let hear: Parameters<TrailPort["addEventListener"]>[1] = () => undefined;
  const client = new TrailClient({
    addEventListener: (_, listener) => {
      hear = listener;
    },
    postMessage: (request: TrailRequest) => {
      const { id } = request;
      answers.answer(request).then(
        (value) => hear(new MessageEvent("message", { data: { id, value } })),
        (error: Error) => hear(new MessageEvent("message", { data: { id, error: error.message } })),
      );
    },
  });
  return { track, history: new SourceHistoryStore(database), answers, client };
}
/**
 * A point is three numbers: lon, lat and time. Only the times are taken, as minutes since START.
 */
const points = ({ xyt }: TrailDrawing) =>
  Array.from({ length: xyt.length / 3 }, (_, i) => ((xyt[3 * i + 2] ?? 0) - START) / MINUTE);
/**
 * The latitude grows evenly with the minute, so positions of the same lon make a straight way at a
 * steady speed.
 */
const fix = (minute: number, more = {}) => ({
  t: START + minute * MINUTE,
  lat: 46.8 + minute / 1e4,
  lon: -30,
  ...more,
});

test("a straight way is its ends, a corner stays, and a silence breaks the line", async () => {
  const { track, client } = madeTrail();
  const straight = Array.from({ length: 20 }, (_, i) => fix(i));
  const corner = fix(20, { lon: -29.99 });
  await track.putFixes([...straight, corner, fix(60), fix(61)]);
  const draw = (from = START, to = END) => client.ask("draw", { ctx: {}, from, to, o: { now: NOW } });
  const line = await draw();
  expect(points(line)).toEqual([0, 19, 20, 60, 61]);
  // A break is the index of the point that begins a stretch: point 3 is minute 60, after 40 silent
  // minutes.
  expect([...line.breaks]).toEqual([0, 3]);
  expect([...line.xyt.slice(6, 8)]).toEqual([-29.99, corner.lat]);
  // One for xyt and one for breaks; the flag isCut has none.
  expect(buffersOf(line)).toHaveLength(2);
  expect(points(await draw(START + 20 * MINUTE, START + 60 * MINUTE))).toEqual([20, 60]);
  const part = await draw(START + 4.5 * MINUTE, START + 10 * MINUTE);
  expect([points(part), [...part.breaks]]).toEqual([[4.5, 10], [0]]);
  // Halfway between minutes 4 and 5: 46.8004 + 0.5 * 0.0001.
  expect(part.xyt[1]).toBeCloseTo(46.80045, 9);

  await track.putFixes([fix(62), fix(63), fix(100)]);
  const after = { ctx: {}, to: END, now: NOW, line: "own" };
  const more = await client.ask("extend", { ...after, after: START + 61 * MINUTE });
  // Minute 61 was drawn before and is taken off again: breaks [0, 2] of 61, 63 and 100 become [1].
  expect([points(more), [...more.breaks]]).toEqual([[63, 100], [1]]);
  // Another version makes another key, so no piece kept for the first draw can answer here.
  expect(points(await client.ask("draw", { ctx: { version: 1 }, from: START, to: END, o: { now: NOW } }))).toContain(
    100,
  );
});

test("a part of a straight way begins and ends where the boat was then, though she lay still on it for an hour", async () => {
  const { track, client } = madeTrail();
  const still = Array.from({ length: 60 }, (_, i) => ({ ...fix(200), t: fix(201 + i).t }));
  await track.putFixes([fix(199), fix(200), ...still, ...[261, 262].map((minute) => fix(minute))]);
  const [from, to] = [START + 230 * MINUTE, START + 261.5 * MINUTE];
  const { xyt } = await client.ask("draw", { ctx: {}, from, to, o: { now: NOW } });
  // The latitudes of the first and the last point. Minute 261.5 lies halfway between 46.8261 and
  // 46.8262.
  expect([xyt[1], xyt.at(-2)]).toEqual([46.82, 46.82615].map((lat) => expect.closeTo(lat, 9)));
});

test("the crew's line is the boat's own receiver, filled in by those aboard her", async () => {
  const { history, client } = madeTrail();
  const hers = { vesselId: "skerry", aboard: true };
  await history.append({ kind: "boat", id: "a", name: "" }, [fix(0, hers), fix(1, hers), fix(9, hers)]);
  await history.append({ kind: "device", id: "b", name: "" }, [fix(1.2, hers), fix(5, { ...hers, lon: -29.9 })]);
  await history.append({ kind: "device", id: "a", name: "" }, [fix(4, { vesselId: "skerry", aboard: false }), fix(6)]);
  const ctx = { vessel: "skerry" };
  const crew = await client.ask("drawCrew", { ctx, from: START, to: END, o: { now: NOW } });
  // Minute 4 is marked as not aboard and minute 6 names no vessel, so neither may join the crew's
  // line.
  expect(points(crew.line)).toEqual([0, 1, 5, 9]);
  expect(crew.own.map(({ id, draw }) => [id, points(draw)])).toEqual([
    ["a", [4, 6]],
    ["b", [1.2, 5]],
  ]);
  const aboard = (src: string) => client.ask("aboard", { src, vessel: "skerry", from: START, now: NOW });
  // Minute 6 is newer but says nothing of this vessel, so it is passed over.
  expect(await aboard("device:a")).toEqual({ t: START + 4 * MINUTE, aboard: false });
  expect(await aboard("device:c")).toBeNull();
});

test("all positions come in batches, and slots tell where there are any", async () => {
  const { track, client } = madeTrail();
  await track.putFixes([fix(0), fix(1), fix(20 * 60), fix(47 * 60)]);
  const batches: number[] = [];
  for await (const batch of client.fixes({}, START, Number.POSITIVE_INFINITY, NOW)) batches.push(batch.length);
  // A batch spans three pieces, 12 hours: minutes 0 and 1, then hour 20, then hour 47. The empty
  // span from hour 24 to 36 yields no batch.
  expect(batches).toEqual([2, 1, 1]);
  const slots = await client.ask("slots", { ctx: {}, from: START, to: END, slotMs: 60 * MINUTE, now: NOW });
  expect(slots.map((slot) => (slot - START) / MINUTE / 60)).toEqual([0, 20, 47]);
  // A stream that was never opened answers like one at its end.
  expect(await client.ask("next", { stream: 99 })).toBeNull();
});

test("two phones aboard make one line, and another takes over when one falls silent", async () => {
  const { history, client } = madeTrail();
  const hers = { vesselId: "skerry", aboard: true };
  await history.append({ kind: "device", id: "a", name: "" }, [fix(0, hers), fix(0.2, hers), fix(0.4, hers)]);
  const beside = { ...hers, lon: -29.999 };
  await history.append({ kind: "device", id: "b", name: "" }, [fix(0.1, beside), fix(0.3, beside), fix(1, beside)]);
  const line = await client.ask("draw", { ctx: { vessel: "skerry" }, from: START, to: END, o: { now: NOW } });
  // Phone a speaks first, so minutes 0.1 and 0.3 of b are dropped. At minute 1, a has been silent
  // for 36 seconds and b takes over.
  expect(points(line)).toEqual([0, 0.4, 1].map((minute) => expect.closeTo(minute, 9)));
});

test("over the 180° line a trail goes on beside itself, also between two pieces", async () => {
  const { track, client } = madeTrail();
  const lons = [179.98, 179.99, -180, -179.99];
  // A new piece begins at minute 240, just where the lon changes its sign. The latitude goes up
  // and down, so that thinning leaves each point in place.
  await track.putFixes(lons.map((lon, i) => fix(238 + i, { lon, lat: 46 + (i % 2) / 100 })));
  const { xyt } = await client.ask("draw", { ctx: {}, from: START, to: END, o: { now: NOW } });
  const drawn = lons.map((_, i) => xyt[3 * i]);
  expect(drawn).toEqual([179.98, 179.99, 180, 180.01].map((lon) => expect.closeTo(lon, 9)));
});

test("from the first position on is soon read, and hours that still grow are read anew though a clock ran ahead", async () => {
  const { track, client, answers } = madeTrail();
  await track.putFixes([fix(0), fix(1)]);
  // Over 120,000 pieces lie between time 0 and START; draw skips them by beginning at the first
  // position.
  const draw = () => client.ask("draw", { ctx: {}, from: 0, to: END, o: { now: END + 9000 * MINUTE } });
  expect((await draw()).isCut).toBe(false);
  expect(answers.pieces.stats.piecesRead).toBeLessThan(100);
  await track.putFixes([fix(2), fix(3, { lon: -29.9 })]);
  // At the first draw the newest position was minute 1, so its piece was not kept, though `now`
  // lay far beyond it.
  expect(points(await draw())).toEqual([0, 2, 3]);
});
