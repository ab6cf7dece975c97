/*
 * Runs `PastAnchorings` over a real `TrackStore` and a made-up client, with work done at once. The
 * first test writes events to the store and follows one anchoring through listing, deleting and
 * restoring, while its client refuses every request. The second leaves the store empty and has the
 * client answer with one encoded chunk, so that what is found must have come through the account.
 * Each test opens a database under its own name, which keeps their events apart.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test } from "vitest";
import { writeObservationChunk } from "../../../src/track/observationChunk.ts";
import type { ObservationEvent } from "../../../src/track/observationSeries.ts";
import { AT_ONCE } from "../../../src/workRunner.ts";
import { openTrackDatabase } from "../../../storage/tracks/trackDatabase.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { PastAnchorings, type PastAnchoringsParts } from "./pastAnchorings.ts";

const START = 1_767_225_600_000;
const HOUR = 3_600_000;

test("an anchoring along a track can be deleted and taken back, and the account is told of both", async () => {
  const store = new TrackStore(openTrackDatabase("past-anchorings"));
  const told: ObservationEvent[] = [];
  const client = { select: () => Promise.reject(new Error("nobody is asked")) };
  const anchorings = new PastAnchorings({ store, runner: AT_ONCE, client, changed: (event) => told.push(event) });
  const set = (hour: number): ObservationEvent => {
    const setAt = START + hour * HOUR;
    // The longitude tells the hour: hour 1 lies at -29 and hour 5 at -25, so the expectations can
    // name anchorings by it.
    return { t: setAt, kind: "anchor-set", anchor: { lat: 46.8, lon: -30 + hour, radiusM: 40, setAt } };
  };
  // It carries the same anchor as the first set event but is of another kind, and must not be
  // listed.
  const raise: ObservationEvent = { ...set(1), t: START + 3 * HOUR, kind: "anchor-raise" };
  // Hour 30 is past the track's end at hour 24, so that one must stay out of the list.
  await store.putObservations({ frames: [], depths: [], events: [set(1), raise, set(5), set(30)] });
  // `track` is declared below, which works because this is first called after that line.
  const lonsOf = async () => (await anchorings.along(track)).map(({ lon }) => lon);
  const track = { id: "a", start: START, end: START + 24 * HOUR };
  expect(await lonsOf()).toEqual([-29, -25]);
  const [first] = await anchorings.along(track);
  if (!first) throw new Error("none was found");
  await anchorings.remove(first);
  expect(await lonsOf()).toEqual([-25]);
  await anchorings.restore(first);
  // The restored one is expected in its old place, ahead of the later one, though it was written
  // last.
  expect(await lonsOf()).toEqual([-29, -25]);
  // One call came from `remove` and one from `restore`.
  expect(told).toHaveLength(2);
});

test("those along another device's track come from the account", async () => {
  const setAt = START + 2 * HOUR;
  const anchor = { lat: 46.8, lon: -30, setAt };
  const set: ObservationEvent = { t: setAt, kind: "anchor-set", anchor };
  const { bytes } = writeObservationChunk(setAt, { frames: [], depths: [], events: [set] }) ?? {};
  // The row carries its bytes as text: `\x` and then hex digits.
  const row = { chunk_start: setAt, hash: "1", bytes: `\\x${Buffer.from(bytes ?? []).toString("hex")}` };
  const asked: unknown[] = [];
  const client: PastAnchoringsParts["client"] = {
    select: async (table, { where }) => {
      asked.push(table, where);
      return { data: [row], error: null, status: 200 };
    },
  };
  const store = new TrackStore(openTrackDatabase("no-anchorings"));
  const anchorings = new PastAnchorings({ store, runner: AT_ONCE, client, changed: () => {} });
  const remote = { metres: null, seconds: null, sketch: null, digest: null, deviceId: "tablet", open: false };
  const found = await anchorings.along({ id: "b", start: START, end: START + 24 * HOUR, remote });
  expect(found).toMatchObject([{ lat: 46.8, setAt, isRemote: true }]);
  // The filters are searched as text, so the test does not depend on where in the list the
  // device's filter stands.
  expect(JSON.stringify(asked)).toContain('["device_id","eq","tablet"]');
});
