// The boat's tracks as her crew shares them.
import { isRecord } from "../../../json.ts";
import type { DocCell } from "./cell.ts";
import { compareHlc, type Hlc } from "./hlc.ts";

/** One track of the boat, from its start to its end. */
export interface BoatTrack extends TrackSpan {
  readonly id: string;
  /** The member that opened it. */
  readonly by: string;
  readonly endBy?: string;
}

/** When a track went, and on which vessel. Times are wall ms. */
export interface TrackSpan {
  readonly start: number;
  /** Absent while the track is open. */
  readonly end?: number;
  /** When nobody recorded it, in order and apart. */
  readonly gaps?: readonly TrackGap[];
  /** The crew's vessel when it was opened. */
  readonly vessel?: string;
}

export type TrackGap = readonly [from: number, to: number];

/** A start given later for a track that exists. */
export interface TrackStart {
  readonly id: string;
  readonly start: number;
}

/** A recent track in the document's list. */
export interface TrackRow extends BoatTrack {
  readonly at: Hlc;
  /** The stamp of the write that set `start`. */
  readonly startAt?: Hlc;
}

/** When a track began, by whichever write of its start is the latest. */
export function sessionStart(
  track: Pick<BoatTrack, "id" | "start">,
  startCell?: DocCell<TrackStart> | null,
  list: readonly TrackRow[] = [],
): number {
  const row = list.find(({ id }) => id === track.id);
  const given = startCell?.v.id === track.id ? startCell : undefined;
  if (given && (!row?.startAt || compareHlc(given.at, row.startAt) >= 0)) return given.v.start;
  return row?.start ?? track.start;
}

const ID_MAX = 160;
const VESSEL_ID_MAX = 64;

/** A moment of a track: a whole number from 0. */
export const isTrackTime = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

const isId = (value: unknown, max: number): value is string =>
  typeof value === "string" && value !== "" && value.length <= max;

export const isTrackStart = (value: unknown): value is TrackStart =>
  isRecord(value) && isId(value.id, ID_MAX) && isTrackTime(value.start);

/** One malformed field refuses the track. */
export function parseBoatTrack(value: unknown): BoatTrack | null {
  const span = parseTrackSpan(value);
  if (span === null || !isTrackStart(value)) return null;
  const { id, by, endBy }: { readonly id: string; readonly by?: unknown; readonly endBy?: unknown } = value;
  if (!isId(by, ID_MAX) || (endBy !== undefined && !isId(endBy, ID_MAX))) return null;
  return { id, by, ...span, ...(endBy !== undefined && { endBy }) };
}

export function parseTrackSpan(value: unknown): TrackSpan | null {
  if (!isRecord(value)) return null;
  const { start, end, gaps, vessel } = value;
  if (!isTrackTime(start) || (end !== undefined && !(isTrackTime(end) && end >= start))) return null;
  if (vessel !== undefined && !isId(vessel, VESSEL_ID_MAX)) return null;
  if (gaps !== undefined && !(Array.isArray(gaps) && gaps.every(isGap))) return null;
  const joined = trackGaps(gaps);
  return {
    start,
    ...(end !== undefined && { end }),
    ...(joined.length > 0 && { gaps: joined }),
    ...(vessel !== undefined && { vessel }),
  };
}

function isGap(value: unknown): value is TrackGap {
  if (!Array.isArray(value) || value.length !== 2) return false;
  const [from, to]: readonly unknown[] = value;
  return isTrackTime(from) && isTrackTime(to) && to > from;
}

/** All gaps in order; those that touch become one. */
export function trackGaps(...lists: readonly (readonly TrackGap[] | undefined)[]): TrackGap[] {
  const joined: TrackGap[] = [];
  for (const [from, to] of lists.flatMap((gaps) => gaps ?? []).sort((a, b) => a[0] - b[0] || a[1] - b[1])) {
    const last = joined.at(-1);
    if (last && from <= last[1]) joined[joined.length - 1] = [last[0], Math.max(last[1], to)];
    else joined.push([from, to]);
  }
  return joined;
}
