// The watch core's one door for the boat's instruments.

import {
  CrewInstrumentStore,
  type CrewInstrumentsView,
  type InstrumentSelection,
} from "../crew/crewInstrumentStore.ts";
import { INSTRUMENT_KEYS } from "../crew/relayedReadings.ts";
import type { AisObservation, AisSnapshot } from "../data/ais/aisTarget.ts";
import { LocalAisTargetStore } from "../data/ais/aisTargetStore.ts";
import { asText, listOf, recordOf } from "../json.ts";
import { applyNmeaReading, onlyReceivers } from "../nmea/applyReading.ts";
import { ActisenseNgtBinaryFramer } from "../nmea/n2k/actisenseNgt.ts";
import { gnssUtcMs, ingestInstrument } from "../nmea/n2k/decode.ts";
import type { N2kFrame } from "../nmea/n2k/frame.ts";
import { N2kLineStream } from "../nmea/n2k/gatewayLines.ts";
import { LostFixes } from "../nmea/n2k/lostFixes.ts";
import { isLocalNmeaMode } from "../nmea/networkChanges.ts";
import type { InstrumentSnapshot, Receivers, SentenceReading } from "../nmea/reading.ts";
import { type AnchoredSpot, expectedReceiver, RECEIVERS_MAX } from "../nmea/receivers.ts";
import { busSender, lineSender, saidBy } from "../nmea/senders.ts";
import { parseNmeaSentence } from "../nmea/sentences/parseSentence.ts";
import { BOAT_SIGNALK_SOCKET, BoatSignalK, type BoatSignalKNews, parseBoatLink } from "../nmea/signalk/boatSignalK.ts";
import { earliest, isFiniteNumber } from "../numbers.ts";
import type { OwnFix } from "../position/boatPosition.ts";
import { type TrueWindFrom, trueWindFromOf } from "../settings/boatParams.ts";
import { FRESHNESS_MS, freshMsOf, observedMs } from "../time/freshness.ts";
import type { ObservationClock } from "../time/observationClock.ts";
import type { ToldUtc } from "../time/receiverUtc.ts";
import { sentenceUtc } from "../time/utcLabel.ts";
import type { StepClock } from "./context.ts";
import type { CrewFact } from "./crew/crewFacts.ts";
import type { CoreCommand, CoreInput } from "./input.ts";
import { linesOf, parseAisObservation, parseDepthSample, parseInstrumentSnapshot } from "./instrumentInput.ts";
import { parseOwnFix } from "./positionSource.ts";
import type { CoreLogRow, CoreRequest, Persist } from "./request.ts";

/** The link counts as heard for this long after it brought readings. */
const HEARD_MS = FRESHNESS_MS.position;
const AIS_SHOWN_MS = 1000;
const HPA_MIN = 850;
const HPA_MAX = 1100;
/** Byte streams come with names from outside; no device reads this many gateways. */
const BINARY_STREAMS_MAX = 16;
const GPS_NAME_MAX = 200;
/** Inputs that show the link at work. */
const LINK_KINDS: ReadonlySet<string> = new Set(["nmea", "nmea-batch", "n2k-bytes", "instruments"]);
/** Inputs that always go on as an instruments input. */
const SHARED_KINDS: ReadonlySet<string> = new Set([...LINK_KINDS, "depth-sample"]);

/** What the instrument source reads of the crew's view. */
export interface CrewRelayView extends CrewInstrumentsView {
  readonly ais: readonly unknown[];
}

interface BinaryStream {
  readonly stream: unknown;
  readonly framer: ActisenseNgtBinaryFramer;
}

/** `View` is the crew's view as the core knows it. */
export type InstrumentCommand =
  | { readonly type: "instruments.wind"; readonly from: TrueWindFrom }
  /** The Signal K server that the core connects to by itself. */
  | { readonly type: "instruments.link"; readonly link: LinkAddress | null; readonly transport?: "signalk" }
  /** How the link stands whose bytes the host or the page reads. */
  | { readonly type: "instruments.state"; readonly state: string }
  /** For trying out what a boat without instruments sees. */
  | { readonly type: "instruments.pretend-none"; readonly on: boolean };

interface LinkAddress {
  readonly url: string;
  readonly token: string | null;
  /** The server's context of the own boat. */
  readonly selfContext: string | null;
}

const gpsName = (value: unknown): string => (asText(value) ?? "").slice(0, GPS_NAME_MAX);

export class InstrumentSource<View extends CrewRelayView = CrewRelayView> {
  /** A setting that belongs to the restart record changed. */
  private dirty = false;
  /** The developer's switch: everything on this device behaves as if the boat had no instruments. */
  pretendNone: boolean;
  readonly signalK: BoatSignalK;
  ais: LocalAisTargetStore;

  private readonly clock: ObservationClock;
  private crew: CrewInstrumentStore;
  private local: InstrumentSnapshot = {};
  /** What the boat's server last told of her. */
  private server: InstrumentSnapshot | null = null;
  private windFrom: TrueWindFrom;
  /** The vessels of the restart record, until the first step says what time it is. */
  private savedAis: unknown;
  private aisNews: AisObservation[] = [];
  private readonly onObservation = (observation: AisObservation) => this.aisNews.push(observation);
  /** The AIS store holds reports that were heard before GPS time was known. */
  private aisOnDeviceClock = false;
  private lines = new N2kLineStream();
  private readonly lostFixes = new LostFixes();
  private readonly binary = new Map<string, BinaryStream>();
  /** How the host is connected to the instruments, as it last said. */
  private transport: string | null = null;
  private heardAt = Number.NEGATIVE_INFINITY;
  private shownAis: { readonly gpsTime: number; readonly picture: AisSnapshot | null } = { gpsTime: 0, picture: null };
  private own: OwnFix | null = null;
  private selected: InstrumentSelection = { snapshot: {}, sources: {} };
  private crewView: View | null = null;
  private stripped: { readonly of: View; readonly view: View } | null = null;
  private shown: { readonly of: InstrumentSnapshot; readonly view: InstrumentSnapshot } | null = null;
  private notReadingLogged = false;
  private lastT = 0;
  /** The receiver that the boat's position stays with; empty before there was one. */
  private gps: string;
  /** The one that stands in for it, or itself. */
  private followed: string;
  /** That one, if it was taken for hers from outside her circle; else empty. */
  private afar: string;
  /** The other addresses of the network that are other boats'. */
  private beside: readonly string[];
  /** The receivers found this device's clock some hours wrong. */
  private isHourOff: boolean;
  private spot: AnchoredSpot | null = null;

  /** `saved` is what `snapshot` gave before a restart. */
  constructor(clock: ObservationClock, saved?: unknown) {
    const record = recordOf(saved);
    this.clock = clock;
    this.crew = new CrewInstrumentStore(clock);
    this.signalK = new BoatSignalK(parseBoatLink(record.link));
    this.windFrom = trueWindFromOf(record.windFrom);
    this.pretendNone = record.pretendNone === true;
    this.savedAis = record.ais;
    this.gps = gpsName(record.gps);
    this.followed = gpsName(record.followed) || this.gps;
    this.afar = gpsName(record.afar);
    this.beside = listOf(record.beside).slice(0, RECEIVERS_MAX).map(gpsName);
    this.isHourOff = record.isHourOff === true;
    if (this.isHourOff) clock.receivers.expect();
    this.ais = new LocalAisTargetStore({ onObservation: this.onObservation });
  }

  /** Takes what the input brings of instruments. Answers the input that the crew link then shares. */
  ingest(input: CoreInput, requests: CoreRequest[], spot: AnchoredSpot | null = null): CoreInput {
    const { t, m } = input;
    if (!isFiniteNumber(t) || !isFiniteNumber(m)) return input;
    const now = { t, m };
    this.spot = spot;
    this.signalK.spot = spot;
    if (this.lastT === 0 && this.gps !== "") {
      this.expectGps({ ...expectedReceiver(this.gps, t, this.beside, this.followed), afar: this.afar });
    }
    this.lastT = t;
    const isSetAnew = this.clock.wasSetAnew();
    if (this.clock.apartMs !== 0 || isSetAnew) this.clocksApart(this.clock.apartMs);
    this.readyAis(now);
    this.takeSetting(input.cmd);
    const fromServer = input.kind === "socket" && input.id === BOAT_SIGNALK_SOCKET;
    const news = fromServer ? this.signalK.socket(m, t, input, requests) : null;
    this.signalK.tick(m, this.signalK.current !== null, requests);

    const before = this.local;
    this.take(input, now);
    const utcMs = this.signalK.takeUtc();
    if (utcMs !== undefined) this.hearUtc({ ms: utcMs, dated: true }, t);
    if (news) this.takeSignalK(news, now);
    const changed = this.local !== before;
    if (LINK_KINDS.has(input.kind) || (news && changed)) this.heardAt = t;
    if (changed) this.noteGps();
    this.noteHour();
    const ais = this.aisNews;
    this.aisNews = [];
    if (!SHARED_KINDS.has(input.kind) && !changed && ais.length === 0 && !news) return input;
    return { kind: "instruments", snapshot: this.local, ais, t, m };
  }

  private expectGps(receivers: Receivers): void {
    this.local = { _receivers: receivers };
    this.signalK.expect(receivers);
  }

  /** After a restart another receiver, or another boat's on the network, must not be taken for it. */
  private noteGps(): void {
    const { _receivers } = this.local;
    if (!_receivers) return;
    const { home, followed, afar, beside } = _receivers;
    const isStandIn = followed === this.followed && afar === this.afar;
    if (home === this.gps && isStandIn && beside === this.beside) return;
    this.gps = home;
    this.followed = followed;
    this.afar = afar;
    this.beside = beside;
    this.dirty = true;
  }

  /** After a restart nobody must take the tide by such a clock. */
  private noteHour(): void {
    const { aheadMs } = this.clock.receivers;
    if (aheadMs === null || (aheadMs !== 0) === this.isHourOff) return;
    this.isHourOff = aheadMs !== 0;
    this.dirty = true;
  }

  /** What came before this device slept, or a clock was set, can't be told from new readings by its time. */
  private clocksApart(byMs: number): void {
    this.local = onlyReceivers(this.local, byMs);
    this.own = null;
    this.signalK.clocksApart(byMs);
    this.ais.dropReports();
  }

  private readyAis(now: StepClock): void {
    if (this.savedAis !== undefined) {
      const saved = { statics: this.savedAis, nowMs: now.t };
      this.ais = new LocalAisTargetStore({ onObservation: this.onObservation, saved });
      this.savedAis = undefined;
    }
    if (!this.aisOnDeviceClock || !this.clock.now(now.m)) return;
    this.ais.dropReports();
    this.aisOnDeviceClock = false;
  }

  private takeSetting(cmd: CoreCommand | undefined): void {
    switch (cmd?.type) {
      case "instruments.wind": {
        const from = trueWindFromOf(cmd.from);
        if (from !== this.windFrom) this.dirty = true;
        this.windFrom = from;
        break;
      }
      case "instruments.pretend-none": {
        const on = cmd.on === true;
        if (on === this.pretendNone) break;
        this.pretendNone = on;
        this.dirty = true;
        this.shown = null;
        this.crew = new CrewInstrumentStore(this.clock);
        this.crewView = null;
        break;
      }
      case "instruments.link":
        this.transport = typeof cmd.transport === "string" ? cmd.transport : null;
        if (!this.signalK.setLink(parseBoatLink(cmd.link))) break;
        this.dirty = true;
        this.local = {};
        break;
    }
  }

  private take(input: CoreInput, now: StepClock): void {
    switch (input.kind) {
      case "nmea":
      case "nmea-batch":
        for (const { text, source, time } of linesOf(input, now.t)) this.takeLine(text, source, time, now);
        break;
      case "n2k-bytes":
        this.takeBytes(input, now);
        break;
      case "instruments":
        this.local = parseInstrumentSnapshot(input.snapshot) ?? this.local;
        if (Array.isArray(input.ais)) for (const observation of input.ais) this.takeObservation(observation);
        break;
      case "ais":
        this.takeObservation(input.observation);
        break;
      case "depth-sample": {
        const depth = parseDepthSample(input, now.t);
        if (depth) this.local = { ...this.local, depth };
        break;
      }
      case "barometer":
        this.takeBarometer(input, now);
        break;
      case "command":
        if (input.cmd?.type === "instruments.state") this.takeState(input.cmd.state);
        break;
    }
  }

  private takeLine(text: string, source: string, time: number, now: StepClock): void {
    const frame = this.lines.accept(text, time, source);
    if (frame) {
      this.takeFrame(frame, now);
      return;
    }
    const monotonicMs = now.m - (now.t - time);
    const result = parseNmeaSentence(text, time, { source, clock: this.clock, monotonicMs });
    if (result.ok) {
      this.apply(saidBy(result.reading, lineSender(source)), now);
      const { type, fields } = result.reading.sentence;
      if (result.reading.position) this.hearUtc(sentenceUtc(type, fields, time), time);
    }
    const { observedAt, uncertaintyMs } = this.aisStamp(time, now);
    this.ais.ingestSentence(text, observedAt, uncertaintyMs);
  }

  private takeBytes({ source, stream, data, time }: CoreInput, now: StepClock): void {
    if (typeof source !== "string" || !Array.isArray(data)) return;
    const receivedMs = isFiniteNumber(time) ? time : now.t;
    const frames = this.framer(source, stream).accept(data, receivedMs, source);
    for (const frame of frames) this.takeFrame(frame, now);
  }

  /** A packet that another stream began is never completed. */
  private framer(source: string, stream: unknown): ActisenseNgtBinaryFramer {
    const held = this.binary.get(source);
    if (held && held.stream === stream) return held.framer;
    if (!held && this.binary.size >= BINARY_STREAMS_MAX) this.binary.clear();
    const framer = new ActisenseNgtBinaryFramer();
    this.binary.set(source, { stream, framer });
    return framer;
  }

  private takeFrame(frame: N2kFrame, now: StepClock): void {
    const sender = busSender(frame.source, frame.src);
    const result = ingestInstrument({ kind: "n2k", ...frame });
    if (!result.ok) {
      // Some receivers tell the hour apart from their positions. One without a fix may tell any.
      if (this.local.position?.sender === sender) this.hearBusUtc(frame);
    } else if ("reading" in result) {
      this.apply(saidBy(this.lostFixes.checked(result.reading, frame.pgn, sender), sender), now);
      if (result.reading.position) this.hearBusUtc(frame);
    } else {
      const { observedAt, uncertaintyMs } = this.aisStamp(frame.t, now);
      this.ais.ingestDecoded(result.ais, observedAt, uncertaintyMs);
    }
  }

  private hearBusUtc(frame: N2kFrame): void {
    const ms = gnssUtcMs(frame);
    if (ms !== undefined) this.hearUtc({ ms, dated: true }, frame.t);
  }

  private hearUtc(utc: ToldUtc | undefined, receivedMs: number): void {
    if (utc) this.clock.receivers.hear(utc, receivedMs);
  }

  /** Each new apparent wind is selected by itself: the smoothing must see all of a batch, not only the last. */
  private apply(reading: SentenceReading, now: StepClock): void {
    const { apparentWind: before } = this.local;
    this.local = applyNmeaReading(this.local, reading, this.spot);
    const { apparentWind: wind } = this.local;
    if (wind && (!before || observedMs(wind) !== observedMs(before))) this.select(now);
  }

  private takeObservation(value: unknown): void {
    const observation = parseAisObservation(value);
    if (observation) this.ais.ingest(observation);
  }

  private takeBarometer({ hpa, time }: CoreInput, { t }: StepClock): void {
    const { pressure } = this.local;
    if (!isFiniteNumber(hpa) || hpa < HPA_MIN || hpa > HPA_MAX) return;
    if (pressure && pressure.source !== "BARO" && Math.abs(t - pressure.time) < FRESHNESS_MS.pressure) return;
    const reading = { source: "BARO", talker: "", time: isFiniteNumber(time) ? time : t, hpa };
    this.local = { ...this.local, pressure: reading };
  }

  private takeState(state: unknown): void {
    if (state === "connected" || state === "no-data") return;
    this.lines = new N2kLineStream();
    this.binary.clear();
  }

  private takeSignalK({ snapshot, ais }: BoatSignalKNews, now: StepClock): void {
    // News of other vessels alone leaves the boat's own readings as they are.
    if (snapshot !== this.server) this.local = { ...this.local, ...snapshot };
    this.server = snapshot;
    for (const target of ais) {
      const stamp = this.aisStamp(target.t === undefined ? now.t : target.t * 1000, now);
      this.ais.ingestSignalK({ ...target, t: stamp.observedAt / 1000 }, stamp.observedAt, stamp.uncertaintyMs);
    }
  }

  /** GPS time of a receipt, or the best that is known of it. */
  private aisStamp(receivedMs: number, { t, m }: StepClock): { observedAt: number; uncertaintyMs: number } {
    if (!this.clock.now(m)) this.aisOnDeviceClock = true;
    const { gpsTime, uncertaintyMs } = this.clock.nowOrDevice(t, m);
    return { observedAt: gpsTime - (t - receivedMs), uncertaintyMs };
  }

  /** After the crew link has run: the readings that every consumer on this device reads. */
  step(input: CoreInput, crew: View | null, logs: CoreLogRow[]): InstrumentSelection {
    const { t, m } = input;
    if (!isFiniteNumber(t) || !isFiniteNumber(m)) return this.selected;
    this.own = parseOwnFix(input, t) ?? this.own;
    if (crew) this.takeCrew(crew);
    this.select({ t, m });
    this.logChanges(logs);
    return this.selected;
  }

  /**
   * The view's clock is this very core's, so it tells nothing new; and worked out from wall times, it would lie ahead
   * for as long as the wall clock was set back.
   */
  private takeCrew(view: View): void {
    if (view !== this.crewView) this.crew.takeReadings(view);
    this.crewView = view;
  }

  private select({ t, m }: StepClock): void {
    this.selected = this.crew.effectiveSnapshot(this.consumed(), t, m, this.own, this.windFrom);
  }

  private logChanges(logs: CoreLogRow[]): void {
    const notReading = this.selected.snapshot.speedLogNotReading === true;
    if (notReading !== this.notReadingLogged) {
      logs.push({ kind: "instrument-speed-log", state: notReading ? "not-reading" : "recovered" });
    }
    this.notReadingLogged = notReading;
    for (const change of this.clock.sentences.changes()) logs.push({ kind: "sentence-timing", ...change });
  }

  /**
   * When a selected reading goes stale or the stream needs a step. A reading that is stale already asks for nothing:
   * the selection has had its say, and a step would bring the same one again.
   */
  due({ t, m }: StepClock): number | null {
    const { snapshot } = this.selected;
    const stale = INSTRUMENT_KEYS.map((key) => {
      const reading = snapshot[key];
      const leftMs = reading ? reading.time + freshMsOf(key, reading) - t : 0;
      return leftMs > 0 ? m + leftMs + 1 : undefined;
    });
    return earliest(...stale, this.signalK.due(this.signalK.current !== null)) ?? null;
  }

  /** What this device's own link gives to its consumers. */
  consumed(): InstrumentSnapshot {
    if (!this.pretendNone) return this.local;
    const { pressure } = this.local;
    return pressure?.source === "BARO" ? { pressure } : {};
  }

  /** The GPS receivers that this device's own link tells of. */
  get receivers(): Receivers | undefined {
    return this.consumed()._receivers;
  }

  /** For the page, without the tables of sources. The same object while nothing changed. */
  get view(): InstrumentSnapshot {
    if (this.shown?.of === this.local) return this.shown.view;
    const {
      _depthSources,
      _positionSources,
      _apparentWindSources,
      _trueWindAngleSources,
      _trueWindDirectionSources,
      _receivers,
      ...view
    } = this.consumed();
    this.shown = { of: this.local, view };
    return view;
  }

  /** For the restart record. It holds the access token of the boat's server: never to be logged. */
  takePersist(): Persist {
    const { dirty } = this;
    this.dirty = false;
    const hasVessels = this.ais.takeStaticsDirty();
    return dirty ? "durable" : hasVessels && "lazy";
  }

  snapshot(): object {
    return {
      link: this.signalK.current,
      windFrom: this.windFrom,
      ais: this.savedAis ?? this.ais.staticSnapshot(this.lastT),
      ...(this.pretendNone && { pretendNone: true }),
      ...(this.gps !== "" && { gps: this.gps }),
      ...(this.followed !== this.gps && { followed: this.followed }),
      ...(this.afar !== "" && { afar: this.afar }),
      ...(this.beside.length > 0 && { beside: this.beside }),
      ...(this.isHourOff && { isHourOff: true }),
    };
  }

  get configured(): { readonly any: boolean; readonly network: boolean } {
    const server = this.signalK.current !== null;
    return {
      any: server || this.transport !== null,
      network: server || (this.transport !== null && !isLocalNmeaMode(this.transport)),
    };
  }

  /** Whether this device's own link brought readings lately. */
  heard(t: number): boolean {
    const agoMs = t - this.heardAt;
    return !this.pretendNone && agoMs >= 0 && agoMs < HEARD_MS;
  }

  aisView(gpsTime: number): AisSnapshot | null {
    return this.pretendNone ? null : this.ais.snapshot(gpsTime);
  }

  /** The picture that the page gets: it travels whole, so in a busy strait it is a new one only once a second. */
  aisShown(gpsTime: number): AisSnapshot | null {
    const ageMs = gpsTime - this.shownAis.gpsTime;
    const stands = this.shownAis.picture !== null && !this.pretendNone && ageMs >= 0 && ageMs < AIS_SHOWN_MS;
    if (!stands) this.shownAis = { gpsTime, picture: this.aisView(gpsTime) };
    return this.shownAis.picture;
  }

  /** The crew's view as this device's consumers see it. */
  consumerCrew(view: View): View {
    if (!this.pretendNone || (view.instruments.length === 0 && view.ais.length === 0)) return view;
    if (this.stripped?.of !== view) this.stripped = { of: view, view: { ...view, instruments: [], ais: [] } };
    return this.stripped.view;
  }

  /** A relayed position of the boat's GPS counts as an instrument. */
  takesFact(fact: CrewFact): boolean {
    return !(this.pretendNone && fact.kind === "crew-fix" && fact.source === "boat");
  }
}
