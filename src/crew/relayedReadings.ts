// Checks each instrument reading that comes from another device.
import { isRecord, type JsonRecord } from "../json.ts";
import type {
  AttitudeReading,
  DepthReading,
  Draft,
  HeadingReading,
  InstrumentReading,
  InstrumentValues,
  MotionReading,
  PositionReading,
  PressureReading,
  WaterSpeedReading,
  WaterTemperatureReading,
  WindAngleReading,
  WindDirectionReading,
} from "../nmea/reading.ts";
import { isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { RELAY_GROUPS, type RelayedKey } from "./relayGroups.ts";

/**
 * Motion has no bit of its own in the relay mask, so it is added here to be read and checked like
 * the groups.
 */
export const INSTRUMENT_KEYS: readonly RelayedKey[] = [...RELAY_GROUPS, "motion"];

/**
 * A missing key means that the reading was not sent or was refused.
 */
export type RelayedReadings = { readonly [K in RelayedKey]?: InstrumentValues[K] };

/**
 * A longer talker is replaced by an empty one; it does not cost the reading.
 */
const TALKER_MAX = 8;

/**
 * Undefined means refused. A reader takes unknown input and does not throw on a wrong shape.
 */
type Reader<T> = (value: unknown) => T | undefined;
type Origin = Pick<InstrumentReading, "source" | "talker" | "time">;

/** Takes readings of these sources alone, with what `values` finds in them; it answers nothing when it finds too little. */
function reader<T extends object>(
  sources: readonly string[],
  values: (value: JsonRecord) => T | undefined,
): Reader<Origin & T> {
  return (value) => {
    if (!isRecord(value)) return undefined;
    const { source, talker, time } = value;
    // The source must match exactly, so a heading that claims "DPT" is refused even with a good
    // angle.
    if (typeof source !== "string" || !sources.includes(source) || !isFiniteNumber(time)) return undefined;
    const found = values(value);
    const short = typeof talker === "string" && talker.length <= TALKER_MAX;
    // Only fields picked by name are copied, so whatever else the other device sent falls away
    // here. An empty object from `values` still counts as found, which is how a heading without
    // angles passes; only undefined refuses.
    return found && { source, talker: short ? talker : "", time, ...found };
  };
}

/** Those of the named fields that hold a number which passes the test. */
function numbers<K extends string>(
  value: JsonRecord,
  names: readonly K[],
  test: (n: number) => boolean = () => true,
): { readonly [N in K]?: number } {
  // A field that fails is left out, not set to undefined, so spreading the result cannot overwrite
  // an earlier field with undefined.
  const found: { [N in K]?: number } = {};
  for (const name of names) {
    const n = value[name];
    if (isFiniteNumber(n) && test(n)) found[name] = n;
  }
  return found;
}

const atLeast0 = (n: number) => n >= 0;

/**
 * Neither unit is worked out from the other: a wind with 4 knots and no metres per second is
 * refused.
 */
function speeds({ speedKt, speedMps }: JsonRecord): { speedKt: number; speedMps: number } | undefined {
  return isFiniteNumber(speedKt) && isFiniteNumber(speedMps) ? { speedKt, speedMps } : undefined;
}

const REFERENCES = ["transducer", "surface", "keel"] as const;

export const depthReading: Reader<DepthReading> = reader(["DBT", "DPT", "DBS", "DBK"], (value) => {
  const { depthBelowTransducerM, noBottom } = value;
  // Finding the constant, not testing the input, gives the narrow type. For "mast" nothing is
  // found, and spreading undefined adds no field.
  const found = REFERENCES.find((one) => one === value.reference);
  const reference = found && { reference: found };
  // Comes before the depth check, because a reading without bottom needs no depth. Any depth or
  // offset sent along is left out.
  if (noBottom === true) return { noBottom, ...reference };
  if (!isFiniteNumber(depthBelowTransducerM)) return undefined;
  return { depthBelowTransducerM, ...reference, ...numbers(value, ["offsetM"]) };
});

/**
 * All three angles are optional, so the source and time alone make a valid heading.
 */
export const headingReading: Reader<HeadingReading> = reader(["HDG", "HDT", "HDM"], (value) =>
  numbers(value, ["magneticDeg", "trueDeg", "variationDeg"]),
);

export const windAngleReading: Reader<WindAngleReading> = reader(["MWV", "VWR", "VWT"], (value) => {
  const speed = speeds(value);
  return speed && { ...speed, ...numbers(value, ["angleDeg"]) };
});

export const windDirectionReading: Reader<WindDirectionReading> = reader(["MWD"], (value) => {
  const speed = speeds(value);
  return speed && { ...speed, ...numbers(value, ["directionTrueDeg", "directionMagneticDeg"]) };
});

export const stwReading: Reader<WaterSpeedReading> = reader(["VHW"], speeds);

export const waterTemperatureReading: Reader<WaterTemperatureReading> = reader(["MTW"], ({ celsius }) =>
  isFiniteNumber(celsius) ? { celsius } : undefined,
);

export const pressureReading: Reader<PressureReading> = reader(["MDA", "XDR", "BARO"], ({ hpa }) =>
  isFiniteNumber(hpa) ? { hpa } : undefined,
);

export const attitudeReading: Reader<AttitudeReading> = reader(["XDR"], (value) => {
  const angles = numbers(value, ["heelDeg", "trimDeg"]);
  // Compared with undefined because an angle of 0 is a real value. One of the two angles is
  // enough.
  if (angles.heelDeg === undefined && angles.trimDeg === undefined) return undefined;
  return { ...angles, ...numbers(value, ["observedAt"]), ...numbers(value, ["uncertaintyMs"], atLeast0) };
});

export const positionReading: Reader<PositionReading> = reader(["RMC", "GGA", "GNS", "GLL"], (value) => {
  const { lat, lon } = value;
  // Both limits are included: latitude 90 and longitude 180 pass, 91 refuses the whole position. A
  // bad hdop or errorM below costs only that field.
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || Math.abs(lat) > 90 || Math.abs(lon) > 180) return undefined;
  return {
    lat,
    lon,
    ...numbers(value, ["hdop"], (hdop) => hdop > 0 && hdop < 100),
    ...numbers(value, ["errorM"], isPositiveNumber),
  };
});

export const motionReading: Reader<MotionReading> = reader(["RMC", "VTG"], (value) => {
  const { sogMps } = value;
  // Speed is required, so one outside 0 to 200 refuses the reading. A course of 361 is merely
  // dropped, while 360 is kept.
  if (!isFiniteNumber(sogMps) || sogMps < 0 || sogMps > 200) return undefined;
  return { sogMps, ...numbers(value, ["cogTrueDeg"], (course) => course >= 0 && course <= 360) };
});

/**
 * The mapped type makes the compiler ask for a reader for each key, so a new relay group does not
 * compile until it has one here. Both wind angle groups share a reader and thus its sources.
 */
const READERS: { readonly [K in RelayedKey]: Reader<InstrumentValues[K]> } = {
  depth: depthReading,
  heading: headingReading,
  apparentWind: windAngleReading,
  trueWindAngle: windAngleReading,
  trueWindDirection: windDirectionReading,
  stw: stwReading,
  waterTemperature: waterTemperatureReading,
  pressure: pressureReading,
  attitude: attitudeReading,
  position: positionReading,
  motion: motionReading,
};

/** Those readings that pass, each with its stamp; nothing when none does. */
export function crewInstrumentReadingsFromWire(value: unknown): RelayedReadings | undefined {
  if (!isRecord(value)) return undefined;
  const readings: Draft<RelayedReadings> = {};
  for (const key of INSTRUMENT_KEYS) take(readings, key, value[key]);
  // Gives undefined instead of an empty object, so callers need only one test for "nothing
  // arrived".
  return hasCrewInstrumentReadings(readings) ? readings : undefined;
}

/**
 * The type parameter ties the reader, its result and the slot to one key; with a plain union the
 * compiler could not match them.
 */
function take<K extends RelayedKey>(readings: Draft<RelayedReadings>, key: K, raw: unknown): void {
  const reading = READERS[key](raw);
  // A reading implies that `raw` is a record, but the compiler needs the second test to allow
  // reading the stamp from it.
  if (!reading || !isRecord(raw)) return;
  const { deviceId } = raw;
  // The stamp is checked apart from the values: a bad part of it is left out and the reading
  // stays. Spreading false, for a deviceId that is no text, adds nothing.
  readings[key] = {
    ...reading,
    ...numbers(raw, ["observedAt"]),
    ...numbers(raw, ["uncertaintyMs"], atLeast0),
    ...(typeof deviceId === "string" && { deviceId }),
  };
}

export function hasCrewInstrumentReadings(readings: RelayedReadings): boolean {
  return INSTRUMENT_KEYS.some((key) => readings[key] !== undefined);
}
