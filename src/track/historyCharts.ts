// What charts of the recent past and of a track show: the wind by the minute, and a line for each other instrument.
import { circularMeanDeg } from "../geo.ts";
import { type MessageKey, t } from "../i18n/index.ts";
import { isFiniteNumber } from "../numbers.ts";
import { KNOT_MPS } from "../units.ts";
import type { ObservationFrame, ObservationSeries } from "./observationSeries.ts";
import type { TrackFix } from "./trackFix.ts";

/**
 * Turns recorded frames, depths and track fixes into plain data to draw. For the wind, windBuckets
 * groups frames into minutes in ascending order, and bucketGaps and windStats rely on that order
 * when they look for silent stretches and for the present wind. The other instruments go through
 * historyCharts, which walks the CHARTS table, lets each line's reader pull pairs of time and
 * value, and drops the pairs without a number. Nothing is kept between calls.
 */
const MINUTE_MS = 60_000;
const GAP_MS = 3 * MINUTE_MS;

/** One minute of true wind, in knots and degrees. */
export interface WindBucket {
  /** Where the minute starts. */
  readonly t: number;
  /**
   * Null when the minute's frames tell a direction but no mean speed.
   */
  readonly mean: number | null;
  /** The highest gust, and when it blew. */
  readonly max: number | null;
  readonly maxAt: number | null;
  readonly dir: number | null;
}

/**
 * Both ends are included, and a bucket may start before `from`: with `from` at 90 000, a frame at
 * 100 000 goes into the bucket that starts at 60 000. A minute without a usable frame gets no
 * bucket, which is what bucketGaps looks for.
 */
export function windBuckets({ frames }: Pick<ObservationSeries, "frames">, from: number, to: number): WindBucket[] {
  const minutes = new Map<number, ObservationFrame[]>();
  for (const one of frames) {
    const { t: at, trueWindMeanKt, trueWindDirDeg } = one;
    // A frame with a gust but neither mean nor direction is passed over, so its gust reaches no
    // bucket.
    if (at < from || at > to || (trueWindMeanKt === undefined && trueWindDirDeg === undefined)) continue;
    const start = Math.floor(at / MINUTE_MS) * MINUTE_MS;
    const minute = minutes.get(start);
    if (minute) minute.push(one);
    else minutes.set(start, [one]);
  }
  return [...minutes].sort(([a], [b]) => a - b).map(([t, minute]) => bucketOf(t, minute));
}

function bucketOf(start: number, frames: readonly ObservationFrame[]): WindBucket {
  // A missing value becomes an empty list, which flatMap drops; a calm of 0 stays and counts in
  // the mean.
  const means = frames.flatMap(({ trueWindMeanKt }) => trueWindMeanKt ?? []);
  let [max, maxAt]: [number | null, number | null] = [null, null];
  for (const { trueWindGustKt, t: at } of frames) {
    // An equal gust does not replace the one held, so maxAt is the time of the first frame in the
    // list that reached the peak.
    if (trueWindGustKt === undefined || (max !== null && trueWindGustKt <= max)) continue;
    [max, maxAt] = [trueWindGustKt, at];
  }
  return {
    t: start,
    mean: means.length > 0 ? means.reduce((sum, kt) => sum + kt, 0) / means.length : null,
    max,
    maxAt,
    dir: circularMeanDeg(frames.flatMap(({ trueWindDirDeg }) => trueWindDirDeg ?? [])) ?? null,
  };
}

/** Stretches of at least three minutes without a bucket. */
export function bucketGaps(buckets: readonly WindBucket[], from: number, to: number): [from: number, to: number][] {
  // Pairs the end of each bucket with the start of the next, with `from` and `to` as outer edges.
  // For 0 to 600 000 and buckets at 0 and 300 000, the ends are 0, 60 000, 360 000 and the starts
  // 0, 300 000, 600 000, which gives the gaps 60 000 to 300 000 and 360 000 to 600 000. Without
  // buckets the whole range is one gap, if it is long enough.
  const ends = [from, ...buckets.map(({ t }) => t + MINUTE_MS)];
  const starts = [...buckets.map(({ t }) => t), to];
  return ends.flatMap((end, i): [number, number][] => {
    const start = starts[i] ?? to;
    return start - end >= GAP_MS ? [[end, start]] : [];
  });
}

export interface WindStats {
  /** The last whole minute; null when it is three minutes old. */
  readonly minute: WindBucket | null;
  /**
   * Counts the minute that is still running too, unlike `minute`.
   */
  readonly peak: { readonly kt: number; readonly at: number } | null;
}

export function windStats(buckets: readonly WindBucket[], now: number): WindStats {
  // Skips a minute that has not ended yet, as its mean would still change.
  const last = buckets.findLast(({ t }) => t + MINUTE_MS <= now);
  let peak: WindStats["peak"] = null;
  for (const { max, maxAt } of buckets) {
    if (max !== null && maxAt !== null && max > (peak?.kt ?? Number.NEGATIVE_INFINITY)) peak = { kt: max, at: maxAt };
  }
  // The age counts from the end of the minute: a bucket at 120 000 ends at 180 000, is given until
  // 359 999, and is null from 360 000 on.
  return { minute: last && now - (last.t + MINUTE_MS) < GAP_MS ? last : null, peak };
}

// The other instruments

export type ChartKind = "speed" | "depth" | "angle" | "signed" | "temperature" | "pressure";

export interface ChartPoint {
  readonly t: number;
  readonly v: number;
}

export interface ChartLine {
  readonly label: string;
  readonly points: readonly ChartPoint[];
}

/** Speeds are in knots, depths in metres. */
export interface HistoryChart {
  readonly id: string;
  readonly title: string;
  readonly unit: string;
  readonly kind: ChartKind;
  readonly lines: readonly ChartLine[];
}

/**
 * Values are unknown here because readers pass on missing ones as they are; historyCharts sorts
 * them out in one place.
 */
type Numbers = (series: ObservationSeries, fixes: readonly TrackFix[]) => (readonly [t: number, v: unknown])[];
/**
 * Leaves out the time and the fields that are not numbers. A new field of words or flags in
 * ObservationFrame has to be excluded here as well, or a chart could name it.
 */
type FrameNumber = Exclude<keyof ObservationFrame, "t" | "trueWindSource" | "headingTrue">;

const frame =
  (field: FrameNumber): Numbers =>
  ({ frames }) =>
    frames.map((one) => [one.t, one[field]]);
const depths: Numbers = (series) => series.depths.map(({ t, depthM }) => [t, depthM]);
/**
 * Null is passed on by itself, since dividing it would give 0 and draw a boat lying still.
 */
const sog: Numbers = (_, fixes) => fixes.map(({ t, speed }) => [t, speed === null ? null : speed / KNOT_MPS]);

/**
 * Titles and labels are functions, so they are looked up at each call of historyCharts and not
 * once when the module loads.
 */
interface ChartForm {
  readonly id: string;
  readonly title: () => string;
  readonly unit: string;
  readonly kind: ChartKind;
  readonly lines: readonly (readonly [label: () => string, Numbers])[];
}
const word = (key: Extract<MessageKey, `ops.history.${string}`>) => () => t(key);

/**
 * Charts come out in this order, and so do the lines within a chart.
 */
const CHARTS: readonly ChartForm[] = [
  {
    id: "depth",
    title: word("ops.history.sounderDepth"),
    unit: "m",
    kind: "depth",
    lines: [[word("ops.history.depth"), depths]],
  },
  {
    id: "speed",
    title: word("ops.history.speed"),
    unit: "kn",
    kind: "speed",
    lines: [
      [() => "SOG", sog],
      [() => "STW", frame("stwKt")],
    ],
  },
  {
    id: "heading",
    title: word("ops.history.heading"),
    unit: "°",
    kind: "angle",
    lines: [[word("ops.history.heading"), frame("headingDeg")]],
  },
  {
    id: "apparent-wind-speed",
    title: word("ops.history.apparentWindSpeed"),
    unit: "kn",
    kind: "speed",
    lines: [[word("ops.history.apparentWindSpeed"), frame("apparentWindSpeedKt")]],
  },
  {
    id: "apparent-wind-angle",
    title: word("ops.history.apparentWindAngle"),
    unit: "°",
    kind: "angle",
    lines: [[word("ops.history.apparentWindAngle"), frame("apparentWindAngleDeg")]],
  },
  {
    id: "heel-trim",
    title: word("ops.history.heelTrim"),
    unit: "°",
    kind: "signed",
    lines: [
      [word("ops.history.heel"), frame("heelDeg")],
      [word("ops.history.trim"), frame("trimDeg")],
    ],
  },
  {
    id: "water-temperature",
    title: word("ops.history.waterTemperature"),
    unit: "°C",
    kind: "temperature",
    lines: [[word("ops.history.water"), frame("waterTempC")]],
  },
  {
    id: "pressure",
    title: word("ops.history.pressure"),
    unit: "hPa",
    kind: "pressure",
    lines: [[word("ops.history.pressure"), frame("pressureHpa")]],
  },
];

/** Lines without a point are left out, and charts without a line. */
export function historyCharts(series: ObservationSeries, fixes: readonly TrackFix[]): HistoryChart[] {
  return CHARTS.flatMap(({ id, title, unit, kind, lines }) => {
    const drawn = lines.flatMap(([label, read]): ChartLine[] => {
      // Drops missing values without marking the hole, so the points on either side of it become
      // neighbours in the list.
      const points = read(series, fixes).flatMap(([at, v]) => (isFiniteNumber(v) ? [{ t: at, v }] : []));
      return points.length > 0 ? [{ label: label(), points }] : [];
    });
    return drawn.length > 0 ? [{ id, title: title(), unit, kind, lines: drawn }] : [];
  });
}
