// One vessel as a receiver heard it.
import type { JsonRecord } from "../../../../src/json.ts";
import { isFiniteNumber } from "../../../../src/numbers.ts";

/** As a device tells of one. Times are seconds. */
export interface HeardVessel {
  readonly mmsi: number;
  readonly lat: number;
  readonly lon: number;
  readonly t: number;
  readonly cls: "A" | "B" | null;
  /**
   * Whatever else the device sends is carried along unchecked, so readers have to test such a
   * field themselves.
   */
  readonly [field: string]: unknown;
}

/**
 * Takes whole numbers of seven to nine digits.
 */
export const isMmsi = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1_000_000 && Number(value) <= 999_999_999;

/**
 * A bad number, place or time gives null for the whole vessel; an unknown class is merely set to
 * null.
 */
export function parseVessel(value: JsonRecord): HeardVessel | null {
  const { mmsi, lat, lon, t, cls } = value;
  if (!isMmsi(mmsi) || !isFiniteNumber(lat) || !isFiniteNumber(lon) || !isFiniteNumber(t)) return null;
  if (Math.abs(lat) > 90 || Math.abs(lon) > 180) return null;
  // The checked fields come after the spread, so they win over the raw ones.
  return { ...value, mmsi, lat, lon, t, cls: cls === "A" || cls === "B" ? cls : null };
}
