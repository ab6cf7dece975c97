// What one AIS receiver has heard: vessels, what they say of themselves, and the own boat's numbers.
import { keepRecent } from "../../keepRecent.ts";
import { AisNmeaDecoder, aisFromRaw, aisObservationTime } from "../../nmea/ais/aisNmeaDecoder.ts";
import type { AisMessage, AisPosition, AisRaw, AisStaticFields } from "../../nmea/aisRecord.ts";
import type { Draft } from "../../nmea/reading.ts";
import { aisShown, staler } from "./aisShown.ts";
import { mergeAisStatic, parseAisStaticRecord } from "./aisStatic.ts";
import {
  AIS_GONE_S,
  AIS_IDENTITY_MAX_AGE_MS,
  AIS_MAX_TARGETS,
  type AisObservation,
  type AisOwnIdentity,
  type AisSnapshot,
  type AisStaticRecord,
  type AisTarget,
  aisStaleS,
  MOTION_FIELDS,
  type MotionField,
} from "./aisTarget.ts";

const AIS_OWN_MMSI_MAX = 8;
/** An unchanged identity is saved again after an hour, or it would be too old after a restart. */
const AIS_STATIC_REFRESH_MS = 3_600_000;
/** A report further ahead than this and its own error was dated by a clock that has been set back since. */
const AHEAD_MAX_MS = 10_000;
/** A picture stays the same object for this long unless something changes: it travels whole when it is a new one. */
const SNAPSHOT_MIN_MS = 1000;

/** A vessel out of a Signal K server. */
export interface SignalKVessel {
  readonly mmsi: number;
  /** Seconds. */
  readonly t?: number | undefined;
  readonly own?: boolean | undefined;
  readonly lat?: number | undefined;
  readonly lon?: number | undefined;
  readonly cls?: "A" | "B" | null | undefined;
  readonly sog?: number | null | undefined;
  readonly cog?: number | null | undefined;
  readonly hdg?: number | null | undefined;
  readonly name?: string | null | undefined;
  readonly callsign?: string | null | undefined;
  readonly type?: number | null | undefined;
}

interface HeldTarget {
  /** The vessel as shown, once it has told its position. */
  readonly target: AisTarget | undefined;
  readonly identity: AisStaticRecord | undefined;
  /** Up to when each motion field stands without being reported again, seconds. */
  readonly until: { readonly [K in MotionField]?: number };
}

interface OwnIdentity extends AisOwnIdentity {
  /** Since when it has been reported without a long pause. */
  readonly since: number;
}

interface HeldSnapshot {
  readonly snapshot: AisSnapshot | null;
  readonly revision: number;
  readonly from: number;
  /** From then on the picture is no longer right. */
  readonly until: number;
}

/** A single stray report hides a number for ten minutes, a repeated one for a day. */
export function ownHoldMs({ time, since }: Pick<OwnIdentity, "time" | "since">): number {
  return time > since ? AIS_IDENTITY_MAX_AGE_MS : AIS_GONE_S * 1000;
}

export interface AisTargetStoreOptions {
  /** Hears every observation that changed the store. */
  readonly onObservation?: (observation: AisObservation) => void;
  /** What `staticSnapshot` gave before a restart, and the wall time now. */
  readonly saved?: { readonly statics: unknown; readonly nowMs: number };
}

/** Times are GPS ms. Every `ingest…` answers whether the store changed. */
export class LocalAisTargetStore {
  readonly #decoder = new AisNmeaDecoder();
  readonly #onObservation: ((observation: AisObservation) => void) | undefined;
  /** In the order of first arrival. */
  readonly #targets = new Map<number, HeldTarget>();
  /** In the order of the last report. */
  readonly #own = new Map<number, OwnIdentity>();
  /** In the order of the last update. */
  readonly #statics = new Map<number, AisStaticRecord>();
  #staticsDirty = false;
  #revision = 0;
  #held: HeldSnapshot | undefined;

  constructor({ onObservation, saved }: AisTargetStoreOptions = {}) {
    this.#onObservation = onObservation;
    if (!saved || !Array.isArray(saved.statics)) return;
    for (const value of saved.statics) {
      const record = parseAisStaticRecord(value);
      if (record && saved.nowMs - record.time < AIS_IDENTITY_MAX_AGE_MS)
        keepRecent(this.#statics, record.mmsi, record, AIS_MAX_TARGETS);
    }
  }

  /** One line as an instrument sent it. */
  ingestSentence(line: string, time: number, uncertaintyMs = 0): boolean {
    return this.#ingestDated(this.#decoder.accept(line, Math.round(time)), uncertaintyMs);
  }

  /** A radio message that a crew member relayed. */
  ingestRaw(raw: AisRaw, own: boolean, time: number, uncertaintyMs = 0): boolean {
    return this.#ingestDated(aisFromRaw(raw, own, time), uncertaintyMs);
  }

  /** A message decoded from another protocol. */
  ingestDecoded(message: AisMessage, time: number, uncertaintyMs = 0): boolean {
    return this.ingest({ message, time: aisObservationTime(message, Math.round(time)), uncertaintyMs });
  }

  ingestSignalK(vessel: SignalKVessel, time: number, uncertaintyMs = 0): boolean {
    const at = Math.round(vessel.t === undefined ? time : vessel.t * 1000);
    return this.ingest({ message: messageOfSignalK(vessel), time: at, uncertaintyMs });
  }

  /** A number of the own boat that came without a message. */
  ingestOwn(mmsi: number, time: number, uncertaintyMs = 0): boolean {
    return this.ingest({ message: { messageType: 0, mmsi, own: true }, time, uncertaintyMs });
  }

  #ingestDated(message: AisMessage | undefined, uncertaintyMs: number): boolean {
    return message?.observedAt !== undefined && this.ingest({ message, time: message.observedAt, uncertaintyMs });
  }

  ingest(observation: AisObservation): boolean {
    const { message, time, uncertaintyMs = 0 } = observation;
    if (!Number.isFinite(time)) return false;
    if (message.own) {
      if (!this.#takeOwn(message.mmsi, time, uncertaintyMs)) return false;
      this.#revision++;
      this.#onObservation?.(observation);
      return true;
    }
    const own = this.#own.get(message.mmsi);
    if (own && time < own.time + ownHoldMs(own)) return false;
    const held = this.#takeReport(message, time, uncertaintyMs);
    this.#revision++;
    this.#onObservation?.(completed(observation, held.target));
    return true;
  }

  #takeOwn(mmsi: number, time: number, uncertaintyMs: number): boolean {
    const last = this.#own.get(mmsi);
    if (last && last.time > time) return false;
    const since = last && time - last.time < ownHoldMs(last) ? last.since : time;
    keepRecent(this.#own, mmsi, { mmsi, time, uncertaintyMs, since }, AIS_OWN_MMSI_MAX);
    this.#targets.delete(mmsi);
    return true;
  }

  #takeReport(message: AisMessage, time: number, uncertaintyMs: number): HeldTarget {
    const { mmsi, position, static: fields } = message;
    let held = this.#targets.get(mmsi) ?? this.#newTarget(mmsi, time);
    if (position && (held.target === undefined || held.target.t * 1000 <= time)) {
      held = withPosition(held, mmsi, position, time, uncertaintyMs);
    }
    if (fields && Object.keys(fields).length > 0) held = withIdentity(held, this.#takeStatic(held, mmsi, fields, time));
    this.#targets.set(mmsi, held);
    if (this.#targets.size > AIS_MAX_TARGETS) this.#targets.delete(stalestMmsi(this.#targets));
    return held;
  }

  #newTarget(mmsi: number, time: number): HeldTarget {
    const known = this.#statics.get(mmsi);
    const identity = known && time - known.time < AIS_IDENTITY_MAX_AGE_MS ? known : undefined;
    return { target: undefined, identity, until: {} };
  }

  #takeStatic(held: HeldTarget, mmsi: number, fields: AisStaticFields, time: number): AisStaticRecord {
    const { name = null, callsign = null, type = null, dim = null } = fields;
    const merged = mergeAisStatic(held.identity, { mmsi, time, name, callsign, type, dim });
    const saved = this.#statics.get(mmsi);
    if (!saved || time - saved.time >= AIS_STATIC_REFRESH_MS || !sameIdentity(saved, merged)) this.#staticsDirty = true;
    keepRecent(this.#statics, merged.mmsi, merged, AIS_MAX_TARGETS);
    return merged;
  }

  /** Forgets the vessels and the own numbers, for their times turned out to be wrong. What vessels said of themselves stays. */
  dropReports(): void {
    this.#targets.clear();
    this.#own.clear();
    this.#revision++;
  }

  /** The vessels whose position is not too old, neither aged nor ordered, and the own numbers that still hold. */
  current(nowMs: number): { targets: AisTarget[]; own: AisOwnIdentity[] } {
    const targets: AisTarget[] = [];
    for (const [mmsi, { target }] of this.#targets) {
      if (!target) continue;
      const ageMs = nowMs - target.t * 1000;
      if (ageMs >= AIS_GONE_S * 1000 || isAhead(ageMs, target.uncertaintyMs)) this.#targets.delete(mmsi);
      else targets.push(target);
    }
    return {
      targets,
      own: this.#currentOwn(nowMs).map(({ mmsi, time, uncertaintyMs }) => ({ mmsi, time, uncertaintyMs })),
    };
  }

  #currentOwn(nowMs: number): OwnIdentity[] {
    for (const [mmsi, own] of this.#own) {
      const ageMs = nowMs - own.time;
      if (ageMs >= ownHoldMs(own)) this.#own.delete(mmsi);
      // The own boat must stay hidden although its reports were dated by a clock that ran ahead.
      else if (isAhead(ageMs, own.uncertaintyMs))
        this.#own.set(mmsi, { ...own, time: nowMs, since: own.since + ageMs });
    }
    return [...this.#own.values()];
  }

  /** The picture at that time, null when there is nothing in it. The same object while nothing changes, for a second at most. */
  snapshot(nowMs: number): AisSnapshot | null {
    const held = this.#held;
    const isRight = held && held.revision === this.#revision && nowMs >= held.from && nowMs < held.until;
    if (isRight && nowMs - held.from < SNAPSHOT_MIN_MS) return held.snapshot;
    const { targets, own } = this.current(nowMs);
    const clock = { gpsTime: nowMs, at: nowMs, uncertaintyMs: 0 };
    const all: AisSnapshot = { clock, now: nowMs / 1000, receivedAt: nowMs, targets, own };
    const snapshot = { ...all, targets: aisShown(all, nowMs).map(({ target }) => target) };
    const isEmpty = snapshot.targets.length === 0 && own.length === 0;
    const until = this.#rightUntil(targets, nowMs);
    this.#held = { snapshot: isEmpty ? null : snapshot, revision: this.#revision, from: nowMs, until };
    return this.#held.snapshot;
  }

  /** When the first target comes due or goes, or an own number stops being hidden. */
  #rightUntil(targets: readonly AisTarget[], nowMs: number): number {
    let until = Number.POSITIVE_INFINITY;
    for (const { t } of targets) until = Math.min(until, t * 1000 > nowMs ? t * 1000 : (t + AIS_GONE_S) * 1000);
    for (const own of this.#own.values()) until = Math.min(until, own.time + ownHoldMs(own));
    return until;
  }

  /** What to save of the vessels, the last updated at the end. */
  staticSnapshot(nowMs: number): AisStaticRecord[] {
    for (const [mmsi, { time }] of this.#statics) {
      if (nowMs - time >= AIS_IDENTITY_MAX_AGE_MS) this.#statics.delete(mmsi);
    }
    return [...this.#statics.values()];
  }

  /** Whether there is something new to save; asked once, it is forgotten. */
  takeStaticsDirty(): boolean {
    const dirty = this.#staticsDirty;
    this.#staticsDirty = false;
    return dirty;
  }
}

function isAhead(ageMs: number, uncertaintyMs = 0): boolean {
  return -ageMs > uncertaintyMs + AHEAD_MAX_MS;
}

function withPosition(
  { target: last, identity, until }: HeldTarget,
  mmsi: number,
  position: AisPosition,
  time: number,
  uncertaintyMs: number,
): HeldTarget {
  const { lat, lon, accurate } = position;
  const t = time / 1000;
  const cls = position.cls ?? last?.cls ?? null;
  const target: Draft<AisTarget> = {
    mmsi,
    lat,
    lon,
    t,
    source: "local",
    observedAt: time,
    uncertaintyMs,
    cls,
    name: identity?.name ?? null,
    callsign: identity?.callsign ?? null,
    type: identity?.type ?? null,
    dim: identity?.dim ?? null,
  };
  if (identity) target.staticAt = identity.time;
  if (accurate !== undefined) target.accurate = accurate;
  const stands: { [K in MotionField]?: number } = {};
  for (const field of MOTION_FIELDS) {
    const value = position[field] === undefined && t < (until[field] ?? 0) ? last?.[field] : position[field];
    if (value !== undefined) target[field] = value;
  }
  const staleS = aisStaleS(target);
  for (const field of MOTION_FIELDS) {
    if (target[field] !== undefined) stands[field] = position[field] === undefined ? (until[field] ?? 0) : t + staleS;
  }
  return { target, identity, until: stands };
}

function withIdentity({ target, until }: HeldTarget, identity: AisStaticRecord): HeldTarget {
  const { name, callsign, type, dim, time } = identity;
  return { target: target && { ...target, name, callsign, type, dim, staticAt: time }, identity, until };
}

function sameIdentity(a: AisStaticRecord, b: AisStaticRecord): boolean {
  return a.name === b.name && a.callsign === b.callsign && a.type === b.type && String(a.dim) === String(b.dim);
}

/** A vessel without a position goes first. */
function stalestMmsi(targets: ReadonlyMap<number, HeldTarget>): number {
  let stalest = { mmsi: 0, t: Number.POSITIVE_INFINITY };
  for (const [mmsi, { target }] of targets) {
    if (!target) return mmsi;
    if (staler(target, stalest)) stalest = target;
  }
  return stalest.mmsi;
}

/** A report that will be written out again for the crew carries the class and motion that are held now. */
function completed(observation: AisObservation, held: AisTarget | undefined): AisObservation {
  const { message } = observation;
  if (!message.position || message.raw || !held) return observation;
  const position: Draft<AisPosition> = { ...message.position, cls: message.position.cls ?? held.cls };
  for (const field of MOTION_FIELDS) {
    const value = position[field] ?? held[field];
    if (position[field] === undefined && value !== undefined) position[field] = value;
  }
  return { ...observation, message: { ...message, position } };
}

function messageOfSignalK(vessel: SignalKVessel): AisMessage {
  const { mmsi, own = false, lat, lon, cls = null, name, callsign, type } = vessel;
  const message: Draft<AisMessage> = { messageType: 0, mmsi, own };
  if (lat !== undefined && lon !== undefined) {
    const position: Draft<AisPosition> = { lat, lon, cls };
    for (const field of ["sog", "cog", "hdg"] as const) {
      const value = vessel[field];
      if (value !== undefined) position[field] = value;
    }
    message.position = position;
  }
  const fields: Draft<AisStaticFields> = {};
  if (name) fields.name = name;
  if (callsign) fields.callsign = callsign;
  if (type !== undefined && type !== null) fields.type = type;
  if (Object.keys(fields).length > 0) message.static = fields;
  return message;
}
