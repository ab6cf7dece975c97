// Position, motion and quality of the GPS out of their sentences.
import { wrap360 } from "../../geo.ts";
import { KNOT_MPS } from "../../units.ts";
import type {
  Draft,
  GnssQualityReading,
  GpsErrorReading,
  MotionReading,
  NmeaSentence,
  PositionReading,
} from "../reading.ts";
import {
  type Field,
  INVALID,
  type Invalid,
  isBlank,
  isLetter,
  num,
  numWithUnit,
  positionAt,
  strictNum,
} from "./fields.ts";

/** Modes in which a receiver measures: autonomous, differential, precise and both kinds of RTK. */
const MEASURED = /[ADPRF]/i;

/** Receivers from before the mode indicator leave it out. */
function isMeasured(mode: Field): boolean {
  // MEASURED has no anchors, so the length check keeps a longer text such as NA from passing on
  // one good letter.
  return mode === undefined || isBlank(mode) || (mode.length === 1 && MEASURED.test(mode));
}

export function positionFromRmc(sentence: NmeaSentence, time: number): PositionReading | undefined {
  const { fields } = sentence;
  return isLetter(fields[1], "A") && isMeasured(fields[11]) ? positionReading(sentence, time, 2) : undefined;
}

export function positionFromGga(sentence: NmeaSentence, time: number): PositionReading | undefined {
  // A blank quality counts as 0 and so gives no position. A fraction such as 1.5 would pass the
  // range below, but readGga asks qualityFromGga first, which refuses the sentence.
  const quality = num(sentence.fields[5]) ?? 0;
  // From 6 on the position is estimated, typed in or simulated.
  return quality >= 1 && quality <= 5 ? positionReading(sentence, time, 1) : undefined;
}

/** GNS gives one mode letter for each satellite system; one that measures is enough. */
export function positionFromGns(sentence: NmeaSentence, time: number): PositionReading | undefined {
  // One hit anywhere in the field suffices: NNA gives a position, NN none.
  return MEASURED.test(sentence.fields[5] ?? "") ? positionReading(sentence, time, 1) : undefined;
}

export function positionFromGll(sentence: NmeaSentence, time: number): PositionReading | undefined {
  const { fields } = sentence;
  return isLetter(fields[5], "A") && isMeasured(fields[6]) ? positionReading(sentence, time, 0) : undefined;
}

/**
 * `index` is where the latitude stands, so it differs by sentence: 0 in GLL, 1 in GGA and GNS, 2
 * in RMC. No position means undefined, which does not refuse the sentence.
 */
function positionReading(
  { type, talker, fields }: NmeaSentence,
  time: number,
  index: number,
): PositionReading | undefined {
  const position = positionAt(fields, index);
  return position && { source: type, talker, time, lat: position.lat, lon: position.lon };
}

/** Speed over ground in knots and, while the boat makes way, the true course. */
export function motionFrom(
  { type, talker }: NmeaSentence,
  time: number,
  speed: Field,
  course: Field,
): MotionReading | undefined {
  const knots = num(speed);
  if (knots === undefined || knots < 0) return undefined;
  // At 0 knots the course is ignored: RMC with speed 0 and course 90 gives only sogMps 0.
  const cog = knots > 0 ? num(course) : undefined;
  const sogMps = knots * KNOT_MPS;
  // A course outside 0 to 360 costs only the course, not the speed. 360 itself is let in and
  // wrapped to 0.
  return cog !== undefined && cog >= 0 && cog <= 360
    ? { source: type, talker, time, sogMps, cogTrueDeg: wrap360(cog) }
    : { source: type, talker, time, sogMps };
}

export function motionFromVtg(sentence: NmeaSentence, time: number): MotionReading | undefined {
  const { fields } = sentence;
  // Field 8 is the mode, field 4 the speed in knots and field 0 the true course.
  return isMeasured(fields[8]) ? motionFrom(sentence, time, fields[4], fields[0]) : undefined;
}

export function qualityFromGga(sentence: NmeaSentence, time: number): GnssQualityReading | undefined | Invalid {
  const { fields } = sentence;
  const fixType = strictNum(fields[5]);
  // Without a fix type there is still a reading if satellites or an hdop are given. With 04
  // satellites alone it carries just its stamps.
  if (fixType === undefined) return saysNothing(fields) ? undefined : qualityReading(sentence, time, num(fields[7]));
  // INVALID refuses the whole sentence, position included, where undefined would not: 1.5 and 9
  // end here. 6 to 8 pass as quality although positionFromGga gives no position for them.
  if (fixType === INVALID || !Number.isInteger(fixType) || fixType < 0 || fixType > 8) return INVALID;
  return qualityReading(sentence, time, num(fields[7]), fixType);
}

export function qualityFromGns(sentence: NmeaSentence, time: number): GnssQualityReading | undefined {
  const { fields } = sentence;
  // The mode letters never become a fixType. They only show that the receiver said something, so
  // NN with hdop 0.9 still gives a reading.
  if (isBlank(fields[5]) && saysNothing(fields)) return undefined;
  return qualityReading(sentence, time, num(fields[7]));
}

/** Neither how many satellites there are nor how well they stand. */
function saysNothing(fields: readonly string[]): boolean {
  return num(fields[6]) === undefined && num(fields[7]) === undefined;
}

export function qualityFromGsa(sentence: NmeaSentence, time: number): GnssQualityReading | undefined {
  // Mode, fix and twelve satellite slots fill 0 to 13 and one more value 14, so hdop stands at 15.
  const hdop = num(sentence.fields[15]);
  return hdop === undefined ? undefined : qualityReading(sentence, time, hdop);
}

function qualityReading(
  { type, talker }: NmeaSentence,
  time: number,
  hdop: number | undefined,
  fixType?: number,
): GnssQualityReading {
  const reading: Draft<GnssQualityReading> = { source: type, talker, time };
  if (fixType !== undefined) reading.fixType = fixType;
  if (hdop !== undefined) reading.hdop = hdop;
  return reading;
}

export function gpsErrorFromPgrme({ type, talker, fields }: NmeaSentence, time: number): GpsErrorReading | undefined {
  const horizontalErrorM = numWithUnit(fields, 0, "M");
  return horizontalErrorM === undefined ? undefined : { source: type, talker, time, horizontalErrorM };
}

/** GST gives the error along each axis. */
export function gpsErrorFromGst({ type, talker, fields }: NmeaSentence, time: number): GpsErrorReading | undefined {
  // -1 marks a missing error, so the one test below drops missing and negative ones alike. Errors
  // of 3 and 4 give 5.
  const latM = num(fields[5]) ?? -1;
  const lonM = num(fields[6]) ?? -1;
  return latM < 0 || lonM < 0 ? undefined : { source: type, talker, time, horizontalErrorM: Math.hypot(latM, lonM) };
}
