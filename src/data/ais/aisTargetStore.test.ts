/*
 * Feeds reports dated in seconds from a fixed moment into a store and reads back what it holds or
 * shows, mostly on both sides of a time limit. Reading through `current` gives the held vessels
 * unsorted, while `snapshot` gives the ordered picture and may hand back an earlier one. Both
 * delete what is too old or dated too far ahead for the time asked about, so the order of the
 * reads within a test matters as much as that of the reports.
 */
import { describe, expect, test } from "vitest";
import { encodeAisMessage } from "../../nmea/ais/aisEncode.ts";
import type { AisMessage, AisPosition } from "../../nmea/aisRecord.ts";
import { type AisObservation, aisStaleS } from "./aisTarget.ts";
import { LocalAisTargetStore } from "./aisTargetStore.ts";

const T = Date.UTC(2026, 5, 1, 12);
const DAY_MS = 86_400_000;

/**
 * Without a position the message has none, while `{}` gives the default place and class A. `more`
 * is spread last and so wins over the other fields.
 */
function report(mmsi: number, position?: Partial<AisPosition>, more: Partial<AisMessage> = {}): AisMessage {
  const place = position && { position: { lat: 1, lon: 2, cls: "A" as const, ...position } };
  return { messageType: 1, mmsi, own: false, ...place, ...more };
}

/** A store that heard these, each with the seconds at which it was reported. */
function heard(...messages: readonly (readonly [atS: number, message: AisMessage])[]): LocalAisTargetStore {
  const store = new LocalAisTargetStore();
  // Messages go in as listed, not sorted by time, so a test can let an older report arrive late.
  for (const [atS, message] of messages) store.ingest({ message, time: T + atS * 1000 });
  return store;
}

function shown(store: LocalAisTargetStore, atS: number): number[] {
  return (store.snapshot(T + atS * 1000)?.targets ?? []).map(({ mmsi }) => mmsi);
}

describe("the own boat's numbers", () => {
  const own = report(7, {}, { own: true });

  test("hide a vessel for ten minutes after one report, for a day after two", () => {
    // The own report deletes vessel 7, who was already held. It counts as a single one, so it
    // hides her for 600 seconds from second 1: a report at 600.999 is refused, one at 601 is
    // taken.
    const store = heard([0, report(7, {})], [1, own]);
    expect(shown(store, 1)).toEqual([]);
    expect(store.ingest({ message: report(7, {}), time: T + 600_999 })).toBe(false);
    expect(store.ingest({ message: report(7, {}), time: T + 601_000 })).toBe(true);
    // The second report comes 599 seconds after the first, within its ten-minute hold, so `since`
    // stays at the first. With the last time later than `since`, the hold becomes a day, counted
    // from second 599.
    const twice = heard([0, own], [599, own]);
    expect(twice.ingest({ message: report(7, {}), time: T + 599_000 + DAY_MS - 1 })).toBe(false);
    expect(twice.current(T + 599_000 + DAY_MS - 1).own).toEqual([{ mmsi: 7, time: T + 599_000, uncertaintyMs: 0 }]);
    expect(twice.current(T + 599_000 + DAY_MS).own).toEqual([]);
  });

  test("an older report changes nothing, and a ninth number pushes out the one reported longest ago", () => {
    const store = heard([10, own]);
    expect(store.ingest({ message: own, time: T })).toBe(false);
    // Number 7 is replaced by 17 so that it is not reported anew. Its report at second 10 stays
    // the oldest, and the eighth number of this loop, the ninth in all, pushes it out.
    for (let mmsi = 1; mmsi <= 8; mmsi += 1) store.ingestOwn(mmsi === 7 ? 17 : mmsi, T + 20_000 + mmsi);
    expect(store.current(T + 30_000).own.map(({ mmsi }) => mmsi)).toEqual([1, 2, 3, 4, 5, 6, 17, 8]);
  });
});

describe("motion fields", () => {
  test.each<[string, Partial<AisPosition>, number]>([
    ["a moving ship", { sog: 10 }, 30],
    ["a slow ship", { sog: 2 }, 540],
    ["a ship at anchor that gives no speed", { sog: null, status: 1 }, 540],
    ["a fast ship", { sog: 30 }, 30],
    ["a yacht under way", { cls: "B", sog: 6 }, 90],
    ["a yacht at rest", { cls: "B", sog: 2 }, 540],
    ["a vessel of no class", { cls: null, sog: 6 }, 540],
  ])("of %s", (_, position, staleS) => {
    expect(aisStaleS({ cls: "A", ...position })).toBe(staleS);
    const without = report(1, { cls: null });
    const now = T + staleS * 1000;
    // A motion field stands while the new report is earlier than its limit. For the ship at 10
    // knots the limit is second 30: a report without speed at 29 keeps the 10, one at 30 drops it.
    expect(heard([0, report(1, position)], [staleS - 1, without]).current(now).targets[0]).toMatchObject(position);
    const later = heard([0, report(1, position)], [staleS, without]).current(now).targets[0];
    expect(later).not.toHaveProperty("sog");
    // The class has no such limit: a report of class null takes over the class last held.
    expect(later?.cls).toBe(position.cls === undefined ? "A" : position.cls);
  });

  test("not available overwrites and stands like a value", () => {
    // Null means that the vessel said "not available", and undefined that she said nothing. The
    // null at second 1 replaces the 10, and the silent report at second 2 carries that null on
    // along with the heading.
    const store = heard([0, report(1, { sog: 10, hdg: 5 })], [1, report(1, { sog: null })], [2, report(1, {})]);
    expect(store.current(T).targets[0]).toMatchObject({ sog: null, hdg: 5, t: T / 1000 + 2 });
  });
});

test("an older position is not taken, its static data is", () => {
  const observations: AisObservation[] = [];
  const store = new LocalAisTargetStore({ onObservation: (observation) => observations.push(observation) });
  store.ingest({ message: report(1, { lat: 5, cog: 90 }), time: T + 5000 });
  // Dated five seconds before the position that is held, so only its name goes into the target.
  // The store has changed all the same, and `ingest` answers true.
  const older = report(1, { lat: 4, cls: null }, { static: { name: "TERN" } });
  expect(store.ingest({ message: older, time: T })).toBe(true);
  expect(store.current(T + 5000).targets).toMatchObject([{ lat: 5, name: "TERN", staticAt: T }]);
  // What will be written out again for the crew carries the class and motion that are held.
  expect(observations[1]?.message.position).toEqual({ lat: 4, lon: 2, cls: "A", cog: 90 });
  // A time that is not finite is turned away before the observer is called, so the count of
  // observations stays at two.
  expect(store.ingest({ message: older, time: Number.NaN })).toBe(false);
  expect(observations).toHaveLength(2);
});

describe("what vessels say of themselves", () => {
  const partA = report(1, undefined, { static: { name: "TERN" } });
  const partB = report(1, undefined, { static: { callsign: "PD1", type: 36, dim: [9, 3, 2, 2] } });

  test.each([
    [partA, partB],
    [partB, partA],
  ])("comes in parts, in either order", (first, second) => {
    // Both parts arrive before any position, so they wait in the held identity until the report at
    // second 2 makes a target and copies them into it. The later name replaces only the name.
    const store = heard(
      [0, first],
      [1, second],
      [2, report(1, {})],
      [3, report(1, undefined, { static: { name: "GULL" } })],
    );
    const identity = { name: "GULL", callsign: "PD1", type: 36, dim: [9, 3, 2, 2] };
    expect(store.current(T).targets).toMatchObject([identity]);
    expect(store.staticSnapshot(T)).toEqual([{ mmsi: 1, time: T + 3000, ...identity }]);
  });

  test("is saved when it is new, changed or an hour old", () => {
    const store = heard([0, partA]);
    const dirtyAfter = (atS: number, message: AisMessage) => {
      store.ingest({ message, time: T + atS * 1000 });
      return store.takeStaticsDirty();
    };
    // Taking the flag clears it, so the second call answers false.
    expect([store.takeStaticsDirty(), store.takeStaticsDirty()]).toEqual([true, false]);
    expect(dirtyAfter(3599, partA)).toBe(false);
    // The callsign, type and dimensions are new here, which is enough without regard to age. The
    // name alone at 7199 changes nothing and comes 3,599 seconds later, one short of the hour.
    expect(dirtyAfter(3600, partB)).toBe(true);
    expect(dirtyAfter(7199, partA)).toBe(false);
    expect(dirtyAfter(10_799, partA)).toBe(true);
  });

  test("survives a restart for a day, whatever else the file holds", () => {
    const record = { mmsi: 1, time: T, name: "TERN", callsign: null, type: 36, dim: [9, 3, 2, 2] };
    const bad = [
      null,
      5,
      { ...record, mmsi: 0 },
      { ...record, mmsi: 2, time: null },
      { ...record, mmsi: 3, time: T - 3_600_000 },
    ];
    // Vessel 4 has a usable number and time, so her record is kept and only its malformed fields
    // become null. The entries in `bad` are dropped whole; the last of them is exactly a day old
    // at the restart 23 hours after T.
    const statics = [...bad, { mmsi: 4, time: T, name: 7, type: "x", dim: [1, 2] }, record];
    const restored = (nowMs: number) => new LocalAisTargetStore({ saved: { statics, nowMs } });
    const store = restored(T + 23 * 3_600_000);
    expect(store.staticSnapshot(T)).toEqual([
      { mmsi: 4, time: T, name: null, callsign: null, type: null, dim: null },
      record,
    ]);
    // The first report after a restart looks up the saved identity, so the name shows at once and
    // keeps its original time.
    store.ingest({ message: report(1, {}), time: T + 23 * 3_600_000 });
    expect(store.current(T + 23 * 3_600_000).targets).toMatchObject([{ name: "TERN", staticAt: T }]);
    expect(restored(T + DAY_MS).staticSnapshot(T)).toEqual([]);
    expect(new LocalAisTargetStore({ saved: { statics: "no list", nowMs: T } }).staticSnapshot(T)).toEqual([]);
  });
});

test("the 513th vessel pushes out one without a position, then the stalest", () => {
  const store = heard(
    [0, report(1, { accurate: true })],
    [0, report(2, {})],
    [0, report(3, undefined, { static: { name: "X" } })],
  );
  // Brings the store to exactly 512 vessels, of which 511 have a position. These are a second
  // newer than vessels 1 and 2.
  for (let mmsi = 4; mmsi <= 512; mmsi += 1) store.ingest({ message: report(mmsi, {}), time: T + 1000 });
  const has = (mmsi: number) => shown(store, 1).includes(mmsi);
  store.ingest({ message: report(1000, {}), time: T + 1000 });
  expect([has(1), has(2), shown(store, 1).length]).toEqual([true, true, 512]);
  // Vessel 3 went first for want of a position. Now 1 and 2 are equally old, and 2 goes because
  // she is not marked accurate.
  store.ingest({ message: report(1001, {}), time: T + 1000 });
  expect([has(1), has(2)]).toEqual([true, false]);
  // The newcomer itself goes when it is the stalest.
  store.ingest({ message: report(1002, {}), time: T - 1000 });
  expect([has(1), has(1002)]).toEqual([true, false]);
});

describe("the picture", () => {
  test("is one object for a second at most, while nothing changes", () => {
    const store = heard([0, report(1, {})]);
    const first = store.snapshot(T);
    expect(first).toMatchObject({
      clock: { gpsTime: T, at: T, uncertaintyMs: 0 },
      now: T / 1000,
      receivedAt: T,
      own: [],
    });
    expect(store.snapshot(T + 999)).toBe(first);
    expect(store.snapshot(T + 1000)).not.toBe(first);
    // Asking again for the same millisecond would give the held picture, but the new report raises
    // the revision and forces a fresh one.
    store.ingest({ message: report(2, {}), time: T });
    expect(store.snapshot(T + 1000)?.targets).toHaveLength(2);
  });

  test("changes when a vessel comes due or goes", () => {
    const store = heard([0.5, report(1, {})]);
    expect(shown(store, 0)).toEqual([]);
    expect(shown(store, 0.499)).toEqual([]);
    // The picture from second 0 is not yet a second old, but it was marked as right only until the
    // vessel comes due at 0.5. In the same way the one made at 600.499 ends a millisecond later,
    // when she is 600 seconds old.
    expect(shown(store, 0.5)).toEqual([1]);
    expect(shown(store, 600.499)).toEqual([1]);
    expect(store.snapshot(T + 600_500)).toBeNull();
  });

  test("shows by the greatest possible age, accurate ones and lower numbers first", () => {
    const store = heard([0, report(3, {})], [0, report(2, {})], [0, report(4, { accurate: true })], [1, report(5, {})]);
    // The error counts as age: at second 1 this report may be three seconds old and comes last. At
    // 599 it may be 601 and is no longer shown, though `current`, which leaves the error out,
    // still gives five vessels.
    store.ingest({ message: report(1, {}), time: T, uncertaintyMs: 2000 });
    expect(shown(store, 1)).toEqual([5, 4, 2, 3, 1]);
    expect(shown(store, 599)).toEqual([5, 4, 2, 3]);
    expect(store.current(T + 599_000).targets).toHaveLength(5);
  });
});

test("a clock set back by an hour neither blinds the boat nor shows her to herself", () => {
  const store = heard(
    [3600, report(1, {})],
    [3600, report(7, {}, { own: true })],
    [3601, report(7, {}, { own: true })],
  );
  expect(shown(store, 3601)).toEqual([1]);
  // This read does the repair. Vessel 1, an hour ahead, is deleted, or her new reports would be
  // refused as older. Own number 7 is moved to second 0 and its `since` to -1, so it still counts
  // as repeated and hides her for a day.
  expect(shown(store, 0)).toEqual([]);
  for (const mmsi of [1, 7]) store.ingest({ message: report(mmsi, {}), time: T + 1000 });
  expect(shown(store, 1)).toEqual([1]);
  // Ten seconds and the report's own error are no clock set back.
  const slightly = heard([12, report(1, {})]);
  // The report is exactly 10 seconds ahead here, and only more than that counts as a clock set
  // back. It stays held, so the report at second 2 is older and its latitude is not taken.
  slightly.current(T + 2000);
  expect(slightly.ingest({ message: report(1, { lat: 9 }), time: T + 2000 })).toBe(true);
  expect(slightly.current(T + 12_000).targets[0]?.lat).toBe(1);
});

test("reports are dropped with the clock that dated them, names are kept", () => {
  const store = heard([0, report(1, {}, { static: { name: "TERN" } })], [0, report(7, {}, { own: true })]);
  store.dropReports();
  expect(store.snapshot(T)).toBeNull();
  // The vessel is held anew here, and her name comes from the saved identities, which
  // `dropReports` leaves alone.
  store.ingest({ message: report(1, {}), time: T });
  expect(store.snapshot(T)?.targets).toMatchObject([{ name: "TERN" }]);
});

test("every way in ends in the same target", () => {
  // Second 58 received at 12:00:00 belongs to the minute before, so the report is dated T - 2000.
  // The Signal K vessel has no such field and gives that time itself.
  const sent = report(1, { lat: 1.5, lon: 2.5, sog: 5, cog: 90, hdg: 91 }, { utcSecond: 58 });
  const [raw] = encodeAisMessage(sent);
  if (!raw) throw new Error("a message expected");
  const line = `!AIVDM,1,1,,A,${raw.payload},${raw.fill}`;
  const ways: ((store: LocalAisTargetStore) => boolean)[] = [
    (store) => store.ingestSentence(line, T + 0.4, 50),
    (store) => store.ingestRaw(raw, false, T, 50),
    (store) => store.ingestDecoded(sent, T + 0.4, 50),
    (store) =>
      store.ingestSignalK(
        { mmsi: 1, t: T / 1000 - 2, cls: "A", ...{ lat: 1.5, lon: 2.5, sog: 5, cog: 90, hdg: 91 } },
        T,
        50,
      ),
  ];
  const target = { mmsi: 1, lat: 1.5, lon: 2.5, sog: 5, cog: 90, hdg: 91, t: T / 1000 - 2, observedAt: T - 2000 };
  for (const ingest of ways) {
    const store = new LocalAisTargetStore();
    expect(ingest(store)).toBe(true);
    expect(store.current(T).targets).toMatchObject([{ ...target, uncertaintyMs: 50, source: "local", name: null }]);
  }
  const store = new LocalAisTargetStore();
  expect(store.ingestSentence("$GPZDA", T)).toBe(false);
  // A latitude without a longitude makes no position. The name alone changes the store, yet no
  // target is given until she has a place.
  expect(store.ingestSignalK({ mmsi: 1, lat: 1.5, name: "TERN" }, T)).toBe(true);
  expect(store.current(T).targets).toEqual([]);
});
