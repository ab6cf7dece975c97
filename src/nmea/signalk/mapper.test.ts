/*
 * Feeds hand-made Signal K deltas to a mapper and checks the readings, AIS targets, UTC and clock
 * offset that come out. Messages are stamped around one fixed moment and their arrival time is
 * passed in as a number, so no test waits for real time. A mapper keeps values, clocks and names
 * from one call to the next, so the order of calls within a test is part of what it checks. The
 * paths and their units are held against the published schema instead of against the mapper.
 */
import { createRequire } from "node:module";
import { describe, expect, test } from "vitest";
import { applyNmeaReading } from "../applyReading.ts";
import type { InstrumentSnapshot } from "../reading.ts";
import { SignalKMapper } from "./mapper.ts";
import { BOAT_PATHS } from "./readings.ts";
import { type SignalKTarget, VESSEL_PATHS } from "./target.ts";

/** The published definition of the protocol. */
const schema: {
  getMetadata(path: string): { units?: string } | undefined;
  validateDelta(delta: object): { valid: boolean };
} = createRequire(import.meta.url)("@signalk/signalk-schema");

/**
 * Stands for the present in these tests. Stamps and arrival times are given as offsets from it, in
 * milliseconds.
 */
const T = Date.parse("2026-06-01T10:00:00Z");
const OTHER = "vessels.urn:mrn:imo:mmsi:230099999";

/**
 * Makes a message with a single update, so all the values given share one stamp and one source.
 * The key "" carries a branch of the vessel's tree instead of a single value.
 */
function delta(values: Record<string, unknown>, more: { at?: number; context?: string; source?: string } = {}) {
  const { at = T, context = "vessels.self", source = "gps.GP" } = more;
  const update = {
    $source: source,
    timestamp: new Date(at).toISOString(),
    values: Object.entries(values).map(([path, value]) => ({ path, value })),
  };
  const message = { context, updates: [update] };
  // A message that names another context must also pass the schema, so a mistake in the test's own
  // data fails here and not as a puzzling result of the mapper.
  if (context !== "vessels.self") expect(schema.validateDelta(message)).toMatchObject({ valid: true });
  return message;
}

/** What the values of one delta read as, without their stamps. */
function read(values: Record<string, unknown>): Record<string, unknown> {
  // A new mapper for each call: nothing that an earlier row told can fill in for a value that this
  // row leaves out.
  const { readings } = new SignalKMapper().accept(delta(values), T);
  // One reading can carry several kinds, as a GLL does with position and HDOP. Each kind becomes
  // an entry of its own, such as "GGA gnssQuality", so a row can name both the kind and the
  // sentence it is said to come from.
  return Object.fromEntries(
    readings.flatMap(({ sentence, time, clock: _, ...kinds }) => {
      // What is the same in all these readings is checked here and then dropped, which keeps the
      // expected values of the rows short.
      expect([sentence.raw, sentence.talker, time]).toEqual([`SIGNALK:${sentence.type}`, "SK", T]);
      return Object.entries(kinds).map(([kind, { source, talker, time: at, sender: _, ...value }]) => {
        expect([talker, at]).toEqual(["SK", T]);
        return [`${source} ${kind}`, value];
      });
    }),
  );
}

test("UTC is what a receiver tells now, not what the server held for hours", () => {
  const mapper = new SignalKMapper();
  // Sends a time and asks for it at once. The stamp of the message stays T throughout; only the
  // value differs, so it is the value that has to move.
  const heard = (at: number, context?: string) => {
    mapper.accept(delta({ "navigation.datetime": new Date(at).toISOString() }, context ? { context } : {}), T);
    return mapper.takeUtc();
  };
  // The first value, two hours old, only sets the mark. T differs from it and is told, the same T
  // again is not, and a second later there is news again.
  expect([heard(T - 7_200_000), heard(T), heard(T), heard(T + 1000)]).toEqual([undefined, T, undefined, T + 1000]);
  // The time that another vessel tells is never taken for UTC, even when it is newer than the last
  // one.
  expect(heard(T + 5000, OTHER)).toBeUndefined();
});

test("every path that is read is defined, in the unit that is assumed", () => {
  const units = (path: string) => schema.getMetadata(`vessels.x.${path}`)?.units;
  // The unit that the code's arithmetic expects, guessed from words in the path. A path that
  // matches none of them, such as the position or the HDOP, must have no unit in the schema
  // either.
  const unitOf = (path: string) =>
    /depth/.test(path)
      ? "m"
      : /heading|angle|direction|course/.test(path)
        ? "rad"
        : /speed/.test(path)
          ? "m/s"
          : /temperature/.test(path)
            ? "K"
            : undefined;
  // The older name of a vessel's call sign is not in the definition any more.
  const paths = [...Object.values(BOAT_PATHS), ...Object.values(VESSEL_PATHS)].filter(
    (path) => !/callsign$/.test(path),
  );
  // Compared with an empty list and not by count, so that a failure names the paths that the
  // schema does not know.
  expect(paths.filter((path) => !schema.getMetadata(`vessels.x.${path}`))).toEqual([]);
  expect(paths.map((path) => [path, units(path)])).toEqual(paths.map((path) => [path, unitOf(path)]));
});

describe("the own boat", () => {
  const N = BOAT_PATHS;
  // Conversions from radians and metres per second are not exact in floating point; a difference
  // below 0.0005 passes.
  const near = (value: number) => expect.closeTo(value, 3);
  const half = { speedMps: 5, speedKt: near(9.719) };
  const place = { latitude: 60.1, longitude: 24.9 };
  // Each row gives a title, the values of one delta and the full set of kinds expected, so a kind
  // too many fails as well. Angles are radians: -0.5 is -28.648 degrees and is told as 331.352. A
  // depth of 0 below the keel does not count, so that row falls through to the transducer, 4 m
  // with an offset of -1.5. Of the two water temperatures, 288.15 is taken as kelvin and 15 as
  // Celsius already.
  test.each<[string, Record<string, unknown>, Record<string, unknown>]>([
    [
      "the true heading first",
      { [N.headingMagnetic]: 1, [N.headingTrue]: 2 },
      { "HDT heading": { trueDeg: near(114.592) } },
    ],
    [
      "a magnetic heading",
      { [N.headingMagnetic]: -0.5, [N.headingTrue]: null },
      { "HDM heading": { magneticDeg: near(331.352) } },
    ],
    [
      "the depth below the keel first",
      { [N.belowSurface]: 5, [N.belowTransducer]: 4, [N.belowKeel]: 3 },
      { "DPT depth": { depthBelowTransducerM: 3, reference: "keel" } },
    ],
    [
      "a transducer above the keel",
      { [N.belowKeel]: 0, [N.belowTransducer]: 4, [N.transducerToKeel]: 1.5 },
      { "DPT depth": { depthBelowTransducerM: 4, reference: "transducer", offsetM: -1.5 } },
    ],
    [
      "the depth below the surface",
      { [N.belowSurface]: 5 },
      { "DPT depth": { depthBelowTransducerM: 5, reference: "surface" } },
    ],
    [
      "the depth below the surface before one without an offset",
      { [N.belowSurface]: 5, [N.belowTransducer]: 4 },
      { "DPT depth": { depthBelowTransducerM: 5, reference: "surface" } },
    ],
    [
      "the depth below a transducer whose place nobody tells",
      { [N.belowTransducer]: 4 },
      { "DPT depth": { depthBelowTransducerM: 4, reference: "transducer" } },
    ],
    ["no depth", { [N.belowTransducer]: 0 }, {}],
    [
      "apparent wind",
      { [N.apparentWindAngle]: -0.5, [N.apparentWindSpeed]: 5 },
      { "MWV apparentWind": { angleDeg: near(331.352), ...half } },
    ],
    ["apparent wind without an angle", { [N.apparentWindSpeed]: 5 }, { "MWV apparentWind": half }],
    [
      "true wind",
      { [N.trueWindDirection]: 1, [N.trueWindSpeed]: 5 },
      { "MWD trueWindDirection": { directionTrueDeg: near(57.296), ...half } },
    ],
    ["true wind without a direction", { [N.trueWindSpeed]: 5 }, {}],
    ["water in kelvin", { [N.waterTemperature]: 288.15 }, { "MTW waterTemperature": { celsius: near(15) } }],
    ["water in degrees Celsius", { [N.waterTemperature]: 15 }, { "MTW waterTemperature": { celsius: 15 } }],
    [
      "a fix",
      {
        [N.position]: place,
        [N.gnssQuality]: "rtk FLOAT",
        [N.gnssHdop]: 0.9,
        [N.speedOverGround]: 2,
        [N.courseOverGroundTrue]: 1,
      },
      {
        "GLL position": { lat: 60.1, lon: 24.9 },
        "GGA gnssQuality": { hdop: 0.9 },
        "VTG motion": { sogMps: 2, cogTrueDeg: near(57.296) },
      },
    ],
    [
      "a boat at rest has no course",
      { [N.speedOverGround]: 0, [N.courseOverGroundTrue]: 1 },
      { "VTG motion": { sogMps: 0 } },
    ],
    ["no place on earth", { [N.position]: { latitude: 91, longitude: 0 } }, {}],
  ])("%s", (_, values, expected) => expect(read(values)).toEqual(expected));

  // Runs the readings through the snapshot as well, because a withdrawal is a GLL reading without
  // a position and shows its effect only there.
  test("a receiver that loses its fix withdraws the position at once", () => {
    const mapper = new SignalKMapper();
    let snapshot: InstrumentSnapshot = {};
    const take = (values: Record<string, unknown>, at: number) => {
      for (const reading of mapper.accept(delta(values, { at }), at).readings)
        snapshot = applyNmeaReading(snapshot, reading);
    };
    take({ [N.position]: place, [N.gnssQuality]: "GNSS Fix" }, T);
    expect(snapshot.position).toMatchObject({ lat: 60.1, lon: 24.9 });
    // The delta still brings a valid position. The quality beside it is no fix, so the position
    // must go in spite of its fresh stamp.
    take({ [N.position]: place, [N.gnssQuality]: "no GPS" }, T + 1000);
    expect(snapshot.position).toBeUndefined();
  });

  test("a receiver that rounds its position otherwise in each sentence tells that of one, until it is silent", () => {
    const mapper = new SignalKMapper();
    const take = (sentence: string, latitude: number, afterMs: number) => {
      const at = T + afterMs;
      const { context, updates } = delta({ [N.position]: { ...place, latitude } }, { at });
      // The $source stays the same for both kinds of sentence, so they belong to one receiver.
      // Only the sentence name tells them apart.
      const told = { context, updates: updates.map((update) => ({ ...update, source: { sentence } })) };
      return mapper.accept(told, at).readings.map(({ position }) => position?.lat);
    };
    // RMC is heard first and holds the place. GLL comes 500 ms later, within the 3000 ms of
    // silence required, and is passed over.
    expect([take("RMC", 60.1234, 0), take("GLL", 60.12, 500), take("RMC", 60.1234, 1000)]).toEqual([
      [60.1234],
      [],
      [60.1234],
    ]);
    // RMC last told a position at 1000, so at 4000 it has been silent for exactly 3000 ms, which
    // is enough for GLL to take over.
    expect(take("GLL", 60.12, 4000)).toEqual([60.12]);
  });

  // The first source hears 4 m below the transducer and 4.6 m below the surface, so its transducer
  // lies 0.6 m deep. A second source that tells 4.1 is close enough to be the same sounder and
  // gets the 0.6 added: 4.7. One that tells 3 is too far off and keeps its own figure.
  test.each([
    [
      "one sounder in two ways: as deep below the surface",
      4.1,
      { depthBelowTransducerM: near(4.7), reference: "surface" },
    ],
    ["another sounder: as it tells", 3, { depthBelowTransducerM: 3, reference: "transducer" }],
  ])("a second source without a reference tells %s", (_, depthM, expected) => {
    const mapper = new SignalKMapper();
    // Must come first: the depth of the transducer can only be borrowed from a source that is
    // already held.
    mapper.accept(delta({ [N.belowTransducer]: 4, [N.belowSurface]: 4.6 }, { source: "bus.35" }), T);
    const { readings } = mapper.accept(delta({ [N.belowTransducer]: depthM }, { source: "wire.SD" }), T);
    expect(readings).toMatchObject([{ depth: expected }]);
  });

  test("a value counts for five seconds, and none replaces a newer one", () => {
    const mapper = new SignalKMapper();
    const speeds = (at: number, receivedAt: number, sog: number) =>
      mapper
        .accept(delta({ [N.speedOverGround]: sog }, { at }), receivedAt)
        .readings.map(({ motion }) => motion?.sogMps);
    for (const at of [T - 2000, T - 1000]) speeds(at, at, 0);
    expect(speeds(T, T, 1)).toEqual([1]);
    // One millisecond older than the value held, so it is not stored and makes no reading.
    expect(speeds(T - 1, T, 2)).toEqual([]);
    // A value with the same stamp as the one held does replace it.
    expect(speeds(T, T, 3)).toEqual([3]);
    // An HDOP without a position makes no reading of its own, but it has its group read again. The
    // one reading is the speed held for the whole boat, stamped T and still fresh after exactly
    // 5000 ms.
    expect(mapper.accept(delta({ [N.gnssHdop]: 1 }, { at: T, source: "b" }), T + 5000).readings).toHaveLength(1);
    expect(mapper.accept(delta({ [N.gnssHdop]: 1 }, { at: T, source: "b" }), T + 5001).readings).toHaveLength(0);
  });

  test("is known by the name that the server gives it", () => {
    const mapper = new SignalKMapper();
    const moved = delta({ [N.position]: place }, { context: OTHER });
    // Before the greeting nobody has said that this MMSI is the own boat, so her position goes out
    // as an AIS target.
    expect(mapper.accept(moved, T)).toMatchObject({ readings: [], ais: [{ mmsi: 230099999, lat: 60.1 }] });
    mapper.greet({ self: "urn:mrn:imo:mmsi:230099999", timestamp: new Date(T).toISOString() }, T);
    // The very same delta once more: now it gives a reading, and the AIS entry only marks the MMSI
    // as her own, with the time in seconds and no position.
    const { readings, ais } = mapper.accept(moved, T);
    expect(readings[0]?.position).toMatchObject({ lat: 60.1, lon: 24.9 });
    expect(ais).toEqual([{ mmsi: 230099999, own: true, t: T / 1000 }]);
    // Without a context the update belongs to the own boat, and without a stamp it counts as told
    // on arrival.
    expect(mapper.accept({ updates: [{ values: [{ path: N.headingTrue, value: 1 }] }] }, T).readings).toHaveLength(1);
  });

  test("is no buoy and no aircraft", () => {
    const mapper = new SignalKMapper();
    // Both have an MMSI and a valid position, so the group at the start of the context is the only
    // thing that keeps them out.
    for (const context of ["atons.urn:mrn:imo:mmsi:992300001", "aircraft.urn:mrn:imo:mmsi:111230001"]) {
      expect(mapper.accept(delta({ [N.position]: place }, { context }), T)).toEqual({ readings: [], ais: [] });
    }
  });
});

describe("a server whose clock is wrong", () => {
  const speed = (i: number) => ({ [BOAT_PATHS.speedOverGround]: i });
  const FAST = 600_000;

  test("is corrected from the first value on when it says hello", () => {
    const mapper = new SignalKMapper();
    mapper.greet({ self: "vessels.self", timestamp: new Date(T + FAST).toISOString() }, T);
    expect(mapper.accept(delta(speed(1), { at: T + FAST }), T).readings[0]?.time).toBe(T);
    // The offset is positive when the server's clock is ahead of this device's.
    expect(mapper.clockOffMs(T)).toBe(FAST);
  });

  test("is corrected from the second stamp of a field on when it does not", () => {
    const mapper = new SignalKMapper();
    // A single stamp ten minutes ahead cannot be told from a wrong value, so it gives no reading
    // and the offset stays unknown.
    expect(mapper.accept(delta(speed(1), { at: T + FAST }), T).readings).toEqual([]);
    expect(mapper.clockOffMs(T)).toBeNull();
    // The server's stamp has moved by 950 ms while 1000 ms passed here, so the second offset is
    // 599950, the smaller of the two. Taking that off the stamp gives exactly T + 1000.
    const { readings } = mapper.accept(delta(speed(2), { at: T + FAST + 950 }), T + 1000);
    expect(readings[0]?.motion).toMatchObject({ sogMps: 2, time: T + 1000 });
    expect(mapper.clockOffMs(T)).toBe(FAST - 50);
  });

  test("may be set back: after three steady seconds its values flow again", () => {
    const mapper = new SignalKMapper();
    const flows = (at: number, off: number) => mapper.accept(delta(speed(1), { at: at + off }), at).readings.length > 0;
    // Five seconds with a right clock come first, so that the step back meets an offset already in
    // use.
    for (let s = 0; s < 5; s += 1) flows(T + s * 1000, 0);
    const after = Array.from({ length: 8 }, (_, s) => flows(T + 5000 + s * 1000, -30_000));
    // The values at 5, 6 and 7 seconds are refused. From 8 seconds on, three seconds after the
    // step, the new offset holds.
    expect(after).toEqual([...Array(3).fill(false), ...Array(5).fill(true)]);
  });
});

describe("another vessel", () => {
  const V = VESSEL_PATHS;
  const place = { latitude: 60.1, longitude: 24.9 };
  // Arrival is fixed at T + 10 seconds while the stamps vary, so only the stamps decide which
  // values belong together.
  const target = (
    mapper: SignalKMapper,
    values: Record<string, unknown>,
    at = T,
    context = OTHER,
  ): SignalKTarget | undefined => mapper.accept(delta(values, { at, context }), T + 10_000).ais[0];

  test("is put together from what belongs to one moment", () => {
    const mapper = new SignalKMapper();
    expect(target(mapper, { "": { name: "SALTY DOG", mmsi: "230099999" } })).toEqual({
      mmsi: 230099999,
      cls: null,
      name: "SALTY DOG",
    });
    target(mapper, { "": { communication: { callsignVhf: "OHAB" } }, [V.shipType]: { id: 36, name: "Sailing" } });
    target(mapper, { [V.speedOverGround]: 5, [V.aisClass]: "B" }, T + 1000);
    target(mapper, { [V.headingTrue]: 1 }, T + 6000);
    // The position is stamped T + 3000. The speed is two seconds away from it and stays; the
    // heading is three seconds away and is left out. The target's time is that of the older speed,
    // while name, call sign and type need not be of the same moment.
    expect(target(mapper, { [V.position]: place, [V.courseOverGroundTrue]: 1 }, T + 3000)).toEqual({
      mmsi: 230099999,
      t: (T + 1000) / 1000,
      cls: "B",
      lat: 60.1,
      lon: 24.9,
      sog: expect.closeTo(9.719, 3),
      cog: expect.closeTo(57.296, 3),
      name: "SALTY DOG",
      callsign: "OHAB",
      type: 36,
    });
  });

  test("is forgotten after five minutes, and the longest unheard when there are too many", () => {
    const mapper = new SignalKMapper();
    // Makes 513 vessels, one more than are held. Number 7 has the oldest stamp although it is not
    // the first to come, so age decides who goes and not the order of arrival.
    for (let i = 0; i <= 512; i += 1) {
      const context = `vessels.urn:mrn:imo:mmsi:${230000000 + i}`;
      target(mapper, { [V.name]: `BOAT ${i}` }, i === 7 ? T - 1 : T + i, context);
    }
    expect(mapper.vessels.size).toBe(512);
    expect(mapper.vessels.has(230000007)).toBe(false);
    const late = { ...delta({ [V.name]: "LATE" }, { at: T + 400_000, context: OTHER }) };
    expect(mapper.accept(late, T + 400_000).ais).toHaveLength(1);
    // The newcomer is one too many again, and making room drops whoever is out of date. The others
    // were last heard more than 399 seconds ago, so she alone is left.
    expect([...mapper.vessels.keys()]).toEqual([230099999]);
  });
});

test("malformed deltas are passed over", () => {
  const mapper = new SignalKMapper();
  const broken = [
    null,
    7,
    {},
    { values: 3 },
    { values: [null, {}, { path: 3 }, { path: "" }] },
    { timestamp: {}, source: { label: {} } },
  ];
  // The updates that are records pass as the own boat's, yet store nothing. No AIS entry comes
  // either, since no MMSI of hers is known.
  expect(mapper.accept({ context: 3, updates: broken }, T)).toEqual({ readings: [], ais: [] });
  expect(mapper.accept({ updates: {} }, T)).toEqual({ readings: [], ais: [] });
});
