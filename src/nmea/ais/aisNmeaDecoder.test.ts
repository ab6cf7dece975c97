/*
 * Checks AIS in both directions: lines from another encoder and recorded traffic are read by
 * `AisNmeaDecoder`, and messages written by `encodeAisMessage` are read back by it and by
 * independent decoders. Where no encoder would write the wanted bits, `Bits` builds a message
 * field by field. The rest covers sentences: parts that arrive late or out of order, malformed
 * lines, checksums, and the time a report is given. Most cases go through `decode`, which takes a
 * new decoder for each line; tests of messages in parts keep one decoder across lines.
 */
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { describe, expect, test } from "vitest";
import type { AisMessage, AisRaw } from "../aisRecord.ts";
import { nmeaChecksum } from "../sentences/checksum.ts";
import { Bits, encodeAisMessage } from "./aisEncode.ts";
import { AisNmeaDecoder, aisFromRaw, aisObservationTime } from "./aisNmeaDecoder.ts";

const require = createRequire(import.meta.url);
type Fields = { readonly [name: string]: unknown };
// Not every loader finds a CommonJS module's default.
const { default: StreamDecoder } = require("ais-stream-decoder") as typeof import("ais-stream-decoder");
const { AisDecode, AisEncode } = require("ggencoder") as {
  AisDecode: new (line: string, session: object) => Fields;
  AisEncode: new (message: object) => { readonly nmea: string };
};

/**
 * Half past the third second, in June since months count from 0. The tests of observation time
 * work out their offsets from this 3.5.
 */
const T = Date.UTC(2026, 5, 1, 12, 0, 3, 500);

/**
 * A valid sentence around the fields, its checksum in two capital hex digits, so 5 becomes `05`.
 */
function lineOf(fields: string): string {
  return `!${fields}*${nmeaChecksum(fields).toString(16).toUpperCase().padStart(2, "0")}`;
}

/**
 * One message in one part, on channel A.
 */
function lineOfRaw({ payload, fill }: AisRaw): string {
  return lineOf(`AIVDM,1,1,,A,${payload},${fill}`);
}

/**
 * With a decoder of its own, no line can be completed by parts left from an earlier one.
 */
function decode(line: string): AisMessage | undefined {
  return new AisNmeaDecoder().accept(line, T);
}

/** Sixty made-up vessels: [0, 1) spread evenly, another series for each field. */
const SERIES = Array.from({ length: 60 }, (_, i) => (field: number) => (i * 0.6180339887 + field * 0.377) % 1);

/**
 * The tolerance becomes a number of decimals: 1e-5 gives 5, which accepts a difference below
 * 0.000005, and 1 gives 0, which accepts one below 0.5. Anything but a number is expected to read
 * as null.
 */
function about(value: unknown, tolerance: number) {
  return typeof value === "number" ? expect.closeTo(value, Math.round(-Math.log10(tolerance))) : null;
}

describe("messages written by an independent encoder", () => {
  // The ranges stay clear of the values that mean "not available": speed ends at 99.9, course at
  // 359.8, heading at 359.
  const motion = (part: (field: number) => number) => ({
    mmsi: 1 + Math.floor(part(1) * 999_999_998),
    lon: part(2) * 359 - 179.5,
    lat: part(3) * 178 - 89,
    sog: Math.floor(part(4) * 1000) / 10,
    cog: Math.floor(part(5) * 3599) / 10,
    hdg: Math.floor(part(6) * 360),
  });

  test.each([1, 18])("positions of type %d", (aistype) => {
    for (const part of SERIES) {
      const { mmsi, lat, lon, sog, cog, hdg } = motion(part);
      // From 0 to 14, because 15 stands for no status and would read as null.
      const status = Math.floor(part(7) * 15);
      const { nmea } = new AisEncode({
        aistype,
        repeat: 0,
        mmsi,
        lat,
        lon,
        sog,
        cog,
        hdg,
        navstatus: status,
        rot: -128,
      });
      // Class A alone carries status and rate of turn; the -128 sent above means no rate and reads
      // as null.
      const classA = aistype === 1 ? { cls: "A", status, rot: null } : { cls: "B" };
      // That encoder cuts numbers off instead of rounding them.
      const motionFields = { sog: about(sog, 1), cog: about(cog, 1), hdg };
      // A second of 60 means that the sender gave no time.
      expect(decode(nmea), nmea).toMatchObject({
        ...{ messageType: aistype, mmsi, own: false, utcSecond: 60 },
        position: { lat: about(lat, 1e-5), lon: about(lon, 1e-5), ...motionFields, ...classA },
      });
    }
  });

  test("static data of both classes", () => {
    const ship = { mmsi: 244_123_456, callsign: "PD1234", shipname: "HET ANKER 7", cargo: 37 };
    // From the antenna to bow, stern, port and starboard, the order of `dim`.
    const size = { dimA: 12, dimB: 3, dimC: 2, dimD: 1 };
    const rest = { callsign: "PD1234", type: 37, dim: [12, 3, 2, 1] };
    const encode = (message: object) => decode(new AisEncode({ repeat: 0, ...ship, ...size, ...message }).nmea)?.static;
    const voyage = { imo: 0, etaMo: 1, etaDay: 1, etaHr: 1, etaMin: 1, draught: 2, destination: "TEXEL" };
    expect(encode({ aistype: 5, ...voyage })).toEqual({ name: "HET ANKER 7", ...rest });
    // Part 0 brings the name and part 1 the rest; they are decoded apart and not joined here.
    expect(encode({ aistype: 24, part: 0 })).toEqual({ name: "HET ANKER 7" });
    expect(encode({ aistype: 24, part: 1 })).toEqual(rest);
    // A tender sends its mother ship's number where others send their size.
    expect(encode({ aistype: 24, part: 1, mmsi: 982_441_234 })).toEqual({ callsign: "PD1234", type: 37 });
  });
});

test("recorded traffic reads as in two independent decoders", () => {
  const sample = readFileSync(require.resolve("ggencoder/test/FeedSample/AisHubSample.nmea"), "latin1");
  // One decoder of each kind for the whole recording, since a message may be spread over several
  // lines.
  const decoder = new AisNmeaDecoder();
  const [stream, session] = [new StreamDecoder({ silent: true }), {}];
  let compared = 0;
  for (const line of sample.split(/\r?\n/)) {
    const ours = decoder.accept(line, T);
    const second = new AisDecode(line, session);
    stream.write(line);
    const text = stream.read() as string | null;
    // Skipped only after all three have had the line: otherwise one of them would miss a part and
    // fail on the next line. Messages that ours drops, such as types it has no reader for, are not
    // compared.
    if (!ours || !text) continue;
    compared += 1;
    const first = JSON.parse(text) as Fields;
    expect([ours.messageType, ours.mmsi], line).toEqual([first.type, first.mmsi]);
    // That library gives the number as text of nine digits, with leading zeros.
    expect(String(ours.mmsi).padStart(9, "0")).toBe(second.mmsi);
    const { position, static: fields } = ours;
    if (position) {
      const { lat, lon, sog, cog, hdg, accurate } = position;
      expect([lat, lon], line).toEqual([about(first.lat, 1e-5), about(first.lon, 1e-5)]);
      expect([lat, lon], line).toEqual([about(second.lat, 1e-5), about(second.lon, 1e-5)]);
      // Compared exactly, also where a value is null.
      expect([sog, cog, hdg, accurate], line).toEqual([
        first.speedOverGround,
        first.courseOverGround,
        first.heading,
        first.accuracy,
      ]);
      expect(ours.utcSecond).toBe(second.utc);
    }
    // They end a name at its first filler character; ours keeps what a careless transponder wrote behind it.
    if (fields?.name) expect(fields.name.startsWith(first.name as string), line).toBe(true);
  }
  // Without this the test would pass even if each line had been skipped above.
  expect(compared).toBeGreaterThan(40);
});

describe("what we write", () => {
  const position = { lat: -33.856783, lon: 151.215297, sog: 12.3, cog: 211.5, hdg: 209, accurate: true } as const;
  const identity = { name: "SEA BREEZE", callsign: "VJN4051", type: 36, dim: [10, 4, 2, 2] } as const;
  const message: AisMessage = {
    ...{ messageType: 1, mmsi: 503_123_456, own: false, utcSecond: 7 },
    position: { ...position, cls: "A", rot: -11.4, status: 5 },
    static: identity,
  };

  // Status and rate of turn are added for class A alone, since a class B report has no room for
  // them.
  test.each(["A", "B"] as const)("class %s is read back by us and by independent decoders", (cls) => {
    const { rot, status, ...motion } = { ...position, rot: -11.4, status: 5 };
    const sent = { ...message, position: cls === "A" ? { ...motion, cls, rot, status } : { ...motion, cls } };
    // The position comes first, then the static data as type 5, which both classes share here;
    // `more` shows that nothing else follows.
    const [report, voyage, ...more] = encodeAisMessage(sent);
    if (!report || !voyage) throw new Error("two messages expected");
    expect(more).toEqual([]);
    // The rate of turn comes back as exactly -11.4 because it falls on the sent step 16: (16 /
    // 4.733)² is 11.43, rounded to 11.4.
    expect(decode(lineOfRaw(report))).toMatchObject({ mmsi: message.mmsi, utcSecond: 7, position: sent.position });
    expect(decode(lineOfRaw(voyage))?.static).toEqual(identity);

    const stream = new StreamDecoder();
    // The stream answers at once, so the text can be read straight after the line is written.
    const readElsewhere = (raw: AisRaw) => {
      stream.write(lineOfRaw(raw));
      return JSON.parse(stream.read() as string) as Fields;
    };
    expect(readElsewhere(report)).toMatchObject({
      ...{ type: cls === "A" ? 1 : 18, mmsi: message.mmsi, speedOverGround: 12.3, courseOverGround: 211.5 },
      ...{ heading: 209, accuracy: true, utcSecond: 7, lat: about(position.lat, 1e-5), lon: about(position.lon, 1e-5) },
    });
    expect(readElsewhere(voyage)).toMatchObject({
      ...{ type: 5, mmsi: message.mmsi, name: "SEA BREEZE", callsign: "VJN4051", typeAndCargo: 36 },
      ...{ dimBow: 10, dimStern: 4, dimPort: 2, dimStarboard: 2 },
    });
  });

  const empty = { sog: null, cog: null, hdg: null };
  const here = { lat: 1, lon: 2 };
  // Writes a message and reads it back. The type 0 is not sent: for a report the class of the
  // position decides, and static data goes out as type 5.
  const read = (sent: Partial<AisMessage>) =>
    encodeAisMessage({ messageType: 0, mmsi: 1, own: false, ...sent }).map((raw) => decode(lineOfRaw(raw)));

  test("what is not available stays so", () => {
    expect(read({ position: { ...here, cls: "A" } })).toMatchObject([
      {
        messageType: 1,
        utcSecond: 60,
        position: { ...here, ...empty, cls: "A", rot: null, status: null, accurate: false },
      },
    ]);
    // Type 18 cannot say that the class is unknown, so null comes back as B.
    expect(read({ position: { ...here, cls: null } })).toMatchObject([
      { messageType: 18, position: { ...empty, cls: "B" } },
    ]);
    // One side above zero is enough for the dimensions to be kept.
    expect(read({ static: { dim: [0, 0, 1, 0] } })).toMatchObject([{ messageType: 5, static: { dim: [0, 0, 1, 0] } }]);
    expect(read({ static: {} })).toEqual([]);
  });

  test("values at the edges of their fields", () => {
    // Speed is held at 1022 tenths. Course and heading round up to a full circle and wrap to 0.
    // The rate of turn would be sent as 212, is held at 126, and reads as (126 / 4.733)², or
    // 708.7.
    const [report] = read({ position: { ...here, cls: "A", sog: 150, cog: 359.95, hdg: 359.6, rot: 2000 } });
    expect(report?.position).toMatchObject({ sog: 102.2, cog: 0, hdg: 0, rot: 708.7 });
    // The name is cut after 20 letters and put in capitals. É is not in the alphabet, so it is
    // sent as filler, which is gone after reading.
    const [voyage] = read({ static: { name: "abcdefghijklmnopqrstuvwxyz", callsign: "É1" } });
    expect(voyage?.static).toEqual({ name: "ABCDEFGHIJKLMNOPQRST", callsign: "1" });
  });

  test("an aid to navigation is one message", () => {
    const aid = { messageType: 21, position: { ...here, cls: null }, static: { name: "NORTH HEAD" } };
    expect(read(aid)).toMatchObject([{ ...aid, position: { ...here, ...empty, cls: null } }]);
    // An aid is sent for its position; a name alone gives no message.
    expect(read({ messageType: 21, static: aid.static })).toEqual([]);
    const [raw] = encodeAisMessage({ mmsi: 992_111_234, own: false, ...aid });
    // 272 bits fill 45 symbols and 2 bits of another, which leaves 4 bits of filler.
    expect([raw?.payload.length, raw?.fill]).toEqual([46, 4]);
    expect(raw && new AisDecode(lineOfRaw(raw), {})).toMatchObject({
      ...{ aistype: 21, mmsi: "992111234", shipname: "NORTH HEAD" },
      ...{ lat: about(here.lat, 1e-5), lon: about(here.lon, 1e-5) },
    });
  });
});

describe("fields of a message", () => {
  // Takes the numbers as they are sent, not degrees or knots, so a test can write values that the
  // encoder avoids. Fields left out are 0, a value like any other and not "not available".
  const classA = (raw: {
    status?: number;
    rot?: number;
    sog?: number;
    lon?: number;
    lat?: number;
    cog?: number;
    hdg?: number;
  }) =>
    new Bits()
      .uint(1, 6)
      .uint(0, 2)
      .uint(1, 30)
      .uint(raw.status ?? 0, 4)
      .int(raw.rot ?? 0, 8)
      .uint(raw.sog ?? 0, 10)
      .uint(0, 1)
      .int(raw.lon ?? 0, 28)
      .int(raw.lat ?? 0, 27)
      .uint(raw.cog ?? 0, 12)
      .uint(raw.hdg ?? 0, 9)
      .uint(0, 6)
      .pad(168)
      .raw();

  // The first row has the highest values that still count and the second those just above them,
  // which mean nothing is known. In between lie the limits of the coordinates: -54,000,000 /
  // 600,000 is -90. A rate of -1 is 0.04 and rounds to a plain 0. Latitude 91 and longitude 181
  // fit into their bits but leave no position.
  test.each<[Parameters<typeof classA>[0], object | undefined]>([
    [
      { sog: 1022, cog: 3599, hdg: 359, rot: 126, status: 14 },
      { sog: 102.2, cog: 359.9, hdg: 359, rot: 708.7, status: 14 },
    ],
    [
      { sog: 1023, cog: 3600, hdg: 360, rot: 127, status: 15 },
      { sog: null, cog: null, hdg: null, rot: null, status: null },
    ],
    [
      { rot: -126, lat: -54_000_000, lon: -108_000_000 },
      { rot: -708.7, lat: -90, lon: -180 },
    ],
    [{ rot: -1 }, { rot: 0 }],
    [{ rot: -128 }, { rot: null }],
    [{ lon: 181 * 600_000 }, undefined],
    [{ lat: 91 * 600_000 }, undefined],
  ])("%j", (raw, position) => {
    const decoded = aisFromRaw(classA(raw), false, T)?.position;
    // `toMatchObject` cannot take undefined, so a dropped message is checked apart.
    if (position) expect(decoded).toMatchObject(position);
    else expect(decoded).toBeUndefined();
  });

  // Each row goes on behind the first 8 bits, so its first field is the vessel's number. `pad`
  // counts from the start of the message and so sets its exact length: type 5 is read from 270
  // bits on, where its dimensions end. For class B, a second of 0 counts when a bit after it is
  // set or the report is shorter than 168 bits; with zeros from bit 133 to 167 it counts as cut
  // off, and the time of receipt stands.
  test.each<[string, number, (bits: Bits) => AisRaw, object | undefined]>([
    ["number 0", 1, (bits) => bits.uint(0, 30).pad(168).raw(), undefined],
    ["number of ten digits", 1, (bits) => bits.uint(1_000_000_000, 30).pad(168).raw(), undefined],
    ["a base station", 4, (bits) => bits.uint(1, 30).pad(168).raw(), undefined],
    ["class B cut off behind its heading", 18, (bits) => bits.uint(1, 30).pad(168).raw(), { observedAt: T }],
    ["class B with second 0", 18, (bits) => bits.uint(1, 30).pad(167).uint(1, 1).raw(), { observedAt: T - 3500 }],
    ["short class B with second 0", 18, (bits) => bits.uint(1, 30).pad(139).raw(), { utcSecond: 0 }],
    ["type 19 without static data", 19, (bits) => bits.uint(1, 30).pad(168).raw(), { position: { cls: "B" } }],
    ["type 5 of 270 bits", 5, (bits) => bits.uint(1, 30).pad(232).uint(30, 8).pad(270).raw(), { static: { type: 30 } }],
    ["type 5 of 269 bits", 5, (bits) => bits.uint(1, 30).pad(232).uint(30, 8).pad(269).raw(), undefined],
    ["type 24 A without a name", 24, (bits) => bits.uint(1, 30).pad(168).raw(), undefined],
    ["type 24 B without anything", 24, (bits) => bits.uint(1, 30).uint(1, 2).pad(168).raw(), undefined],
    ["type 24 part 2", 24, (bits) => bits.uint(1, 30).uint(2, 2).text("NAME", 20).raw(), undefined],
    [
      "type 19 with static data",
      19,
      (bits) => bits.uint(1, 30).pad(143).text("TERN", 20).uint(36, 8).uint(9, 9).pad(301).raw(),
      { static: { name: "TERN", type: 36, dim: [9, 0, 0, 0] } },
    ],
    [
      "an aid to navigation with a long name",
      21,
      (bits) => bits.uint(1, 30).uint(0, 5).text("ABCDEFGHIJKLMNOPQRST", 20).pad(272).text("UV", 14).raw(),
      { static: { name: "ABCDEFGHIJKLMNOPQRSTUV" } },
    ],
  ])("%s", (_, type, write, expected) => {
    const decoded = aisFromRaw(write(new Bits().uint(type, 6).uint(0, 2)), false, T);
    if (expected) expect(decoded).toMatchObject(expected);
    else expect(decoded).toBeUndefined();
  });
});

describe("sentences", () => {
  // Type 5 has 424 bits, or 71 symbols, long enough to be cut into the two parts used below.
  const raw = encodeAisMessage({ messageType: 5, mmsi: 7, own: false, static: { name: "TERN", type: 36 } })[0];
  if (!raw) throw new Error("a message expected");
  const { payload, fill } = raw;
  const half = [payload.slice(0, 40), payload.slice(40)] as const;
  // The first part ends on a whole symbol and has a fill of 0; the real fill belongs to the last
  // one.
  const part = (number: 1 | 2, channel = "A", id = "3") =>
    lineOf(`AIVDM,2,${number},${id},${channel},${half[number - 1]},${number === 2 ? fill : 0}`);

  test("this boat's own transponder sends VDO", () => {
    expect(decode(lineOf(`AIVDO,1,1,,A,${payload},${fill}`))?.own).toBe(true);
    expect(decode(lineOf(`AIVDM,1,1,,A,${payload},${fill}`))?.own).toBe(false);
    // Also taken: a `$` at the start, small letters, no channel and no checksum.
    expect(decode(`$aivdm,1,1,,,${payload},${fill}`)?.raw).toEqual({ payload, fill, channel: "" });
  });

  // The last column is when the first part arrived, in milliseconds after `T`, or undefined if no
  // message comes of the lines. Parts belong together by channel and message id and may lie up to
  // 10,000 ms apart. A second part without its first is not kept, so in the fifth case the message
  // opens at 1 and is completed by the repeat at 2.
  test.each<[string, readonly (readonly [line: string, atMs: number])[], number | undefined]>([
    [
      "in order",
      [
        [part(1), 0],
        [part(2), 900],
      ],
      0,
    ],
    [
      "at the end of the time-out",
      [
        [part(1), 0],
        [part(2), 10_000],
      ],
      0,
    ],
    [
      "after it",
      [
        [part(1), 0],
        [part(2), 10_001],
      ],
      undefined,
    ],
    [
      "turned round, the second part is lost",
      [
        [part(2), 0],
        [part(1), 1],
      ],
      undefined,
    ],
    [
      "until it comes again",
      [
        [part(2), 0],
        [part(1), 1],
        [part(2), 2],
      ],
      1,
    ],
    [
      "of two channels",
      [
        [part(1, "A"), 0],
        [part(2, "B"), 1],
      ],
      undefined,
    ],
    [
      "of two messages",
      [
        [part(1, "A", "3"), 0],
        [part(2, "A", "4"), 1],
      ],
      undefined,
    ],
  ])("fragments %s", (_, lines, openedAt) => {
    const decoder = new AisNmeaDecoder();
    // What the last line gives decides; earlier ones have merely opened a message or been dropped.
    const last = lines.map(([line, at]) => decoder.accept(line, T + at)).at(-1);
    // A message in parts bears the time of its first part, not of the one that completes it.
    expect(last?.receivedAt).toBe(openedAt === undefined ? undefined : T + openedAt);
    if (last) expect(last).toMatchObject({ static: { name: "TERN", type: 36 }, raw: { payload, fill, channel: "A" } });
  });

  // In order: a fill above 5, no fill, no parts at all, ten parts, part 2 of 1, no payload, two
  // characters outside the payload alphabet, and an unknown kind of sentence.
  test.each([
    `AIVDM,1,1,,A,${payload},6`,
    `AIVDM,1,1,,A,${payload},`,
    `AIVDM,0,1,,A,${payload},2`,
    `AIVDM,10,1,,A,${payload},2`,
    `AIVDM,1,2,,A,${payload},2`,
    `AIVDM,1,1,,A,,2`,
    `AIVDM,1,1,,A,${payload}X,2`,
    `AIVDM,1,1,,A,${payload}x,2`,
    `AIVDX,1,1,,A,${payload},2`,
  ])("dropped: %s", (fields) => {
    // `lineOf` gives a matching checksum, so the fields themselves cause the drop.
    expect(decode(lineOf(fields))).toBeUndefined();
  });

  test("a wrong checksum drops the line", () => {
    expect(decode(`!AIVDM,1,1,,A,${payload},${fill}*00`)).toBeUndefined();
  });
});

// Second 59 is that of the minute before, 4.5 s back. Second 5 lies 1.5 s ahead and is still
// taken, as clocks differ a little. Second 6, 2.5 s ahead, and second 50, 13.5 s back, are too far
// off, so the time of receipt stands, as it does for 60 or no second.
test.each([
  [59, -4500],
  [5, 1500],
  [6, 0],
  [50, 0],
  [60, 0],
  [undefined, 0],
])("second %s of a report received at 3.5 s", (utcSecond, offsetMs) => {
  const message = { messageType: 1, mmsi: 1, own: false, ...(utcSecond === undefined ? {} : { utcSecond }) };
  expect(aisObservationTime(message, T) - T).toBe(offsetMs);
  // A time of observation that the message already has goes before its second.
  expect(aisObservationTime({ ...message, observedAt: 1 }, T)).toBe(1);
});

test("a position report cut off before its coordinates end puts no vessel at 0° N 0° E", () => {
  const position = { lat: 46.83, lon: -29.99, cls: "A", sog: 5, cog: 90, hdg: 90, rot: 0, status: 0 } as const;
  const [whole] = encodeAisMessage({ messageType: 1, mmsi: 230_000_001, own: false, position });
  if (!whole) throw new Error("nothing written");
  // The whole report can be read, so what is expected below comes of the cut alone.
  expect(decode(lineOfRaw(whole))?.position?.lat).toBeCloseTo(46.83);
  // The coordinates end with bit 116: 19 characters hold 114.
  expect(decode(lineOfRaw({ ...whole, payload: whole.payload.slice(0, 19), fill: 0 }))).toBeUndefined();
});
