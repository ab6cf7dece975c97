// NMEA 2000 messages as the readings and AIS records that the other protocols end in too.
import { validLatLon, wrap360 } from "../../geo.ts";
import type { AisMessage } from "../aisRecord.ts";
import type { Draft, GnssQualityReading, InstrumentReading, InstrumentValues, SentenceReading } from "../reading.ts";
import { type NmeaParseResult, parseNmeaSentence } from "../sentences/parseSentence.ts";
import { aisPosition, aisStatic } from "./aisRecords.ts";
import { N2kBits } from "./bits.ts";
import { KELVIN_TO_C, MPS_TO_KT, type N2kFrame, radToDeg, scaled, sentenceFor, signedRadToDeg } from "./frame.ts";

/** A known message whose fields make no reading or record gives null, an unknown one an empty answer. */
export interface N2kDecoded {
  readonly reading?: SentenceReading | null;
  readonly ais?: AisMessage | null;
}

export type InstrumentFrame =
  | { readonly kind: "0183"; readonly line: string; readonly t: number; readonly source: string }
  | ({ readonly kind: "n2k" } & N2kFrame);

export type IngestResult =
  | NmeaParseResult
  | { readonly ok: true; readonly ais: AisMessage }
  | { readonly ok: false; readonly error: { readonly raw: string; readonly reason: "unsupported" } };

/** One instrument message of either bus: what it says, or why it says nothing. */
export function ingestInstrument(frame: InstrumentFrame): IngestResult {
  if (frame.kind === "0183") return parseNmeaSentence(frame.line, frame.t, { source: frame.source });
  const { reading, ais } = decodeN2kFrame(frame);
  if (reading) return { ok: true, reading };
  if (ais) return { ok: true, ais };
  return { ok: false, error: { raw: `n2k:${frame.pgn}`, reason: "unsupported" } };
}

export function decodeN2kFrame(frame: N2kFrame): N2kDecoded {
  switch (frame.pgn) {
    case 129038:
      return { ais: aisPosition(frame, "A") };
    case 129039:
      return { ais: aisPosition(frame, "B") };
    case 129794:
    case 129809:
    case 129810:
      return { ais: aisStatic(frame, frame.pgn) };
  }
  const read = READERS.get(frame.pgn);
  if (!read) return {};
  const made = read(new N2kBits(frame.data), (source) => ({ source, talker: "N2", time: frame.t }));
  if (!made) return { reading: null };
  const [type, values] = made;
  return { reading: { sentence: sentenceFor(frame, type), time: frame.t, ...values } };
}

/** The sentence type that carries such data on the other bus, and its values. */
type Made = readonly [type: string, values: Partial<InstrumentValues>] | null;
/** Makes the stamp of a value that stands for that sentence type. */
type Stamp = (source: string) => InstrumentReading;

const GNSS_POSITION = 129029;
const SYSTEM_TIME = 126992;
const DAY_MS = 86_400_000;

const READERS = new Map<number, (bits: N2kBits, stamp: Stamp) => Made>([
  [127250, vesselHeading],
  [127257, attitude],
  [128259, speedThroughWater],
  [128267, waterDepth],
  [129025, rapidPosition],
  [129026, rapidMotion],
  [GNSS_POSITION, gnssPosition],
  [130306, wind],
  [130310, (bits, stamp) => seaTemperature(kelvin(bits.u(8, 16), 0.01), stamp)],
  [130311, (bits, stamp) => (bits.u(8, 6) === SEA ? seaTemperature(kelvin(bits.u(16, 16), 0.01), stamp) : null)],
  [130312, (bits, stamp) => (bits.u(16, 8) === SEA ? seaTemperature(kelvin(bits.u(24, 16), 0.01), stamp) : null)],
  [130316, (bits, stamp) => (bits.u(16, 8) === SEA ? seaTemperature(kelvin(bits.u(24, 24), 0.001), stamp) : null)],
]);

/** Direction references of headings and courses. */
const TRUE_NORTH = 0;
const MAGNETIC_NORTH = 1;
/** Source of a temperature: the sea. */
const SEA = 0;

// Literals below begin with a value of their own and end with the stamp: an object that begins with a spread and then
// gets new fields is made a hundred times more slowly.

function vesselHeading(bits: N2kBits, stamp: Stamp): Made {
  const headingDeg = radToDeg(scaled(bits.u(8, 16), 1e-4));
  const variationDeg = signedRadToDeg(scaled(bits.s(40, 16), 1e-4));
  const reference = bits.u(56, 2);
  if (headingDeg === undefined) return null;
  const variation = variationDeg === undefined ? undefined : { variationDeg };
  if (reference === TRUE_NORTH) return ["HDT", { heading: { trueDeg: headingDeg, ...variation, ...stamp("HDT") } }];
  if (reference !== MAGNETIC_NORTH) return null;
  const trueDeg = variationDeg === undefined ? undefined : { trueDeg: wrap360(headingDeg + variationDeg) };
  return ["HDG", { heading: { magneticDeg: headingDeg, ...trueDeg, ...variation, ...stamp("HDG") } }];
}

function attitude(bits: N2kBits, stamp: Stamp): Made {
  const trimDeg = signedRadToDeg(scaled(bits.s(24, 16), 1e-4));
  const heelDeg = signedRadToDeg(scaled(bits.s(40, 16), 1e-4));
  const trim = trimDeg === undefined ? undefined : { trimDeg };
  if (heelDeg !== undefined) return ["XDR", { attitude: { heelDeg, ...trim, ...stamp("XDR") } }];
  return trimDeg === undefined ? null : ["XDR", { attitude: { trimDeg, ...stamp("XDR") } }];
}

function speedThroughWater(bits: N2kBits, stamp: Stamp): Made {
  const speedMps = scaled(bits.u(8, 16), 0.01);
  if (speedMps === undefined) return null;
  return ["VHW", { stw: { speedMps, speedKt: speedMps * MPS_TO_KT, ...stamp("VHW") } }];
}

function waterDepth(bits: N2kBits, stamp: Stamp): Made {
  const depthBelowTransducerM = scaled(bits.u(8, 32), 0.01);
  const offsetM = scaled(bits.s(40, 16), 0.001);
  // A sounder without a bottom sends 0.
  if (!depthBelowTransducerM) return null;
  const offset = offsetM === undefined ? undefined : { offsetM };
  return ["DPT", { depth: { depthBelowTransducerM, reference: "transducer", ...offset, ...stamp("DPT") } }];
}

function rapidPosition(bits: N2kBits, stamp: Stamp): Made {
  const lat = scaled(bits.s(0, 32), 1e-7);
  const lon = scaled(bits.s(32, 32), 1e-7);
  if (lat === undefined || lon === undefined || !validLatLon(lat, lon)) return null;
  return ["GLL", { position: { lat, lon, ...stamp("GLL") } }];
}

function rapidMotion(bits: N2kBits, stamp: Stamp): Made {
  const reference = bits.u(8, 2);
  const cogTrueDeg = radToDeg(scaled(bits.u(16, 16), 1e-4));
  const sogMps = scaled(bits.u(32, 16), 0.01);
  if (sogMps === undefined) return null;
  const course = reference === TRUE_NORTH && sogMps > 0 && cogTrueDeg !== undefined ? { cogTrueDeg } : undefined;
  return ["VTG", { motion: { sogMps, ...course, ...stamp("VTG") } }];
}

/** Methods of a GNSS position, from 1: GNSS fix, differential, precise, RTK fixed, RTK float; the rest is no fix. */
const LAST_FIX_METHOD = 5;
const LAST_METHOD = 12;

/** Sources of a system time up to here are satellites; the rest are clocks that somebody set. */
const LAST_SATELLITES = 1;

/** UTC as a GNSS position or the satellites' system time tells it, ms since 1970. */
export function gnssUtcMs({ pgn, data }: Pick<N2kFrame, "pgn" | "data">): number | undefined {
  if (pgn !== GNSS_POSITION && pgn !== SYSTEM_TIME) return undefined;
  const bits = new N2kBits(data);
  if (pgn === SYSTEM_TIME && (bits.u(8, 4) ?? LAST_SATELLITES + 1) > LAST_SATELLITES) return undefined;
  const start = pgn === SYSTEM_TIME ? 16 : 8;
  const days = bits.u(start, 16);
  const tenthMs = bits.u(start + 16, 32);
  return days === undefined || tenthMs === undefined ? undefined : days * DAY_MS + tenthMs / 10;
}

/** Without a fix it still gives the quality: the reading then withdraws this talker's position. */
function gnssPosition(bits: N2kBits, stamp: Stamp): Made {
  const lat = scaleBig(bits.sBig(56, 64), 1e-16);
  const lon = scaleBig(bits.sBig(120, 64), 1e-16);
  const method = bits.u(252, 4);
  const hdop = scaled(bits.s(272, 16), 0.01);
  if (method === undefined) return null;
  const gnssQuality: Draft<GnssQualityReading> = stamp("GGA");
  if (method >= 1 && method <= LAST_METHOD) gnssQuality.fixType = method;
  if (hdop !== undefined) gnssQuality.hdop = hdop;
  const fixed = method >= 1 && method <= LAST_FIX_METHOD;
  // A receiver without a fix may send no place at all, and that is no less a word of it.
  if (!fixed) return ["GGA", { gnssQuality }];
  if (lat === undefined || lon === undefined || !validLatLon(lat, lon)) return null;
  return ["GGA", { gnssQuality, position: { lat, lon, ...stamp("GGA") } }];
}

/** References of a wind angle. */
const WIND = { trueNorth: 0, magneticNorth: 1, apparent: 2, trueToBoat: 3, trueToWater: 4 } as const;

function wind(bits: N2kBits, stamp: Stamp): Made {
  const speedMps = scaled(bits.u(8, 16), 0.01);
  const angleDeg = radToDeg(scaled(bits.u(24, 16), 1e-4));
  if (speedMps === undefined) return null;
  const speedKt = speedMps * MPS_TO_KT;
  const angle = angleDeg === undefined ? undefined : { angleDeg };
  switch (bits.u(40, 3)) {
    case WIND.trueNorth: {
      const direction = angleDeg === undefined ? undefined : { directionTrueDeg: angleDeg };
      return ["MWD", { trueWindDirection: { speedMps, speedKt, ...direction, ...stamp("MWD") } }];
    }
    case WIND.magneticNorth: {
      const direction = angleDeg === undefined ? undefined : { directionMagneticDeg: angleDeg };
      return ["MWD", { trueWindDirection: { speedMps, speedKt, ...direction, ...stamp("MWD") } }];
    }
    case WIND.apparent:
      return ["MWV", { apparentWind: { speedMps, speedKt, ...angle, ...stamp("MWV") } }];
    case WIND.trueToBoat:
    case WIND.trueToWater:
      return ["MWV", { trueWindAngle: { speedMps, speedKt, ...angle, ...stamp("MWV") } }];
    default:
      return null;
  }
}

function seaTemperature(celsius: number | undefined, stamp: Stamp): Made {
  return celsius === undefined ? null : ["MTW", { waterTemperature: { celsius, ...stamp("MTW") } }];
}

function scaleBig(raw: bigint | undefined, resolution: number): number | undefined {
  return raw === undefined ? undefined : Number(raw) * resolution;
}

function kelvin(raw: number | undefined, resolution: number): number | undefined {
  return raw === undefined ? undefined : raw * resolution + KELVIN_TO_C;
}
