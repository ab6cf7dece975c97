// Instrument readings in their compact form, and back.
import { fromUtf8, utf8 } from "../../../bytes.ts";
import type { RelayedKey } from "../../../crew/relayGroups.ts";
import { isRecord, type JsonRecord, recordOf, recordsOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { KNOT_MPS } from "../../../units.ts";
import type { InstrumentsBody } from "./crewItem.ts";
import { E7, MILLI, nameNumber, numberName, relativeTime, scaled, uncertaintyBound, unscaled } from "./fixedPoint.ts";
import type { WireTypes } from "./wireType.ts";

/** A field of a reading, its name on the wire, and how its value changes on the way. */
type Field = readonly [field: string, wire: string, conversion: Conversion];

/**
 * One value's way to the wire and back. Undefined from either side means that the field is left
 * out. Both get the table's types, because the number for a name can differ between tables.
 */
interface Conversion {
  to(value: unknown, types: WireTypes): unknown;
  from(value: unknown, types: WireTypes): unknown;
}

/**
 * Rounds to the nearest step, so a value comes back to within half a step: at a scale of 1000,
 * 4.31 goes as 4310 and returns as 4.31.
 */
const measure = (scale: number): Conversion => ({
  to: (value) => scaled(value, scale),
  from: (value) => unscaled(value, scale),
});

/**
 * The two directions treat the unknown differently. A name that the table lacks throws
 * `WireRange`, which nothing in `instToWire` catches, so the whole item fails; a number without a
 * name only drops its field.
 */
const named = (type: string): Conversion => ({
  to: (value, types) => (typeof value === "string" ? nameNumber(types, type, value) : undefined),
  from: (value, types) => numberName(types, type, value),
});

const milli = measure(MILLI);
/**
 * False is not sent and so cannot be told from absent on the other side.
 */
const onlyTrue = (value: unknown) => (value === true ? true : undefined);
const flag: Conversion = { to: onlyTrue, from: onlyTrue };

/** Sentences are named in capitals everywhere but in a schema table. */
const sentence: Conversion = {
  // `DPT` is looked up as `dpt`. As with the other names, one that the table lacks throws.
  to: (value, types) => (typeof value === "string" ? nameNumber(types, "Sentence", value.toLowerCase()) : undefined),
  from: (value, types) => numberName(types, "Sentence", value)?.toUpperCase(),
};

const text: Conversion = {
  to: (value) => (typeof value === "string" ? utf8(value) : undefined),
  from: (value) => (value instanceof Uint8Array ? fromUtf8(value) : undefined),
};

/** Metres a second, which travel as knots. */
const speed: Conversion = {
  // 0.2 m/s is about 0.3888 knots and goes as 389; it returns as about 0.2001 m/s.
  to: (value) => (isFiniteNumber(value) ? scaled(value / KNOT_MPS, MILLI) : undefined),
  from: (value) => (isFiniteNumber(value) ? (value / MILLI) * KNOT_MPS : undefined),
};

/**
 * Goes with every kind of reading, ahead of its own fields, in both directions.
 */
const ORIGIN: readonly Field[] = [
  ["source", "source", sentence],
  ["talker", "talker", text],
];

/**
 * The same speed in metres a second has no field of its own; `readingFromWire` derives it from the
 * knots.
 */
const KNOTS: Field = ["speedKt", "speedMkt", milli];
const WIND_ANGLE: readonly Field[] = [["angleDeg", "angleMdeg", milli], KNOTS];

/** The fields of each kind of reading, which has the same name on the wire. */
const READINGS: { readonly [Key in RelayedKey]: readonly Field[] } = {
  depth: [
    ["depthBelowTransducerM", "depthMm", milli],
    ["offsetM", "offsetMm", milli],
    ["noBottom", "noBottom", flag],
    ["reference", "reference", named("DepthReference")],
  ],
  heading: [
    ["magneticDeg", "magneticMdeg", milli],
    ["trueDeg", "trueMdeg", milli],
    ["variationDeg", "variationMdeg", milli],
  ],
  apparentWind: WIND_ANGLE,
  trueWindAngle: WIND_ANGLE,
  trueWindDirection: [
    ["directionTrueDeg", "trueMdeg", milli],
    ["directionMagneticDeg", "magneticMdeg", milli],
    KNOTS,
    ["headingReference", "headingReference", named("HeadingReference")],
    ["gpsReference", "gpsReference", named("GpsReference")],
  ],
  stw: [KNOTS],
  waterTemperature: [["celsius", "celsiusM", milli]],
  pressure: [["hpa", "hpaM", milli]],
  attitude: [
    ["heelDeg", "heelMdeg", milli],
    ["trimDeg", "trimMdeg", milli],
  ],
  position: [
    ["lat", "lat", measure(E7)],
    ["lon", "lon", measure(E7)],
    ["hdop", "hdopM", milli],
    ["errorM", "errorMm", milli],
  ],
  motion: [
    ["cogTrueDeg", "cogMdeg", milli],
    ["sogMps", "sogMkt", speed],
  ],
};

/**
 * Goes by the keys of `READINGS`, not by those of the body, so a reading without a row there does
 * not travel. `stamp` must be the `hlc` of the frame that will carry the item, as the times are
 * counted from it.
 */
export function instToWire(body: InstrumentsBody, stamp: number, types: WireTypes): JsonRecord {
  const readings = recordOf(body.readings);
  const wire: Record<string, unknown> = {};
  for (const [key, fields] of Object.entries(READINGS)) {
    wire[key] = readingToWire(readings[key], fields, stamp, types);
  }
  const attitudes = recordsOf(body.attitudeHistory)
    .map((reading) => readingToWire(reading, READINGS.attitude, stamp, types))
    .filter((reading) => reading !== undefined);
  // An empty history is not written at all.
  if (attitudes.length > 0) wire.attitudeHistory = attitudes;
  return wire;
}

/** Nothing for a reading that does not say when it was. */
function readingToWire(
  reading: unknown,
  fields: readonly Field[],
  stamp: number,
  types: WireTypes,
): JsonRecord | undefined {
  if (!isRecord(reading)) return undefined;
  const { observedAt, uncertaintyMs } = reading;
  // Both are needed: a reading with a time but no uncertainty is dropped as well.
  if (!isFiniteNumber(observedAt) || !isFiniteNumber(uncertaintyMs)) return undefined;
  // A reading 249.6 ms before the stamp with an uncertainty of 12 gets `at` -250 and `unc` 13: the
  // 0.4 ms lost in rounding is added to the uncertainty, which is then rounded up.
  const wire: Record<string, unknown> = {
    at: relativeTime(observedAt, stamp),
    unc: uncertaintyBound(uncertaintyMs, observedAt),
  };
  // Wire names share one record with `at` and `unc`, so a field under either name would overwrite
  // it.
  for (const [field, name, { to }] of [...ORIGIN, ...fields]) wire[name] = to(reading[field], types);
  return wire;
}

/** Readings without a `time`: whoever takes them works it out by their age. Those of the history have it. */
export function instFromWire(value: unknown, stamp: number, types: WireTypes): JsonRecord {
  const wire = recordOf(value);
  const readings: Record<string, unknown> = {};
  for (const [key, fields] of Object.entries(READINGS)) {
    const reading = wire[key];
    // What is absent or no record gets no key, rather than a key that holds undefined.
    if (isRecord(reading)) readings[key] = readingFromWire(reading, fields, stamp, types);
  }
  const attitudeHistory = recordsOf(wire.attitudeHistory).map((one) => {
    const reading = readingFromWire(one, READINGS.attitude, stamp, types);
    return { ...reading, time: reading.observedAt };
  });
  return { readings, attitudeHistory };
}

/**
 * Undoes `readingToWire`, given the same stamp: an `at` of -250 becomes the stamp less 250 ms. The
 * uncertainty is passed on as it came, with the rounding error already in it.
 */
function readingFromWire(wire: JsonRecord, fields: readonly Field[], stamp: number, types: WireTypes): JsonRecord {
  const reading: Record<string, unknown> = { observedAt: stamp + Number(wire.at), uncertaintyMs: wire.unc };
  for (const [field, name, { from }] of [...ORIGIN, ...fields]) {
    const value = from(wire[name], types);
    // A value of the wrong type, or a number for which the table has no name, costs only its own
    // field; the rest of the reading is kept.
    if (value !== undefined) reading[field] = value;
  }
  // Only kinds with a `speedKt` get this. 12.3 knots gives about 6.33 m/s, from the rounded knots,
  // so the two speeds agree whatever the sender held.
  if (isFiniteNumber(reading.speedKt)) reading.speedMps = reading.speedKt * KNOT_MPS;
  return reading;
}
