// The readings of the watch state that are new, as samples for the recorder.
import { type DepthSounding, sounderWaterDepthM } from "../../compute/sounderAlarm.ts";
import { isRecord, type JsonRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { ASSUMED_DRAFT_M, DEFAULT_PARAMS } from "../../settings/boatParams.ts";
import { clockSetBack } from "../../time/clockSetBack.ts";
import type { DepthObservation } from "../observationSeries.ts";

/** One kind of reading at a time. */
export interface InstrumentSample {
  readonly t: number;
  readonly depth?: DepthObservation;
  readonly trueWind?: { readonly speedKt: number; readonly dirDeg?: number; readonly source?: string };
  readonly apparentWind?: { readonly speedKt: number; readonly angleDeg?: number };
  readonly heading?: { readonly deg: number; readonly true: boolean };
  readonly stw?: { readonly speedKt: number };
  readonly waterTemp?: { readonly celsius: number };
  readonly pressure?: { readonly hpa: number };
  readonly attitude?: { readonly heelDeg?: number; readonly trimDeg?: number };
}

/** What a depth depends on beside the sounder. */
export interface SoundedBoat {
  readonly draft?: unknown;
  readonly transducerDepth?: unknown;
}

/**
 * The depth is missing here because `take` handles it apart, with the boat's measures. Both true
 * wind keys end as `trueWind` samples, yet each has its own newest time, so neither holds the
 * other back.
 */
const KEYS = [
  "trueWindDirection",
  "trueWindAngle",
  "apparentWind",
  "heading",
  "stw",
  "waterTemperature",
  "pressure",
  "attitude",
] as const;

export class InstrumentSamples {
  /** The newest reading taken of each key. */
  private readonly newest = new Map<string, number>();

  reset(): void {
    this.newest.clear();
  }

  /** The depth first. `readings`: the watch state's instruments by key. */
  take(readings: JsonRecord, t: number, boat: SoundedBoat): InstrumentSample[] {
    const depth = this.fresh(readings, "depth");
    const others = KEYS.flatMap((key) => {
      const reading = this.fresh(readings, key);
      return reading ? sampleOf(key, reading) : [];
    });
    return depth ? [{ t, depth: depthOf(depth, boat) }, ...others] : others;
  }

  /**
   * Gives a reading once: its time is noted here, so asking again for the same one gives nothing.
   * The time of observation decides what is new, but the sample later carries `time`. With 1000
   * noted, another 1000 is passed over and 1200 is taken.
   */
  private fresh(readings: JsonRecord, key: string): TimedReading | undefined {
    const reading = readings[key];
    if (!isRecord(reading) || !isFiniteNumber(reading.time)) return undefined;
    const observedAt = isFiniteNumber(reading.observedAt) ? reading.observedAt : reading.time;
    const newest = this.newest.get(key) ?? Number.NEGATIVE_INFINITY;
    // A reading that is not newer counts after all when the clock was set back. Otherwise the key
    // would stay silent until the clock had passed the noted time again.
    if (observedAt <= newest && !clockSetBack(newest, observedAt)) return undefined;
    this.newest.set(key, observedAt);
    return { ...reading, time: reading.time };
  }
}

type TimedReading = JsonRecord & { readonly time: number };

function depthOf(reading: TimedReading, { draft, transducerDepth }: SoundedBoat): DepthObservation {
  const { depthBelowTransducerM: raw, reference, offsetM, time: t } = reading;
  const source = sourceOf(reading);
  // A lost bottom goes before any number in the same reading, so no depth is given with it.
  if (reading.noBottom === true) return { t, noBottom: true, source };
  // The fields come unchecked, so those of the wrong type are left out rather than passed on.
  const sounding: DepthSounding = {
    ...(isFiniteNumber(raw) && { depthBelowTransducerM: raw }),
    ...((reference === "surface" || reference === "keel") && { reference }),
    ...(isFiniteNumber(offsetM) && { offsetM }),
  };
  // An unknown draft or transducer depth is replaced by the default, which makes the result an
  // estimate for such a boat.
  const waterM = sounderWaterDepthM(sounding, {
    draft: isFiniteNumber(draft) ? draft : ASSUMED_DRAFT_M,
    transducerDepth: isFiniteNumber(transducerDepth) ? transducerDepth : DEFAULT_PARAMS.transducerDepth,
  });
  // Where no water depth can be worked out, the raw reading stands. If that is no number either,
  // `depthM` is left out, and the recorder then drops the observation.
  const depthM = Number.isFinite(waterM) ? waterM : raw;
  return { t, ...(isFiniteNumber(depthM) && { depthM }), source };
}

/** The sentence that gives such a depth. */
function sourceOf({ reference, offsetM }: JsonRecord): string {
  if (reference === "surface") return "DBS";
  if (reference === "keel") return "DBK";
  // An offset of 0 is still an offset and gives "DPT".
  return isFiniteNumber(offsetM) ? "DPT" : "DBT";
}

/**
 * The fields present decide what a reading is. The key counts just among those with a speed, where
 * whatever is neither `stw` nor `apparentWind` becomes true wind.
 */
function sampleOf(key: (typeof KEYS)[number], reading: TimedReading): InstrumentSample {
  const { time: t, speedKt, trueDeg, magneticDeg, celsius, hpa, heelDeg, trimDeg, source } = reading;
  if (isFiniteNumber(speedKt)) {
    if (key === "stw") return { t, stw: { speedKt } };
    if (key === "apparentWind") {
      const { angleDeg } = reading;
      return { t, apparentWind: { speedKt, ...(isFiniteNumber(angleDeg) && { angleDeg }) } };
    }
    const { directionTrueDeg: dirDeg } = reading;
    const from = { ...(isFiniteNumber(dirDeg) && { dirDeg }), ...(typeof source === "string" && { source }) };
    return { t, trueWind: { speedKt, ...from } };
  }
  // A true heading goes before a magnetic one in the same reading, and the flag says which of them
  // was taken.
  const deg = isFiniteNumber(trueDeg) ? trueDeg : magneticDeg;
  if (isFiniteNumber(deg)) return { t, heading: { deg, true: isFiniteNumber(trueDeg) } };
  if (isFiniteNumber(celsius)) return { t, waterTemp: { celsius } };
  if (isFiniteNumber(hpa)) return { t, pressure: { hpa } };
  // What is left is taken as attitude, even with neither angle. Such a sample adds no value to a
  // window, but its time can still close the one before.
  return { t, attitude: { ...(isFiniteNumber(heelDeg) && { heelDeg }), ...(isFiniteNumber(trimDeg) && { trimDeg }) } };
}
