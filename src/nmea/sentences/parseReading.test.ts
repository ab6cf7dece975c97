/*
 * Sends sentence bodies through splitSentence and parseReading and compares the values that come
 * out with tables. Each body gets a "$" but no checksum, and no source is named, so one row cannot
 * influence the next. The stamps are checked and taken off on the way, which leaves the tables
 * with bare values. An expected null means the sentence is refused, while an empty object means it
 * is accepted but gives no value. The second table uses GLL to probe the limits of a position.
 */
import { expect, test } from "vitest";
import { parseReading } from "./parseReading.ts";
import { splitSentence } from "./splitSentence.ts";

/**
 * Worked out here instead of imported, so that a wrong factor in the units shows up and does not
 * cancel out.
 */
const KNOT_MPS = 1852 / 3600;

/** The values of a sentence without their stamps, or null when it is refused. */
function valuesOf(body: string): unknown {
  const sentence = splitSentence(`$${body}`);
  // A body that cannot even be split is a mistake in the table. Throwing keeps it from passing as
  // null, which stands for a refusal by parseReading.
  if ("reason" in sentence) throw new Error(sentence.reason);
  const reading = parseReading(sentence, 1000);
  if (!reading) return null;
  const { sentence: _, clock: _clock, time, ...values } = reading;
  expect(time).toBe(1000);
  return Object.fromEntries(
    Object.entries(values).map(([key, { source, talker, time: at, ...value }]) => {
      // Talker and type together make up the address: GP and RMC give GPRMC. A proprietary type is
      // already the whole address, so PG and PGRME give PGPGRME. That text is fixed, so a second
      // proprietary type in the table would need its own.
      expect([talker + source, at]).toEqual([sentence.type.startsWith("P") ? "PGPGRME" : body.slice(0, 5), 1000]);
      return [key, value];
    }),
  );
}

const wind = (knots: number, angleDeg?: number) => ({
  ...(angleDeg === undefined ? {} : { angleDeg }),
  speedKt: expect.closeTo(knots, 9),
  speedMps: expect.closeTo(knots * KNOT_MPS, 9),
});
/**
 * The first two or three digits are degrees, the rest minutes: 17.1 / 60 makes 47.285, and 33.9 /
 * 60 makes 8.565, negative for west.
 */
const position = { lat: expect.closeTo(47 + 17.1 / 60, 9), lon: expect.closeTo(-(8 + 33.9 / 60), 9) };
const PLACE = "4717.1,N,00833.9,W";

// Neighbouring rows mostly differ in one field to pin down a rule. With metres blank, 5 fathoms
// give 9.144 m and 10 feet 3.048 m. For HDG, 350 with a deviation of 15 E wraps to 5 magnetic, and
// a variation of 3 W makes that 2 true.
test.each<[string, unknown]>([
  ["SDDBT,32.8,f,10.0,M,,F", { depth: { depthBelowTransducerM: 10, reference: "transducer" } }],
  ["SDDBS,,f,,M,5,F", { depth: { depthBelowTransducerM: expect.closeTo(9.144, 9), reference: "surface" } }],
  ["SDDBK,10,f,,M,,F", { depth: { depthBelowTransducerM: expect.closeTo(3.048, 9), reference: "keel" } }],
  ["SDDBT,,f,,M,,F", { depth: { noBottom: true, reference: "transducer" } }],
  ["SDDBT,,f,0.0,M,,F", null],
  ["SDDBT,x,f,10.0,M,,F", null],
  ["SDDBT,32.8,M,10.0,M,,F", null],
  ["SDDPT,3.2,", { depth: { depthBelowTransducerM: 3.2, reference: "transducer" } }],
  ["SDDPT,,0.5", { depth: { noBottom: true, offsetM: 0.5, reference: "transducer" } }],
  ["SDDPT,  ,0.5", { depth: { noBottom: true, offsetM: 0.5, reference: "transducer" } }],
  ["SDDPT", {}],
  ["SDDPT,-1,", null],
  ["SDDPT,3.2,x", null],
  ["HCHDG,350,15,E,3,W", { heading: { magneticDeg: 5, trueDeg: 2, variationDeg: -3 } }],
  ["HCHDG,350,,,3,", { heading: { magneticDeg: 350 } }],
  // An instrument that pads what it does not know with blanks: not a heading of 0.
  ["HCHDG, ,,,3.5,W", {}],
  ["HCHDG,350, , ,3, ", { heading: { magneticDeg: 350 } }],
  ["HCHDT,360,T", { heading: { trueDeg: 0 } }],
  ["HCHDT,10,M", {}],
  ["HCHDM,10,M", { heading: { magneticDeg: 10 } }],
  ["WIMWV,045.0,R,10.0,M,A", { apparentWind: wind(10 / KNOT_MPS, 45) }],
  ["WIMWV,045.0,t,10.0,K,a", { trueWindAngle: wind(5.39956803, 45) }],
  ["WIMWV,,R,10.0,N,A", { apparentWind: wind(10) }],
  ["WIMWV,045.0,R,10.0,M,V", {}],
  ["WIMWV,045.0,R,,N,A", {}],
  ["WIMWV,045.0,R,10.0,M,X", null],
  ["WIMWV,045.0,R,10.0,M", null],
  ["WIMWD,360,T,,M,10,N,5,M", { trueWindDirection: { directionTrueDeg: 0, ...wind(10) } }],
  ["WIMWD,,T,90,M,,N,5,M", { trueWindDirection: { directionMagneticDeg: 90, ...wind(5 / KNOT_MPS) } }],
  ["WIMWD,,T,,M,10,N,5,M", {}],
  ["WIVWR,030,L,10,N,,M,,K", { apparentWind: wind(10, 330) }],
  ["WIVWR,030,R,,N,,M,10,K", { apparentWind: wind(5.39956803, 30) }],
  ["WIVWR,030,,10,N,,M,,K", { apparentWind: wind(10) }],
  ["WIVWT,030,L,10,N,,M,,K", { trueWindAngle: wind(10, 330) }],
  ["WIVWT,030,R,10,N,,M,,K", { trueWindAngle: wind(10, 30) }],
  ["WIVWT,210,,10,N,,M,,K", { trueWindAngle: wind(10, 210) }],
  ["VWVHW,,T,,M,5.0,N,9,K", { stw: wind(5) }],
  ["VWVHW,,T,,M,,N,10,K", { stw: wind(5.39956803) }],
  ["YXMTW,17.5,C", { waterTemperature: { celsius: 17.5 } }],
  ["YXMTW,17.5,F", {}],
  ["WIMDA,29.92,I,,B", { pressure: { hpa: 29.92 * 33.8639 } }],
  ["WIMDA,29.92,I,1.0,B", { pressure: { hpa: 1000 } }],
  ["WIMDA,,I,0.849,B", {}],
  [
    "IIXDR,A,-3.5,D,HEEL,A,1.2,D,Trim,P,1.013,B,BARO",
    { attitude: { heelDeg: -3.5, trimDeg: 1.2 }, pressure: { hpa: expect.closeTo(1013, 9) } },
  ],
  ["IIXDR,P,5,B,TANK,P,101300,P", { pressure: { hpa: 1013 } }],
  ["IIXDR,A,-3.5,d,HEEL", {}],
  [`GPGGA,1,${PLACE},1,08,0.9`, { gnssQuality: { fixType: 1, hdop: 0.9 }, position }],
  [`GPGGA,1,${PLACE},6,08,0.9`, { gnssQuality: { fixType: 6, hdop: 0.9 } }],
  ["GPGGA,1,,,,,,,", {}],
  ["GPGGA,1,,,,,,04,", { gnssQuality: {} }],
  [`GPGGA,1,${PLACE},1.5,08,0.9`, null],
  [`GPGGA,1,${PLACE},9,08,0.9`, null],
  [`GPRMC,1,A,${PLACE},0,90,010626,,,A`, { position, motion: { sogMps: 0 } }],
  [`GPRMC,1,A,${PLACE},5,360,010626,,`, { position, motion: { sogMps: 5 * KNOT_MPS, cogTrueDeg: 0 } }],
  [`GPRMC,1,A,${PLACE},5,90,010626,,,N`, {}],
  [`GPRMC,1,V,${PLACE},5,90,010626,,,A`, {}],
  ["GPVTG,90,T,,M,5,N,,K,D", { motion: { sogMps: 5 * KNOT_MPS, cogTrueDeg: 90 } }],
  ["GPVTG,90,T,,M,-1,N,,K,D", {}],
  ["GPVTG,90,T,,M,5,N,,K,E", {}],
  [`GPGLL,${PLACE},1,A,R`, { position }],
  [`GPGLL,${PLACE},1,V,A`, {}],
  [`GNGNS,1,${PLACE},NNA,08,0.9`, { gnssQuality: { hdop: 0.9 }, position }],
  [`GNGNS,1,${PLACE},NN,08,0.9`, { gnssQuality: { hdop: 0.9 } }],
  ["GNGNS,1,,,,,,,", {}],
  ["GPGSA,A,3,,,,,,,,,,,,,2.5,1.3,2.1", { gnssQuality: { hdop: 1.3 } }],
  ["PGRME,15.0,M,45.0,M,25.0,M", { gpsError: { horizontalErrorM: 15 } }],
  ["GPGST,1,,,,,3,4,", { gpsError: { horizontalErrorM: 5 } }],
  ["GPGST,1,,,,,-3,4,", {}],
  ["GPZDA,120000.00,01,06,2026,00,00", {}],
])("%s", (body, values) => {
  expect(valuesOf(body)).toEqual(values);
});

// The limits themselves, 90 and 180 degrees, are valid, anything beyond is not. Minutes stop short
// of 60, and signs, blanks and exponents are no digits. Undefined means that the sentence stands
// without a position.
test.each<[string, unknown]>([
  ["9000,N,18000.0,E", { lat: 90, lon: 180 }],
  ["9000.001,N,00833,E", undefined],
  ["0000,N,00000,E", { lat: 0, lon: 0 }],
  ["1060,N,00833,E", undefined],
  ["-1000,N,00833,E", undefined],
  ["1000,X,00833,E", undefined],
  ["1000,N,18000.1,W", undefined],
  [" 1000,N,00833,E", undefined],
  ["1e3,N,00833,E", undefined],
])("position %s", (fields, expected) => {
  // The mode is left out, which counts as measured. A refused sentence would give null, and
  // reading `position` from it throws, so it cannot pass for undefined.
  expect((valuesOf(`GPGLL,${fields},1,A`) as { position?: unknown }).position).toEqual(expected);
});
