// What vessels say of themselves, pieced together from reports that each tell only a part.
import { isRecord } from "../../json.ts";
import { type AisDimensions, mmsiOf } from "../../nmea/aisRecord.ts";
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import type { AisStaticRecord, AisTarget } from "./aisTarget.ts";

/** The newer record, filled up from the older one. At equal times the second counts as newer. */
export function mergeAisStatic(a: AisStaticRecord, b: AisStaticRecord | undefined): AisStaticRecord;
export function mergeAisStatic(a: AisStaticRecord | undefined, b: AisStaticRecord): AisStaticRecord;
export function mergeAisStatic(
  a: AisStaticRecord | undefined,
  b: AisStaticRecord | undefined,
): AisStaticRecord | undefined {
  if (!a || !b) return a ?? b;
  const [newer, older] = a.time > b.time ? [a, b] : [b, a];
  return {
    mmsi: newer.mmsi,
    time: newer.time,
    name: textOf(newer.name) ?? textOf(older.name),
    callsign: textOf(newer.callsign) ?? textOf(older.callsign),
    type: typeOf(newer.type) ?? typeOf(older.type),
    dim: dimOf(newer.dim) ?? dimOf(older.dim),
  };
}

export function aisStaticOf({ mmsi, staticAt, name, callsign, type, dim }: AisTarget): AisStaticRecord {
  return { mmsi, time: staticAt ?? Number.NEGATIVE_INFINITY, name, callsign, type, dim };
}

/** A record out of a saved list, or nothing when it names no vessel or no time. */
export function parseAisStaticRecord(value: unknown): AisStaticRecord | undefined {
  if (!isRecord(value) || !mmsiOf(value.mmsi) || !isFiniteNumber(value.time)) return undefined;
  const { mmsi, time, name, callsign, type, dim } = value;
  return { mmsi, time, name: textOf(name), callsign: textOf(callsign), type: typeOf(type), dim: dimOf(dim) };
}

function textOf(value: unknown): string | null {
  return (typeof value === "string" && value.trim()) || null;
}

function typeOf(value: unknown): number | null {
  return isPositiveNumber(value) ? value : null;
}

function dimOf(value: unknown): AisDimensions | null {
  return isDimensions(value) && value.some((metres) => metres > 0) ? value : null;
}

function isDimensions(value: unknown): value is AisDimensions {
  return Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);
}
