/*
 * Feeds crew views and this device's own readings into a `CrewInstrumentStore` and checks which
 * reading wins, who is named as its source and when it goes stale. Times are milliseconds after
 * `T0`, with the monotonic clock in step. `view` replaces what the crew relays, then `select` asks
 * for the snapshot. `select` also changes the store, which remembers the reading last used, so the
 * order of calls is part of a case.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import { ObservationClock } from "../time/observationClock.ts";
import { KNOT_MPS } from "../units.ts";
import { CrewInstrumentStore, type MemberInstrumentsView } from "./crewInstrumentStore.ts";
import { crewInstrumentSourceText } from "./instrumentSourceText.ts";

const T0 = Date.UTC(2026, 5, 1);
const ANNE = "aaaaaaaaaaaa";
const BOB = "bbbbbbbbbbbb";

const at = (time: number, source: string, talker = "II") => ({ source, talker, time: T0 + time });
const hdt = (time: number, trueDeg: number) => ({ heading: { ...at(time, "HDT"), trueDeg } });
const dpt = (time: number, depthBelowTransducerM: number) => ({ depth: { ...at(time, "DPT"), depthBelowTransducerM } });
const wind = (speedKt: number, angleDeg: number) => ({ speedKt, speedMps: speedKt * KNOT_MPS, angleDeg });
const hpa = (time: number, source: string, value: number) => ({ pressure: { ...at(time, source), hpa: value } });

let clock: ObservationClock;
let store: CrewInstrumentStore;
beforeEach(() => {
  clock = new ObservationClock();
  store = new CrewInstrumentStore(clock);
});

type Given = Omit<MemberInstrumentsView, "name" | "use" | "readings"> &
  Partial<Pick<MemberInstrumentsView, "use">> & { readonly readings: Readonly<Record<string, object>> };

/** The crew's view at that time. Readings are given by their time, as the view gives their age. */
function view(time: number, ...members: Given[]) {
  // A view carries an age instead of a time, and the store turns it back with `view.at - ageMs`. A
  // reading of 1900 in a view at 2000 gets an age of 100 ms.
  const aged = (reading: object) => ({ ...reading, ageMs: T0 + time - Reflect.get(reading, "time"), time: undefined });
  const instruments = members.map(({ use = [], readings, ...member }) => ({
    ...member,
    name: member.from === ANNE ? "Anne's tablet" : "Bob's phone",
    use,
    readings: Object.fromEntries(Object.entries(readings).map(([key, reading]) => [key, aged(reading)])),
  }));
  store.takeView({ at: T0 + time, instruments }, time);
}

const select = (own: InstrumentSnapshot, time: number) => store.effectiveSnapshot(own, T0 + time, time);

describe("one reading", () => {
  it("is this device's own while fresh, then the crew's", () => {
    view(2000, { from: ANNE, readings: { ...hdt(1900, 20), ...dpt(1900, 7) } });
    // Both own readings are 2 s old and still fresh, so the crew's newer ones are not even looked
    // at. At 3 s the heading is stale but the depth is not, as freshness is set per key.
    const { snapshot, sources } = select({ ...hdt(0, 10), ...dpt(0, 5) }, 2000);
    expect(snapshot.heading?.trueDeg).toBe(10);
    expect(snapshot.depth?.depthBelowTransducerM).toBe(5);
    expect(sources).toEqual({});

    view(3000, { from: ANNE, readings: { ...hdt(2900, 21), ...dpt(2900, 7) } });
    const later = select({ ...hdt(0, 10), ...dpt(0, 5) }, 3000);
    expect(later.snapshot.heading).toMatchObject({ trueDeg: 21, deviceId: ANNE });
    expect(later.snapshot.depth?.depthBelowTransducerM).toBe(5);
    expect(later.sources).toEqual({ heading: { deviceId: ANNE, name: "Anne's tablet", heard: T0 + 3000 } });
  });

  it("comes from the elected member while that one is fresh, else from whoever has the newest", () => {
    view(0, { from: ANNE, use: ["heading"], readings: hdt(-1000, 1) }, { from: BOB, readings: hdt(0, 2) });
    // Anne's heading wins though it is 1 s older, because `use` elects her. At 2500 hers is 3.5 s
    // old and stale, so Bob's, 2.5 s old, takes over.
    expect(select({}, 0).snapshot.heading?.trueDeg).toBe(1);
    expect(select({}, 2500).snapshot.heading?.trueDeg).toBe(2);
  });

  it("does not step back in time when its source changes", () => {
    view(1000, { from: ANNE, readings: hdt(1000, 1) });
    expect(select({}, 1000).sources.heading?.deviceId).toBe(ANNE);
    // Anne has left. Bob's reading is older than hers, which still counts.
    view(1100, { from: BOB, readings: hdt(500, 2) });
    // Bob's 500 lies before the 1000 last used, so the store keeps Anne's last reading, which
    // outlives her entry while it is fresh. His 1200 then passes it.
    expect(select({}, 1100).snapshot.heading?.trueDeg).toBe(1);
    view(1200, { from: BOB, readings: hdt(1200, 3) });
    expect(select({}, 1200).snapshot.heading?.trueDeg).toBe(3);
  });

  it("stays with the last source's newer reading while the new one lags", () => {
    view(1000, { from: ANNE, use: ["heading"], readings: hdt(1000, 1) }, { from: BOB, readings: hdt(400, 2) });
    // Called only for its effect: the reading of 1000 becomes the last one used.
    select({}, 1000);
    view(1500, { from: ANNE, readings: hdt(1500, 4) }, { from: BOB, use: ["heading"], readings: hdt(900, 2) });
    // Bob is elected now, but his 900 lies before that 1000. Anne still relays, and her 1500 is no
    // step back, so it is taken instead of the remembered one.
    expect(select({}, 1500)).toMatchObject({
      snapshot: { heading: { trueDeg: 4 } },
      sources: { heading: { deviceId: ANNE } },
    });
  });

  it("is aged by GPS time, so that a member's wrong clock does not matter", () => {
    clock.discipline(T0 + 600_000, 0, 100);
    // `time` claims that the reading is brand new; only `observedAt` tells its real age.
    const observed = (time: number) => ({ observedAt: T0 + 600_000 + time, uncertaintyMs: 100, time: T0 });
    const depth = (time: number) => ({ depth: { ...dpt(0, 3).depth, ...observed(time) } });
    view(0, { from: ANNE, readings: depth(-4000) });
    // An age of 4000 ms plus 100 ms of uncertainty on either side makes 4200. That grows to 4999
    // at 799 and 5001 at 801, around the limit of 5000.
    expect(select({}, 0).snapshot.depth?.time).toBe(T0 - 4200);
    expect(select({}, 799).snapshot.depth).toBeDefined();
    expect(select({}, 801).snapshot.depth).toBeUndefined();
    // One from the future, further than both clocks may be off, has no age.
    view(0, { from: ANNE, readings: depth(300) });
    expect(select({}, 0).snapshot.depth).toBeUndefined();
  });
});

describe("air pressure", () => {
  it("is the boat's own before a phone's, this device's or a member's", () => {
    view(0, { from: ANNE, use: ["pressure"], readings: hpa(-30_000, "MDA", 1001) });
    // `BARO` marks a phone's barometer. An own one does not end the search, and the crew's `MDA`
    // goes first although it is 10 s older.
    expect(select(hpa(-20_000, "BARO", 1002), 0).snapshot.pressure?.hpa).toBe(1001);
    view(1000, { from: ANNE, readings: hpa(-30_000, "MDA", 1001) }, { from: BOB, readings: hpa(900, "BARO", 1003) });
    expect(select({}, 1000).snapshot.pressure?.hpa).toBe(1001);
  });

  it("is this device's phone's before another phone's", () => {
    view(0, { from: ANNE, readings: hpa(0, "BARO", 1001) });
    expect(select(hpa(-100, "BARO", 1002), 0).snapshot.pressure?.hpa).toBe(1002);
  });
});

describe("course and speed", () => {
  const position = (time: number, talker = "GP") => ({ position: { ...at(time, "RMC", talker), lat: 50, lon: -1 } });
  const motion = (time: number, talker = "GP") => ({ motion: { ...at(time, "RMC", talker), sogMps: 2 } });

  it.each([
    ["of the same receiver and moment", motion(0), true],
    ["of another receiver", motion(0, "II"), false],
    ["of another moment", motion(-1001), false],
  ])("belong to the position when %s", (_, given, belongs) => {
    view(0, { from: ANNE, readings: { ...position(0), ...given } });
    // This device's own motion is fresh but does not fill the gap: the position is Anne's, so only
    // her motion is considered. Where hers does not belong, the snapshot has none.
    const { snapshot, sources } = select(motion(0), 0);
    expect(snapshot.motion?.deviceId).toBe(belongs ? ANNE : undefined);
    expect(sources.motion?.deviceId).toBe(belongs ? ANNE : undefined);
  });

  it("come with this device's HDOP and GPS error only beside its own position", () => {
    const quality = { hdop: { hdop: 1, talker: "GP", time: T0 }, gpsError: { ...at(0, "GST"), horizontalErrorM: 3 } };
    expect(select({ ...position(0), ...quality }, 0).snapshot).toMatchObject(quality);
    store = new CrewInstrumentStore(clock);
    view(0, { from: ANNE, readings: position(0) });
    expect(Object.keys(select(quality, 0).snapshot)).toEqual(["position"]);
  });
});

it("takes the attitude history from the attitude's source, and only what is fresh", () => {
  const tilt = (time: number) => ({ ...at(time, "XDR"), heelDeg: 5, trimDeg: 1 });
  const own = { _attitudeHistory: [tilt(-10_000), tilt(-9999), tilt(-100)] };
  // With no attitude chosen, the history follows the position's source; there is none, so it is
  // this device's own. An age of exactly 10 s is already too old.
  expect(select(own, 0).snapshot._attitudeHistory?.map(({ time }) => time - T0)).toEqual([-9999, -100]);
  view(0, { from: ANNE, readings: { attitude: tilt(-50) }, attitudeHistory: [tilt(-50), { source: "XDR" }] });
  // The attitude is now Anne's, so only her history counts, without the entry that holds no valid
  // attitude.
  expect(select(own, 0).snapshot._attitudeHistory).toEqual([{ ...tilt(-50), deviceId: ANNE }]);
});

it("forgets who is no longer listed, and keeps what a member sent before nonsense", () => {
  view(0, { from: ANNE, readings: dpt(0, 3) }, { from: BOB, readings: dpt(0, 4) });
  // This has no depth value, so nothing usable is left after checking and Anne's earlier entry
  // stays. Bob goes because the view omits him.
  view(100, { from: ANNE, readings: { depth: { time: T0, source: "none" } } });
  expect(store.ids()).toEqual([ANNE]);
  expect(store.choice("depth", ANNE, T0 + 100, 100)?.reading.depthBelowTransducerM).toBe(3);
});

it("names who relayed the wind that the true wind was computed from", () => {
  const apparentWind = { ...at(0, "MWV"), ...wind(10, 45) };
  const trueWindAngle = { ...at(0, "MWV"), ...wind(8, 60) };
  view(0, { from: ANNE, readings: { apparentWind } }, { from: BOB, readings: { trueWindAngle } });
  const own = { lat: 50, lon: -1, time: T0, accuracy: 5, speed: 0, heading: null };
  const { snapshot, sources } = store.effectiveSnapshot(hdt(0, 0), T0, 0, own, "gps");
  // The heading is this device's own, but the apparent wind came through Anne, so she is named.
  // Bob's true wind angle does not outlast normalising, and his source goes with it.
  expect(snapshot.trueWindDirection).toMatchObject({ source: "GPS", deviceId: ANNE });
  expect(Object.keys(sources).sort()).toEqual(["apparentWind", "trueWindDirection"]);
});

it.each([
  [undefined, "Depth"],
  [{ name: "Anne's tablet" }, "Depth · via Anne's tablet"],
  [{ name: "" }, "Depth · via crew"],
])("labels a reading relayed by %j", (source, text) => {
  expect(crewInstrumentSourceText("Depth", source)).toBe(text);
});
