// The UTC time and the position texts that a sentence carries.

const DAY_MS = 86_400_000;
const HALF_DAY_MS = DAY_MS / 2;
/** The GPS counts its weeks modulo 1024: a receiver past its rollover sends a date that lies this far back. */
const ROLLOVER_MS = 1024 * 7 * DAY_MS;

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

/** The first of four fields that hold latitude and longitude, each followed by its letter. */
const POSITION_FIELD: ReadonlyMap<string, number> = new Map([
  ["GLL", 0],
  ["RMC", 2],
  ["GGA", 1],
  ["GNS", 1],
]);

/** The UTC label of a sentence, ms; its day is its own, or the one nearest to the reference time. */
export function sentenceObservationTime(type: string, fields: Fields, referenceMs: number): number | undefined {
  const field = UTC_FIELD.get(type);
  const timeOfDay = field === undefined ? undefined : timeOfDayMs(fields[field] ?? "");
  if (timeOfDay === undefined) return undefined;
  const own = ownDay(type, fields);
  if (own !== undefined) {
    const label = own + timeOfDay;
    return Number.isFinite(label) ? pastRollover(label, referenceMs) : undefined;
  }
  const label = Math.floor(referenceMs / DAY_MS) * DAY_MS + timeOfDay;
  if (label - referenceMs > HALF_DAY_MS) return label - DAY_MS;
  return referenceMs - label > HALF_DAY_MS ? label + DAY_MS : label;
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

/** Midnight of the date that the sentence itself gives. A day or month out of range carries over. */
function ownDay(type: string, fields: Fields): number | undefined {
  if (type === "RMC") {
    const date = fields[8] ?? "";
    const year = twoDigits(date, 4);
    const midnight = Date.UTC(year + (year < 80 ? 2000 : 1900), twoDigits(date, 2) - 1, twoDigits(date, 0));
    return date.length === 6 && Number.isFinite(midnight) ? midnight : undefined;
  }
  const [, day, month, year] = fields;
  return type === "ZDA" && day && month && year ? Date.UTC(Number(year), Number(month) - 1, Number(day)) : undefined;
}

/** Moves a label on that lies whole rollovers before the reference; any other date stays as sent. */
function pastRollover(label: number, referenceMs: number): number {
  const moved = label + Math.max(0, Math.round((referenceMs - label) / ROLLOVER_MS)) * ROLLOVER_MS;
  return Math.abs(referenceMs - moved) <= HALF_DAY_MS ? moved : label;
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
