/*
 * Feeds a `PositionSource` one input at a time and checks which position it takes for the boat's,
 * which fix it gives to the track, and what it keeps. A step takes the input, the instrument
 * snapshot, the crew, the judged crew device and the facts around them. The source remembers
 * earlier steps, so the order of calls within a test matters, and a case that must start clean
 * makes its own source. The small builders at the top place the devices at one spot, so that
 * mostly times, speeds and ids tell them apart.
 */
import { describe, expect, it } from "vitest";
import { localDestination } from "../geo.ts";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import type { CrewPosition } from "../position/boatPosition.ts";
import type { CoreInput } from "./input.ts";
import { type PositionFacts, PositionSource } from "./positionSource.ts";

const T = 1e12;
const BOAT = { lat: 10, lon: -60 };
const FACTS: PositionFacts = { fixesFlowing: true, window: null, instruments: false, anchor: null, land: null };

/**
 * `fixTime` is the stamp on the fix and `t` the moment it arrives; they differ only where a test
 * needs a late fix or one from the future.
 */
const fix = (fixTime: number, t = fixTime): CoreInput => ({ kind: "fix", source: "gps", t, fixTime, ...BOAT, acc: 5 });
const command = (type: string, fields: object, t = T): CoreInput => ({ kind: "command", t, cmd: { type, ...fields } });
const wake = (t: number): CoreInput => ({ kind: "wake", t });

/**
 * Position and motion carry the same source, talker and time, so they read as one receiver's.
 * Without a speed there is no `motion` at all, rather than one with an empty value.
 */
function boatGps(time: number, sogMps?: number): InstrumentSnapshot {
  const gps = { source: "RMC", talker: "GP", time };
  return { position: { ...gps, ...BOAT }, ...(sogMps === undefined ? null : { motion: { ...gps, sogMps } }) };
}

/**
 * `more` replaces whole fields: a `fix` given there must be complete, as it is not merged with the
 * one made here.
 */
function member(id: string, fixAt: number, more: Partial<CrewPosition> = {}): CrewPosition {
  const at = { hdg: null, spd: null, acc: 5, fixAt };
  return { id, name: "Ann", label: "", kind: "iPhone", fix: { ...BOAT, ...at }, ...more };
}

describe("the boat's position", () => {
  const at = (
    source: PositionSource,
    input: CoreInput,
    instruments = {},
    crew: CrewPosition[] = [],
    judged = null as string | null,
  ) => source.step(input, instruments, { members: crew }, judged, FACTS).boatPosition;

  it("is the first there is: boat GPS, the judged crew device, this device, the newest crew device", () => {
    // One source is used throughout, and each step brings in something that ranks higher. The own
    // fix from the second step is still held in the third, where the judged device wins although
    // its fix is two seconds older.
    const source = new PositionSource();
    const crew = [member("a1", T - 2000), member("b2", T - 1000)];
    expect(at(source, wake(T), {}, crew)).toMatchObject({ id: "b2", label: "Ann’s phone", accuracy: 5 });
    expect(at(source, fix(T), {}, crew)).toEqual({ ...BOAT, time: T, accuracy: 5, speed: null, heading: null });
    expect(at(source, wake(T), {}, crew, "a1")).toMatchObject({ id: "a1", time: T - 2000 });
    expect(at(source, wake(T), boatGps(T, 2), crew, "a1")).toMatchObject({
      id: "boat-gps:local:local:GP:GP",
      label: "Boat GPS",
      speed: 2,
    });
  });

  it("stays on this device's newest fix when a late one comes", () => {
    const source = new PositionSource();
    at(source, fix(T));
    expect(at(source, fix(T - 1000, T + 100))?.time).toBe(T);
    // `ownFix` follows what arrived last, even when the boat's position keeps to the newer stamp.
    expect(source.ownFix?.time).toBe(T - 1000);
    // One stamped in the future is let go with the next.
    at(source, fix(T + 60_000, T + 200));
    // The held fix is stamped almost a minute ahead. If the newest stamp simply won, it would
    // block each real fix until the clock caught up with it.
    expect(at(source, fix(T + 300))?.time).toBe(T + 300);
  });

  it("is never this device while it is ashore, nor when the boat is tracked by her own GPS", () => {
    const source = new PositionSource();
    at(source, fix(T));
    // The place from before the tap stays, with its own time, but as a last known one with speed
    // 0: the phone's later movement is no longer the boat's.
    expect(at(source, command("aboard.tap", { aboard: false }))).toEqual({
      ...BOAT,
      time: T,
      accuracy: 5,
      speed: 0,
      heading: null,
      kind: "last-known",
    });
    // With the track set to the boat's GPS, this device's fix yields neither a position nor a
    // track fix, even while nothing else is there.
    const byBoat = new PositionSource({ trackSource: "boat" });
    expect(byBoat.step(fix(T), {}, null, null, FACTS)).toEqual({ boatPosition: null, trackFix: null });
    expect(byBoat.step(wake(T), boatGps(T), null, null, FACTS).trackFix).toMatchObject({ time: T, sigmaM: 5 });
  });

  it("is no crew device that says it is ashore", () => {
    const ashore = member("a1", T, { aboard: { ashore: true, spot: null } });
    // The member is passed as the judged device too, so its own word that it is ashore outweighs
    // the verdict.
    expect(at(new PositionSource(), wake(T), {}, [ashore], "a1")).toBeNull();
  });
});

describe("a boat's GPS that repeats one position", () => {
  interface Night {
    /** The boat's GPS and this device's, m/s; this one's is what it really makes. */
    readonly told: number;
    /**
     * Metres per second towards the east. At 2 the device is 240 m away after the 120 seconds, far
     * outside the anchor's radius of 40 m.
     */
    readonly own: number;
    /**
     * Laid over `FACTS` and over `instruments: true`, so a case can still say that the device no
     * longer hears the boat.
     */
    readonly facts?: Partial<PositionFacts>;
    /**
     * Digits kept in the minutes of longitude. Without it the boat's GPS stays at one position;
     * with 2 it moves in steps of about 18 m here, and so repeats itself for some 18 seconds at 1
     * m/s.
     */
    readonly decimals?: number;
  }
  const anchor = { ...BOAT, radiusM: 40, judges: "boat-gps" };
  const coast = { version: 1, ground: () => "coast" as const, coarse: () => false };
  const sea = { version: 1, ground: () => "water" as const, coarse: () => false };

  // The second column is the start of the expected position's id. This device's own position has
  // no id, so undefined means that the boat's GPS gave way to it.
  it.each<[string, string | undefined, Night]>([
    ["while she makes way by its own speed gives way", undefined, { told: 2, own: 2 }],
    ["and her speed too, to a device that went on", undefined, { told: 0, own: 2 }],
    ["is right while both lie still", "boat-gps", { told: 0, own: 0 }],
    ["is right of a boat at anchor, where the device left her", "boat-gps", { told: 0, own: 2, facts: { anchor } }],
    [
      "gives way to a device that went on with her, her anchor still set",
      undefined,
      { told: 0, own: 2, facts: { anchor, land: sea } },
    ],
    [
      "is right of a boat at anchor, for a device that no longer hears her",
      "boat-gps",
      { told: 0, own: 2, facts: { anchor, land: sea, instruments: false } },
    ],
    [
      "is right near a shore, where the device may have left her",
      "boat-gps",
      { told: 0, own: 2, facts: { land: coast } },
    ],
    ["for a few metres is only a coarse one", "boat-gps", { told: 1, own: 1, decimals: 2 }],
  ])("%s", (_, expected, { told, own, facts, decimals }) => {
    const source = new PositionSource();
    const seen = new Set<string | undefined>();
    for (let s = 0; s <= 120; s += 1) {
      const time = T + 1000 * s;
      const at = localDestination(BOAT.lat, BOAT.lon, own * s, 90);
      const snapshot = boatGps(time, told);
      const lon = decimals === undefined ? BOAT.lon : Number((at.lon * 60).toFixed(decimals)) / 60;
      // Only the longitude is replaced, since the device moves due east; the time still advances
      // each second, so the position repeats but never looks old.
      const position = snapshot.position && { ...snapshot.position, lon };
      const input = { ...fix(time), ...at, sog: own };
      const { boatPosition } = source.step(input, { ...snapshot, ...(position && { position }) }, null, null, {
        ...FACTS,
        instruments: true,
        ...facts,
      });
      // The first 80 seconds are left for the source to notice the repetition. From 81 to 120 the
      // set must end with a single entry, so switching back and forth fails as well.
      if (s > 80) seen.add(boatPosition?.id?.split(":")[0]);
    }
    expect([...seen]).toEqual([expected]);
  });
});

it.each([
  [true, 0.2, 5000],
  [false, 0.2, 75_000],
  [false, 2, 22_500],
])("with fixes flowing: %s, at %s m/s, the boat's GPS and a crew device count for %i ms", (fixesFlowing, speed, ms) => {
  // Each age gets a fresh source. The second step repeats the same boat GPS reading and crew fix,
  // still stamped `T`, so nothing but their age has changed.
  const eligible = (age: number) => {
    const source = new PositionSource();
    const crew = { members: [member("a1", T, { fix: { ...BOAT, hdg: null, spd: speed, acc: 5, fixAt: T } })] };
    source.step(wake(T), boatGps(T, speed), crew, null, { ...FACTS, fixesFlowing });
    source.step(wake(T + age), boatGps(T, speed), crew, null, { ...FACTS, fixesFlowing });
    return source.aboard.view.eligible;
  };
  // The limit itself is already too old: with 5000 ms, both count at 4999 and neither does at
  // 5000.
  expect(eligible(ms - 1)).toEqual(["boat-gps", "a1"]);
  expect(eligible(ms)).toEqual([]);
});

it("reads the ground again only when charts or places change", () => {
  let reads = 0;
  const ground = () => {
    reads++;
    return "water" as const;
  };
  // Each call makes a new object, so a source that compared objects instead of `version` would
  // read again and fail the second check.
  const land = (version: number) => ({ version, ground, coarse: () => false });
  const source = new PositionSource();
  const run = (version: number, crew: CrewPosition[]) => {
    reads = 0;
    source.step(wake(T), {}, { members: crew }, null, { ...FACTS, land: land(version) });
    return reads;
  };
  const crew = [member("a1", T)];
  expect(run(1, crew)).toBeGreaterThan(0);
  expect(run(1, crew)).toBe(0);
  expect(run(2, crew)).toBeGreaterThan(0);
  // A step without the crew device drops what was read for its place. When it returns, the ground
  // is read anew though the version is the same.
  run(2, []);
  expect(run(2, crew)).toBeGreaterThan(0);
});

describe("settings", () => {
  const settings = { trackSource: "boat", loa: 9, sim: "gps", historyVesselId: "v1" };

  it("are kept when they change, and survive a restart", () => {
    const source = new PositionSource();
    const send = (more = {}) => {
      source.step(command("position.settings", { ...settings, ...more }), {}, null, null, FACTS);
      // Taking the answer also clears it, so sending the same settings again gives false. The
      // negative length after that is refused and leaves nothing to save either.
      return source.takePersist();
    };
    expect(send()).toBe("durable");
    expect(send()).toBe(false);
    expect(send({ loa: -1 })).toBe(false);
    source.crewIs("c1");
    // The trip through JSON stands for storage: what cannot be written as JSON would be lost here
    // and show up in the comparison below.
    const saved = JSON.parse(JSON.stringify(source.snapshot()));
    expect(saved).toMatchObject({ ...settings, crew: "c1" });
    expect(new PositionSource(saved).snapshot()).toEqual(source.snapshot());
    // Saved fields of the wrong type are dropped, and the source starts as if nothing had been
    // saved.
    expect(new PositionSource({ loa: "9", sim: 1, crew: 3, aboard: [] }).snapshot()).toEqual(
      new PositionSource().snapshot(),
    );
  });

  it("begin the verdict afresh for another vessel or crew, not for the first one named", () => {
    const source = new PositionSource();
    const tapped = () => source.step(command("aboard.tap", { aboard: false }), {}, null, null, FACTS);
    const vessel = (id: string) =>
      source.step(command("position.settings", { historyVesselId: id }), {}, null, null, FACTS);
    // The tap comes before a vessel or crew is known. Going from none to v1 and c1 keeps the
    // verdict, while v1 to v2 clears it, as does leaving c1 for no crew, which also forgets the
    // vessel.
    tapped();
    vessel("v1");
    source.crewIs("c1");
    expect(source.aboard.view.ashore).toBe(true);
    vessel("v2");
    expect(source.aboard.view.ashore).toBe(false);
    tapped();
    source.crewIs(null);
    expect(source.aboard.view.ashore).toBe(false);
    expect(source.historyVesselId).toBeNull();
  });
});

it("passes through a step without a clock", () => {
  const source = new PositionSource();
  // The wake has no `t`, so ages cannot be judged. Even a boat GPS and a crew device that would
  // otherwise count give no position, and no time is noted for a lost link.
  const positions = source.step({ kind: "wake" }, boatGps(T), { members: [member("a1", T)] }, null, FACTS);
  expect(positions).toEqual({ boatPosition: null, trackFix: null });
  expect(source.aboard.snapshot().linkGone).toBeNull();
});
