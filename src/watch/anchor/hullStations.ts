// Where the GPS antenna stands on the hull, and other points of the hull placed from what it reads.

import { DEG, distanceM, type LatLon, type Offset, offsetMetres, wrapLon } from "../../geo.ts";
import { halfHullBeamM } from "../../hullBeam.ts";
import { isRecord } from "../../json.ts";
import { nearestNmeaAttitude } from "../../nmea/attitudeHistory.ts";
import type { AttitudeReading, InstrumentSnapshot, PositionReading } from "../../nmea/reading.ts";
import { clamp, isFiniteNumber } from "../../numbers.ts";
import { hullLoaM } from "../../settings/boatParams.ts";
import { FRESHNESS_MS, OBSERVATION_PAIR_MS } from "../../time/freshness.ts";
import type { JudgedPoint } from "./anchorCircle.ts";

/** Metres. */
export interface AntennaPlace {
  /** How far aft of the bow; null while nobody has set the place. */
  readonly gpsAntennaFromBow: number | null;
  /** Negative to port. */
  readonly gpsAntennaStarboard: number;
  /** Above the water. */
  readonly gpsAntennaHeight: number;
}

/** The hull, as far as its antenna goes. Missing values are read as never set. */
export interface AntennaHull extends Partial<AntennaPlace> {
  /** Length overall, metres. */
  readonly loa?: number | null;
}

type Attitude = Pick<AttitudeReading, "heelDeg" | "trimDeg">;

export const ANTENNA_UNSET: AntennaPlace = { gpsAntennaFromBow: null, gpsAntennaStarboard: 0, gpsAntennaHeight: 0 };

export const GPS_ANTENNA_HEIGHT_MAX_M = 60;
/** An antenna no higher than this sits on the water: heel and trim don't move it. */
const ON_THE_WATER_M = 1e-9;

/** Ranges are kept where the place is used, for the hull may change. */
export function parseAntenna(value: unknown): AntennaPlace | null {
  if (!isRecord(value)) return null;
  const { gpsAntennaFromBow, gpsAntennaStarboard, gpsAntennaHeight } = value;
  if (gpsAntennaFromBow !== null && !isFiniteNumber(gpsAntennaFromBow)) return null;
  if (!isFiniteNumber(gpsAntennaStarboard) || !isFiniteNumber(gpsAntennaHeight)) return null;
  return { gpsAntennaFromBow, gpsAntennaStarboard, gpsAntennaHeight };
}

export function gpsAntennaPositionSet(hull: AntennaHull): boolean {
  return isFiniteNumber(hull.gpsAntennaFromBow);
}

/** Amidships while nobody has set it. */
export function gpsAntennaFromBowM(hull: AntennaHull): number {
  const loa = hullLoaM(hull);
  return isFiniteNumber(hull.gpsAntennaFromBow) ? clamp(hull.gpsAntennaFromBow, 0, loa) : loa / 2;
}

function gpsAntennaStarboardM(hull: AntennaHull): number {
  const halfBeam = halfHullBeamM(hullLoaM(hull));
  return clamp(hull.gpsAntennaStarboard ?? 0, -halfBeam, halfBeam);
}

function gpsAntennaHeightM(hull: AntennaHull): number {
  return clamp(hull.gpsAntennaHeight ?? 0, 0, GPS_ANTENNA_HEIGHT_MAX_M);
}

/** From the hull's middle at the waterline to the antenna. */
export function antennaLever(hull: AntennaHull, headingDeg: number, attitude: Attitude | null): Offset {
  let ahead = hullLoaM(hull) / 2 - gpsAntennaFromBowM(hull);
  let starboard = gpsAntennaStarboardM(hull);
  const height = gpsAntennaHeightM(hull);
  if (height > ON_THE_WATER_M && isFiniteNumber(attitude?.heelDeg) && isFiniteNumber(attitude.trimDeg)) {
    ({ x: ahead, y: starboard } = rotateBodyLever(ahead, starboard, height, attitude.trimDeg, attitude.heelDeg));
  }
  const sin = Math.sin(headingDeg * DEG);
  const cos = Math.cos(headingDeg * DEG);
  return { east: ahead * sin + starboard * cos, north: ahead * cos - starboard * sin };
}

/** A lever of x forward, y to starboard and z up, after the boat has heeled and then trimmed. */
function rotateBodyLever(x: number, y: number, z: number, trimDeg: number, heelDeg: number): { x: number; y: number } {
  const roll = -heelDeg * DEG;
  const pitch = trimDeg * DEG;
  const up = y * Math.sin(roll) + z * Math.cos(roll);
  return {
    x: x * Math.cos(pitch) - up * Math.sin(pitch),
    y: y * Math.cos(roll) - z * Math.sin(roll),
  };
}

/**
 * The bow, or without a heading the antenna with how far away the bow is: its bearing is never guessed. The antenna itself
 * while nobody has said where it stands.
 */
export function judgedBoatGps(
  antenna: LatLon,
  headingDeg: number | null | undefined,
  hull: AntennaHull,
  attitude: Attitude | null,
): JudgedPoint {
  const { lat, lon } = antenna;
  if (!gpsAntennaPositionSet(hull)) return { lat, lon };
  if (isFiniteNumber(headingDeg)) return bowOf(antenna, headingDeg, hull, attitude);
  const withinM = distanceM(antenna, bowOf(antenna, 0, hull, attitude));
  return withinM > 0 ? { lat, lon, withinM } : { lat, lon };
}

function bowOf(antenna: LatLon, headingDeg: number, hull: AntennaHull, attitude: Attitude | null): LatLon {
  const lever = antennaLever(hull, headingDeg, attitude);
  const ahead = hullLoaM(hull) / 2;
  const east = ahead * Math.sin(headingDeg * DEG) - lever.east;
  const north = ahead * Math.cos(headingDeg * DEG) - lever.north;
  const bow = offsetMetres(antenna, east, north);
  return { lat: bow.lat, lon: wrapLon(bow.lon) };
}

/** Heel and trim at the moment of the fix. */
export function freshInstrumentAttitude(
  instruments: InstrumentSnapshot,
  position: PositionReading,
): AttitudeReading | null {
  const withinMs = Math.min(FRESHNESS_MS.attitude, OBSERVATION_PAIR_MS);
  return nearestNmeaAttitude(instruments, position.time, withinMs, position) ?? null;
}
