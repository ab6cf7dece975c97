// Instrument observations minute by minute, as charts of a long time show them.
import { circularMeanDeg } from "../geo.ts";
import { median } from "../numbers.ts";
import type { DepthObservation, ObservationFrame, ObservationSeries } from "./observationSeries.ts";

/**
 * Shrinks frames and depths to one row for each minute that has any. Both lists are grouped by
 * byMinute, and each group is folded into a row of the same shape as its input, so whatever draws
 * the full series can draw the summary too. The HOW table decides how each number of a frame is
 * joined, and FIELDS follows from it.
 */
const MINUTE_MS = 60_000;

export type ObservationSummary = Pick<ObservationSeries, "frames" | "depths">;

/**
 * An empty list would give NaN; the callers here pass at least one value.
 */
const mean = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length;

/** An angle off the bow may be given to port as negative, and is shown like that again. */
function meanAngle(values: readonly number[]): number | undefined {
  // With -20 and -10 a circular mean of 345 is given as -15; with 340 and 350 it stays 345, as no
  // value was negative.
  const angle = circularMeanDeg(values);
  return angle !== undefined && angle > 180 && values.some((value) => value < 0) ? angle - 360 : angle;
}

/**
 * A number that is not listed here is missing from the summary. Pressure takes the median, so one
 * stray reading hardly counts: 1012, 1013 and 900 give 1012, where the mean would be 975.
 */
const HOW = {
  trueWindMeanKt: mean,
  trueWindGustKt: (values: readonly number[]) => Math.max(...values),
  trueWindDirDeg: meanAngle,
  headingDeg: meanAngle,
  stwKt: mean,
  apparentWindSpeedKt: mean,
  apparentWindAngleDeg: meanAngle,
  heelDeg: mean,
  trimDeg: mean,
  waterTempC: mean,
  pressureHpa: median,
} as const satisfies {
  readonly [Field in keyof ObservationFrame]?: (values: readonly number[]) => number | undefined;
};
const FIELDS = Object.keys(HOW) as (keyof typeof HOW)[];

function byMinute<Item extends { readonly t: number }>(items: readonly Item[]): Item[][] {
  const minutes = new Map<number, Item[]>();
  for (const item of items) {
    const minute = Math.floor(item.t / MINUTE_MS);
    const list = minutes.get(minute);
    if (list) list.push(item);
    else minutes.set(minute, [item]);
  }
  return [...minutes].sort(([a], [b]) => a - b).map(([, list]) => list);
}

/**
 * The row stands at the middle of its readings, not at the start of the minute.
 */
const meanTime = (items: readonly { readonly t: number }[]): number => Math.round(mean(items.map(({ t }) => t)));

function summariseFrames(frames: readonly ObservationFrame[]): ObservationFrame {
  const numbers = FIELDS.flatMap((field) => {
    const values = frames.flatMap((frame) => frame[field] ?? []);
    const value = values.length > 0 ? HOW[field](values) : undefined;
    return value === undefined ? [] : [[field, value]];
  });
  const source = frames.find(({ trueWindSource }) => trueWindSource)?.trueWindSource;
  // One true heading is enough to mark the minute as true; without any mark the field is left out.
  const references = frames.flatMap(({ headingTrue }) => headingTrue ?? []);
  return {
    t: meanTime(frames),
    ...Object.fromEntries(numbers),
    ...(source !== undefined && { trueWindSource: source }),
    ...(references.length > 0 && { headingTrue: references.includes(true) }),
  };
}

function summariseDepths(depths: readonly DepthObservation[]): DepthObservation {
  const found = depths.flatMap(({ depthM }) => depthM ?? []);
  const t = meanTime(depths);
  // One depth found outweighs all no-bottom marks of the minute. Source and place are not carried
  // over.
  return found.length > 0 ? { t, depthM: median(found) } : { t, noBottom: true };
}

export function summariseObservations({ frames, depths }: ObservationSummary): ObservationSummary {
  return { frames: byMinute(frames).map(summariseFrames), depths: byMinute(depths).map(summariseDepths) };
}
