// The figures and times along the edges of a plot.

import { localTime, weekdayName } from "../../../src/i18n/dateWords.ts";
import type { TimeRange } from "../../model/tide/timelineData.ts";
import { clockHere, dateHere, timeHere } from "../../model/timeHere.ts";

export interface Axis {
  readonly min: number;
  readonly max: number;
  readonly ticks: readonly number[];
}

/**
 * With `fixed` set, the values and `zero` no longer count.
 */
export interface AxisOptions {
  /** The zero is shown, too. */
  readonly zero?: boolean;
  readonly fixed?: readonly [min: number, max: number];
}

/**
 * Absorbs rounding errors: 0.3 / 0.1 gives 2.9999999999999996, whose floor would add a needless
 * tick below.
 */
const SAME = 1e-9;
const STEPS_WANTED = 4;

export function axisTicks(values: readonly number[], { zero = false, fixed }: AxisOptions = {}): Axis {
  if (fixed) {
    const [min, max] = fixed;
    return { min, max, ticks: [0, 1, 2, 3, 4].map((quarter) => min + ((max - min) * quarter) / 4) };
  }
  // Without values the axis runs from 0 to 1.
  let [low, high] = values.length > 0 ? [least(values), most(values)] : [0, 1];
  if (zero) [low, high] = [Math.min(0, low), Math.max(0, high)];
  // Equal values would give a step of zero and a scale that divides by zero, so the range grows by
  // 1 on both sides.
  if (high - low < SAME) [low, high] = [low - 1, high + 1];
  // Values up to 17 with `zero` want a step of 4.25, get 5, and the ticks run 0, 5, 10, 15, 20.
  // The axis ends on ticks, not on the values.
  const step = niceStep((high - low) / STEPS_WANTED);
  const [first, last] = [Math.floor(low / step + SAME), Math.ceil(high / step - SAME)];
  const ticks = Array.from({ length: last - first + 1 }, (_, i) => Number(((first + i) * step).toFixed(6)));
  return { min: ticks[0] ?? low, max: ticks.at(-1) ?? high, ticks };
}

// Long lists are no arguments.
const least = (values: readonly number[]) => values.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY);
const most = (values: readonly number[]) => values.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY);

/** The next of 1, 2 and 5 and their tens. */
function niceStep(least: number): number {
  // `least` must be above zero. For 30 the ten is 10 and the step 50; for 60 none of the three is
  // enough, so it becomes 100.
  const ten = 10 ** Math.floor(Math.log10(least));
  return ten * ([1, 2, 5].find((step) => step * ten >= least * (1 - SAME)) ?? 10);
}

/** Every how many ticks a label has room. */
export const labelEvery = (tickPx: number, labelPx: number): number => Math.max(1, Math.ceil(labelPx / tickPx));

// Times --------------------------------------------------------------------------------------------------------------

export interface TimeTick {
  readonly at: number;
  readonly words: string;
  readonly isDay: boolean;
}

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const STEPS_MS = [1, 2, 5, 10, 15, 30, 60, 120, 180, 360, 720].map((minutes) => minutes * MINUTE_MS);
const DAY_STEPS = [1, 2, 7, 14, 28];
const TICK_PX = 56;

export function timeTicks({ from, to }: TimeRange, widthPx: number): readonly TimeTick[] {
  // The time that one label's width covers: six hours on 320 px give 63 minutes, so the ticks
  // stand two hours apart.
  const leastMs = ((to - from) * TICK_PX) / Math.max(1, widthPx);
  const stepMs = STEPS_MS.find((step) => step >= leastMs);
  return stepMs === undefined ? dayTicks({ from, to }, leastMs) : clockTicks({ from, to }, stepMs);
}

/** Whole steps of the device's own clock. */
function clockTicks({ from, to }: TimeRange, stepMs: number): TimeTick[] {
  // The offset counts minutes behind UTC, hence the minus. Rounding happens in local time and is
  // then shifted back, or hourly ticks at UTC+5:30 would fall on half hours.
  const aheadMs = -new Date(from).getTimezoneOffset() * MINUTE_MS;
  const ticks: TimeTick[] = [];
  for (let at = Math.ceil((from + aheadMs) / stepMs) * stepMs - aheadMs; at <= to; at += stepMs) {
    const here = timeHere(at);
    const isDay = here.hours === 0 && here.minutes === 0;
    ticks.push({ at, isDay, words: isDay ? weekdayName(here) : clockHere(at) });
  }
  return ticks;
}

function dayTicks({ from, to }: TimeRange, leastMs: number): TimeTick[] {
  const days = DAY_STEPS.find((step) => step * DAY_MS >= leastMs) ?? Math.ceil(leastMs / DAY_MS);
  const ticks: TimeTick[] = [];
  const day = new Date(from);
  // The next local midnight, even if `from` is one itself.
  day.setHours(24, 0, 0, 0);
  // Counts calendar days, not 24 hours, so ticks stay at midnight when the clocks change.
  for (; day.getTime() <= to; day.setDate(day.getDate() + 1)) {
    const at = day.getTime();
    const { dayNumber } = localTime(at, -day.getTimezoneOffset());
    // Chosen by the day's own number, so the same days keep their ticks while the view moves.
    if (dayNumber % days !== 0) continue;
    ticks.push({ at, isDay: true, words: to - from <= 8 * DAY_MS ? weekdayName(timeHere(at)) : dateHere(at, at) });
  }
  return ticks;
}
