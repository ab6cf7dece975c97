// The boat's tracks as her crew shares them.
import { stableStringify } from "../../../canonicalText.ts";
import { isRecord } from "../../../json.ts";
import { uuidv7 } from "../../../uuidv7.ts";
import type { DocCell } from "./cell.ts";
import { compareHlc, type Hlc, parseHlc } from "./hlc.ts";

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
  readonly gaps?: readonly GapInTrack[];
  /** The crew's vessel when it was opened. */
  readonly vessel?: string;
}

export type GapInTrack = readonly [from: number, to: number];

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

/** In the document's list. */
const TRACKS_LISTED = 10;
/** A track that was replaced sooner was begun by mistake, and is not listed. */
const SHORT_TRACK_MS = 120_000;

/** Opened now. `vessel`: the crew's, if she has one. */
export function newTrack(
  { t, rand }: { readonly t: number; rand(count: number): Uint8Array },
  by: string,
  vessel: string | undefined,
  start = Math.floor(t),
): BoatTrack {
  return { id: uuidv7(t, rand), start, by, ...(vessel !== undefined && { vessel }) };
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

export const shortReplacedTrack = (start: number, replacedAt: number): boolean => replacedAt - start < SHORT_TRACK_MS;

/** How an ended track stands in the list; null while it is open. */
export function endedTrack({ v, at }: DocCell<BoatTrack>, startCell: DocCell<TrackStart> | undefined): TrackRow | null {
  if (v.end === undefined) return null;
  return begunAt({ ...v, at }, startCell?.v.id === v.id ? startCell : undefined);
}

/** The row with that start. None lies after the end: such a row would be refused when it is read. */
export const begunAt = (row: TrackRow, startCell: DocCell<TrackStart> | undefined): TrackRow =>
  startCell ? { ...row, start: Math.min(startCell.v.start, row.end ?? startCell.v.start), startAt: startCell.at } : row;

/** One list of all, each track once, the latest ones first. The first list itself when the others add nothing. */
export function mergeTrackList(...lists: readonly (readonly TrackRow[])[]): readonly TrackRow[] {
  const byId = new Map<string, TrackRow>();
  for (const row of lists.flat()) {
    const listed = byId.get(row.id);
    byId.set(row.id, listed ? joinedRow(listed, row) : row);
  }
  const latestFirst = (a: TrackRow, b: TrackRow) => compareHlc(b.at, a.at) || (a.id < b.id ? -1 : 1);
  const merged = [...byId.values()].sort(latestFirst).slice(0, TRACKS_LISTED);
  return lists[0] ? unlessSame(lists[0], merged) : merged;
}

/** The list as it was, when the rows are the very same. */
export const unlessSame = (list: readonly TrackRow[], rows: readonly TrackRow[]): readonly TrackRow[] =>
  list.length === rows.length && list.every((row, i) => row === rows[i]) ? list : rows;

/** Two rows of one track: each fact from the row that knows it better. */
function joinedRow(a: TrackRow, b: TrackRow): TrackRow {
  const order = compareHlc(a.at, b.at) || compareTexts(stableStringify(a), stableStringify(b));
  if (order === 0) return a;
  const [newer, older] = order > 0 ? [a, b] : [b, a];
  const ended = (older.end ?? -1) > (newer.end ?? -1) ? older : newer;
  const begun = startsBetter(a, b) ? a : b;
  const gaps = trackGaps(a.gaps, b.gaps);
  return {
    id: a.id,
    start: Math.min(begun.start, ended.end ?? begun.start),
    by: newer.by,
    ...(ended.end !== undefined && { end: ended.end }),
    ...(ended.endBy !== undefined && { endBy: ended.endBy }),
    ...(gaps.length > 0 && { gaps }),
    ...(newer.vessel !== undefined && { vessel: newer.vessel }),
    at: newer.at,
    ...(begun.startAt && { startAt: begun.startAt }),
  };
}

const compareTexts = (a: string, b: string): number => (a === b ? 0 : a > b ? 1 : -1);

/** The start that was given last; of two that nobody gave, the later one. */
function startsBetter(a: TrackRow, b: TrackRow): boolean {
  const order = a.startAt && b.startAt ? compareHlc(a.startAt, b.startAt) : Number(!!a.startAt) - Number(!!b.startAt);
  return (order || a.start - b.start) >= 0;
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

/** A row of the list. It has ended, or says who set its start. */
export function parseTrackSession(value: unknown): TrackRow | null {
  const track = parseBoatTrack(value);
  if (track === null || !isRecord(value)) return null;
  const at = parseHlc(value.at);
  const startAt = value.startAt === undefined ? undefined : parseHlc(value.startAt);
  if (at === null || startAt === null || (track.end === undefined && startAt === undefined)) return null;
  return { ...track, at, ...(startAt && { startAt }) };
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

function isGap(value: unknown): value is GapInTrack {
  if (!Array.isArray(value) || value.length !== 2) return false;
  const [from, to]: readonly unknown[] = value;
  return isTrackTime(from) && isTrackTime(to) && to > from;
}

/** All gaps in order; those that touch become one. */
export function trackGaps(...lists: readonly (readonly GapInTrack[] | undefined)[]): GapInTrack[] {
  const joined: GapInTrack[] = [];
  for (const [from, to] of lists.flatMap((gaps) => gaps ?? []).sort((a, b) => a[0] - b[0] || a[1] - b[1])) {
    const last = joined.at(-1);
    if (last && from <= last[1]) joined[joined.length - 1] = [last[0], Math.max(last[1], to)];
    else joined.push([from, to]);
  }
  return joined;
}
