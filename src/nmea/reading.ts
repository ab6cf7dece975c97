// The records that every instrument protocol ends in.
import type { LatLon } from "../geo.ts";

/** One sentence. Fields count from 0 after the address field; an empty field is the empty text. */
export interface NmeaSentence {
  readonly raw: string;
  readonly talker: string;
  readonly type: string;
  readonly fields: readonly string[];
  /** Who said it, only where several speak on one link. */
  readonly sender?: string;
}

/** The device id in this device's own readings. */
export const LOCAL_INSTRUMENTS = "@local";

/** When and by what a value was observed. */
export interface InstrumentReading {
  /** The NMEA 0183 sentence type that carries such data, also for NMEA 2000 and Signal K; "BARO" for the device's barometer. */
  readonly source: string;
  /** "N2" for NMEA 2000, "SK" for Signal K, empty for the device's own sensors. */
  readonly talker: string;
  /** Who said it, only where several speak on one link. */
  readonly sender?: string;
  /** The observation on this device's wall clock, ms. */
  readonly time: number;
  /** The observation on GPS time, ms. */
  readonly observedAt?: number;
  /** The bound on the error of `observedAt`, ms. */
  readonly uncertaintyMs?: number;
  /** Who relayed it, or `LOCAL_INSTRUMENTS`. */
  readonly deviceId?: string;
}

export interface DepthReading extends InstrumentReading {
  readonly depthBelowTransducerM?: number;
  readonly reference?: "transducer" | "surface" | "keel";
  readonly offsetM?: number;
  /** The sounder finds no bottom: there is no depth. */
  readonly noBottom?: true;
}

export interface HeadingReading extends InstrumentReading {
  readonly magneticDeg?: number;
  readonly trueDeg?: number;
  /** East positive. */
  readonly variationDeg?: number;
}

export interface WindAngleReading extends InstrumentReading {
  /** Clockwise from the bow, in [0, 360). */
  readonly angleDeg?: number;
  readonly speedKt: number;
  readonly speedMps: number;
}

export interface WindDirectionReading extends InstrumentReading {
  readonly directionTrueDeg?: number;
  readonly directionMagneticDeg?: number;
  readonly speedKt: number;
  readonly speedMps: number;
  /** What gave the bow's heading to a wind computed from the GPS's motion. */
  readonly headingReference?: "compass" | "cog";
  /** Whose motion such a wind was computed from. */
  readonly gpsReference?: "boat" | "device";
}

export interface WaterSpeedReading extends InstrumentReading {
  readonly speedKt: number;
  readonly speedMps: number;
}

export interface WaterTemperatureReading extends InstrumentReading {
  readonly celsius: number;
}

export interface PressureReading extends InstrumentReading {
  readonly hpa: number;
}

export interface AttitudeReading extends InstrumentReading {
  readonly heelDeg?: number;
  readonly trimDeg?: number;
}

export interface GnssQualityReading extends InstrumentReading {
  readonly fixType?: number;
  readonly hdop?: number;
}

export interface PositionReading extends InstrumentReading {
  readonly lat: number;
  readonly lon: number;
  /** Only in a position relayed by another device. */
  readonly hdop?: number;
  /** The receiver's own horizontal error, metres. Only in a position relayed by another device. */
  readonly errorM?: number;
}

export interface MotionReading extends InstrumentReading {
  readonly sogMps: number;
  /** Only while the boat makes way. */
  readonly cogTrueDeg?: number;
}

export interface GpsErrorReading extends InstrumentReading {
  readonly horizontalErrorM: number;
}

/** The value of each kind of reading. */
export interface InstrumentValues {
  depth: DepthReading;
  heading: HeadingReading;
  apparentWind: WindAngleReading;
  trueWindAngle: WindAngleReading;
  trueWindDirection: WindDirectionReading;
  stw: WaterSpeedReading;
  waterTemperature: WaterTemperatureReading;
  pressure: PressureReading;
  attitude: AttitudeReading;
  gnssQuality: GnssQualityReading;
  position: PositionReading;
  motion: MotionReading;
  gpsError: GpsErrorReading;
}

export type InstrumentKey = keyof InstrumentValues;

export const WIND_KEYS = ["apparentWind", "trueWindAngle", "trueWindDirection"] as const;

/** A record while it is being put together. */
export type Draft<T> = { -readonly [K in keyof T]: T[K] };

/** GPS time now, with the bound of its error. */
export interface ClockReading {
  readonly gpsTime: number;
  readonly uncertaintyMs: number;
}

/** What one sentence, frame or Signal K update yields: at most one value of each kind. */
export interface SentenceReading extends Readonly<Partial<InstrumentValues>> {
  readonly sentence: NmeaSentence;
  /** The receipt on this device's wall clock, ms; never moved. */
  readonly time: number;
  /** Absent while no GPS time is known. */
  readonly clock?: ClockReading;
}

/** A loop over the names is several times faster here than a list of the values. */
export function valuesOf(reading: Draft<SentenceReading>): Draft<InstrumentReading>[] {
  const values: Draft<InstrumentReading>[] = [];
  for (const name in reading) {
    const key = name as keyof SentenceReading;
    if (key === "sentence" || key === "time" || key === "clock") continue;
    const value = reading[key];
    if (value) values.push(value);
  }
  return values;
}

/** The latest value of each source of one kind, in the order in which the sources were first heard. */
export type SourceTable<T extends InstrumentReading> = ReadonlyMap<string, T>;

/** A receiver's place changed all at once. */
export interface Leap {
  readonly from: LatLon;
  /** Where the leap before began. */
  readonly before: LatLon | null;
  readonly atMs: number;
  /** How often on end, to and fro. */
  readonly times: number;
}

/** One GPS receiver that gives a position. Times are receipts on this device's wall clock. */
export interface Receiver {
  /** The address of the network that it speaks from; empty where it is surely aboard. */
  readonly address: string;
  /** Its last position, null for one that has not spoken since a restart; when that came, and since when none is missing. */
  readonly place: LatLon | null;
  readonly leap: Leap | null;
  readonly heardMs: number;
  readonly steadySinceMs: number;
  /** When the position before that came. */
  readonly beforeMs: number;
  /** Its last speed, and when that came. */
  readonly motion: MotionReading | undefined;
  readonly motionMs: number;
}

export interface Receivers {
  readonly known: ReadonlyMap<string, Receiver>;
  /** The one whose position and speed count now; empty while there is none. */
  readonly followed: string;
  /** The one that the boat's position stays with: another only stands in for it. */
  readonly home: string;
  /** The one that last stood in from beyond her circle: it gives way to one that speaks from where she lay. */
  readonly afar: string;
  /**
   * The addresses of the network that were heard beside the boat's own at this anchor, or told another place before it was
   * set. They are other boats'.
   */
  readonly beside: readonly string[];
  /** Those that told another place when the boat's own last spoke. */
  readonly elsewhere: readonly string[];
}

/** The latest readings of one input link. Never changed in place: a new record is a change. */
export interface InstrumentSnapshot extends Readonly<Partial<Omit<InstrumentValues, "gnssQuality">>> {
  readonly hdop?: { readonly hdop: number; readonly talker: string; readonly time: number };
  readonly _positionSources?: SourceTable<PositionReading>;
  readonly _depthSources?: SourceTable<DepthReading>;
  readonly _apparentWindSources?: SourceTable<WindAngleReading>;
  readonly _trueWindAngleSources?: SourceTable<WindAngleReading>;
  readonly _trueWindDirectionSources?: SourceTable<WindDirectionReading>;
  readonly _attitudeHistory?: readonly AttitudeReading[];
  readonly _receivers?: Receivers;
  /** What each depth sounder says, where several do. Set by the choice among the crew's readings. */
  readonly soundings?: readonly DepthReading[];
  /** The speed log reads nothing while the boat moves. Set by the normaliser. */
  readonly speedLogNotReading?: true;
  /** Why there is no true wind computed from the GPS's motion, in the user's words. Set by the normaliser. */
  readonly trueWindWhy?: string;
}

/** Of a sentence's values in the table of their kind. */
export function sentenceKey({ sender, talker, type }: Pick<NmeaSentence, "sender" | "talker" | "type">): string {
  return receiverKey(sender, talker) + type;
}

export function readingKey({
  sender,
  talker,
  source,
}: Pick<InstrumentReading, "sender" | "talker" | "source">): string {
  return receiverKey(sender, talker) + source;
}

/** One instrument: what several sentences of one talker and sender say belongs together. */
export const receiverKey = (sender: string | undefined, talker: string): string =>
  sender === undefined ? talker : `${sender} ${talker}`;
