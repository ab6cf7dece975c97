// Measures, times and named values as the whole numbers that travel in an item.
import { isFiniteNumber } from "../../../numbers.ts";
import { WireRange, type WireType, type WireTypes } from "./wireType.ts";

/** Metres, degrees, knots and the like go in thousandths. */
export const MILLI = 1000;
/** Latitude and longitude go in ten-millionths of a degree. */
export const E7 = 10_000_000;

/** Nothing for what is no finite number: its field is left out. */
export const scaled = (value: unknown, scale: number): number | undefined =>
  isFiniteNumber(value) ? Math.round(value * scale) : undefined;

export const unscaled = (value: unknown, scale: number): number | undefined =>
  isFiniteNumber(value) ? value / scale : undefined;

/** From the stamp of the frame on. */
export const relativeTime = (time: number, stamp: number): number => Math.round(time) - stamp;

/** The error of a time that was rounded to whole milliseconds. */
export const uncertaintyBound = (uncertaintyMs: number, time: number): number =>
  Math.ceil(uncertaintyMs + Math.abs(time - Math.round(time)));

/** The number that a table has for a name. Throws `WireRange` where it has none. */
export function nameNumber(types: WireTypes, type: string, name: string): number {
  const names = namesOf(types.get(type));
  const number = Object.hasOwn(names, name) ? names[name] : undefined;
  if (number === undefined) throw new WireRange(`no ${type} ${name}`);
  return number;
}

export const numberName = (types: WireTypes, type: string, number: unknown): string | undefined =>
  byNumber(types.get(type)).get(number);

const namesOf = (type: WireType | undefined): Readonly<Record<string, number>> =>
  (type?.t === "int" && type.names) || {};

/** Made once for each type. */
const KNOWN = new WeakMap<WireType, ReadonlyMap<unknown, string>>();

function byNumber(type: WireType | undefined): ReadonlyMap<unknown, string> {
  if (!type) return new Map();
  const known = KNOWN.get(type) ?? new Map(Object.entries(namesOf(type)).map(([name, number]) => [number, name]));
  KNOWN.set(type, known);
  return known;
}
