/*
 * Runs two made devices against one made backend and checks that a track of one device can be
 * read, renamed, deleted and restored across both, while a second account on the same device stays
 * apart. Each device has its own track mirror and record store, which outlive a sign-in; signing
 * in builds a new TripRecordsSync, TrackReads and SavedTracks over them. The test drives the
 * comparing and sending itself, round after round, until an expectation holds. Its steps build on
 * each other, so their order matters.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import { historyChunk } from "../../../src/track/sourceHistory.ts";
import { quantizeFix } from "../../../src/track/trackFix.ts";
import { AT_ONCE } from "../../../src/workRunner.ts";
import { openTrackDatabase } from "../../../storage/tracks/trackDatabase.ts";
import { TrackMirror } from "../../../storage/tracks/trackMirror.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";
import { madeSyncClient } from "../../../test/made/madeSyncClient.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { OwnHistory } from "../position/historySteps.ts";
import { SavedTracks } from "./savedTracks.ts";
import { TrackReads } from "./trackReads.ts";
import { trackRecordBackend } from "./trackRecordBackend.ts";
import { openTripDb, TripRecordsSync } from "./tripRecordsSync.ts";

const START = 1_767_225_600_000;
const HOUR = 3_600_000;

/** A browser on one device: whoever signs in finds what it kept. */
async function madeDevice(name: string, person: MadePerson) {
  const mirror = new TrackMirror(new TrackStore(openTrackDatabase(`trips ${name}`)));
  await mirror.loaded;
  const store = openTripDb(`trip records ${name}`);
  /** Tracks whose positions were looked at. */
  const probed: string[] = [];
  // Says of each track that it has positions, so none is held back as empty, and notes the
  // question for the check at the end.
  const isEmpty = async ({ id }: { readonly id: string }) => {
    probed.push(id);
    return false;
  };
  const signIn = async (who: MadePerson) => {
    const client = madeSyncClient(who);
    const host = { device: () => name, loaded: () => true, metas: () => mirror.own, isEmpty };
    const apply = (metas: Parameters<TrackMirror["replaceTracks"]>[0]) => mirror.replaceTracks(metas, []);
    // The delay of a minute leaves the sending to syncNow, which the test calls itself.
    const trips = new TripRecordsSync({ ...host, apply }, { client, store, pushDelayMs: 60_000 });
    // The mirror changes account first, because trips.setAccount starts a compare that reads
    // mirror.own.
    await mirror.setAccount(who.id);
    trips.setAccount(who.id);
    const reads = new TrackReads({
      // Reading a trail throws, so the line further down has to come through the client.
      trail: () => {
        throw new Error("nothing is read here");
      },
      client: client as unknown as BackendClient,
      ...{ settled: async () => {}, runner: AT_ONCE },
    });
    const saved = new SavedTracks({
      ...{ mirror, trips, reads, isInCrew: () => false, vesselId: () => null, command: () => {} },
      history: new OwnHistory({ append: async () => {} }),
    });
    return { trips, reads, saved, names: () => saved.tracks.map((track) => track.name ?? "").sort() };
  };
  return { mirror, probed, signIn, ...(await signIn(person)) };
}

/**
 * Repeats whole rounds until isSo stops throwing, for 30 seconds at most. The sides take their
 * turns in the given order, so naming the device with the change first lets the other fetch it in
 * the same round.
 */
const settled = (sides: readonly { readonly trips: TripRecordsSync }[], isSo: () => void) =>
  vi.waitFor(async () => {
    for (const { trips } of sides) {
      await trips.reconcile(true);
      await trips.syncNow();
    }
    isSo();
  }, 30_000);

test("a track is on all of the account's devices, with its line, its name and its deletion, and in no other account", async () => {
  const { ann, ben } = await madeBackend();
  const [one, two] = [await madeDevice("one", ann), await madeDevice("two", ann)];
  await one.mirror.putMeta({ id: "bay", start: START, end: START + HOUR });
  await settled([one, two], () => expect(two.saved.track("bay")?.remote?.deviceId).toBe("one"));

  const rpc = async (name: string, args?: object) => {
    const { status, body } = await ann.rpc(name, args);
    return { data: body, status, error: null };
  };
  // The boat's own receiver is off from the second minute on, while the phone aboard her goes on.
  const recorded = { boat: [0, 1], own: [0, 1, 2, 4, 30] } as const;
  const rows = (["boat", "own"] as const).map((s) => {
    // Latitude tells the source and longitude the minute: the phone's minute 4 lies at 46, -26 and
    // its minute 30 at 46, 0.
    const lat = s === "boat" ? 47 : 46;
    const fixes = recorded[s].map((minute) => quantizeFix({ t: START + minute * 60_000, lat, lon: -30 + minute }));
    const { h, bytes } = historyChunk({ kind: "device", id: "one", name: "" }, START, fixes);
    return { s, c: START, h, n: fixes.length, v: [], b: Buffer.from(bytes).toString("base64") };
  });
  expect(await trackRecordBackend({ rpc }).put("one", rows)).toEqual([]);
  const track = two.saved.track("bay");
  const line = track && (await two.reads.line(track));
  const places = line?.map((stretch) => stretch.map(({ lat, lon }) => [lat, lon]));
  // Both sources have minutes 0 and 1, and the boat's are taken; 2 and 4 come from the phone. The
  // 26 minutes before the last fix break the line, so that fix is a stretch of its own.
  expect(places).toEqual([
    [
      [47, -30],
      [47, -29],
      [46, -28],
      [46, -26],
    ],
    [[46, 0]],
  ]);

  if (track) await two.saved.rename(track, "To the bay");
  await settled([two, one], () => expect(one.names()).toEqual(["To the bay"]));

  // The tablet is lent: what Ann sailed is not Ben's, and neither sees the other's.
  const bens = await one.signIn(ben);
  await one.mirror.putMeta({ id: "bens", start: START + 2 * HOUR, end: START + 3 * HOUR, name: "Ben's" });
  await settled([bens], () => expect(bens.names()).toEqual(["Ben's"]));
  await settled([two], () => expect(two.names()).toEqual(["To the bay"]));

  // The store of this device has a record of "bay" by now, so compare needs no answer from isEmpty
  // about it, even after two changes of account.
  one.probed.length = 0;
  const anns = await one.signIn(ann);
  await anns.saved.setDeleted("bay", true);
  await settled([anns, two], () => expect(two.names()).toEqual([]));
  await anns.saved.setDeleted("bay", false);
  await settled([anns, two], () => expect(two.names()).toEqual(["To the bay"]));
  // After a year there are hundreds.
  expect(one.probed).toEqual([]);
}, 120_000);
