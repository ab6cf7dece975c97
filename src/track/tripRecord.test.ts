/*
 * Checks how a device's track and its record in the account are brought together, and how a record
 * survives the trip through a table row. One finished track and the record that `reconcileTrips`
 * makes of it are the common start; the cases then change one side, the other or both, and look at
 * what is put, applied and agreed. A longer case passes one record between two devices until
 * neither has anything left to write.
 */
import { expect, test } from "vitest";
import type { TrackMeta } from "./trackFix.ts";
import {
  metaSignature,
  reconcileTrips,
  remoteTrack,
  type TripRecord,
  trackEnd,
  tripFromRow,
  tripSignature,
  tripToRow,
} from "./tripRecord.ts";

const START = 1_767_225_600_000;
const NOW = START + 9_000_000;
const track: TrackMeta = { id: "a", start: START, end: START + 3_600_000, vessel: "skerry", owner: "ann" };
const FACTS = { account: "ann", device: "d1", empty: new Set<string>(), now: NOW };

const [made] = reconcileTrips({ ...FACTS, metas: [track], records: new Map(), agreed: new Map() }).put;
if (!made) throw new Error("a track with positions gets a record");
const record: TripRecord = made;

/**
 * The agreed signature is that of the unchanged `track`. So a difference in `meta` counts as an
 * edit made here, and one in `held` as an edit from elsewhere.
 */
function compared(meta: TrackMeta | null, held: Partial<TripRecord> = {}, more: Partial<typeof FACTS> = {}) {
  const { put, apply, agreed } = reconcileTrips({
    ...{ ...FACTS, ...more, metas: meta ? [meta] : [], records: new Map([["a", { ...record, ...held }]]) },
    agreed: new Map([["a", metaSignature(track)]]),
  });
  return { name: put[0]?.name, hiddenAt: put[0]?.hiddenAt, apply, agreed: agreed.get("a"), puts: put.length };
}

test("what changed on one side goes to the other, and what changed on both is kept of both", () => {
  expect(compared(track)).toMatchObject({ puts: 0, apply: [], agreed: tripSignature(record) });
  expect(compared({ ...track, name: "Home" })).toMatchObject({ name: "Home", hiddenAt: null, apply: [] });
  expect(compared({ ...track, deleted: true })).toMatchObject({ hiddenAt: NOW, apply: [] });
  expect(compared(track, { name: "Theirs" })).toMatchObject({ puts: 0, apply: [{ name: "Theirs", deleted: false }] });
  // Neither side matches the agreed state, so the two are merged: the name comes from here and the
  // deletion from the record, which keeps its own time, NOW - 5, instead of getting NOW.
  const both = compared({ ...track, name: "Home" }, { hiddenAt: NOW - 5 });
  expect(both).toMatchObject({ name: "Home", hiddenAt: NOW - 5, apply: [{ name: "Home", deleted: true }] });
});

test("an open track goes on as this device knows it, under the name that another device gave it", () => {
  const open = { ...track, end: null };
  expect(compared(open, { name: "Theirs" })).toMatchObject({ name: "Theirs", apply: [{ name: "Theirs", end: null }] });
  // The agreed name is "", so "Mine" is an edit made here and wins over "Theirs". In the case
  // above the name here was still the agreed one and gave way.
  expect(compared({ ...open, name: "Mine" }, { name: "Theirs" })).toMatchObject({ name: "Mine", apply: [] });
});

test("two devices of an account that hold the crew's track open come to rest after each was named on", () => {
  const devices = ["phone", "tablet"].map((device) => ({
    device,
    meta: { ...track, end: null } as TrackMeta,
    agreed: new Map(),
  }));
  let records: ReadonlyMap<string, TripRecord> = new Map();
  const exchange = () => {
    let puts = 0;
    for (const one of devices) {
      const found = reconcileTrips({ ...FACTS, ...one, metas: [one.meta], records });
      // Each device remembers its own agreed state. Without it neither could tell its own new name
      // from one the other has replaced.
      one.agreed = new Map(found.agreed);
      one.meta = found.apply[0] ?? one.meta;
      if (found.put[0]) records = new Map([["a", found.put[0]]]);
      puts += found.put.length;
    }
    return puts;
  };
  const names = () => devices.map(({ meta }) => meta.name);
  exchange();
  expect(exchange()).toBe(0);
  for (const [i, name] of ["To Kastos", "To the bay", "", "Home"].entries()) {
    const device = devices[i % 2];
    if (device) device.meta = { ...device.meta, name };
    // Two rounds, because the phone goes first: a name given on the tablet is put after the
    // phone's turn and reaches it in the second. The third round must then put nothing. The ""
    // shows that clearing a name travels too.
    exchange();
    exchange();
    expect([exchange(), names()]).toEqual([0, [name, name]]);
  }
});

test("a track that was lost here stays in the account, and another account's record is left alone", () => {
  expect(compared(null)).toMatchObject({ puts: 0, apply: [], agreed: undefined });
  expect(compared({ ...track, name: "Mine" }, { owner: "ben" })).toMatchObject({ puts: 0, apply: [] });
  const empty = { ...FACTS, metas: [track], records: new Map(), agreed: new Map(), empty: new Set(["a"]) };
  expect(reconcileTrips(empty).put).toEqual([]);
});

test("a track that another device still records goes on to the present, whenever its record changed last", () => {
  const later = NOW + 3_600_000;
  // `remoteTrack` fills in an end from the last change, here NOW, but `open` makes `trackEnd`
  // return the present.
  expect(trackEnd(remoteTrack({ ...record, end: null }), later)).toBe(later);
  expect([trackEnd(remoteTrack(record), later), trackEnd(track, later)]).toEqual([track.end, track.end]);
});

test("a record comes back from the account as it went", () => {
  // `tripToRow` writes no `server_updated_at`, and `tripFromRow` refuses a row without it. Owner
  // and dirty flag are not read from the row, so they come back as null and false.
  const row = { ...tripToRow({ ...record, gaps: [[1, 2]], sketch: [[-30, 46]] }, "ann"), server_updated_at: "1" };
  const read = { dirty: false, owner: null, gaps: [[1, 2]], sketch: [[-30, 46]] };
  expect(tripFromRow(JSON.parse(JSON.stringify(row)))).toEqual({ ...record, ...read });
  expect(tripFromRow({ ...row, start_ms: "soon" })).toBeUndefined();
});
