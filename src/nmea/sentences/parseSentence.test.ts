/*
 * Checks parseNmeaSentence from the raw line to the reading: first framing, tag blocks and
 * checksums, then the values against two independent packages. nmea-simple serves both as a writer
 * whose lines are read here and as a second reader, and the Signal K parser covers further
 * sentences. Which source has sent checksums is remembered between calls. The tests that depend on
 * it therefore use source names of their own, and the order of their lines matters.
 */
import SignalKParser from "@signalk/nmea0183-signalk";
import { encodeNmeaPacket, type Packet, parseNmeaSentence as parseElsewhere } from "nmea-simple";
import { describe, expect, test } from "vitest";
import type { SentenceReading } from "../reading.ts";
import { nmeaChecksum, verifyNmeaChecksum } from "./checksum.ts";
import { parseNmeaSentence } from "./parseSentence.ts";

const T = Date.UTC(2026, 5, 1, 12);

/**
 * Puts the outcome into one text: the reason of a refusal, or the parts joined by bars. An empty
 * last field stays visible that way: "$gpzda," gives "GP|ZDA|", without the comma it is "GP|ZDA".
 */
function parse(line: string, source?: string) {
  const result = parseNmeaSentence(line, T, source === undefined ? {} : { source });
  if (!result.ok) return result.error.reason;
  const { talker, type, fields } = result.reading.sentence;
  return [talker, type, ...fields].join("|");
}

/**
 * Padding matters, since a single character after the star is refused as malformed. The digits
 * come out in lower case; one row below turns them into upper case.
 */
function signed(body: string): string {
  return `$${body}*${nmeaChecksum(body).toString(16).padStart(2, "0")}`;
}

describe("one line", () => {
  // The address needs at least five characters, so GPGG is malformed, while a longer one keeps its
  // first two and last three: GPRMCX becomes GP and MCX. A tag block that is not closed leaves a
  // line that does not start with "$" or "!". Text behind the two checksum characters is ignored.
  test.each([
    ["  $GPZDA,a,,B  ", "GP|ZDA|a||B"],
    ["$gpzda,", "GP|ZDA|"],
    ["$GPZDA", "GP|ZDA"],
    ["\\g:1-2-73,n:1*4A\\ \\s:r3*05\\ $GPZDA,1", "GP|ZDA|1"],
    ["\\s:r3$GPZDA,1", "malformed"],
    ["GPZDA,1", "malformed"],
    ["", "malformed"],
    ["$PGRMZ,1", "PG|PGRMZ|1"],
    ["!AIVDX,1", "AI|VDX|1"],
    ["$GPGG,1", "malformed"],
    ["$GPRMCX,1", "GP|MCX|1"],
    [signed("GPZDA,1,"), "GP|ZDA|1|"],
    [`${signed("GPZDA,1")} and more, after it`, "GP|ZDA|1"],
    [signed("GPZDA,1").toUpperCase(), "GP|ZDA|1"],
    ["$GPZDA,1*", "malformed"],
    ["$GPZDA,1*4", "malformed"],
    ["$GPZDA,1*ZZ", "malformed"],
    ["$GPZDA,1*00", "checksum"],
    // The two characters are read up to the first that is no digit: here the checksum is 4.
    ["$AAAAAE*4Z", "AA|AAE"],
    ["$AAAAAE*+4", "AA|AAE"],
    ["$AAAAAE*4", "malformed"],
  ])("%j", (line, expected) => {
    expect(parse(line)).toBe(expected);
  });
});

test("a source that ever sent a checksum must always send one", () => {
  // A wrong checksum is refused before it is noted, so it does not yet oblige the source, and the
  // bare lines that follow are taken.
  expect(parse("$GPZDA,1*00", "late")).toBe("checksum");
  expect(parse("$GPZDA,1", "late")).toBe("GP|ZDA|1");
  expect(parse("$GPZDA,1", "late")).toBe("GP|ZDA|1");
  // From this valid checksum on, the same source is refused without one. Another source, or none,
  // is not affected.
  expect(parse(signed("GPZDA,1"), "late")).toBe("GP|ZDA|1");
  expect(parse("$GPZDA,1", "late")).toBe("checksum");
  expect(parse("$GPZDA,1", "another")).toBe("GP|ZDA|1");
  expect(parse("$GPZDA,1")).toBe("GP|ZDA|1");
});

test("until another instrument speaks in its place, which sends none", () => {
  expect(parse(signed("GPZDA,1"), "replaced")).toBe("GP|ZDA|1");
  const lines = Array.from({ length: 12 }, () => parse("$GPZDA,1", "replaced"));
  // Finds the last refusal: index 9 means that the tenth bare line is still refused and the
  // eleventh and twelfth are taken.
  expect(lines.map((line) => line !== "checksum").lastIndexOf(false)).toBe(9);
});

test("a refusal names the line without white space and tag blocks", () => {
  // The line splits well and fails only at the depth "x", so this covers the refusal that
  // parseNmeaSentence builds itself when parseReading returns nothing.
  const error = { raw: "$SDDPT,x", reason: "malformed" };
  expect(parseNmeaSentence(" \\s:1\\ $SDDPT,x ", T)).toEqual({ ok: false, error });
});

test("gateway lines are checked strictly", () => {
  expect(verifyNmeaChecksum(` ${signed("PCDIN,01F119,00")} `)).toEqual(["PCDIN", "01F119", "00"]);
  // No checksum, a tag block in front, the wrong first character and a wrong checksum. The
  // checksum leaves out the first character, so the line changed to "!" still has a right one and
  // fails for its start alone.
  for (const line of ["$PCDIN,1", `\\s:1\\${signed("PCDIN,1")}`, signed("PCDIN,1").replace("$", "!"), "$PCDIN,1*00"]) {
    expect(verifyNmeaChecksum(line)).toBeUndefined();
  }
});

describe("an independent package", () => {
  const time = new Date(T);
  const at = { latitude: -33.8567844, longitude: 151.2152967 };
  const place = { lat: expect.closeTo(at.latitude, 6), lon: expect.closeTo(at.longitude, 6) };

  // Each packet is written by the other package and read here. Values are compared loosely where
  // the written text rounds them, such as the depth to one decimal.
  test.each<[Partial<Packet>, object]>([
    [{ sentenceId: "DBT", depthMeters: 12.3 }, { depth: { depthBelowTransducerM: expect.closeTo(12.3, 1) } }],
    [
      { sentenceId: "GGA", time, ...at, fixType: "rtk", satellitesInView: 9, horizontalDilution: 1.2 },
      { position: place, gnssQuality: { fixType: 4, hdop: 1.2 } },
    ],
    [{ sentenceId: "GLL", time, ...at, status: "valid", faaMode: "A" }, { position: place }],
    [{ sentenceId: "GNS", time, ...at, modeIndicator: "AN", horizontalDilution: 0.8 }, { position: place }],
    [{ sentenceId: "HDM", heading: 271.5 }, { heading: { magneticDeg: 271.5 } }],
    [{ sentenceId: "HDT", heading: 12 }, { heading: { trueDeg: 12 } }],
    [
      { sentenceId: "MWV", windAngle: 320, reference: "relative", speed: 14.25, units: "N", status: "valid" },
      { apparentWind: { angleDeg: 320, speedKt: 14.25 } },
    ],
    [
      { sentenceId: "VTG", trackTrue: 211.5, speedKnots: 6.25 },
      { motion: { cogTrueDeg: 211.5, sogMps: expect.closeTo((6.25 * 1852) / 3600, 9) } },
    ],
  ])("writes what we read: $sentenceId", (packet, values) => {
    const line = encodeNmeaPacket(packet as Packet, "GP");
    expect(parseNmeaSentence(line, T)).toMatchObject({ ok: true, reading: values });
  });

  test("reads lines as we do", () => {
    const lines = [
      "GPRMC,112311.00,A,4732.3301,N,00253.4901,W,12.1,43.44,140926,3.1,W,A",
      "GPGGA,112311.00,4732.3301,N,00253.4901,W,2,11,0.8,3.2,M,46.9,M,,",
      "GPGLL,3732.3301,S,17953.4901,E,112311.00,A,D",
      "GPVTG,43.4,T,46.5,M,12.1,N,22.4,K,A",
      "HCHDG,98.3,0.0,E,12.6,W",
      "WIMWV,214.8,T,10.1,K,A",
      "VWVHW,,T,45.1,M,6.2,N,11.5,K",
      "GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1",
      "GPGST,112311.00,1.8,,,,1.7,1.3,2.2",
    ].map(signed);
    for (const line of lines) {
      const result = parseNmeaSentence(line, T);
      if (!result.ok) throw new Error(line);
      const { position, motion, heading, trueWindAngle, stw, gnssQuality, gpsError } = result.reading;
      const theirs = parseElsewhere(line) as unknown as { [name: string]: number };
      // Ours on the left, converted to the unit of theirs: metres a second to knots, and knots to
      // km/h because the MWV line is in K. GST is compared by squares, as they keep the two axes
      // apart: 1.7² + 1.3² = 4.58.
      const pairs: [number | undefined, number | undefined][] = [
        [position?.lat, theirs.latitude],
        [position?.lon, theirs.longitude],
        [motion && (motion.sogMps * 3600) / 1852, theirs.speedKnots],
        [motion?.cogTrueDeg, theirs.trackTrue],
        [heading?.magneticDeg, theirs.heading],
        [trueWindAngle?.angleDeg, theirs.windAngle],
        [trueWindAngle && trueWindAngle.speedKt * 1.852, theirs.speed],
        [stw?.speedKt, theirs.speedKnots],
        [gnssQuality?.hdop, theirs.horizontalDilution ?? theirs.HDOP],
        [
          gpsError && gpsError.horizontalErrorM ** 2,
          (theirs.latitudeError ?? 0) ** 2 + (theirs.longitudeError ?? 0) ** 2,
        ],
      ];
      const given = pairs.filter(([ours]) => ours !== undefined);
      // Pairs we have no value for were dropped above; without this check a line that gave nothing
      // at all would pass.
      expect(given.length, line).toBeGreaterThan(0);
      for (const [ours, other] of given) expect(ours, line).toBeCloseTo(other as number, 5);
    }
  });

  // A missing angle becomes NaN, which is close to no number, so the row fails where a default of
  // 0 might slip through.
  const rad = (degrees = Number.NaN) => (degrees * Math.PI) / 180;
  const depth = ({ depth }: SentenceReading) => depth?.depthBelowTransducerM;

  // The last column turns our value into the unit of the other package: radians, kelvin and
  // pascal. Wind from 30 on the left is 330 here and -30 degrees there, hence the 360 taken off.
  // 1.013 bar is 1013 hPa and so 101300 Pa. The sign of the DPT offset decides which of two paths
  // holds it.
  test.each<[string, string, (reading: SentenceReading) => number | undefined]>([
    ["SDDBS,17.1,f,5.2,M,2.8,F", "depth.belowSurface", depth],
    ["SDDBK,10.5,f,3.2,M,1.7,F", "depth.belowKeel", depth],
    ["SDDPT,3.2,-0.5", "depth.belowTransducer", depth],
    ["SDDPT,3.2,-0.5", "depth.transducerToKeel", (read) => -(read.depth?.offsetM ?? Number.NaN)],
    ["SDDPT,3.2,0.4", "depth.surfaceToTransducer", (read) => read.depth?.offsetM],
    [
      "WIMWD,200.8,T,203.9,M,10.1,N,5.2,M",
      "wind.directionTrue",
      (read) => rad(read.trueWindDirection?.directionTrueDeg),
    ],
    ["WIMWD,200.8,T,203.9,M,10.1,N,5.2,M", "wind.speedTrue", (read) => read.trueWindDirection?.speedMps],
    ["WIVWR,30,L,10.1,N,5.2,M,18.7,K", "wind.angleApparent", (read) => rad((read.apparentWind?.angleDeg ?? 0) - 360)],
    ["WIVWR,30,L,10.1,N,5.2,M,18.7,K", "wind.speedApparent", (read) => read.apparentWind?.speedMps],
    ["WIVWT,30,L,10.1,N,5.2,M,18.7,K", "wind.angleTrueWater", (read) => rad((read.trueWindAngle?.angleDeg ?? 0) - 360)],
    ["WIVWT,30,R,10.1,N,5.2,M,18.7,K", "wind.speedTrue", (read) => read.trueWindAngle?.speedMps],
    ["YXMTW,17.5,C", "water.temperature", (read) => (read.waterTemperature?.celsius ?? Number.NaN) + 273.15],
    ["WIMDA,,I,1.013,B,17.5,C,,,,,,,,,,,,,,", "outside.pressure", (read) => (read.pressure?.hpa ?? Number.NaN) * 100],
  ])("of another maker reads %s as we do: %s", (body, path, ours) => {
    const result = parseNmeaSentence(signed(body), T);
    if (!result.ok) throw new Error(result.error.reason);
    const values = new SignalKParser().parse(signed(body))?.updates[0]?.values ?? [];
    const theirs = values.find((value) => value.path === `environment.${path}`)?.value;
    // One turns knots into metres a second, the other reads them.
    expect(ours(result.reading)).toBeCloseTo(Number(theirs), 2);
    // Number(null) is 0, so an empty value from the other package could otherwise agree with a 0
    // of ours.
    expect(Number(theirs)).not.toBe(0);
  });
});
