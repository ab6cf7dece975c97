// The contexts, stamps and timed values that Signal K deltas consist of.
import { parsePlace } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { radToDeg } from "../n2k/frame.ts";

/** An own-boat value older than this is not used. */
export const SIGNALK_FIELD_STALE_MS = 5000;
/** A value stamped further ahead than this is not believed. */
export const SIGNALK_FUTURE_SLOP_MS = 2000;

/** A path's latest value, as received, with its time on this device's clock. */
export interface TimedValue {
  readonly value: unknown;
  readonly time: number;
}

/** By path. */
export type TimedTable = Map<string, TimedValue>;

/** A context as deltas name it, or nothing when the text is none. */
export function normalizeSignalKContext(context: unknown): string | undefined {
  if (typeof context !== "string") return undefined;
  const text = context.trim();
  if (text === "self" || text.startsWith("vessels.")) return text;
  return text.startsWith("urn:") ? `vessels.${text}` : undefined;
}

/** A date-time text in ms. */
export function signalKStamp(stamp: unknown): number | undefined {
  if (typeof stamp !== "string") return undefined;
  const time = /^\d{4}-\d\d-\d\dT/.test(stamp) ? Date.parse(stamp) : Number.NaN;
  return Number.isNaN(time) ? undefined : time;
}

/** The nine digits of a vessel in its context. */
export function mmsiFromContext(context: string): number | undefined {
  const digits = /(?:mmsi:|\.)(\d{9})(?!\d)/.exec(context)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

export function plausibleTime(time: number, receivedAt: number): boolean {
  return Number.isFinite(time) && time <= receivedAt + SIGNALK_FUTURE_SLOP_MS;
}

/** Keeps the value unless its time is not to be believed or a newer one is held. Answers whether it was kept. */
export function storeTimed(table: TimedTable, path: string, value: unknown, time: number, receivedAt: number): boolean {
  if (!plausibleTime(time, receivedAt)) return false;
  const held = table.get(path);
  if (held && time < held.time) return false;
  table.set(path, { value, time });
  return true;
}

export function freshTimed(
  table: TimedTable,
  path: string,
  now: number,
  staleMs = SIGNALK_FIELD_STALE_MS,
): TimedValue | undefined {
  const held = table.get(path);
  return held && now - held.time <= staleMs && plausibleTime(held.time, now) ? held : undefined;
}

export function pruneTimedState(table: TimedTable, now: number, staleMs: number): void {
  for (const path of table.keys()) if (!freshTimed(table, path, now, staleMs)) table.delete(path);
}

export function latestTimedStateMs(table: TimedTable): number {
  let latest = Number.NEGATIVE_INFINITY;
  for (const { time } of table.values()) latest = Math.max(latest, time);
  return latest;
}

export function stringValue(value: unknown): string | null {
  return (typeof value === "string" && value.trim()) || null;
}

export function positionValue(value: unknown): { readonly lat: number; readonly lon: number } | null {
  return (isRecord(value) && parsePlace({ lat: value.latitude, lon: value.longitude })) || null;
}

/** Degrees in [0, 360) out of radians. */
export function degreesValue(value: unknown): number | null {
  return isFiniteNumber(value) ? (radToDeg(value) ?? null) : null;
}
