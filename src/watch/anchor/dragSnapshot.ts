// What the drag judge knows of its watch, and the record of it that a restarted core goes on from.
import { parsePlace, validLatLon } from "../../geo.ts";
import { isRecord, type JsonRecord, recordOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import type { BothClocks } from "../../time/sinceMs.ts";
import { type JudgedPoint, radiusMeters } from "./anchorCircle.ts";
import { type AnchorSource, parseAnchorSource, SELF_SOURCE } from "./anchorSource.ts";
import { type DragAnchor, type DragEventRow, readEventRows } from "./dragEvents.ts";

/** Distances in metres. */
export interface DragState {
  /** The circle's centre; null while nothing is watched. */
  readonly anchor: DragAnchor | null;
  readonly radius: number;
  /** The last one judged. */
  readonly distance: number;
  readonly judgedFix: MeasuredFix | null;
  /** Since the centre was set or moved. */
  readonly maxDistance: number;
  /** The siren sounds. */
  readonly dragging: boolean;
  readonly silenced: DragHold | null;
  /** Where the boat was, oldest first. */
  readonly track: readonly DragPoint[];
  readonly source: AnchorSource;
  readonly alarmOn: boolean;
}

export type DragPoint = readonly [lon: number, lat: number];

export interface MeasuredFix extends JudgedPoint {
  /** When it was observed, wall ms. */
  readonly time: number;
}

/** A drag that sounds again only once the boat has gone clearly further than this. */
export interface DragHold {
  readonly distance: number;
  /** Wall ms. */
  readonly at: number;
  /** Nobody pressed Silence: the siren had sounded long enough. */
  readonly stoodDown?: true;
}

/** An alarm that began a moment ago, as the judge measured it then. */
export interface AlarmStart {
  readonly alarmAtM: number;
  readonly alarmAt: number;
  readonly distance: number;
  readonly radius: number;
  readonly accuracy: number | null;
}

/** A siren that a position inside ended: when the boat went outside, and when it fell quiet. */
export interface EndedSiren {
  readonly from: BothClocks;
  readonly to: BothClocks;
}

/** Fields whose names end in M are monotonic times, the others wall times. */
export interface DragSnapshot {
  readonly anchor: DragAnchor | null;
  readonly radius: number;
  readonly source: AnchorSource;
  readonly alarmOff?: true;
  readonly track: readonly DragPoint[];
  readonly distance: number;
  readonly judgedFix?: MeasuredFix;
  readonly maxDistance: number;
  readonly dragging?: true;
  readonly soundingSinceM?: number;
  /** When the judge last ran, while the siren sounds. */
  readonly savedM?: number;
  readonly savedAt?: number;
  readonly leftRing?: true;
  readonly pausedAt?: number;
  readonly seenAt: number;
  readonly silenced?: DragHold;
  readonly holdAtM?: number;
  readonly briefExcursion?: AlarmStart;
  readonly ended?: EndedSiren;
  readonly eventSeq: number;
  readonly events?: readonly DragEventRow[];
}

export const UNWATCHED: DragState = {
  anchor: null,
  radius: 35,
  distance: 0,
  judgedFix: null,
  maxDistance: 0,
  dragging: false,
  silenced: null,
  track: [],
  source: SELF_SOURCE,
  alarmOn: true,
};

export const TRACK_MAX = 600;

export interface RestoredDrag {
  /** The anchor's time is no number when the record lacked it. */
  readonly state: DragState;
  readonly leftRing: boolean;
  /** Infinite when the record lacked it; the judge brings it down to the present. */
  readonly soundingSinceM: number;
  /** When the judge last ran, by the same clock; null when the record lacked it. */
  readonly savedM: number | null;
  readonly savedAt: number | null;
  readonly holdAtM: number;
  readonly alarmStart: AlarmStart | null;
  readonly ended: EndedSiren | null;
  /** Since when nobody watched; null when nothing was watched. */
  readonly gapFrom: number | null;
  readonly seenAt: number;
  readonly eventSeq: number;
  readonly events: readonly DragEventRow[];
}

/** Each field that is malformed is passed over alone; the radius and the source then stay as they are. */
export function readDragSnapshot(saved: JsonRecord, { radius, source }: DragState): RestoredDrag {
  const anchor = readAnchor(saved.anchor);
  const alarmOn = saved.alarmOff !== true;
  const isWatched = anchor !== null && alarmOn;
  const silenced = isWatched ? readHold(saved.silenced) : null;
  const dragging = isWatched && saved.dragging === true && silenced === null;
  const distance = anchor ? metres(saved.distance) : 0;
  return {
    state: {
      anchor,
      radius: radiusMeters(saved.radius) ?? radius,
      distance,
      judgedFix: anchor && readJudgedFix(saved.judgedFix),
      maxDistance: anchor ? Math.max(distance, metres(saved.maxDistance)) : 0,
      dragging,
      silenced,
      track: anchor && Array.isArray(saved.track) ? saved.track.flatMap(readTrackPoint).slice(-TRACK_MAX) : [],
      source: parseAnchorSource(saved.source) ?? source,
      alarmOn,
    },
    leftRing: anchor !== null && (saved.leftRing === true || silenced !== null || dragging),
    soundingSinceM: finiteOrNull(saved.soundingSinceM) ?? Number.POSITIVE_INFINITY,
    savedM: finiteOrNull(saved.savedM),
    savedAt: finiteOrNull(saved.savedAt),
    holdAtM: finiteOrNull(saved.holdAtM) ?? 0,
    alarmStart: isWatched ? readAlarmStart(saved.briefExcursion) : null,
    ended: isWatched ? readEnded(saved.ended) : null,
    gapFrom: (anchor && [saved.pausedAt, saved.seenAt].find(isPositiveNumber)) ?? null,
    seenAt: finiteOrNull(saved.seenAt) ?? 0,
    eventSeq: isPositiveNumber(saved.eventSeq) ? Math.floor(saved.eventSeq) : 0,
    events: readEventRows(saved.events),
  };
}

const metres = (value: unknown): number => (isPositiveNumber(value) ? value : 0);

function readAnchor(value: unknown): DragAnchor | null {
  const place = parsePlace(value);
  return place ? { ...place, time: timeOf(value) } : null;
}

function readJudgedFix(value: unknown): MeasuredFix | null {
  const place = parsePlace(value);
  const time = timeOf(value);
  return place && Number.isFinite(time) ? { ...place, time } : null;
}

const timeOf = (value: unknown): number => (isRecord(value) ? finiteOrNull(value.time) : null) ?? Number.NaN;

function readHold(value: unknown): DragHold | null {
  if (!isRecord(value) || !isFiniteNumber(value.distance) || value.distance < 0 || !isPositiveNumber(value.at)) {
    return null;
  }
  const { distance, at, stoodDown } = value;
  return { distance, at, ...(stoodDown === true && { stoodDown }) };
}

function readAlarmStart(value: unknown): AlarmStart | null {
  if (!isRecord(value)) return null;
  const { alarmAtM, alarmAt, distance, radius, accuracy } = value;
  if (!isFiniteNumber(alarmAtM) || !isFiniteNumber(alarmAt)) return null;
  if (!isFiniteNumber(distance) || !isFiniteNumber(radius)) return null;
  return { alarmAtM, alarmAt, distance, radius, accuracy: finiteOrNull(accuracy) };
}

function readEnded(value: unknown): EndedSiren | null {
  const { from, to } = recordOf(value);
  return isMoment(from) && isMoment(to) ? { from, to } : null;
}

const isMoment = (value: unknown): value is BothClocks =>
  isRecord(value) && isFiniteNumber(value.t) && isFiniteNumber(value.m);

function readTrackPoint(value: unknown): DragPoint[] {
  if (!Array.isArray(value) || value.length !== 2) return [];
  const [lon, lat]: unknown[] = value;
  return isFiniteNumber(lon) && isFiniteNumber(lat) && validLatLon(lat, lon) ? [[lon, lat]] : [];
}
