// Chooses each instrument reading among this device's own and those that the crew relays.

import { InstrumentNormalizer } from "../nmea/instrumentNormalizer.ts";
import {
  type AttitudeReading,
  type ClockReading,
  type DepthReading,
  type Draft,
  type InstrumentSnapshot,
  type InstrumentValues,
  LOCAL_INSTRUMENTS,
  WIND_KEYS,
} from "../nmea/reading.ts";
import { soundingsOf } from "../nmea/soundings.ts";
import type { OwnFix } from "../position/boatPosition.ts";
import type { TrueWindFrom } from "../settings/boatParams.ts";
import {
  ATTITUDE_HISTORY_LIMIT,
  ATTITUDE_HISTORY_MS,
  FRESHNESS_MS,
  OBSERVATION_PAIR_MS,
  observationDelta,
  observationFresh,
  observationSeparation,
  type Stamp,
} from "../time/freshness.ts";
import { type ObservationClock, pageObservationClock } from "../time/observationClock.ts";
import {
  attitudeReading,
  crewInstrumentReadingsFromWire,
  hasCrewInstrumentReadings,
  INSTRUMENT_KEYS,
  type RelayedReadings,
} from "./relayedReadings.ts";
import { groupOf, type RelayedKey, type RelayGroup } from "./relayGroups.ts";

/** What the store reads of the crew's view. */
export interface CrewInstrumentsView {
  /** Wall time of the view, ms. */
  readonly at: number;
  /** The crew's GPS time at that moment. */
  readonly clock?: ClockReading;
  readonly instruments: readonly MemberInstrumentsView[];
}

/** The readings that one member relays. */
export interface MemberInstrumentsView {
  readonly from: string;
  readonly name: string;
  /** As received, each with its age at the view's time. */
  readonly readings: { readonly [K in RelayedKey]?: { readonly ageMs: number } };
  readonly attitudeHistory?: readonly unknown[];
  /** The groups that this device takes from the member. */
  readonly use: readonly RelayGroup[];
}

/** The member that relayed a reading. */
export interface CrewSource {
  readonly deviceId: string;
  readonly name: string;
  /** When its readings were last heard, wall ms. */
  readonly heard: number;
}

export interface CrewChoice<K extends RelayedKey> extends CrewSource {
  readonly reading: InstrumentValues[K];
}

export type CrewSources = { readonly [K in RelayedKey]?: CrewSource };

export interface InstrumentSelection {
  readonly snapshot: InstrumentSnapshot;
  /** Only for readings taken from the crew. */
  readonly sources: CrewSources;
}

interface CrewPeerReadings {
  readonly name: string;
  readonly heard: number;
  readonly readings: RelayedReadings;
  readonly attitudeHistory: readonly AttitudeReading[];
  readonly use: ReadonlySet<RelayGroup>;
}

/** A reading in use. Without a source it is this device's own. */
interface Taken<K extends RelayedKey> {
  readonly reading: InstrumentValues[K];
  readonly source: CrewSource | undefined;
}

function fresh<K extends RelayedKey>(key: K, reading: InstrumentValues[K] | null | undefined, nowMs: number): boolean {
  return observationFresh(reading, nowMs, FRESHNESS_MS[key]);
}

export class CrewInstrumentStore {
  private readonly clock: ObservationClock;
  private readonly normalizer: InstrumentNormalizer;
  private readonly peers = new Map<string, CrewPeerReadings>();
  /** Outlives its member: a change of source never steps back in time. */
  private readonly lastUsed: Draft<RelayedReadings> = {};
  private readonly lastSources = new Map<RelayedKey, CrewSource | undefined>();

  constructor(clock: ObservationClock = pageObservationClock) {
    this.clock = clock;
    this.normalizer = new InstrumentNormalizer(clock);
  }

  /** The view with its clock, for whoever has GPS time only from there. `m` is the monotonic time of the view. */
  takeView(view: CrewInstrumentsView, m: number = this.clock.monotonicAt(view.at)): void {
    if (view.clock) this.clock.discipline(view.clock.gpsTime, m, view.clock.uncertaintyMs);
    this.takeReadings(view);
  }

  /** Replaces the crew's readings by those of the view. */
  takeReadings(view: CrewInstrumentsView): void {
    const listed = new Set(view.instruments.map(({ from }) => from));
    for (const id of this.ids()) if (!listed.has(id)) this.delete(id);
    for (const { from, name, readings, attitudeHistory = [], use } of view.instruments) {
      const timed = Object.entries(readings).map(([key, reading]) => [
        key,
        { ...reading, time: view.at - reading.ageMs },
      ]);
      const checked = crewInstrumentReadingsFromWire(Object.fromEntries(timed));
      const history = attitudeHistory.map(attitudeReading).filter((attitude) => attitude !== undefined);
      if (checked) this.update(from, name, checked, view.at, history, use);
    }
  }

  update(
    id: string,
    name: string,
    readings: RelayedReadings,
    heard: number,
    attitudeHistory: readonly AttitudeReading[] = [],
    use: readonly RelayGroup[] = [],
  ): void {
    if (id === "" || !hasCrewInstrumentReadings(readings)) return;
    this.peers.set(id, { name, heard, readings, attitudeHistory, use: new Set(use) });
  }

  ids(): string[] {
    return [...this.peers.keys()];
  }

  delete(id: string): void {
    this.peers.delete(id);
  }

  /** The member's reading while it is fresh. */
  choice<K extends RelayedKey>(key: K, id: string, nowMs: number, m: number): CrewChoice<K> | undefined {
    const peer = this.peers.get(id);
    const kept: InstrumentValues[K] | undefined = peer?.readings[key];
    const reading = kept && this.projected({ ...kept, deviceId: id }, nowMs, m);
    if (!peer || !reading || !fresh(key, reading, nowMs)) return undefined;
    return { deviceId: id, name: peer.name, heard: peer.heard, reading };
  }

  /** The reading of the member that this device takes the group from; while that one is silent, the newest of any. */
  crewReading<K extends RelayedKey>(key: K, nowMs: number, m: number): CrewChoice<K> | undefined {
    const group = groupOf(key);
    let elected: CrewChoice<K> | undefined;
    let newest: CrewChoice<K> | undefined;
    for (const [id, { use }] of this.peers) {
      const choice = this.choice(key, id, nowMs, m);
      if (!choice) continue;
      if (use.has(group)) elected = choice;
      if (!newest || better(choice, newest)) newest = choice;
    }
    return elected ?? newest;
  }

  /** Keeps to the last source until the new one's reading has caught up with the last one used. */
  steady<K extends RelayedKey>(key: K, taken: Taken<K> | undefined, nowMs: number, m: number): Taken<K> | undefined {
    const reading: InstrumentValues[K] | undefined = this.lastUsed[key];
    const last = reading && { reading, source: this.lastSources.get(key) };
    const used = taken && last && stepsBack(taken, last) ? (this.stillUsable(key, last, nowMs, m) ?? taken) : taken;
    if (used) {
      this.lastUsed[key] = used.reading;
      this.lastSources.set(key, used.source);
    }
    return used;
  }

  private stillUsable<K extends RelayedKey>(key: K, last: Taken<K>, nowMs: number, m: number): Taken<K> | undefined {
    const newer = last.source && this.choice(key, last.source.deviceId, nowMs, m);
    if (newer && observationDelta(newer.reading, last.reading) >= 0) return takenOf(newer);
    const reading = this.projected(last.reading, nowMs, m);
    return reading && fresh(key, reading, nowMs) ? { ...last, reading } : undefined;
  }

  /** The reading with its time moved to when this device's clock says that it was observed. */
  projected<T extends Stamp>(reading: T, nowMs: number, m: number): T | undefined {
    return reading.observedAt === undefined ? reading : this.clock.project(reading, nowMs, m);
  }

  /** One snapshot for every consumer: this device's own readings while fresh, else the crew's. */
  effectiveSnapshot(
    own: InstrumentSnapshot,
    nowMs: number,
    m: number = this.clock.monotonicAt(nowMs),
    ownFix: OwnFix | null = null,
    windFrom: TrueWindFrom = "instruments",
  ): InstrumentSelection {
    const local = this.localReadings(own, nowMs, m);
    const chosen: Draft<InstrumentSnapshot> = {};
    const sources: Draft<CrewSources> = {};
    for (const key of INSTRUMENT_KEYS) {
      if (key !== "motion") this.choose(key, local, chosen, sources, nowMs, m);
    }
    this.takeMotion(local, chosen, sources, nowMs, m);
    if (!sources.position) {
      if (own.hdop) chosen.hdop = own.hdop;
      if (own.gpsError) chosen.gpsError = own.gpsError;
    }
    const attitudeSource = chosen.attitude ? sources.attitude : sources.position;
    const history = this.attitudeHistory(own, attitudeSource, nowMs, m);
    if (history.length > 0) chosen._attitudeHistory = history;
    const soundings = chosen.depth && !sources.depth && this.soundings(own, nowMs, m);
    if (soundings) chosen.soundings = soundings;
    const snapshot = this.normalizer.normalize(chosen, nowMs, m, ownFix, windFrom);
    this.nameWindSources(chosen, snapshot, sources);
    return { snapshot, sources };
  }

  private soundings(
    { _depthSources, _receivers }: InstrumentSnapshot,
    nowMs: number,
    m: number,
  ): readonly DepthReading[] | undefined {
    if (!_depthSources || _depthSources.size < 2) return undefined;
    const readings = [..._depthSources.values()].map((depth) => this.placed(depth, LOCAL_INSTRUMENTS, nowMs, m));
    return soundingsOf(
      readings.filter((depth) => depth !== undefined).filter((depth) => fresh("depth", depth, nowMs)),
      _receivers,
    );
  }

  /** This device's own readings, each placed on GPS time. */
  private localReadings(own: InstrumentSnapshot, nowMs: number, m: number): RelayedReadings {
    const kept: RelayedReadings = own;
    const local: Draft<RelayedReadings> = {};
    const place = <K extends RelayedKey>(key: K) => {
      const received: InstrumentValues[K] | undefined = kept[key];
      const reading = received && this.placed(received, LOCAL_INSTRUMENTS, nowMs, m);
      if (reading) local[key] = reading;
    };
    for (const key of INSTRUMENT_KEYS) place(key);
    return local;
  }

  private placed<T extends Stamp>(reading: T, deviceId: string, nowMs: number, m: number): T | undefined {
    const stamp = reading.observedAt === undefined ? this.clock.stamp({ time: reading.time, wall: nowMs, m }) : null;
    return this.projected({ ...reading, ...stamp, deviceId }, nowMs, m);
  }

  private choose<K extends Exclude<RelayedKey, "motion">>(
    key: K,
    local: RelayedReadings,
    chosen: Draft<InstrumentSnapshot>,
    sources: Draft<CrewSources>,
    nowMs: number,
    m: number,
  ): void {
    const own: InstrumentValues[K] | undefined = local[key];
    const ownTaken: Taken<K> | undefined =
      own && fresh(key, own, nowMs) ? { reading: own, source: undefined } : undefined;
    // A phone's barometer hangs in a warm cabin or a pocket: the boat's own goes before it.
    const phone = key === "pressure" && own?.source === "BARO";
    const crew = !ownTaken || phone ? this.crewReading(key, nowMs, m) : undefined;
    const crewFirst = crew && (!ownTaken || crew.reading.source !== "BARO");
    const taken = this.steady(key, crewFirst ? takenOf(crew) : ownTaken, nowMs, m);
    if (!taken) return;
    put(chosen, key, taken.reading);
    if (taken.source) sources[key] = taken.source;
  }

  /** Course and speed come from the device that gives the position, and only when they belong to it. */
  private takeMotion(
    local: RelayedReadings,
    chosen: Draft<InstrumentSnapshot>,
    sources: Draft<CrewSources>,
    nowMs: number,
    m: number,
  ): void {
    const { position } = chosen;
    const source = sources.position;
    const motion = source ? this.choice("motion", source.deviceId, nowMs, m)?.reading : local.motion;
    if (!position || !motion || !fresh("motion", motion, nowMs) || motion.talker !== position.talker) return;
    if (observationSeparation(motion, position) > OBSERVATION_PAIR_MS) return;
    chosen.motion = motion;
    if (source) sources.motion = source;
  }

  private attitudeHistory(
    own: InstrumentSnapshot,
    source: CrewSource | undefined,
    nowMs: number,
    m: number,
  ): AttitudeReading[] {
    const kept = source ? this.peers.get(source.deviceId)?.attitudeHistory : own._attitudeHistory;
    return (kept ?? [])
      .map((attitude) => this.placed(attitude, source?.deviceId ?? LOCAL_INSTRUMENTS, nowMs, m))
      .filter((attitude) => attitude !== undefined)
      .filter((attitude) => observationFresh(attitude, nowMs, ATTITUDE_HISTORY_MS))
      .slice(-ATTITUDE_HISTORY_LIMIT);
  }

  /** The normaliser may have removed a wind, or computed it from one that another device relayed. */
  private nameWindSources(
    chosen: InstrumentSnapshot,
    normalized: InstrumentSnapshot,
    sources: Draft<CrewSources>,
  ): void {
    for (const key of WIND_KEYS) {
      const id = normalized[key]?.deviceId;
      if (id === chosen[key]?.deviceId) continue;
      const peer = id === undefined ? undefined : this.peers.get(id);
      if (id !== undefined && peer) sources[key] = { deviceId: id, name: peer.name, heard: peer.heard };
      else delete sources[key];
    }
  }
}

function put<K extends RelayedKey>(snapshot: Draft<InstrumentSnapshot>, key: K, reading: InstrumentValues[K]): void {
  const readings: Draft<RelayedReadings> = snapshot;
  readings[key] = reading;
}

function takenOf<K extends RelayedKey>({ reading, ...source }: CrewChoice<K>): Taken<K> {
  return { reading, source };
}

function stepsBack(next: Taken<RelayedKey>, last: Taken<RelayedKey>): boolean {
  return next.reading.deviceId !== last.reading.deviceId && observationDelta(next.reading, last.reading) < 0;
}

/** The newer one, but the boat's own barometer before a phone's. */
function better(a: CrewChoice<RelayedKey>, b: CrewChoice<RelayedKey>): boolean {
  const phone = a.reading.source === "BARO";
  if (phone !== (b.reading.source === "BARO")) return !phone;
  return a.reading.time > b.reading.time || (a.reading.time === b.reading.time && a.heard > b.heard);
}
