// Ten seconds of readings as one frame. A value is written only when it moved, or when it was silent for long.
import { circularMeanDeg, signedDeg, wrap360 } from "../../geo.ts";
import { ascending } from "../../numbers.ts";
import type { ObservationFrame } from "../observationSeries.ts";
import type { InstrumentSample } from "./instrumentSamples.ts";

/**
 * A deadband is how far a value must move from the one last written to be written again. A
 * heartbeat is the time after which it is written although it did not move. The two depth limits
 * belong to the recorder, which keeps depths singly and not in frames.
 */
export const OBS_THRESHOLDS = {
  depthSampleMs: 5000,
  depthDeadbandM: 0.1,
  frameMs: 10_000,
  trueWindDeadbandKt: 0.5,
  trueWindDeadbandDeg: 5,
  trueWindHeartbeatMs: 60_000,
  apparentWindDeadbandKt: 0.5,
  apparentWindDeadbandDeg: 5,
  apparentWindHeartbeatMs: 60_000,
  headingDeadbandDeg: 5,
  headingHeartbeatMs: 60_000,
  stwDeadbandKt: 0.2,
  stwHeartbeatMs: 60_000,
  heelTrimDeadbandDeg: 2,
  heelTrimHeartbeatMs: 60_000,
  waterTempDeadbandC: 0.2,
  waterTempHeartbeatMs: 600_000,
  pressureDeadbandHpa: 0.2,
  pressureHeartbeatMs: 60_000,
} as const;
const T = OBS_THRESHOLDS;

interface Timed {
  readonly t: number;
}
interface Value extends Timed {
  readonly value: number;
}
interface Wind extends Timed {
  readonly speedKt: number;
  readonly deg?: number;
}

/** The samples of one window, quantity by quantity. */
export interface FrameWindow {
  /**
   * A multiple of `frameMs`, as the recorder opens it. The halves for the gust are counted from
   * here.
   */
  readonly start: number;
  readonly trueWind: (Wind & { readonly source?: string })[];
  readonly apparentWind: Wind[];
  readonly heading: (Value & { readonly isTrue: boolean })[];
  readonly stw: Value[];
  readonly heel: Value[];
  readonly trim: Value[];
  readonly waterTemp: Value[];
  readonly pressure: Value[];
}

export const openWindow = (start: number): FrameWindow => ({
  start,
  trueWind: [],
  apparentWind: [],
  heading: [],
  stw: [],
  heel: [],
  trim: [],
  waterTemp: [],
  pressure: [],
});

/**
 * Sorts one sample into the lists of its window. Numbers that are not finite are left out, so the
 * means need no check of their own. Angles are brought into one turn, so an apparent wind of -20
 * is kept as 340.
 */
export function addSample(window: FrameWindow, sample: InstrumentSample): void {
  const { t, trueWind, apparentWind, heading, stw, waterTemp, pressure, attitude } = sample;
  const add = (list: Value[], value: number | undefined) => {
    if (value !== undefined && Number.isFinite(value)) list.push({ t, value });
  };
  // A wind without a usable angle still counts with its speed, so the angle is left out and not
  // the whole reading.
  const angle = (deg: number | undefined) => (deg !== undefined && Number.isFinite(deg) ? { deg: wrap360(deg) } : {});
  if (trueWind && Number.isFinite(trueWind.speedKt)) {
    const { speedKt, dirDeg, source } = trueWind;
    window.trueWind.push({ t, speedKt, ...angle(dirDeg), ...(source && { source }) });
  }
  if (apparentWind && Number.isFinite(apparentWind.speedKt)) {
    window.apparentWind.push({ t, speedKt: apparentWind.speedKt, ...angle(apparentWind.angleDeg) });
  }
  if (heading && Number.isFinite(heading.deg)) {
    window.heading.push({ t, value: wrap360(heading.deg), isTrue: heading.true });
  }
  add(window.stw, stw?.speedKt);
  add(window.heel, attitude?.heelDeg);
  add(window.trim, attitude?.trimDeg);
  add(window.waterTemp, waterTemp?.celsius);
  add(window.pressure, pressure?.hpa);
}

// What was written last

interface WrittenWind extends Timed {
  readonly meanKt: number;
  readonly gustKt: number;
  readonly deg?: number;
}

/** The last written value of each quantity, with its time. */
export interface LastWritten {
  /**
   * `closeWindow` changes these fields in place, and the recorder carries the object from window
   * to window. It must outlive a window, or the deadbands would have nothing to compare with.
   */
  trueWind?: WrittenWind;
  apparentWind?: WrittenWind;
  heading?: Value & { readonly isTrue: boolean };
  stw?: Value;
  heel?: Value;
  trim?: Value;
  waterTemp?: Value;
  pressure?: Value;
}

const mean = (values: readonly number[]): number | undefined =>
  values.length > 0 ? values.reduce((sum, value) => sum + value, 0) / values.length : undefined;
/**
 * Of an even number the higher of the middle two: 10, 12, 14 and 40 give 14. An empty list gives
 * undefined.
 */
const upperMedian = (values: readonly number[]): number | undefined => ascending(values)[values.length >> 1];
const valuesOf = (list: readonly Value[]): number[] => list.map(({ value }) => value);
/**
 * Across north the short way counts: 359 and 1 are 2 degrees apart, not 358.
 */
const turnOf = (a: number, b: number): number => Math.abs(signedDeg(a - b));
const anglesOf = (winds: readonly Wind[]): number[] => winds.flatMap(({ deg }) => deg ?? []);

/** The stronger half of the window, each half by its median: one wild reading is no gust. */
export function trueWindGust({ start, trueWind }: Pick<FrameWindow, "start" | "trueWind">): number | undefined {
  // With 10, 30 and 12 kt in the first five seconds and 14 and 16 in the second, the medians are
  // 12 and 16, so the gust is 16 and the 30 is passed over. A half needs three readings for that:
  // of two, the higher one stands.
  const half = T.frameMs / 2;
  const gusts = [0, 1].flatMap((n) => {
    // The end of a half is not part of it, so a reading just at the middle counts in the second
    // half alone. A half without readings adds nothing.
    const from = start + n * half;
    const speeds = trueWind.filter(({ t }) => t >= from && t < from + half).map(({ speedKt }) => speedKt);
    return upperMedian(speeds) ?? [];
  });
  return gusts.length > 0 ? Math.max(...gusts) : undefined;
}

/** Whether a value was last written so long ago; also after the clock was set back by as much. */
const isSilent = (t: number, last: Timed, heartbeatMs: number): boolean => Math.abs(t - last.t) >= heartbeatMs;

function windIsDue(
  next: WrittenWind,
  last: WrittenWind | undefined,
  limits: readonly [kt: number, deg: number, ms: number],
) {
  const [kt, deg, heartbeatMs] = limits;
  // A quantity never written is due at once.
  if (!last || isSilent(next.t, last, heartbeatMs)) return true;
  if (Math.abs(next.meanKt - last.meanKt) >= kt || Math.abs(next.gustKt - last.gustKt) >= kt) return true;
  // A direction that appears for the first time is reason enough to write. One that goes missing
  // is not, and waits for the speed or the heartbeat.
  return next.deg !== undefined && (last.deg === undefined || turnOf(next.deg, last.deg) >= deg);
}

type Plain = "stw" | "heel" | "trim" | "waterTemp" | "pressure";
/**
 * For each quantity its field in the frame, how the window is summed up, and its limits. Pressure
 * takes the median, so one stray reading among several does not shift it.
 */
const PLAIN: Readonly<
  Record<Plain, readonly [keyof ObservationFrame, typeof mean, deadband: number, heartbeatMs: number]>
> = {
  stw: ["stwKt", mean, T.stwDeadbandKt, T.stwHeartbeatMs],
  heel: ["heelDeg", mean, T.heelTrimDeadbandDeg, T.heelTrimHeartbeatMs],
  trim: ["trimDeg", mean, T.heelTrimDeadbandDeg, T.heelTrimHeartbeatMs],
  waterTemp: ["waterTempC", mean, T.waterTempDeadbandC, T.waterTempHeartbeatMs],
  pressure: ["pressureHpa", upperMedian, T.pressureDeadbandHpa, T.pressureHeartbeatMs],
};

/** The frame of a window, or nothing when no value is due. What is written is noted in `last`. */
export function closeWindow(window: FrameWindow, last: LastWritten): ObservationFrame | undefined {
  // The start is taken out so that what remains are lists of samples alone.
  const { start: _, ...lists } = window;
  // The frame bears the time of its newest sample, not the window's start. The 0 stands for a
  // window without samples, so samples must have times above 0 to count.
  const t = Math.max(0, ...Object.values(lists).flatMap((list) => list.map((sample) => sample.t)));
  if (t === 0) return undefined;
  const plain = (key: Plain): Partial<ObservationFrame> => {
    const [field, sum, deadband, heartbeatMs] = PLAIN[key];
    const value = sum(valuesOf(window[key]));
    const before = last[key];
    if (value === undefined) return {};
    // The comparison is with the value last written, not the last one seen, so a slow drift is
    // caught in the end. With a heel of 10 written, 11 is left out, and 12 is written because it
    // is 2 away.
    if (before && Math.abs(value - before.value) < deadband && !isSilent(t, before, heartbeatMs)) return {};
    // Noted just when it is written. Noting a value that was left out would let a drift pass
    // unseen.
    last[key] = { t, value };
    return { [field]: value };
  };
  const frame: ObservationFrame = {
    t,
    ...trueWindOf(window, last, t),
    ...headingOf(window, last, t),
    ...plain("stw"),
    ...apparentWindOf(window, last, t),
    ...plain("heel"),
    ...plain("trim"),
    ...plain("waterTemp"),
    ...plain("pressure"),
  };
  // The time is always there, so one key means that no value was due.
  return Object.keys(frame).length > 1 ? frame : undefined;
}

function trueWindOf(window: FrameWindow, last: LastWritten, t: number): Partial<ObservationFrame> {
  const { trueWind } = window;
  const meanKt = mean(trueWind.map(({ speedKt }) => speedKt));
  const gustKt = trueWindGust(window);
  if (meanKt === undefined || gustKt === undefined) return {};
  const deg = circularMeanDeg(anglesOf(trueWind));
  const next = { t, meanKt, gustKt, ...(deg !== undefined && { deg }) };
  // In the order that `windIsDue` unpacks: speed, angle, heartbeat.
  const limits = [T.trueWindDeadbandKt, T.trueWindDeadbandDeg, T.trueWindHeartbeatMs] as const;
  if (!windIsDue(next, last.trueWind, limits)) return {};
  last.trueWind = next;
  const sources = trueWind.flatMap(({ source }) => source ?? []);
  // One "MWD" in the window names the source of the whole, otherwise the first source heard does.
  // A change of source alone does not make the wind due.
  const source = sources.includes("MWD") ? "MWD" : sources[0];
  return {
    trueWindMeanKt: meanKt,
    trueWindGustKt: gustKt,
    ...(deg !== undefined && { trueWindDirDeg: deg }),
    ...(source !== undefined && { trueWindSource: source }),
  };
}

function apparentWindOf({ apparentWind }: FrameWindow, last: LastWritten, t: number): Partial<ObservationFrame> {
  const meanKt = mean(apparentWind.map(({ speedKt }) => speedKt));
  if (meanKt === undefined) return {};
  const deg = circularMeanDeg(anglesOf(apparentWind));
  // The mean stands in for the gust, since `windIsDue` compares both. The second comparison then
  // repeats the first.
  const next = { t, meanKt, gustKt: meanKt, ...(deg !== undefined && { deg }) };
  const limits = [T.apparentWindDeadbandKt, T.apparentWindDeadbandDeg, T.apparentWindHeartbeatMs] as const;
  if (!windIsDue(next, last.apparentWind, limits)) return {};
  last.apparentWind = next;
  return { apparentWindSpeedKt: meanKt, ...(deg !== undefined && { apparentWindAngleDeg: deg }) };
}

/** True headings count alone where there are any. */
function headingOf({ heading }: FrameWindow, last: LastWritten, t: number): Partial<ObservationFrame> {
  // True and magnetic headings differ by the variation, so a mean over both would be neither. One
  // true heading in the window is enough to leave the magnetic ones out.
  const isTrue = heading.some((sample) => sample.isTrue);
  const value = circularMeanDeg(valuesOf(heading.filter((sample) => sample.isTrue === isTrue)));
  if (value === undefined) return {};
  const before = last.heading;
  // With nothing written before, the first comparison already holds, so the later ones can rely on
  // `before`. A change between true and magnetic is written at once, however small the turn.
  const isDue =
    before?.isTrue !== isTrue ||
    turnOf(value, before.value) >= T.headingDeadbandDeg ||
    isSilent(t, before, T.headingHeartbeatMs);
  if (!isDue) return {};
  last.heading = { t, value, isTrue };
  return { headingDeg: value, headingTrue: isTrue };
}
