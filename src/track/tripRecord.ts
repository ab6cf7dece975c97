// A track's record in the account, and how it and the track on a device become the same.
import { isRecord, listOf, parseJson } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import type { SyncedRecord } from "../sync/recordMerge.ts";
import type { TrackMeta } from "./trackFix.ts";

export type TrackGap = readonly [from: number, to: number];
/** Longitude and latitude; a third number begins a new stretch. */
export type SketchPoint = readonly [lon: number, lat: number, breaks?: 1];

/** What is worked out once, when a track has ended. */
export interface TripSummary {
  readonly metres: number | null;
  readonly seconds: number | null;
  readonly sketch: readonly SketchPoint[] | null;
}

export interface TripRecord extends SyncedRecord, TripSummary {
  /** Wall ms. */
  readonly createdAt: number;
  /** "" when nobody knows which device recorded it. */
  readonly deviceId: string;
  readonly vessel: string | null;
  readonly start: number;
  readonly end: number | null;
  readonly name: string;
  readonly gaps: readonly TrackGap[];
  /** When it was taken off the list. */
  readonly hiddenAt: number | null;
  /** Present once the summary is final. */
  readonly digest: string | null;
}

/** A track of the list: recorded on this device, or with `remote` on another one of the account. */
export interface ListedTrack extends TrackMeta {
  readonly remote?: TripSummary & { readonly deviceId: string; readonly open: boolean; readonly digest: string | null };
}

export const TRACK_NAME_MAX = 200;
const GAPS_MAX = 1000;
const SKETCH_MAX = 2000;

const numberOf = (value: unknown): number | null => (isFiniteNumber(value) ? value : null);
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
const isGap = (gap: unknown): gap is TrackGap => Array.isArray(gap) && gap.length === 2 && gap.every(isFiniteNumber);
const isPoint = (point: unknown): point is SketchPoint =>
  Array.isArray(point) && point.length >= 2 && point.length <= 3 && point.every(isFiniteNumber);

const sketchOf = (value: unknown): readonly SketchPoint[] | null =>
  Array.isArray(value) ? value.slice(0, SKETCH_MAX).filter(isPoint) : null;

/** The fields that both the stored record and the account's row have, from whatever holds them. */
function contentOf(row: { readonly [field: string]: unknown }) {
  const { name, gaps, metres, seconds, sketch } = row;
  return {
    name: textOf(name).slice(0, TRACK_NAME_MAX),
    gaps: listOf(gaps).slice(0, GAPS_MAX).filter(isGap),
    ...{ metres: numberOf(metres), seconds: numberOf(seconds), sketch: sketchOf(sketch) },
  };
}

/** As this device keeps it; nothing for what is no record. */
export function parseTripRecord(value: unknown): TripRecord | undefined {
  if (!isRecord(value)) return undefined;
  const { id, start, end, updatedAt, createdAt, deviceId, vessel, hiddenAt, digest, owner, base } = value;
  if (typeof id !== "string" || id === "" || !isFiniteNumber(start) || !isFiniteNumber(updatedAt)) return undefined;
  return {
    ...{ id, start, updatedAt, end: numberOf(end), createdAt: numberOf(createdAt) ?? start },
    ...{ deviceId: textOf(deviceId), vessel: textOf(vessel) || null, hiddenAt: numberOf(hiddenAt) },
    ...contentOf(value),
    ...{ digest: textOf(digest) || null, deleted: value.deleted === true, dirty: value.dirty !== false },
    ...{ owner: textOf(owner) || null, base: numberOf(base) },
  };
}

const timeOf = (text: unknown): number | null => {
  const time = typeof text === "string" ? Date.parse(text) : Number.NaN;
  return Number.isFinite(time) ? time : null;
};

/** As the account's table has it. */
export function tripFromRow(row: unknown): TripRecord | undefined {
  if (!isRecord(row)) return undefined;
  const { id, start_ms: start, end_ms: end, device_id: deviceId, vessel_id: vessel, derived_digest: digest } = row;
  const updatedAt = timeOf(row.updated_at);
  if (typeof id !== "string" || id === "" || updatedAt === null || typeof row.server_updated_at !== "string") return;
  if (!Number.isSafeInteger(start) || typeof deviceId !== "string") return undefined;
  return {
    ...{ id, updatedAt, deviceId, start: Number(start), createdAt: Number(start), end: numberOf(end) },
    ...{ vessel: textOf(vessel) || null, hiddenAt: timeOf(row.hidden_at), digest: textOf(digest) || null },
    ...contentOf(row),
    ...{ deleted: false, dirty: false, owner: null, base: null },
  };
}

const isoOf = (ms: number): string => new Date(ms).toISOString();

export const tripToRow = (record: TripRecord, user_id: string): object => ({
  ...{ id: record.id, user_id, start_ms: record.start, end_ms: record.end, device_id: record.deviceId },
  ...{ vessel_id: record.vessel, name: record.name, gaps: record.gaps, deleted: false },
  hidden_at: record.hiddenAt === null ? null : isoOf(record.hiddenAt),
  ...{ metres: record.metres, seconds: record.seconds, sketch: record.sketch, derived_digest: record.digest },
  updated_at: isoOf(record.updatedAt),
});

// The same on both sides

type Synced = Pick<TripRecord, "start" | "end" | "name" | "gaps" | "vessel"> & { readonly hidden: boolean };

const signatureOf = ({ start, end, name, gaps, vessel, hidden }: Synced): string =>
  JSON.stringify([start, end, name, gaps, vessel, hidden]);

const metaSynced = ({ start, end, name = "", gaps = [], vessel = null, deleted = false }: SyncedMeta): Synced => ({
  ...{ start, end, name, gaps, vessel, hidden: deleted },
});
type SyncedMeta = Omit<TrackMeta, "vessel"> & { readonly vessel?: string | null };

export const tripSignature = (record: TripRecord): string =>
  signatureOf({ ...record, hidden: record.hiddenAt !== null });

export const metaSignature = (meta: TrackMeta): string => signatureOf(metaSynced(meta));

/** The name in a signature. */
const agreedName = (signature: string | undefined): string => textOf(listOf(parseJson(signature))[2]);

export interface TripsPicture {
  readonly account: string;
  readonly device: string;
  /** The account's own tracks on this device. */
  readonly metas: readonly TrackMeta[];
  /** Nothing was recorded along these. */
  readonly empty: ReadonlySet<string>;
  readonly records: ReadonlyMap<string, TripRecord>;
  /** By the track's id, what both sides last had. */
  readonly agreed: ReadonlyMap<string, string>;
  readonly now: number;
}

export interface TripChanges {
  readonly put: readonly TripRecord[];
  readonly agreed: ReadonlyMap<string, string>;
  /** Tracks that another device changed. */
  readonly apply: readonly TrackMeta[];
}

/**
 * Compares each track with its record, by what both last had in common. A track that is missing here was lost with the
 * browser's data: its record stays, and is shown as another device's. Only a deletion takes one off the list.
 */
export function reconcileTrips({ account, device, metas, empty, records, agreed, now }: TripsPicture): TripChanges {
  const put: TripRecord[] = [];
  const apply: TrackMeta[] = [];
  const next = new Map<string, string>();
  const rewrite = (meta: TrackMeta, record?: TripRecord) => {
    put.push(recordFrom(meta, record, { account, device, now }));
    next.set(meta.id, metaSignature(meta));
  };
  for (const meta of metas) {
    const record = records.get(meta.id);
    const before = agreed.get(meta.id);
    if (record && record.owner !== null && record.owner !== account) continue;
    const local = metaSignature(meta);
    if (!record) {
      if (!empty.has(meta.id) && !meta.deleted) rewrite(meta);
      continue;
    }
    const remote = tripSignature(record);
    if (local === remote) next.set(meta.id, local);
    else if (remote === before) rewrite(meta, record);
    else if (meta.end === null) {
      // How far it goes is known here, a name may come from another device. Several of the account's may hold it open: if
      // each insisted on its own, they would write over each other until it ends.
      const { name = "" } = meta;
      const named = record.name !== name && name === agreedName(before) ? { ...meta, name: record.name } : meta;
      if (named !== meta) apply.push(named);
      if (metaSignature(named) === remote) next.set(meta.id, remote);
      else rewrite(named, record);
    } else if (local === before) {
      apply.push(metaFrom(meta, record));
      next.set(meta.id, remote);
    } else {
      const merged = mergedMeta(meta, record);
      if (merged !== meta) apply.push(merged);
      if (metaSignature(merged) === remote) next.set(meta.id, remote);
      else rewrite(merged, record);
    }
  }
  return { put, agreed: next, apply };
}

/** A name from either side, and a deletion of either side. */
function mergedMeta(meta: TrackMeta, { name, hiddenAt }: TripRecord): TrackMeta {
  const takesName = !meta.name && name !== "";
  const isHidden = hiddenAt !== null && !meta.deleted;
  if (!takesName && !isHidden) return meta;
  return { ...meta, ...(takesName && { name }), ...(isHidden && { deleted: true }) };
}

function metaFrom(meta: TrackMeta, { start, end, name, gaps, vessel, hiddenAt }: TripRecord): TrackMeta {
  const { vessel: _vessel, ...rest } = meta;
  return { ...rest, start, end, name, gaps, deleted: hiddenAt !== null, ...(vessel !== null && { vessel }) };
}

function recordFrom(
  meta: TrackMeta,
  record: TripRecord | undefined,
  { account, device, now }: Pick<TripsPicture, "account" | "device" | "now">,
): TripRecord {
  const { hidden, ...synced } = metaSynced(meta);
  const summary = { metres: null, seconds: null, sketch: null, digest: null, base: null };
  return {
    ...(record ?? summary),
    ...{ id: meta.id, createdAt: meta.start, deviceId: record?.deviceId || device, ...synced },
    hiddenAt: hidden ? (record?.hiddenAt ?? now) : null,
    updatedAt: stampAfter(record?.updatedAt, now),
    ...{ deleted: false, dirty: true, owner: account },
  };
}

/** Each edit has a later time than the one before. */
export const stampAfter = (before: number | undefined, now: number): number => Math.max(now, (before ?? 0) + 1);

/** One that another device still records goes on after the record's last change. */
export const trackEnd = ({ end, remote }: Pick<ListedTrack, "end" | "remote">, now: number): number =>
  end === null || remote?.open ? now : end;

/** A track that has no positions on this device. */
export function remoteTrack(record: TripRecord): ListedTrack {
  const { id, start, end, name, vessel, gaps, metres, seconds, sketch, digest, deviceId, updatedAt, owner } = record;
  return {
    ...{ id, start, end: end ?? Math.max(updatedAt, start + (seconds ?? 0) * 1000), name, gaps },
    ...(vessel !== null && { vessel }),
    ...(owner !== null && { owner }),
    remote: { metres, seconds, sketch, digest, deviceId, open: end === null },
  };
}
