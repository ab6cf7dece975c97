// Apparent and true wind out of their sentences.
import type { Draft, NmeaSentence, WindAngleReading, WindDirectionReading } from "../reading.ts";
import {
  foldedDeg,
  INVALID,
  type Invalid,
  isBlank,
  isLetter,
  num,
  numWithUnit,
  speedAt,
  speeds,
  windSpeedKnots,
} from "./fields.ts";

/** Field 1 says whether the wind is apparent ("R") or true ("T"); the status letter must be there. */
export function windFromMwv(sentence: NmeaSentence, time: number): WindAngleReading | undefined | Invalid {
  const { fields } = sentence;
  if (isLetter(fields[4], "V")) return undefined;
  if (!isLetter(fields[4], "A")) return INVALID;
  return windAngleReading(sentence, time, num(fields[0]), windSpeedKnots(num(fields[2]), fields[3]));
}

/**
 * VWR (apparent) and VWT (true) give the angle from the bow to one side.
 * Some instruments leave the side of VWT out and count all the way round.
 */
export function windFromVwrVwt(sentence: NmeaSentence, time: number): WindAngleReading | undefined {
  const { type, fields } = sentence;
  const angle = num(fields[0]);
  const speedKt = speedAt(fields, 2, "N") ?? speedAt(fields, 4, "M") ?? speedAt(fields, 6, "K");
  if (angle !== undefined && isLetter(fields[1], "L")) return windAngleReading(sentence, time, 360 - angle, speedKt);
  const sideKnown = isLetter(fields[1], "R") || (type === "VWT" && isBlank(fields[1]));
  return windAngleReading(sentence, time, sideKnown ? angle : undefined, speedKt);
}

function windAngleReading(
  { type, talker }: NmeaSentence,
  time: number,
  angle: number | undefined,
  speedKt: number | undefined,
): WindAngleReading | undefined {
  if (speedKt === undefined) return undefined;
  const angleDeg = foldedDeg(angle);
  return angleDeg === undefined
    ? { source: type, talker, time, ...speeds(speedKt) }
    : { source: type, talker, time, angleDeg, ...speeds(speedKt) };
}

export function windFromMwd({ type, talker, fields }: NmeaSentence, time: number): WindDirectionReading | undefined {
  const directionTrueDeg = foldedDeg(numWithUnit(fields, 0, "T"));
  const directionMagneticDeg = foldedDeg(numWithUnit(fields, 2, "M"));
  const speedKt = speedAt(fields, 4, "N") ?? speedAt(fields, 6, "M");
  if (speedKt === undefined || (directionTrueDeg === undefined && directionMagneticDeg === undefined)) return undefined;
  const reading: Draft<WindDirectionReading> = { source: type, talker, time, ...speeds(speedKt) };
  if (directionTrueDeg !== undefined) reading.directionTrueDeg = directionTrueDeg;
  if (directionMagneticDeg !== undefined) reading.directionMagneticDeg = directionMagneticDeg;
  return reading;
}
