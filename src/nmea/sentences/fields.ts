// Numbers, positions and speeds out of the text fields of a sentence.
import { wrap360 } from "../../geo.ts";
import { KNOT_MPS } from "../../units.ts";

/** A field holds text where the sentence needs a number or nothing: the whole sentence is refused. */
export const INVALID = Symbol("invalid");
export type Invalid = typeof INVALID;

/** Fields are read by index; one that the sentence does not have is undefined. */
export type Field = string | undefined;

const KPH_TO_KT = 0.539956803;

/** Whether a field says nothing. Some instruments pad unknown values with blanks. */
export function isBlank(field: Field): boolean {
  return field === undefined || field === "" || field.trim() === "";
}

/** The field's number, or nothing when it is blank or no finite number. */
export function num(field: Field): number | undefined {
  const value = strictNum(field);
  return value === INVALID ? undefined : value;
}

/** The field's number, nothing when it is blank, or `INVALID`. */
export function strictNum(field: Field): number | undefined | Invalid {
  if (field === undefined || field === "") return undefined;
  const plain = plainDecimal(field);
  if (!Number.isNaN(plain)) return plain;
  const value = Number(field);
  if (value === 0 && isBlank(field)) return undefined;
  return Number.isFinite(value) ? value : INVALID;
}

const POWERS_OF_TEN = Float64Array.from({ length: 16 }, (_, exponent) => 10 ** exponent);

/**
 * The number of up to 15 characters, digits and at most one point behind the first; not a number for any other text.
 * Most fields are such, and this takes a fraction of the time of `Number`. The result is the same to the last bit:
 * both sides of the division are whole numbers that a double holds exactly.
 */
function plainDecimal(text: string): number {
  const { length } = text;
  if (length > 15) return Number.NaN;
  let digits = 0;
  let point = length;
  for (let i = 0; i < length; i++) {
    const digit = text.charCodeAt(i) - 48;
    if (digit >= 0 && digit <= 9) digits = digits * 10 + digit;
    else if (digit === -2 && point === length && i > 0) point = i;
    else return Number.NaN;
  }
  return point === length ? digits : digits / (POWERS_OF_TEN[length - 1 - point] as number);
}

/** Whether the field is that one capital letter, in either case. */
export function isLetter(field: Field, capital: string): boolean {
  return field?.length === 1 && (field.charCodeAt(0) & ~32) === capital.charCodeAt(0);
}

/** The number of a field whose next field is that letter. */
export function numWithUnit(fields: readonly string[], index: number, unit: string): number | undefined {
  return isLetter(fields[index + 1], unit) ? num(fields[index]) : undefined;
}

/** An angle folded into [0, 360); nothing stays nothing. */
export function foldedDeg(degrees: number | undefined): number | undefined {
  return degrees === undefined ? undefined : wrap360(degrees);
}

/** A value with the sign that its direction letter gives; without a letter the value says nothing. */
export function signedByDirection(value: number | undefined, direction: Field, positive: string): number | undefined {
  if (value === undefined || isBlank(direction)) return undefined;
  return isLetter(direction, positive) ? value : -value;
}

/** A speed with its unit letter, in knots. */
export function windSpeedKnots(value: number | undefined, unit: Field): number | undefined {
  if (value === undefined) return undefined;
  if (isLetter(unit, "N")) return value;
  if (isLetter(unit, "M")) return value / KNOT_MPS;
  return isLetter(unit, "K") ? kphToKnots(value) : undefined;
}

/** The speed in a field, in knots, when the next field names that unit. */
export function speedAt(fields: readonly string[], index: number, unit: "N" | "M" | "K"): number | undefined {
  return isLetter(fields[index + 1], unit) ? windSpeedKnots(num(fields[index]), unit) : undefined;
}

export function kphToKnots(kph: number): number {
  return kph * KPH_TO_KT;
}

/** Both forms in which readings carry a speed. */
export function speeds(speedKt: number): { speedKt: number; speedMps: number } {
  return { speedKt, speedMps: speedKt * KNOT_MPS };
}

const LONG_DECIMAL = /^\d+(?:\.\d*)?$/;

/** Degrees out of digits that hold whole degrees times 100 plus minutes. */
export function degreesMinutes(
  text: Field,
  hemisphere: Field,
  positive: string,
  negative: string,
  maximum: number,
): number | undefined {
  if (!text) return undefined;
  const plain = plainDecimal(text);
  const value = Number.isNaN(plain) && LONG_DECIMAL.test(text) ? Number(text) : plain;
  if (Number.isNaN(value)) return undefined;
  const whole = Math.floor(value / 100);
  const minutes = value - whole * 100;
  const degrees = whole + minutes / 60;
  if (minutes >= 60 || degrees > maximum) return undefined;
  if (isLetter(hemisphere, positive)) return degrees;
  return isLetter(hemisphere, negative) ? -degrees : undefined;
}

/** The position whose latitude stands at that index, its letter and the longitude after it. */
export function positionAt(fields: readonly string[], index: number): { lat: number; lon: number } | undefined {
  const lat = degreesMinutes(fields[index], fields[index + 1], "N", "S", 90);
  if (lat === undefined) return undefined;
  const lon = degreesMinutes(fields[index + 2], fields[index + 3], "E", "W", 180);
  return lon === undefined ? undefined : { lat, lon };
}
