// Depth, heading, water speed and temperature, air pressure and attitude out of their sentences.

import { wrap360 } from "../../geo.ts";
import { M_PER_FT } from "../../units.ts";
import type {
  AttitudeReading,
  DepthReading,
  Draft,
  HeadingReading,
  NmeaSentence,
  PressureReading,
  WaterSpeedReading,
  WaterTemperatureReading,
} from "../reading.ts";
import {
  INVALID,
  type Invalid,
  isLetter,
  kphToKnots,
  num,
  numWithUnit,
  signedByDirection,
  speeds,
  strictNum,
} from "./fields.ts";

const M_PER_FATHOM = 1.8288;
const HPA_PER_BAR = 1000;
const HPA_PER_PASCAL = 1 / 100;
const HPA_PER_INCH_OF_MERCURY = 33.8639;

/** DBT, DBS and DBK give one depth in feet, metres and fathoms. */
export function depthFromDepthTriplet(
  { type, talker, fields }: NmeaSentence,
  time: number,
  reference: "transducer" | "surface" | "keel",
): DepthReading | Invalid {
  // All three sentences share this path and the metres go on as told, unconverted: only
  // `reference` says from where they were measured.
  const metres = depthMetresFromTriplet(fields);
  if (metres === INVALID) return INVALID;
  // Three blank numbers are still news, namely that no bottom was found, so they make a reading
  // and not a refusal.
  if (metres === undefined) return { source: type, talker, time, reference, noBottom: true };
  return metres > 0 ? { source: type, talker, time, depthBelowTransducerM: metres, reference } : INVALID;
}

/**
 * All three numbers are read before one is chosen, so a single bad one refuses the sentence even
 * where the metres are good. Metres win because they need no conversion, then feet, then fathoms:
 * "32.8,f,10.0,M,5.4,F" gives 10.0.
 */
function depthMetresFromTriplet(fields: readonly string[]): number | undefined | Invalid {
  const feet = depthTripletNumber(fields, 0, "F", M_PER_FT);
  const metres = depthTripletNumber(fields, 2, "M", 1);
  const fathoms = depthTripletNumber(fields, 4, "F", M_PER_FATHOM);
  return feet === INVALID || metres === INVALID || fathoms === INVALID ? INVALID : (metres ?? feet ?? fathoms);
}

function depthTripletNumber(
  fields: readonly string[],
  index: number,
  unit: string,
  scale: number,
): number | undefined | Invalid {
  const value = strictNum(fields[index]);
  // A blank number returns before its unit is looked at, so a group left wholly empty does no
  // harm.
  if (value === undefined || value === INVALID) return value;
  // A number behind which another letter stands, or none, may be in any unit. With the right one
  // 5.4 fathoms become 5.4 * 1.8288 = 9.87552 m.
  return isLetter(fields[index + 1], unit) ? value * scale : INVALID;
}

/**
 * Tells three cases apart: no field at all is no reading, a blank depth is a reading without
 * bottom, and text in either field or a depth of zero or less is refused.
 */
export function depthFromDpt({ type, talker, fields }: NmeaSentence, time: number): DepthReading | undefined | Invalid {
  const depth = strictNum(fields[0]);
  const offset = strictNum(fields[1]);
  if (depth === INVALID || offset === INVALID) return INVALID;
  if (fields[0] === undefined) return undefined;
  if (depth !== undefined && depth <= 0) return INVALID;
  const reading: Draft<DepthReading> = { source: type, talker, time, reference: "transducer" };
  if (depth === undefined) reading.noBottom = true;
  else reading.depthBelowTransducerM = depth;
  // The offset keeps its sign and stands beside the depth without being added, so "10.0,0.5" gives
  // a depth of 10.0 and an offset of 0.5. An offset of zero is kept too, while a blank one leaves
  // the field out.
  if (offset !== undefined) reading.offsetM = offset;
  return reading;
}

/** HDG gives the raw compass: the deviation makes it magnetic, the variation true. */
export function headingFromHdg({ type, talker, fields }: NmeaSentence, time: number): HeadingReading | undefined {
  const sensor = num(fields[0]);
  if (sensor === undefined) return undefined;
  // A missing deviation counts as zero, so the heading is still given as magnetic. From 80.1 with
  // 1.0 E comes 81.1.
  const magneticDeg = wrap360(sensor + (signedByDirection(num(fields[1]), fields[2], "E") ?? 0));
  const variationDeg = signedByDirection(num(fields[3]), fields[4], "E");
  // Without a variation there is no true heading, and none is made up by taking zero. With 3.2 W,
  // 81.1 magnetic becomes 77.9 true, and the variation is held as -3.2.
  if (variationDeg === undefined) return { source: type, talker, time, magneticDeg };
  return { source: type, talker, time, magneticDeg, trueDeg: wrap360(magneticDeg + variationDeg), variationDeg };
}

export function headingFromHdt({ type, talker, fields }: NmeaSentence, time: number): HeadingReading | undefined {
  // The letter is required: without the "T" the number could be a magnetic heading.
  const heading = numWithUnit(fields, 0, "T");
  return heading === undefined ? undefined : { source: type, talker, time, trueDeg: wrap360(heading) };
}

export function headingFromHdm({ type, talker, fields }: NmeaSentence, time: number): HeadingReading | undefined {
  const heading = numWithUnit(fields, 0, "M");
  return heading === undefined ? undefined : { source: type, talker, time, magneticDeg: wrap360(heading) };
}

export function stwFromVhw({ type, talker, fields }: NmeaSentence, time: number): WaterSpeedReading | undefined {
  const kph = num(fields[6]);
  // Here the place of a field alone tells its unit. Knots are taken first, and km/h are converted
  // only where the knots are blank or no number: 10 km/h give about 5.4 knots.
  const knots = num(fields[4]) ?? (kph === undefined ? undefined : kphToKnots(kph));
  return knots === undefined ? undefined : { source: type, talker, time, ...speeds(knots) };
}

export function waterTemperatureFromMtw(
  { type, talker, fields }: NmeaSentence,
  time: number,
): WaterTemperatureReading | undefined {
  const celsius = numWithUnit(fields, 0, "C");
  return celsius === undefined ? undefined : { source: type, talker, time, celsius };
}

export function pressureFromMda(sentence: NmeaSentence, time: number): PressureReading | undefined {
  const bars = numWithUnit(sentence.fields, 2, "B");
  // Once bars can be read they decide alone: if they lie out of range the answer is nothing, and
  // the inches are not tried.
  if (bars !== undefined) return pressureReading(sentence, time, bars * HPA_PER_BAR);
  const inches = numWithUnit(sentence.fields, 0, "I");
  // 29.92 inches give about 1013.2 hPa.
  return inches === undefined ? undefined : pressureReading(sentence, time, inches * HPA_PER_INCH_OF_MERCURY);
}

/** The first believable air pressure among the groups of type, value, unit and name. */
export function pressureFromXdr(sentence: NmeaSentence, time: number): PressureReading | undefined {
  const { fields } = sentence;
  // Groups are four fields long, but the last one may lack its name, which isn't needed here.
  for (let i = 0; i + 2 < fields.length; i += 4) {
    if (!isLetter(fields[i], "P")) continue;
    const bars = numWithUnit(fields, i + 1, "B");
    const pascals = numWithUnit(fields, i + 1, "P");
    // With neither unit this comes to 0 hPa, which the range check below refuses, so the search
    // goes on to the next group. 1.013 bar and 101300 Pa both give 1013.
    const hpa = bars === undefined ? (pascals ?? 0) * HPA_PER_PASCAL : bars * HPA_PER_BAR;
    const reading = pressureReading(sentence, time, hpa);
    if (reading) return reading;
  }
  return undefined;
}

/**
 * The one gate for pressures from MDA and XDR alike. Both ends of the range count as believable,
 * and a value outside it yields nothing instead of an error, so that a caller can look further.
 */
function pressureReading({ type, talker }: NmeaSentence, time: number, hpa: number): PressureReading | undefined {
  return hpa >= 850 && hpa <= 1100 ? { source: type, talker, time, hpa } : undefined;
}

/** Heel and trim stand in groups of their own; a later group of the same name holds. */
export function attitudeFromXdr({ type, talker, fields }: NmeaSentence, time: number): AttitudeReading | undefined {
  const reading: Draft<AttitudeReading> = { source: type, talker, time };
  // Unlike the pressure, an angle is useless without its name, so a group cut off before it is
  // left out.
  for (let i = 0; i + 3 < fields.length; i += 4) {
    // A lower-case "d" is another unit.
    const degrees = fields[i + 2] === "D" ? num(fields[i + 1]) : undefined;
    // A group without a number in degrees gets no name, so a later blank one can't wipe out an
    // angle that was already found.
    const name = degrees === undefined ? "" : fields[i + 3]?.toUpperCase();
    if (degrees !== undefined && name === "HEEL") reading.heelDeg = degrees;
    if (degrees !== undefined && name === "TRIM") reading.trimDeg = degrees;
  }
  // One of the two angles is enough, and the other then stays undefined.
  return reading.heelDeg === undefined && reading.trimDeg === undefined ? undefined : reading;
}
