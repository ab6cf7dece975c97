// The user's display units, one choice for the whole process, and the lengths, ranges and compass points worded in them.
import { wrap360 } from "./geo.ts";
import { fixed, t } from "./i18n/index.ts";
import { recordOf } from "./json.ts";
import { isFiniteNumber } from "./numbers.ts";

export const LENGTH_UNITS = ["m", "ft", "fm"] as const;
export const DISTANCE_UNITS = ["nm", "km", "mi"] as const;
export const SPEED_UNITS = ["kn", "km/h", "mph"] as const;
/** How shown speed and course are averaged: not at all, or over that many seconds. */
export const AVG_WINDOWS = ["live", "10", "30"] as const;

export type LengthUnit = (typeof LENGTH_UNITS)[number];
export type DistanceUnit = (typeof DISTANCE_UNITS)[number];
export type SpeedUnit = (typeof SPEED_UNITS)[number];
export type AvgWindow = (typeof AVG_WINDOWS)[number];

export interface Units {
  readonly length: LengthUnit;
  readonly distance: DistanceUnit;
  readonly speed: SpeedUnit;
  readonly avg: AvgWindow;
}

export const DEFAULT_UNITS: Units = { length: "m", distance: "nm", speed: "kn", avg: "live" };

export const M_PER_FT = 0.3048;
export const M_PER_NM = 1852;
export const M_PER = { nm: M_PER_NM, km: 1000, mi: 1609.344 } as const;
export const KNOT_MPS = M_PER_NM / 3600;
export const MPS_PER = { kn: KNOT_MPS, "km/h": M_PER.km / 3600, mph: M_PER.mi / 3600 } as const;
export const FT_PER_FM = 6;
/** From this many feet a depth in fathoms is lettered in whole fathoms, below it in fathoms and feet. */
export const FM_WHOLE_FT = 11 * FT_PER_FM;

/** What is written after a figure in each unit. */
export const LABEL = {
  m: "m",
  ft: "ft",
  fm: "fm",
  nm: "NM",
  km: "km",
  mi: "mi",
  kn: "kn",
  "km/h": "km/h",
  mph: "mph",
} as const;

/** How far, in steps, a value may lie off a multiple by rounding and still count as one. */
const STEP_EPS = 1e-6;

let current = DEFAULT_UNITS;
const listeners = new Set<() => void>();

/** The units chosen now. */
export const units = (): Units => current;

/** A units record out of anything: a field that is none of its units gets the default. */
export function unitsOf(value: unknown): Units {
  const record = recordOf(value);
  const one = <U extends string>(known: readonly U[], field: unknown, fallback: U) =>
    known.find((unit) => unit === field) ?? fallback;
  return {
    length: one(LENGTH_UNITS, record.length, DEFAULT_UNITS.length),
    distance: one(DISTANCE_UNITS, record.distance, DEFAULT_UNITS.distance),
    speed: one(SPEED_UNITS, record.speed, DEFAULT_UNITS.speed),
    avg: one(AVG_WINDOWS, record.avg, DEFAULT_UNITS.avg),
  };
}

/** Lays the given units over the current ones, and tells the listeners if that changes any. */
export function setUnits(changes: Partial<Units>): void {
  const next = { ...current, ...changes };
  const same =
    next.length === current.length &&
    next.distance === current.distance &&
    next.speed === current.speed &&
    next.avg === current.avg;
  if (same) return;
  current = next;
  for (const listener of listeners) listener();
}

/** Calls the listener after every change, until the function it answers is called. */
export function onUnits(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** What lengths and depths in sentences are written in: fathoms are for charts, a sentence says feet. */
export const lengthUnit = (): "m" | "ft" => (current.length === "m" ? "m" : "ft");

export function toDisplay(metres: number, unit: LengthUnit = lengthUnit()): number {
  return unit === "ft" ? metres / M_PER_FT : metres;
}

export function fmtLen(metres: number | null | undefined, decimals = 1): string {
  if (!isFiniteNumber(metres)) return "—";
  return `${fixed(toDisplay(metres), decimals)} ${lengthUnit()}`;
}

export const fmtLen0 = (metres: number | null | undefined): string => fmtLen(metres, 0);

export const fmtSpeed = (mps: number, decimals = 1): string =>
  `${fixed(mps / MPS_PER[current.speed], decimals)} ${LABEL[current.speed]}`;

interface RangeFigure {
  readonly value: number;
  readonly decimals: 0 | 1;
  readonly unit: "m" | "ft" | DistanceUnit;
}

/** From half a unit of distance on in that unit, below it as a rounded length. */
export function rangeFigure(metres: number): RangeFigure {
  const unit = current.distance;
  const per = M_PER[unit];
  if (metres >= per / 2) return { value: metres / per, decimals: metres < 10 * per ? 1 : 0, unit };
  const length = toDisplay(metres);
  return { value: length < 100 ? Math.round(length) : Math.round(length / 10) * 10, decimals: 0, unit: lengthUnit() };
}

export function fmtRange(metres: number | null | undefined): string {
  if (!isFiniteNumber(metres)) return "—";
  const { value, decimals, unit } = rangeFigure(metres);
  return `${fixed(value, decimals)} ${LABEL[unit]}`;
}

/** The value brought to a multiple of the step: down, to the shoal side, or up. */
export function toSide(value: number, step: number, side: "shoal" | "deep" = "shoal"): number {
  const steps = value / step;
  const whole = side === "shoal" ? Math.floor(steps + STEP_EPS) : Math.ceil(steps - STEP_EPS);
  // Twelve digits drop what the multiplication adds (23 × 0.1 is 2.3000000000000003), and + 0 a negative zero.
  return Number((whole * step).toPrecision(12)) + 0;
}

/** The name of the nearest of 16, 8 or 4 compass points; empty when the language has none. */
export function compassPoint(degrees: number, count: 4 | 8 | 16 = 16): string {
  const step = 16 / count;
  const point = Math.round(wrap360(degrees) / (22.5 * step)) % count;
  return t("crewCore.weather.points").split(" ")[point * step] ?? "";
}
