// Deltas of a Signal K server as readings of the own boat and AIS targets of the others.
import { asText, isRecord, type JsonRecord, listOf } from "../../json.ts";
import { keepRecent } from "../../keepRecent.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { mmsiOf } from "../aisRecord.ts";
import type { SentenceReading } from "../reading.ts";
import { SAME_DEPTH_M } from "../soundings.ts";
import { SignalKClocks } from "./clocks.ts";
import { BOAT_PATHS, boatReadings, OWN_PATHS, sensorReadings } from "./readings.ts";
import { SIGNALK_AIS_FIELD_STALE_MS, type SignalKTarget, signalKTarget, VESSEL_PATHS } from "./target.ts";
import {
  freshTimed,
  latestTimedStateMs,
  mmsiFromContext,
  normalizeSignalKContext,
  plausibleTime,
  pruneTimedState,
  signalKStamp,
  storeTimed,
  type TimedTable,
} from "./values.ts";

/** Other vessels held at most. */
const AIS_MAX_TARGETS = 512;
/** GPS receivers and sounders of the own boat. */
const SENSORS_MAX = 64;
/** Contexts of the own boat taken at most. */
const SELF_CONTEXTS_MAX = 64;

const OWN_CONTEXT = "vessels.self";
const UTC_PATH = "navigation.datetime";

/** Who tells one of these is a GPS receiver or a sounder. One without a fix may tell its quality alone. */
const SENSOR_PATHS: ReadonlySet<string> = new Set([
  BOAT_PATHS.position,
  BOAT_PATHS.gnssQuality,
  BOAT_PATHS.gnssHdop,
  BOAT_PATHS.belowTransducer,
]);

/** What is held of the own boat and of others: only what is read, for a server may name any number of paths. */
const OWN_HELD: ReadonlySet<string> = new Set(["mmsi", ...Object.values(BOAT_PATHS)]);
const VESSEL_HELD: ReadonlySet<string> = new Set(Object.values(VESSEL_PATHS));

/** After this silence the position of another kind of sentence stands in. */
const SENTENCE_SILENT_MS = 3000;

/** A GPS receiver or a sounder. */
interface Sensor {
  readonly table: TimedTable;
  /** The kind of sentence that its position comes from, and when that last told one. */
  readonly position: { sentence: string; heardMs: number };
}

export interface MappedDelta {
  readonly readings: readonly SentenceReading[];
  readonly ais: readonly SignalKTarget[];
}

interface PathValue {
  readonly path: string;
  readonly value: unknown;
}

/** Lives as long as one connection to one server. */
export class SignalKMapper {
  /** The contexts that mean the own boat, in the order in which they were told. */
  readonly selfContexts = new Set(["self", OWN_CONTEXT]);
  /** What all of her instruments tell together. */
  readonly self: TimedTable = new Map();
  /** By source, what each GPS receiver and each sounder tells of its own: two of them never mix. */
  readonly sensors = new Map<string, Sensor>();
  /** By MMSI. */
  readonly vessels = new Map<number, TimedTable>();
  readonly clocks = new SignalKClocks();
  /** Apart, because the sources of other vessels' data must not move the boat's own offset. */
  readonly vesselClocks = new SignalKClocks();

  /** The last UTC that a receiver of the boat told, and whether another is new. */
  #utcMs: number | undefined;
  #isUtcNew = false;

  /** UTC as a receiver of the boat has told it since this was last asked. */
  takeUtc(): number | undefined {
    const isNew = this.#isUtcNew;
    this.#isUtcNew = false;
    return isNew ? this.#utcMs : undefined;
  }

  /** The first that a server tells may be hours old: only one that moves is the time now. */
  #noteUtc(value: unknown): void {
    const ms = signalKStamp(value);
    if (ms === undefined || ms === this.#utcMs) return;
    this.#isUtcNew = this.#utcMs !== undefined;
    this.#utcMs = ms;
  }

  setSelfContext(context: unknown): void {
    const known = normalizeSignalKContext(context);
    if (known !== undefined && this.selfContexts.size < SELF_CONTEXTS_MAX) this.selfContexts.add(known);
  }

  /** Takes the server's first message: who the own boat is, and what the server's clock says. */
  greet(hello: JsonRecord, receivedAt: number): void {
    this.setSelfContext(hello.self);
    const stamp = signalKStamp(hello.timestamp);
    if (stamp === undefined) return;
    this.clocks.greet(stamp, receivedAt);
    this.vesselClocks.greet(stamp, receivedAt);
  }

  /** How far the server's stamps are off this device's clock, or null while that is unknown. */
  clockOffMs(now: number): number | null {
    return this.clocks.offMs(now);
  }

  /** This device slept or its clock was set: no time that is held can be compared with the next one. */
  forgetTimes(): void {
    for (const clocks of [this.clocks, this.vesselClocks]) clocks.forget();
    for (const path of this.self.keys()) if (path !== "mmsi") this.self.delete(path);
    this.sensors.clear();
    this.vessels.clear();
  }

  accept(delta: JsonRecord, receivedAt: number): MappedDelta {
    const readings: SentenceReading[] = [];
    const ais: SignalKTarget[] = [];
    if (ofNoVessel(delta.context)) return { readings, ais };
    const context = normalizeSignalKContext(delta.context) ?? OWN_CONTEXT;
    for (const update of listOf(delta.updates)) {
      if (!isRecord(update)) continue;
      const values = pathValues(update);
      // Asked for each update anew, for the one before may have named the own boat.
      const own = this.selfContexts.has(context);
      const time = localTime(update, context, values, receivedAt, own ? this.clocks : this.vesselClocks);
      if (own) {
        readings.push(...this.#takeOwn(update, values, time, receivedAt));
        const mmsi = this.#ownMmsi(context);
        if (mmsi !== undefined && plausibleTime(time, receivedAt)) ais.push({ mmsi, own: true, t: time / 1000 });
      } else {
        const target = this.#takeVessel(mmsiFromContext(context), values, time, receivedAt);
        if (target) ais.push(target);
      }
    }
    return { readings, ais };
  }

  #takeOwn(update: JsonRecord, values: readonly PathValue[], time: number, receivedAt: number): SentenceReading[] {
    const source = sourceKey(update);
    const sentence = sentenceOf(update);
    const sensor = this.#sensor(source, values);
    const stored = new Set<string>();
    for (const { path, value } of values) {
      if (path === "self") this.setSelfContext(value);
      if (path === UTC_PATH) this.#noteUtc(value);
      if (!OWN_HELD.has(path)) continue;
      const isPosition = path === BOAT_PATHS.position;
      if (sensor && isPosition && isRoundedOtherwise(sensor, sentence, receivedAt)) continue;
      const table = sensor && OWN_PATHS.has(path) ? sensor.table : this.self;
      if (!storeTimed(table, path, value, time, receivedAt)) continue;
      stored.add(path);
      if (sensor && isPosition && value !== null) Object.assign(sensor.position, { sentence, heardMs: receivedAt });
    }
    const readings = boatReadings(this.self, stored, receivedAt);
    // What it does not tell itself another source may: a computed depth below the keel, or a speed.
    const told = sensor
      ? new Map([...this.self, ...this.#surfaceOver(sensor, receivedAt), ...sensor.table])
      : this.self;
    return [...readings, ...sensorReadings(told, stored, receivedAt, sensor ? source : undefined)];
  }

  /** The values of one GPS receiver or sounder; nothing for a source that is neither. */
  #sensor(source: string, values: readonly PathValue[]): Sensor | undefined {
    const held = this.sensors.get(source);
    if (held || !values.some(({ path }) => SENSOR_PATHS.has(path))) return held;
    const sensor = { table: new Map(), position: { sentence: "", heardMs: Number.NEGATIVE_INFINITY } };
    keepRecent(this.sensors, source, sensor, SENSORS_MAX);
    return sensor;
  }

  /** Where a sounder that is heard in two ways lies below the surface, if only the other source of it tells that. */
  #surfaceOver({ table }: Sensor, now: number): TimedTable {
    const { belowTransducer, belowSurface } = BOAT_PATHS;
    const depthIn = (from: TimedTable, path: string) => {
      const value = freshTimed(from, path, now)?.value;
      return isFiniteNumber(value) ? value : Number.NaN;
    };
    const depthM = depthIn(table, belowTransducer);
    for (const { table: other } of this.sensors.values()) {
      const otherM = depthIn(other, belowTransducer);
      const value = depthM + depthIn(other, belowSurface) - otherM;
      const time = table.get(belowTransducer)?.time ?? now;
      if (Math.abs(otherM - depthM) <= SAME_DEPTH_M && value >= depthM)
        return new Map([[belowSurface, { value, time }]]);
    }
    return new Map();
  }

  #ownMmsi(context: string): number | undefined {
    let mmsi: unknown = mmsiFromContext(context);
    for (const known of this.selfContexts) mmsi ??= mmsiFromContext(known);
    mmsi ??= this.self.get("mmsi")?.value;
    if (typeof mmsi === "string" && /^\d{9}$/.test(mmsi)) mmsi = Number(mmsi);
    return mmsiOf(mmsi) ? mmsi : undefined;
  }

  #takeVessel(
    mmsi: number | undefined,
    values: readonly PathValue[],
    time: number,
    receivedAt: number,
  ): SignalKTarget | null {
    if (mmsi === undefined) return null;
    const table = this.#heldVessel(mmsi, receivedAt) ?? new Map();
    let stored = false;
    for (const { path, value } of values) {
      if (VESSEL_HELD.has(path) && storeTimed(table, path, value, time, receivedAt)) stored = true;
    }
    if (!stored) return null;
    this.vessels.set(mmsi, table);
    if (!this.#heldVessel(mmsi, receivedAt)) return null;
    if (this.vessels.size > AIS_MAX_TARGETS) this.#forgetOldest(receivedAt);
    return signalKTarget(mmsi, table, receivedAt);
  }

  /** What is held of a vessel and still up to date; one of whom nothing is left is forgotten. */
  #heldVessel(mmsi: number, now: number): TimedTable | undefined {
    const table = this.vessels.get(mmsi);
    if (table) pruneTimedState(table, now, SIGNALK_AIS_FIELD_STALE_MS);
    if (table?.size !== 0) return table;
    this.vessels.delete(mmsi);
    return undefined;
  }

  /** Makes room: whoever is out of date goes, and if nobody is, the vessel whose newest value is oldest. */
  #forgetOldest(now: number): void {
    let oldest: number | undefined;
    let oldestMs = Number.POSITIVE_INFINITY;
    for (const mmsi of this.vessels.keys()) {
      const table = this.#heldVessel(mmsi, now);
      const latestMs = table ? latestTimedStateMs(table) : Number.POSITIVE_INFINITY;
      if (latestMs >= oldestMs) continue;
      oldest = mmsi;
      oldestMs = latestMs;
    }
    if (this.vessels.size > AIS_MAX_TARGETS && oldest !== undefined) this.vessels.delete(oldest);
  }
}

/** Buoys, aircraft and shore stations have groups of their own: "atons.urn:mrn:imo:mmsi:992300001" is not the boat. */
function ofNoVessel(context: unknown): boolean {
  return typeof context === "string" && /^\s*(?!vessels\.)\w+\./.test(context);
}

/** A receiver may round its position otherwise in each kind of sentence: taken in turns, a frozen one seems to move. */
const isRoundedOtherwise = ({ position }: Sensor, sentence: string, receivedAt: number): boolean =>
  sentence !== position.sentence && receivedAt - position.heardMs < SENTENCE_SILENT_MS;

/** The update's time on this device's clock. Its stamp teaches that clock's offset on the way. */
function localTime(
  update: JsonRecord,
  context: string,
  values: readonly PathValue[],
  receivedAt: number,
  clocks: SignalKClocks,
): number {
  const stamp = signalKStamp(update.timestamp);
  if (stamp === undefined) return receivedAt;
  const source = `${sourceKey(update)} ${sentenceOf(update)}`;
  const fields = values.map(({ path }) => `${context}|${path}`);
  clocks.note(source, fields, stamp, receivedAt);
  return clocks.local(source, stamp);
}

/** Servers stamp a sentence that tells the time with that, and every other with their own clock. */
function sentenceOf({ source }: JsonRecord): string {
  return (isRecord(source) && asText(source.sentence)) || "";
}

/** The name of the instrument behind an update. */
function sourceKey(update: JsonRecord): string {
  if (typeof update.$source === "string") return update.$source;
  const { source } = update;
  if (!isRecord(source)) return "";
  const part = (value: unknown) => (typeof value === "object" ? "" : `${value ?? ""}`);
  return `${part(source.label)}.${part(source.src ?? source.talker)}`;
}

/** The update's values by path. What a server says of the vessel itself comes as a branch of its tree, under no path. */
function pathValues(update: JsonRecord): PathValue[] {
  const found: PathValue[] = [];
  for (const entry of listOf(update.values)) {
    if (!isRecord(entry)) continue;
    const { path, value } = entry;
    if (typeof path !== "string") continue;
    if (path !== "") found.push({ path, value });
    else if (isRecord(value)) found.push(...leaves(value));
  }
  return found;
}

function* leaves(branch: JsonRecord): Generator<PathValue> {
  const { communication } = branch;
  for (const path of ["mmsi", "name"]) if (Object.hasOwn(branch, path)) yield { path, value: branch[path] };
  if (!isRecord(communication)) return;
  for (const name of ["callsignVhf", "callsign"]) {
    if (Object.hasOwn(communication, name)) yield { path: `communication.${name}`, value: communication[name] };
  }
}
