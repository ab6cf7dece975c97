// What a boat's instruments read in one minute, as the backend keeps it and her friends see it.
import type { LatLon } from "../geo.ts";
import { isRecord, type JsonRecord } from "../json.ts";
import type { DepthReading } from "../nmea/reading.ts";
import { finiteOrNull, isFiniteNumber } from "../numbers.ts";
import { timeOf } from "./liveBoat.ts";

/** The numbers of a sample, and the columns that hold them. Angles in degrees. */
export const SAMPLE_COLUMNS = {
  headingTrueDeg: "heading_true_deg",
  cogTrueDeg: "cog_true_deg",
  sogMps: "sog_mps",
  apparentWindAngleDeg: "apparent_wind_angle_deg",
  apparentWindSpeedKt: "apparent_wind_speed_kt",
  trueWindAngleDeg: "true_wind_angle_deg",
  trueWindAngleSpeedKt: "true_wind_angle_speed_kt",
  /** Where it blows from. */
  trueWindDirectionDeg: "true_wind_direction_deg",
  trueWindDirectionSpeedKt: "true_wind_direction_speed_kt",
  depthBelowTransducerM: "depth_below_transducer_m",
  depthOffsetM: "depth_offset_m",
  waterTemperatureC: "water_temperature_c",
  pressureHpa: "pressure_hpa",
  heelDeg: "heel_deg",
} as const;

export type SampleNumber = keyof typeof SAMPLE_COLUMNS;
export const SAMPLE_NUMBERS = Object.keys(SAMPLE_COLUMNS) as readonly SampleNumber[];

export const DEPTH_REFERENCES = ["surface", "keel", "transducer"] as const;
export type DepthReference = NonNullable<DepthReading["reference"]>;

export interface BoatSample extends Readonly<Record<SampleNumber, number | null>> {
  readonly vesselId: string;
  /** When its minute began, wall ms. */
  readonly at: number;
  readonly position: LatLon | null;
  /** The sounder found no bottom in that minute, at least once. */
  readonly depthNoBottom: boolean;
  readonly depthReference: DepthReference | null;
}

/** Null for a row that tells no boat or no time. */
export function parseBoatSampleRow(row: unknown): BoatSample | null {
  if (!isRecord(row) || typeof row.vessel_id !== "string") return null;
  const at = timeOf(row.sample_at);
  if (at === null) return null;
  const { lon, lat, depth_reference: reference } = row;
  return {
    ...numbersOf(row),
    ...{ vesselId: row.vessel_id, at },
    position: isFiniteNumber(lon) && isFiniteNumber(lat) ? { lat, lon } : null,
    depthNoBottom: row.depth_no_bottom === true,
    depthReference: DEPTH_REFERENCES.find((known) => known === reference) ?? null,
  };
}

const numbersOf = (row: JsonRecord) =>
  Object.fromEntries(SAMPLE_NUMBERS.map((name) => [name, finiteOrNull(row[SAMPLE_COLUMNS[name]])])) as Record<
    SampleNumber,
    number | null
  >;

/** The depth as an instrument aboard shows it, metres: with the offset that the sounder itself was given. */
export function sampleDepthM({
  depthBelowTransducerM: depth,
  depthOffsetM: offset,
  depthReference,
}: Pick<BoatSample, "depthBelowTransducerM" | "depthOffsetM" | "depthReference">): number | null {
  const isFromTransducer = depthReference === null || depthReference === "transducer";
  return depth === null || !isFromTransducer ? depth : depth + (offset ?? 0);
}
