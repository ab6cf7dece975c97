// The own boat's Signal K values as instrument readings.
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import { KELVIN_TO_C, MPS_TO_KT } from "../n2k/frame.ts";
import type { InstrumentReading, InstrumentValues, SentenceReading } from "../reading.ts";
import { saidBy } from "../senders.ts";
import { degreesValue, freshTimed, positionValue, stringValue, type TimedTable } from "./values.ts";

/** Method qualities that count as a fix. Without any the position is taken as one. */
const GNSS_FIX = /^(?:GNSS Fix|DGNSS fix|Precise GNSS|RTK fixed integer|RTK float)$/i;

/** Water of more kelvin than this; a smaller number is in degrees Celsius already. */
const CELSIUS_MAX = 150;

/** Every path that a reading is made of. */
export const BOAT_PATHS = {
  headingTrue: "navigation.headingTrue",
  headingMagnetic: "navigation.headingMagnetic",
  belowKeel: "environment.depth.belowKeel",
  belowTransducer: "environment.depth.belowTransducer",
  transducerToKeel: "environment.depth.transducerToKeel",
  belowSurface: "environment.depth.belowSurface",
  apparentWindAngle: "environment.wind.angleApparent",
  apparentWindSpeed: "environment.wind.speedApparent",
  trueWindDirection: "environment.wind.directionTrue",
  trueWindSpeed: "environment.wind.speedTrue",
  position: "navigation.position",
  speedOverGround: "navigation.speedOverGround",
  courseOverGroundTrue: "navigation.courseOverGroundTrue",
  gnssQuality: "navigation.gnss.methodQuality",
  gnssHdop: "navigation.gnss.horizontalDilution",
  waterTemperature: "environment.water.temperature",
} as const;
const P = BOAT_PATHS;

/**
 * Makes the readings of one group from the values held. The paths just stored matter only to the
 * GNSS reader, which must know whether to withdraw a position; the others leave that argument out.
 */
type Reader = (table: TimedTable, now: number, stored: ReadonlySet<string>) => (SentenceReading | null)[];

type Groups = readonly (readonly [paths: readonly string[], read: Reader])[];

/** What each group of paths gives once one of them has a new value, in the order in which the readings are made. */
const SHARED_GROUPS: Groups = [
  [[P.headingTrue, P.headingMagnetic], (table, now) => [headingFromSignalK(table, now)]],
  [[P.apparentWindAngle, P.apparentWindSpeed], (table, now) => [windAngleFromSignalK(table, now)]],
  [[P.trueWindDirection, P.trueWindSpeed], (table, now) => [windDirectionFromSignalK(table, now)]],
  [[P.waterTemperature], (table, now) => [waterTempFromSignalK(table, now)]],
];

/** Of one sounder or GPS receiver. */
const SENSOR_GROUPS: Groups = [
  [
    [P.belowKeel, P.belowTransducer, P.transducerToKeel, P.belowSurface],
    (table, now) => [depthFromSignalK(table, now)],
  ],
  [[P.position, P.speedOverGround, P.courseOverGroundTrue, P.gnssQuality, P.gnssHdop], gnssReadings],
];

/** The paths that each sounder and GPS receiver tells for itself. */
export const OWN_PATHS: ReadonlySet<string> = new Set(SENSOR_GROUPS.flatMap(([paths]) => paths));

/** The readings that the paths just stored change, out of what is fresh now. */
export const boatReadings = (table: TimedTable, stored: ReadonlySet<string>, now: number): SentenceReading[] =>
  readingsOf(SHARED_GROUPS, table, stored, now);

/** The same of one sounder or GPS receiver, by the name of its source. */
export const sensorReadings = (
  table: TimedTable,
  stored: ReadonlySet<string>,
  now: number,
  source: string | undefined,
): SentenceReading[] => readingsOf(SENSOR_GROUPS, table, stored, now).map((made) => saidBy(made, source));

/**
 * Goes through the groups in their order and reads those with at least one path just stored. A
 * group is read as a whole, so a new HDOP also repeats a speed that is still fresh.
 */
function readingsOf(groups: Groups, table: TimedTable, stored: ReadonlySet<string>, now: number): SentenceReading[] {
  const readings: SentenceReading[] = [];
  for (const [paths, read] of groups) {
    if (!paths.some((path) => stored.has(path))) continue;
    // A reader gives null when too little is fresh for a reading, and such gaps are dropped here.
    for (const made of read(table, now, stored)) if (made) readings.push(made);
  }
  return readings;
}

/**
 * True heading wins over magnetic whenever a fresh one is held, even if the magnetic one is newer.
 * The test is on the object and not on its number, so a heading of 0 degrees counts.
 */
export function headingFromSignalK(table: TimedTable, now: number): SentenceReading | null {
  const trueNorth = degreesAt(table, P.headingTrue, now);
  if (trueNorth) {
    return reading("HDT", trueNorth.time, { heading: { trueDeg: trueNorth.value, ...stamp("HDT", trueNorth.time) } });
  }
  const magnetic = degreesAt(table, P.headingMagnetic, now);
  if (!magnetic) return null;
  return reading("HDM", magnetic.time, { heading: { magneticDeg: magnetic.value, ...stamp("HDM", magnetic.time) } });
}

/** The depth that says most about the keel. */
export function depthFromSignalK(table: TimedTable, now: number): SentenceReading | null {
  // A depth below the keel needs no offset and so goes first. Zero or less does not count as a
  // depth and falls through to the next choice, here and below.
  const keel = numberAt(table, P.belowKeel, now);
  if (isPositiveNumber(keel?.value)) return depthReading(keel.time, keel.value, { reference: "keel" });

  // Read here but used in two places: with an offset to the keel now, and without one only after
  // the depth below the surface has been tried.
  const transducer = numberAt(table, P.belowTransducer, now);
  const toKeel = numberAt(table, P.transducerToKeel, now);
  if (toKeel && isPositiveNumber(transducer?.value)) {
    // The reading is only as recent as the older of its two values.
    const time = Math.min(transducer.time, toKeel.time);
    // The distance is taken without its sign and made negative, so 1.5 and -1.5 both give an
    // offset of -1.5.
    return depthReading(time, transducer.value, { reference: "transducer", offsetM: -Math.abs(toKeel.value) });
  }

  // The server has added to it how deep the transducer lies: without that she seems to have less water than she has.
  const surface = numberAt(table, P.belowSurface, now);
  if (isPositiveNumber(surface?.value)) return depthReading(surface.time, surface.value, { reference: "surface" });
  if (!isPositiveNumber(transducer?.value)) return null;
  return depthReading(transducer.time, transducer.value, { reference: "transducer" });
}

/**
 * The depth always goes into depthBelowTransducerM, whatever it was measured from. Only the
 * reference says whether it is meant from keel, transducer or surface, so the two must be passed
 * on together.
 */
function depthReading(
  time: number,
  depthBelowTransducerM: number,
  from: Pick<InstrumentValues["depth"], "reference" | "offsetM">,
): SentenceReading {
  return reading("DPT", time, { depth: { depthBelowTransducerM, ...from, ...stamp("DPT", time) } });
}

export function windAngleFromSignalK(table: TimedTable, now: number): SentenceReading | null {
  const speed = numberAt(table, P.apparentWindSpeed, now);
  // Apparent wind needs a speed. The angle may be missing, and the reading then has no angleDeg at
  // all.
  if (!speed) return null;
  const angle = degreesAt(table, P.apparentWindAngle, now);
  // With both values the older stamp counts; without an angle the speed's own stamp is compared
  // with itself.
  const time = Math.min(speed.time, angle?.time ?? speed.time);
  const angleDeg = angle && { angleDeg: angle.value };
  return reading("MWV", time, {
    apparentWind: { speedMps: speed.value, speedKt: speed.value * MPS_TO_KT, ...angleDeg, ...stamp("MWV", time) },
  });
}

export function windDirectionFromSignalK(table: TimedTable, now: number): SentenceReading | null {
  const speed = numberAt(table, P.trueWindSpeed, now);
  const direction = degreesAt(table, P.trueWindDirection, now);
  // Unlike apparent wind, this reading is made only when speed and direction are both fresh.
  if (!speed || !direction) return null;
  const time = Math.min(speed.time, direction.time);
  const trueWindDirection = {
    directionTrueDeg: direction.value,
    speedMps: speed.value,
    speedKt: speed.value * MPS_TO_KT,
    ...stamp("MWD", time),
  };
  return reading("MWD", time, { trueWindDirection });
}

export function waterTempFromSignalK(table: TimedTable, now: number): SentenceReading | null {
  const water = numberAt(table, P.waterTemperature, now);
  if (!water) return null;
  // Adding is right because KELVIN_TO_C is negative: 288.15 becomes 15. A value of exactly 150 or
  // less is passed on as it is.
  const celsius = water.value > CELSIUS_MAX ? water.value + KELVIN_TO_C : water.value;
  return reading("MTW", water.time, { waterTemperature: { celsius, ...stamp("MTW", water.time) } });
}

/** Position, then speed and course. While the receiver says that it has no fix, a position without a value withdraws it. */
export function gnssReadings(table: TimedTable, now: number, stored: ReadonlySet<string>): SentenceReading[] {
  // Once the quality is no longer fresh it has no say, and a fresh position counts as a fix again.
  const quality = stringValue(freshTimed(table, P.gnssQuality, now)?.value);
  if (quality && !GNSS_FIX.test(quality)) {
    // The empty GLL is stamped with the present, since no held value gives its time. Returning
    // here also holds back speed and course while there is no fix, and a new speed alone gives
    // nothing.
    return stored.has(P.position) || stored.has(P.gnssQuality) ? [reading("GLL", now, {})] : [];
  }

  const readings: SentenceReading[] = [];
  const held = freshTimed(table, P.position, now);
  const position = positionValue(held?.value);
  if (held && position) {
    // The HDOP travels with the position and is never told without one. It keeps its own time and
    // is marked as GGA, though the reading around it is a GLL.
    const hdop = numberAt(table, P.gnssHdop, now);
    readings.push(
      reading("GLL", held.time, {
        position: { lat: position.lat, lon: position.lon, ...stamp("GLL", held.time) },
        ...(isPositiveNumber(hdop?.value) && { gnssQuality: { hdop: hdop.value, ...stamp("GGA", hdop.time) } }),
      }),
    );
  }

  const speed = numberAt(table, P.speedOverGround, now);
  // A negative speed is dropped, and its course with it. Zero is kept, for it tells that the boat
  // is at rest.
  if (speed && speed.value >= 0) {
    // At rest a course has no meaning, so one that is told is left out. When there is one, the
    // reading still takes its time from the speed.
    const course = speed.value > 0 ? degreesAt(table, P.courseOverGroundTrue, now) : undefined;
    const motion = { sogMps: speed.value, ...(course && { cogTrueDeg: course.value }), ...stamp("VTG", speed.time) };
    readings.push(reading("VTG", speed.time, { motion }));
  }
  return readings;
}

interface TimedNumber {
  readonly value: number;
  readonly time: number;
}

/**
 * Gives undefined both when nothing fresh is held and when the value is no finite number, so
 * callers need a single check.
 */
function numberAt(table: TimedTable, path: string, now: number): TimedNumber | undefined {
  const held = freshTimed(table, path, now);
  return held && isFiniteNumber(held.value) ? { value: held.value, time: held.time } : undefined;
}

/**
 * The same for an angle, converted from radians to degrees. The comparison is with null because 0
 * degrees is a valid result.
 */
function degreesAt(table: TimedTable, path: string, now: number): TimedNumber | undefined {
  const held = freshTimed(table, path, now);
  const value = degreesValue(held?.value);
  return held && value !== null ? { value, time: held.time } : undefined;
}

/**
 * The source here is the type of sentence that the value stands in for, such as "HDT", and not the
 * name of the instrument in Signal K.
 */
function stamp(source: string, time: number): InstrumentReading {
  return { source, talker: "SK", time };
}

/**
 * Dresses values up as a sentence, so that they can be applied like those of NMEA 0183. No text
 * was received: raw is only a label and the list of fields stays empty.
 */
function reading(type: string, time: number, values: Partial<InstrumentValues>): SentenceReading {
  return { sentence: { raw: `SIGNALK:${type}`, talker: "SK", type, fields: [] }, time, ...values };
}
