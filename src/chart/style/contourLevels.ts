// Which depths get a contour line, and which of them a stronger one.
import { MAX_LEVELS } from "../field/sharedNumbers.ts";
import type { ContourSettings } from "./chartStyle.ts";

export interface ContourLevel {
  readonly cm: number;
  readonly major: boolean;
}

const FOOT_CM = 30.48;
const MAJOR_STEP_FT = 30;
const MAJOR_STEP_CM = 1000;

/** About the steepest reefs lines of this interval just stand apart at this zoom. */
const APART_M = 5;
const APART_ZOOM = 12;
/** And ten times these, a hundred times, and so on. */
const ROUND_STEPS = [1, 2, 5, 10] as const;

/**
 * Where the lines of a reef would lie on each other and hide what they warn of, every second, fifth, tenth, twentieth …
 * is drawn, as many as stand apart, and the shallowest always.
 */
export function everyNthLine(intervalM: number, zoom: number): number {
  const least = (APART_M * 2 ** (APART_ZOOM - zoom)) / intervalM;
  if (least <= 1) return 1;
  const tens = 10 ** Math.floor(Math.log10(least));
  return tens * (ROUND_STEPS.find((step) => step * tens >= least) ?? 10);
}

const gcd = (a: number, b: number): number => (b === 0 ? a : gcd(b, a % b));
const lcm = (a: number, b: number): number => (a / gcd(a, b)) * b;

/**
 * Levels are whole steps of centimetres, or of feet where depths are shown in feet and the interval is whole feet.
 * Without a zoom every line of the interval.
 */
export function contourLevels(
  settings: ContourSettings | undefined,
  feet: boolean,
  zoom = Number.POSITIVE_INFINITY,
): ContourLevel[] {
  if (!settings || !(settings.intervalM > 0)) return [];
  const { intervalM, maxM = 0 } = settings;
  const limit = maxM > 0 ? Math.round(maxM * 100) : Number.POSITIVE_INFINITY;
  const wholeFeet = Math.round(intervalM / 0.3048);
  const inFeet = feet && wholeFeet > 0 && Math.abs(wholeFeet * 0.3048 - intervalM) < 1e-6;
  const step = inFeet ? wholeFeet : Math.max(1, Math.round(intervalM * 100));
  const majorStep = lcm(step, inFeet ? MAJOR_STEP_FT : MAJOR_STEP_CM);
  const every = everyNthLine(intervalM, zoom) * step;
  const levels: ContourLevel[] = [];
  for (let at = step; levels.length < MAX_LEVELS; at += every - (at % every)) {
    const cm = Math.round(at * (inFeet ? FOOT_CM : 1));
    if (cm > limit) break;
    levels.push({ cm, major: at % majorStep === 0 });
  }
  return levels;
}
