// One recorded position, and the records of the tracks that positions belong to.

import { wrap360 } from "../geo.ts";
import { isRecord } from "../json.ts";
import { isFiniteNumber, round } from "../numbers.ts";

export interface TrackFix {
  /** Wall time in whole milliseconds. */
  readonly t: number;
  readonly lat: number;
  readonly lon: number;
  /** Metres. */
  readonly accuracy: number | null;
  /** Metres a second. */
  readonly speed: number | null;
  /** Degrees true over the ground. */
  readonly course: number | null;
  readonly heading?: number;
  /** The vessel whose track it belongs to. */
  readonly vesselId?: string;
  /** Whether the device was judged aboard that vessel. */
  readonly aboard?: boolean;
}

/** As it comes from a device, before rounding. */
export type RawFix = Pick<TrackFix, "t" | "lat" | "lon"> & {
  readonly [Field in "accuracy" | "speed" | "course" | "heading"]?: number | null | undefined;
} & { readonly vesselId?: string | undefined; readonly aboard?: boolean | undefined };

const isAbsentOrFinite = (value: unknown): boolean => value === undefined || value === null || isFiniteNumber(value);

export function validFix(fix: unknown): fix is RawFix {
  if (!isRecord(fix)) return false;
  const { t, lat, lon, accuracy, speed, course, heading } = fix;
  return (
    isFiniteNumber(t) &&
    isFiniteNumber(lat) &&
    isFiniteNumber(lon) &&
    Math.abs(lat) <= 90 &&
    Math.abs(lon) <= 180 &&
    [accuracy, speed, course, heading].every(isAbsentOrFinite)
  );
}

const milli = (value: number | null | undefined): number | null => (isFiniteNumber(value) ? round(value, 3) + 0 : null);
const angle = (value: number | null | undefined): number | null =>
  isFiniteNumber(value) ? wrap360(round(wrap360(value), 3)) : null;

/** The fix as chunks keep it: whole milliseconds, a centimetre, a thousandth of everything else. */
export function quantizeFix({ t, lat, lon, accuracy, speed, course, heading, vesselId, aboard }: RawFix): TrackFix {
  const turned = angle(heading);
  return {
    t: Math.round(t),
    lat: Math.round(lat * 1e7) / 1e7 + 0,
    lon: Math.round(lon * 1e7) / 1e7 + 0,
    accuracy: milli(accuracy),
    speed: milli(speed),
    course: angle(course),
    ...(turned !== null && { heading: turned }),
    ...(vesselId && { vesselId }),
    ...(aboard !== undefined && { aboard }),
  };
}

/** The span of a chunk of fixes or observations. */
export const CHUNK_MS = 600_000;

export function tenMinuteSlotStart(t: number): number {
  return Math.floor(t / CHUNK_MS) * CHUNK_MS;
}

/** One track: a stretch of time in which a vessel was recorded. */
export interface TrackMeta {
  readonly id: string;
  readonly start: number;
  /** Null while it is open. */
  readonly end: number | null;
  /** Where it ends unless it goes on. */
  readonly provisionalEnd?: number;
  readonly name?: string;
  readonly vessel?: string;
  /** Who began it, and who ended it. */
  readonly by?: string;
  readonly endBy?: string;
  /** Stretches without a recording. */
  readonly gaps?: readonly (readonly [from: number, to: number])[];
  /** Taken off the list, here or on another device. */
  readonly deleted?: boolean;
  /** The account that was signed in when it was first stored. Without one it goes to the first that signs in. */
  readonly owner?: string;
}

export function validTrack(track: unknown): track is TrackMeta {
  if (!isRecord(track)) return false;
  const { id, start, end, name } = track;
  return (
    typeof id === "string" &&
    id !== "" &&
    isFiniteNumber(start) &&
    (end === null || (isFiniteNumber(end) && end >= start)) &&
    (name === undefined || typeof name === "string")
  );
}
