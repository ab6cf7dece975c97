/*
 * Checks the decoding of NMEA 2000 messages into readings and AIS records. Messages that canboatjs
 * encodes go through N2kLineStream in three gateway formats and must come back as the values
 * written. Frames spelled out in hex cover the awkward cases, such as missing, reserved or cut-off
 * fields. The last tests cover the UTC that some messages carry, and ingestInstrument, which takes
 * NMEA 2000 frames and NMEA 0183 lines alike. Everything is timed T, so expected readings need no
 * clock.
 */
import { pgnToActisenseN2KAsciiFormat, pgnToPCDIN, pgnToYdgwRawFormat } from "@canboat/canboatjs";
import { describe, expect, test } from "vitest";
import { decodeN2kFrame, gnssUtcMs, ingestInstrument } from "./decode.ts";
import { MPS_TO_KT, type N2kFrame, parseHexBytes } from "./frame.ts";
import { N2kLineStream } from "./gatewayLines.ts";

const T = 1_750_000_000_000;

/** A message written by an independent encoder, as three kinds of gateway pass it on. */
function lines(pgn: number, fields: object): string[][] {
  const message = { pgn, prio: 2, src: 35, dst: 255, fields } as never;
  return [
    pgnToYdgwRawFormat(message).map((line) => `12:00:00.000 R ${line}`),
    [pgnToActisenseN2KAsciiFormat(message)],
    [pgnToPCDIN(message)],
  ];
}

function decoded(gateway: readonly string[]): object {
  const stream = new N2kLineStream();
  // The stream gives nothing for a line that leaves its message incomplete, so a message of
  // several lines still yields exactly one frame.
  const frames = gateway.map((line) => stream.accept(line, T, "bus")).filter((frame) => frame !== undefined);
  expect(frames).toHaveLength(1);
  const { reading, ais } = decodeN2kFrame(frames[0] as N2kFrame);
  // AIS messages have no reading; their record is returned as it is.
  if (!reading) return ais ?? {};
  // Sentence and time are taken off so that only the values are left, each of which must carry
  // talker and time itself.
  const { sentence, time, ...values } = reading;
  expect(time).toBe(T);
  for (const value of Object.values(values)) expect(value).toMatchObject({ talker: "N2", time: T });
  return { type: sentence.type, ...values };
}

/**
 * Two decimals tolerate an error below 0.005°. Angles are sent in steps of 0.0001 rad, so rounding
 * alone may cost 0.00005 rad, about 0.003°.
 */
const deg = (radians: number) => expect.closeTo((radians * 180) / Math.PI, 2);
const mps = (speed: number) => ({ speedMps: expect.closeTo(speed, 6), speedKt: expect.closeTo(speed * MPS_TO_KT, 6) });
/**
 * Six decimals; the GNSS latitude is held to eleven instead, which a 32-bit position in steps of
 * 1e-7 degree could not meet.
 */
const near = (value: number) => expect.closeTo(value, 6);

/**
 * These come back rounded: 5.1 m/s is 9.91 kt and reads 9.9, 1.2 rad is 68.755° and reads 68.8,
 * 1.25 rad is 71.6° and reads 72.
 */
const AIS_A = {
  messageId: "Scheduled Class A position report",
  userId: 230123456,
  longitude: 24.9,
  latitude: 60.1,
  positionAccuracy: "High",
  timeStamp: "33",
  cog: 1.2,
  sog: 5.1,
  aisTransceiverInformation: "Channel A VDL reception",
  heading: 1.25,
};

// The true heading in the first row is 1.5708 - 0.0873 = 1.4835 rad, westerly variation being
// negative. AIS dimensions run bow, stern, port, starboard from the antenna: 25 m long with 10 m
// to the bow leaves 15 astern, and 6 m wide with 2 to starboard leaves 4 to port. An antenna 13 m
// from the bow of a 12 m boat would leave -1 astern, which reads 0.
describe("messages of an independent encoder read as what was written", () => {
  test.each<[number, string, object, object]>([
    [
      127250,
      "magnetic heading",
      { heading: 1.5708, variation: -0.0873, reference: "Magnetic" },
      { type: "HDG", heading: { magneticDeg: deg(1.5708), trueDeg: deg(1.4835), variationDeg: deg(-0.0873) } },
    ],
    [127250, "true heading", { heading: 3, reference: "True" }, { type: "HDT", heading: { trueDeg: deg(3) } }],
    [
      127257,
      "attitude",
      { pitch: 0.05, roll: -0.2 },
      { type: "XDR", attitude: { heelDeg: deg(-0.2), trimDeg: deg(0.05) } },
    ],
    [128259, "speed log", { speedWaterReferenced: 3.21 }, { type: "VHW", stw: mps(3.21) }],
    [
      128267,
      "depth",
      { depth: 12.34, offset: -0.5 },
      { type: "DPT", depth: { depthBelowTransducerM: near(12.34), reference: "transducer", offsetM: near(-0.5) } },
    ],
    [
      129025,
      "position",
      { latitude: -33.8568, longitude: 151.2153 },
      { type: "GLL", position: { lat: near(-33.8568), lon: near(151.2153) } },
    ],
    [
      129026,
      "motion",
      { cogReference: "True", cog: 2.5, sog: 4.2 },
      { type: "VTG", motion: { sogMps: near(4.2), cogTrueDeg: deg(2.5) } },
    ],
    [
      129029,
      "GNSS position",
      { latitude: 60.123456789012, longitude: -24.9876543, gnssType: "GPS", method: "DGNSS fix", hdop: 0.9 },
      {
        type: "GGA",
        gnssQuality: { fixType: 2, hdop: near(0.9) },
        position: { lat: expect.closeTo(60.123456789012, 11), lon: near(-24.9876543) },
      },
    ],
    [
      130306,
      "apparent wind",
      { windSpeed: 7.5, windAngle: 5.1, reference: "Apparent" },
      { type: "MWV", apparentWind: { angleDeg: deg(5.1), ...mps(7.5) } },
    ],
    [
      130306,
      "true wind angle",
      { windSpeed: 7.5, windAngle: 0.1, reference: "True (water referenced)" },
      { type: "MWV", trueWindAngle: { angleDeg: deg(0.1), ...mps(7.5) } },
    ],
    [
      130306,
      "true wind direction",
      { windSpeed: 7.5, windAngle: 4, reference: "True (ground referenced to North)" },
      { type: "MWD", trueWindDirection: { directionTrueDeg: deg(4), ...mps(7.5) } },
    ],
    [
      130306,
      "magnetic wind direction",
      { windSpeed: 7.5, windAngle: 4, reference: "Magnetic (ground referenced to Magnetic North)" },
      { type: "MWD", trueWindDirection: { directionMagneticDeg: deg(4), ...mps(7.5) } },
    ],
    [130310, "water", { waterTemperature: 290.15 }, { type: "MTW", waterTemperature: { celsius: near(17) } }],
    [
      130311,
      "water",
      { temperatureSource: "Sea Temperature", temperature: 291.15 },
      { type: "MTW", waterTemperature: { celsius: near(18) } },
    ],
    [
      130312,
      "water",
      { instance: 0, source: "Sea Temperature", actualTemperature: 292.15 },
      { type: "MTW", waterTemperature: { celsius: near(19) } },
    ],
    [
      130316,
      "water",
      { instance: 0, source: "Sea Temperature", temperature: 293.15 },
      { type: "MTW", waterTemperature: { celsius: near(20) } },
    ],
    [
      129038,
      "class A position",
      AIS_A,
      {
        messageType: 1,
        mmsi: 230123456,
        own: false,
        utcSecond: 33,
        position: { lat: 60.1, lon: 24.9, cls: "A", accurate: true, sog: 9.9, cog: 68.8, hdg: 72 },
      },
    ],
    [
      129039,
      "own class B position",
      {
        messageId: "Standard Class B position report",
        userId: 230123457,
        longitude: -70.5,
        latitude: -12.25,
        positionAccuracy: "Low",
        aisTransceiverInformation: "Own information not broadcast",
        // Both fold to north when rounded.
        cog: 6.2828,
        heading: 6.28,
      },
      {
        messageType: 18,
        mmsi: 230123457,
        own: true,
        position: { lat: -12.25, lon: -70.5, cls: "B", accurate: false, sog: null, cog: 0, hdg: 0 },
      },
    ],
    [
      129794,
      "class A static data",
      {
        messageId: "Static and voyage related data",
        userId: 230123456,
        callsign: "OHAB",
        name: "SALTY DOG",
        typeOfShip: "Sailing",
        length: 25,
        beam: 6,
        positionReferenceFromStarboard: 2,
        positionReferenceFromBow: 10,
      },
      {
        messageType: 5,
        mmsi: 230123456,
        own: false,
        static: { name: "SALTY DOG", callsign: "OHAB", type: 36, dim: [10, 15, 4, 2] },
      },
    ],
    [
      129809,
      "class B name",
      { messageId: "Static data report", userId: 230123457, name: "LITTLE BOAT" },
      { messageType: 24, mmsi: 230123457, own: false, static: { name: "LITTLE BOAT" } },
    ],
    [
      129810,
      "class B static data, the antenna ahead of the bow",
      {
        messageId: "Static data report",
        userId: 230123457,
        typeOfShip: "Pleasure",
        callsign: "OHXY",
        length: 12,
        beam: 4,
        positionReferenceFromStarboard: 1.5,
        positionReferenceFromBow: 13,
      },
      {
        messageType: 24,
        mmsi: 230123457,
        own: false,
        static: { type: 37, callsign: "OHXY", dim: [13, 0, 2.5, 1.5] },
      },
    ],
  ])("%i %s", (pgn, _, fields, expected) => {
    // toMatchObject passes over additional fields, so these rows do not show that nothing else was
    // decoded; the hex table below compares exactly.
    for (const gateway of lines(pgn, fields)) expect(decoded(gateway)).toMatchObject(expected);
  });
});

/**
 * Bytes are written in bus order, low byte first, with spaces between fields as an aid to reading.
 */
function frame(pgn: number, hex: string): N2kFrame {
  return { pgn, src: 35, data: parseHexBytes(hex) ?? new Uint8Array(), t: T, source: "bus", format: "yd-raw" };
}

/** A GNSS position at 60° N 24° E by that method. */
const gnss = (method: number) =>
  frame(129029, `01 ffff ffffffff 0080E29E28BF5308 0000C12CA9E75403 ffffffffffffff7f ${method}0 fc 09 5a00 7800`);

// The third column names the one value expected, or null for no reading at all. 5C3D is 0x3d5c,
// 15708 steps of 0.0001 rad, or 90.00021°; 70F5 is 62832 steps, 360.00084°, and folds to 0.00084.
// FF7F is a signed field's "not available". The latitude 01E9A435 is 900000001, one step of 1e-7
// degree beyond 90. Half a message has 7 of the 8 bytes its two 32-bit fields need.
test.each<[string, N2kFrame, string | null, object | undefined]>([
  ["no bottom", frame(128267, "01 00000000 0CFE"), null, undefined],
  ["heading without a variation", frame(127250, "01 5C3D FF7F FF7F FD"), "heading", { magneticDeg: 90.00021 }],
  ["heading without a known reference", frame(127250, "01 5C3D FF7F FF7F FF"), null, undefined],
  ["heading of a whole turn", frame(127250, "01 70F5 FF7F FF7F FC"), "heading", { trueDeg: 0.00084 }],
  ["a boat at rest has no course", frame(129026, "01 FC A861 0000"), "motion", { sogMps: 0 }],
  ["nor has a magnetic course a true one", frame(129026, "01 FD A861 A401"), "motion", { sogMps: 4.2 }],
  ["an estimated position is no fix", gnss(6), "gnssQuality", { fixType: 6, hdop: 0.9 }],
  ["no GNSS at all", gnss(0), "gnssQuality", { hdop: 0.9 }],
  ["wind without a speed", frame(130306, "01 FFFF 38C7 FA"), null, undefined],
  ["wind without an angle", frame(130306, "01 EE02 FFFF FA"), "apparentWind", { speedMps: 7.5, speedKt: 14.57883 }],
  ["the air's temperature", frame(130311, "01 C1 BB71"), null, undefined],
  ["a position beyond the pole", frame(129025, "01E9A435 00000000"), null, undefined],
  ["half a message", frame(129025, "C0DCD1EB A89F21"), null, undefined],
])("%s", (_, message, key, values) => {
  const { reading } = decodeN2kFrame(message);
  if (key === null) {
    expect(reading).toBeNull();
    return;
  }
  // The key varies by row; the cast to one name is only for the types. Whatever is decoded besides
  // the expected value lands in `others` and fails the test.
  const { sentence, time, [key as "heading"]: value, ...others } = reading ?? expect.fail("no reading");
  expect(others).toEqual({});
  const { source, talker, time: at, ...found } = value ?? expect.fail(`no ${key}`);
  expect(found).toEqual(
    Object.fromEntries(Object.entries(values ?? {}).map(([name, number]) => [name, expect.closeTo(number, 4)])),
  );
});

test("who sent an AIS report, and where from, must be told", () => {
  const at = (mmsi: string, lat = "C0DCD1EB") =>
    decodeN2kFrame(frame(129039, `12 ${mmsi} A89F215A ${lat} 00 FFFF FFFF`));
  expect(at("C167B70D").ais).toMatchObject({ mmsi: 230123457 });
  expect(at("00000000")).toEqual({ ais: null });
  // 0x3b9aca00 is 1000000000, ten digits where an MMSI has nine.
  expect(at("00CA9A3B")).toEqual({ ais: null });
  // 0x7fffffff is a signed field's "not available", so there is a sender but no position.
  expect(at("C167B70D", "FFFFFF7F")).toEqual({ ais: null });
  // A name made only of filler, @ and 0xff, tells nothing of the vessel.
  expect(decodeN2kFrame(frame(129809, "D8 C167B70D 4040404040FFFFFFFFFFFFFFFFFFFFFFFFFFFFFF"))).toEqual({ ais: null });
});

test("a GNSS position tells UTC, where it has one, and so does a system time that comes from satellites", () => {
  // 0x4ffe is 20478 days after 1 January 1970, which is 25 January 2026; 0x19bfcc00 is 432000000
  // steps of 0.0001 s, or 43200 s, noon.
  expect(gnssUtcMs(frame(129029, "01 FE4F 00CCBF19"))).toBe(Date.UTC(2026, 0, 25, 12));
  expect(gnssUtcMs(gnss(1))).toBeUndefined();
  // The same bytes under a PGN that carries no time are not taken for one.
  expect(gnssUtcMs(frame(129025, "01 FE4F 00CCBF19"))).toBeUndefined();
  expect(gnssUtcMs(frame(126992, "01 F0 FE4F 00CCBF19"))).toBe(Date.UTC(2026, 0, 25, 12));
  // Only the low half of the second byte, the time's source, differs from the case above: 0 is
  // accepted, 5 is not.
  expect(gnssUtcMs(frame(126992, "01 F5 FE4F 00CCBF19"))).toBeUndefined();
});

test("one entry for both buses", () => {
  // An NMEA 2000 frame has no sentence of its own, so one is put together from PGN, source address
  // and data in hex.
  const water = ingestInstrument({ kind: "n2k", ...frame(130316, "01 00 00 1E7904") });
  expect(water).toMatchObject({
    ok: true,
    reading: {
      sentence: {
        raw: "N2K:130316:35:0100001E7904",
        talker: "N2",
        type: "MTW",
        fields: ["130316", "35", "0100001E7904"],
      },
    },
  });
  const unsupported = { ok: false, error: { raw: "n2k:59904", reason: "unsupported" } };
  expect(ingestInstrument({ kind: "n2k", ...frame(59904, "00EE00") })).toEqual(unsupported);
  expect(ingestInstrument({ kind: "0183", line: "$SDDPT,3.2,0.0", t: T, source: "a" })).toMatchObject({
    ok: true,
    reading: { depth: { depthBelowTransducerM: 3.2 } },
  });
});
