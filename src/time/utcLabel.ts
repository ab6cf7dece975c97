// The UTC time and the position texts that a sentence carries.
import type { ToldUtc } from "./receiverUtc.ts";

const DAY_MS = 86_400_000;
const HALF_DAY_MS = DAY_MS / 2;

/** From the seventh character of a time on. */
const FRACTION = /^.{6}\.\d+$/;

type Fields = readonly string[];

/** The field that holds the UTC time of day. */
const UTC_FIELD: ReadonlyMap<string, number> = new Map([
  ["GLL", 4],
  ["RMC", 0],
  ["GGA", 0],
  ["GNS", 0],
  ["GST", 0],
  ["ZDA", 0],
]);

const RMC_DATE = 8;

/** The first of four fields that hold latitude and longitude, each followed by its letter. */
const POSITION_FIELD: ReadonlyMap<string, number> = new Map([
  ["GLL", 0],
  ["RMC", 2],
  ["GGA", 1],
  ["GNS", 1],
]);

/**
 * The UTC label of a sentence, ms. Its day is the one nearest to the reference time, whatever date it sends: receivers
 * are a day off after a start, and 1024 weeks once the GPS has counted through its weeks.
 */
export function sentenceObservationTime(type: string, fields: Fields, referenceMs: number): number | undefined {
  const field = UTC_FIELD.get(type);
  const timeOfDay = field === undefined ? undefined : timeOfDayMs(fields[field] ?? "");
  if (timeOfDay === undefined) return undefined;
  const label = Math.floor(referenceMs / DAY_MS) * DAY_MS + timeOfDay;
  if (label - referenceMs > HALF_DAY_MS) return label - DAY_MS;
  return referenceMs - label > HALF_DAY_MS ? label + DAY_MS : label;
}

/** What hour it is by the sentence: with its own date where it has one, else on the day nearest to the reference. */
export function sentenceUtc(type: string, fields: Fields, referenceMs: number): ToldUtc | undefined {
  const ms = sentenceObservationTime(type, fields, referenceMs);
  if (ms === undefined) return undefined;
  const day = type === "RMC" ? dayMs(fields[RMC_DATE] ?? "") : undefined;
  return day === undefined ? { ms, dated: false } : { ms: day + (ms % DAY_MS), dated: true };
}

/** ddmmyy */
function dayMs(text: string): number | undefined {
  const [day, month, year] = [0, 2, 4].map((at) => twoDigits(text, at)) as [number, number, number];
  const isDay = text.length === 6 && day >= 1 && day <= 31 && month >= 1 && month <= 12 && year >= 0;
  return isDay ? Date.UTC(2000 + year, month - 1, day) : undefined;
}

/** hhmmss, with or without a fraction. */
function timeOfDayMs(text: string): number | undefined {
  const hours = twoDigits(text, 0);
  const minutes = twoDigits(text, 2);
  const seconds = twoDigits(text, 4);
  if (!(hours <= 23 && minutes <= 59 && seconds <= 59)) return undefined;
  const whole = (hours * 3600 + minutes * 60 + seconds) * 1000;
  if (text.length === 6) return whole;
  return FRACTION.test(text) ? whole + Math.round(Number(text.slice(6)) * 1000) : undefined;
}

function twoDigits(text: string, at: number): number {
  const tens = text.charCodeAt(at) - 48;
  const ones = text.charCodeAt(at + 1) - 48;
  return tens >= 0 && tens <= 9 && ones >= 0 && ones <= 9 ? tens * 10 + ones : Number.NaN;
}

/** The texts of latitude and longitude, or nothing when either is empty. */
export function positionFields(type: string, fields: Fields): readonly [lat: string, lon: string] | undefined {
  const first = POSITION_FIELD.get(type);
  if (first === undefined) return undefined;
  const lat = fields[first];
  const lon = fields[first + 2];
  return lat && lon ? [lat, lon] : undefined;
}

/** Whether any pair of number texts differs by more than the coarser of the two resolves. */
export function differ(a: readonly string[], b: readonly string[]): boolean {
  return a.some((text, i) => numbersDiffer(text, b[i] ?? ""));
}

function numbersDiffer(a: string, b: string): boolean {
  if (a === b) return false;
  const distance = Math.abs(Number(a) - Number(b));
  if (a.trim() === "" || b.trim() === "" || !Number.isFinite(distance)) return false;
  const [decimalsA, decimalsB] = [decimals(a), decimals(b)];
  return distance > (decimalsA === decimalsB ? 0 : 10 ** -Math.min(decimalsA, decimalsB) * 1.0001);
}

function decimals(text: string): number {
  const point = text.indexOf(".");
  return point < 0 ? 0 : text.length - point - 1;
}
