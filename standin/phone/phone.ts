// A phone without a body: what happens to it is typed, and what it would sound, show and say is written down.
import { randomBytes } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { openSlotFiles, type SlotFiles } from "../../node/fdFile.ts";
import { isEmpty } from "../../src/coreHost/lostWatch.ts";
import { asText, isRecord, type JsonRecord, parseJson, recordOf } from "../../src/json.ts";
import { SNAPSHOT_KV } from "../../src/phone/nativeLoopIo.ts";
import { CORE_EVENT, LOCATION_EVENT, PHONE_EVENT, type PhoneWatch } from "../../src/phone/phoneMessages.ts";
import type { DragEventRow } from "../../src/watch/anchor/dragEvents.ts";
import { locationFix } from "../../src/watch/host/gps/locationFix.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import { RUNNING_KEY, type RunningWatch } from "../../src/watch/host/log/runningRecord.ts";
import type { HostClock, HostTimers } from "../../src/watch/host/shell/hostClock.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { PhoneAlarm } from "./phoneAlarm.ts";
import { type Allowed, type Battery, type GpsState, type HandledPhone, typeTo } from "./phoneCommands.ts";
import type { PhonePrograms } from "./phoneEngine.ts";
import { PhoneHost } from "./phoneHost.ts";
import { PhoneLogs } from "./phoneLogs.ts";
import { PhoneNetworks } from "./phoneNetworks.ts";
import { PhoneRequests } from "./phoneRequests.ts";
import { PhoneStore } from "./phoneStore.ts";
import { PhoneTrack } from "./phoneTrack.ts";

export interface PhonePlace {
  readonly lat: number;
  readonly lon: number;
}

export interface PhoneOptions {
  readonly programs: PhonePrograms;
  /** Where it keeps its store and its logs. */
  readonly folder: string;
  readonly openFiles?: (folder: string) => SlotFiles;
  readonly clock: HostClock;
  readonly timers: HostTimers;
  /** Where its logs may be sent, and for which account. */
  readonly upload?: { readonly url: string; readonly owner: string };
  /** Its addresses on the boat's network; without it this computer's. */
  readonly addresses?: () => readonly string[];
  /** What adapters on its cable and its Bluetooth say in this second. */
  readonly sentences?: () => readonly string[];
  /** Where it is now. */
  readonly place: () => PhonePlace;
  /** What it sounds, shows and logs. */
  readonly say: (words: string) => void;
}

const FIX_NS = 1_000_000;
const UNSEEN_MAX = 8;
/** Rows that tell nothing to somebody who looks on. */
const QUIET_ROWS = /^(?:internet|network|parts-missing|watch-core-start)/;

type HeldWatch = PhoneWatch & Pick<RunningWatch, "alarmOff">;

const WATCHES = ["anchor", "grounding", "sounder"] as const;

const NOTHING_HELD: HeldWatch = {
  anchor: false,
  alarmOff: false,
  grounding: false,
  sounder: false,
  title: "",
  body: "",
  source: null,
  sourceKey: null,
};

/** A watch judges the phone's own GPS, or another one. */
const isOwnGps = (sourceKey: string | null): boolean => sourceKey === null || sourceKey === "self";

export class Phone implements HandledPhone {
  /** Hears what the page is told, by the event's name. */
  onPage: (event: string, data: object) => void = () => {};
  /** Its programs end, and the page with them. */
  onRestart: () => void = () => {};
  private readonly options: PhoneOptions;
  private readonly store: PhoneStore;
  private readonly askLog: (request: JsonRecord) => unknown;
  readonly logs: PhoneLogs;
  readonly track: PhoneTrack;
  private readonly requests: PhoneRequests;
  private networks: PhoneNetworks;
  private host: PhoneHost;
  private guard: (request: JsonRecord) => JsonRecord;
  private alarm: PhoneAlarm;
  /** What the core would not ask for again, by kind. */
  private readonly facts = new Map<string, object>();
  private held = NOTHING_HELD;
  /** The last start could not go on with what was running. Its record stands until the page tells what is watched now. */
  private hasStopped = false;
  /** What the instruments' stream connects to. */
  private source: JsonRecord | null = null;
  private gps: GpsState = "on";
  private locationAllowed: Allowed = "always";
  private isFront = false;
  /** The page was open since the last start. */
  private wasOpened = false;
  private battery: Battery = { pct: 100, charging: false };
  /** As the core last told of its connection to a server. */
  private serverState: unknown;
  private powerNumber = 0;
  /** The core asks anew with each of them for its track. */
  private trackAttempt = 0;
  private last: CoreOutput | undefined;
  /** The newest events of the anchor watch that no page has taken: each stands in one output alone. */
  private unseen: readonly DragEventRow[] = [];
  private isClosed = false;

  constructor(options: PhoneOptions) {
    this.options = options;
    const { folder, timers, say, programs, clock, openFiles = openSlotFiles } = options;
    const storeFolder = join(folder, "store");
    mkdirSync(storeFolder, { recursive: true, mode: 0o700 });
    this.store = new PhoneStore(openFiles(storeFolder), timers);
    this.askLog = programs.log({
      kvGet: (key: string) => this.store.get(key),
      kvPut: (key: string, value: string) => this.store.put(key, value),
      random: (count: number) => randomBytes(count),
    });
    this.logs = new PhoneLogs({ ask: this.askLog, folder: join(folder, "logs"), clock, warn: say });
    this.track = new PhoneTrack({ ask: this.askLog, folder: join(folder, "track"), now: () => clock.now(), warn: say });
    const receive = (raw: object) => this.tell(raw);
    this.host = this.newHost();
    this.networks = this.newNetworks();
    this.requests = new PhoneRequests({
      addresses: options.addresses,
      sentences: options.sentences,
      timers,
      receive,
      say,
      instruments: (state) => this.tellInstruments(state),
      location: ({ op }) => {
        say(`the location request: ${op}`);
        // A renewed request wakes a receiver that had gone silent.
        if (op === "renew" && this.gps === "silent") this.gps = "on";
      },
      internet: (isNeeded) => this.networks.demand(isNeeded),
    });
    this.guard = programs.loss();
    this.alarm = this.newAlarm();
    this.boot("boot");
    this.everySecond();
    this.everyPoll();
  }

  /** The tone that it sounds, or the empty text. */
  get sounds(): string {
    return this.alarm.sounds;
  }

  /** The whole watch state. */
  get state(): JsonRecord {
    return recordOf(parseJson(this.host.state));
  }

  /** Its engine runs. */
  get hasCore(): boolean {
    return this.host.runs;
  }

  /** The phone holds a watch. */
  get isWatching(): boolean {
    return WATCHES.some((watch) => this.held[watch]);
  }

  /** The core records a track, which needs positions also without a page. */
  private get isTracking(): boolean {
    return this.last?.state.track?.record === true;
  }

  /** The others aboard want to know where it is. */
  private get isInCrew(): boolean {
    return Boolean(this.last?.state.crew?.crew);
  }

  /** A system that allows it while the application is open lets what began then go on, but not begin by itself. */
  private get hasLocation(): boolean {
    return this.locationAllowed === "always" || (this.locationAllowed === "open" && this.wasOpened);
  }

  private get isUp(): boolean {
    return this.isWatching || this.isTracking || this.isInCrew || this.isFront;
  }

  /** The last output, for a page that opens. */
  get lastOutput(): CoreOutput | undefined {
    if (this.last === undefined) return undefined;
    const state = this.state as unknown as CoreOutput["state"];
    const { drag } = state;
    return { ...this.last, state: drag ? { ...state, drag: { ...drag, events: this.unseen } } : state };
  }

  /** What the page tells the core. */
  pageInput(input: unknown): void {
    if (recordOf(recordOf(input).cmd).type === "anchor.events-seen") this.unseen = [];
    this.host.receive({ kind: "page", input });
  }

  front(isFront: boolean): void {
    if (this.isFront === isFront) return;
    this.isFront = isFront;
    this.wasOpened ||= isFront;
    if (isFront) this.alarm.seen();
    // The page records while it is in front.
    this.track.instruments({ op: isFront ? "flush" : "reset" });
    this.tell({ kind: "ui", state: isFront ? "attached" : "gone" });
    this.tellPower();
  }

  /** Runs what needs the internet, over whichever network has it. */
  async withInternet<Answer>(id: string, run: () => Promise<Answer>): Promise<Answer> {
    const { networks } = this;
    try {
      await networks.internet(id);
      return await run();
    } finally {
      networks.done(id);
    }
  }

  /** Answers why the phone cannot run the watch, or null. */
  arm(watch: PhoneWatch): string | null {
    const { anchor, grounding, sounder, sourceKey } = watch;
    const plan = this.guard({
      arm: {
        ...{ anchor, grounding, sounder },
        coreAnswered: this.last !== undefined,
        coreAnchor: this.coreAnchor,
        ownGps: isOwnGps(sourceKey),
        gpsPresent: true,
        providerEnabled: this.gps !== "off",
        fineGranted: this.locationAllowed !== "refused",
        refused: this.hasLocation ? [] : ["location"],
      },
    });
    const refusal = asText(plan.refuse);
    if (refusal !== null) return refusal;
    this.goOn();
    this.hold({ ...watch, anchor: plan.anchor === true, alarmOff: this.last?.state.anchorAlarmOn === false });
    this.alarm.armed();
    return null;
  }

  /** Connects to the boat's instruments, or to none. */
  instruments(source: JsonRecord | null): void {
    this.serverState = undefined;
    this.source = source;
    this.tellPower();
    this.host.receive(source === null ? { kind: "stream", op: "stop" } : this.streamStart(source));
  }

  disarm(): void {
    this.goOn();
    this.hold(NOTHING_HELD);
  }

  /** What the user could allow in the system's settings, for the page to say. */
  get blocking(): JsonRecord {
    return { fullScreen: false, quietCalls: false, restartLocation: this.locationAllowed !== "always" };
  }

  openSetting(setting: string): void {
    this.options.say(`the system's settings are open: ${setting}`);
    if (setting === "restartLocation") this.allowLocation("always");
  }

  /** Does what a typed line says. Answers what to print. */
  command(line: string): string | null {
    return typeTo(this, line) ? `phone: ${line.trim()}` : null;
  }

  close(): void {
    this.isClosed = true;
    this.logPower("stop");
    this.host.close();
    this.networks.close();
    this.requests.close();
    this.store.close();
  }

  /** Those that wait for it are kept until they are sent; else the oldest ones go after a while. */
  sendLogs(on: boolean): void {
    const value = JSON.stringify({ state: on ? "keep-unsent" : "" });
    for (const day of ["uploads", "tapes"]) {
      void this.logs.upload({ action: "day", opts: { kind: "upload-policy", day, action: "ledger", value } });
    }
    const policy = { type: "log-upload.policy", on, tapes: true, ...this.options.upload };
    this.host.receive({ kind: "command", cmd: policy });
  }

  private get coreAnchor(): boolean {
    return Boolean(this.last?.state.drag?.anchor);
  }

  /**
   * With what the core watches and the phone does not hold, because it could not take the watch or because the page has
   * not asked: it may have ended first. The next start must not pass over it.
   */
  private get watched(): HeldWatch {
    const { held, last } = this;
    const { armed, anchorAlarmOn = true } = last?.state ?? {};
    if (armed === undefined || WATCHES.every((watch) => held[watch] || !armed[watch])) return held;
    const [anchor, grounding, sounder] = WATCHES.map((watch) => held[watch] || armed[watch]) as [
      boolean,
      boolean,
      boolean,
    ];
    const { source, sourceKey } = armed;
    return { anchor, grounding, sounder, alarmOff: anchor && !anchorAlarmOn, title: "", body: "", source, sourceKey };
  }

  /** What the core watches the phone holds, whether a page asks for it or not. */
  private takeOver(): void {
    const { watched } = this;
    if (watched === this.held) return;
    const { arm } = this.planAfter("rearm", JSON.stringify({ watch: watched }));
    const { title, body } = recordOf(arm);
    this.arm({ ...watched, title: String(title), body: String(body) });
  }

  private newHost(): PhoneHost {
    const { programs, clock, timers } = this.options;
    return new PhoneHost({
      loop: programs.loop,
      clock,
      timers,
      store: this.store,
      perform: (request) => this.perform(request),
      row: (row) => this.row(row),
      tape: (input, output, error) => this.logs.step(input, output, error),
      took: (input, ms) => this.logs.cost(/"kind":"([^"]*)"/.exec(input)?.[1] ?? "", ms),
      output: (output, isNews) => this.output(output, isNews),
      page: (state) => this.toPage({ ...this.last, state, requests: [] }),
      replaced: () => this.alarm.replaced(),
      retell: (isAnew) => [
        ...(isAnew ? this.facts.values() : []),
        ...[this.power(), this.gpsFacts()],
        ...(this.source ? [this.streamStart(this.source)] : []),
      ],
    });
  }

  private newNetworks(): PhoneNetworks {
    const { clock, timers, programs, say } = this.options;
    const outlets = { receive: (raw: object) => this.tell(raw), row: (row: JsonRecord) => this.row(row), say };
    return new PhoneNetworks({ ...{ clock, timers, policy: programs.internet() }, ...outlets });
  }

  private newAlarm(): PhoneAlarm {
    const { clock, say } = this.options;
    const lostWords = () => {
      const { title, text: body } = recordOf(this.planAfter("refused").notice);
      return { title, body };
    };
    return new PhoneAlarm({ guard: this.guard, clock, say, lostWords });
  }

  /** Of what goes on until it is told otherwise, the last word is kept for a core that knows nothing. */
  private tell(raw: object): void {
    const { kind } = recordOf(raw);
    if (kind === "net" || kind === "battery" || kind === "gps" || kind === "ui") this.facts.set(kind, raw);
    this.host.receive(raw);
  }

  /** What concerns its logs it does itself. */
  private perform(request: JsonRecord): string | null {
    if (request.kind === "event") {
      const { name: kind, reason } = request;
      this.logs.event("native-service", { kind, reason }, { source: "native" });
      this.onPage(PHONE_EVENT, { kind, reason });
      return null;
    }
    if (request.kind === "instrument-line") this.logs.sentence(String(request.sentence));
    if (request.kind !== "log-upload") return this.requests.perform(request);
    this.logs.upload(request).then((answer) => this.host.receive(answer));
    return null;
  }

  private streamStart(source: JsonRecord): object {
    return { ...source, kind: "stream", op: "start" };
  }

  /** What to start and to say now. `running`: what was watched. */
  private planAfter(
    event: "boot" | "update" | "restart" | "refused" | "restored" | "rearm",
    running = this.kept(RUNNING_KEY),
  ): JsonRecord {
    const locationAlways = this.locationAllowed === "always";
    return recordOf(this.askLog({ op: "system", event, running, snapshot: this.kept(SNAPSHOT_KV), locationAlways }));
  }

  /** What the store has and cannot read is a record that says nothing, not one that is absent. */
  private kept(key: string): string | null {
    try {
      return this.store.get(key);
    } catch {
      return "?";
    }
  }

  /** The watch goes on from what was running where the phone may, and the core from its own record. */
  private boot(event: "boot" | "update" | "restart"): void {
    const { damage } = this.store;
    if (damage?.isWatchUnknown) this.doubtRecord();
    const plan = this.planAfter(event);
    const watch = isRecord(plan.arm) ? (plan.arm as unknown as RunningWatch) : null;
    // The plan after the program's own end leaves it to the system whether it may begin without a page.
    const isRefused = isOwnGps(watch?.sourceKey || null) && !this.hasLocation;
    const notice = watch && isRefused ? this.planAfter("refused").notice : plan.notice;
    this.hasStopped = false;
    this.notify(notice);
    if (watch && !isRefused) {
      this.held = { ...watch, source: watch.source || null, sourceKey: watch.sourceKey || null };
    }
    const { instruments } = recordOf(parseJson(this.kept(RUNNING_KEY)));
    this.source = isRecord(instruments) ? instruments : null;
    this.alarm.hold({ ...this.held }, !this.held.alarmOff);
    this.logPower("start");
    this.logHolds();
    this.host.start();
    if (damage) this.host.receive(damage.input);
    if (this.alarm.toldStopped) this.tellNoFixAction(asText(recordOf(notice).text));
    this.tell({ kind: "battery", ...this.battery });
    this.tellGps();
    this.networks.wifi("on");
    this.tellNetwork(true);
    if (this.isWatching) this.options.say(`the watch goes on: ${this.held.title}`);
  }

  /** One that names no anchor watch may be older than the watch: it says nothing, until the page tells what is watched. */
  private doubtRecord(): void {
    const { watch } = recordOf(parseJson(this.kept(RUNNING_KEY)));
    if (recordOf(watch).anchor !== true) this.store.put(RUNNING_KEY, "?");
  }

  /** Names what stopped, if anything did. */
  private notify(notice: unknown): void {
    if (!isRecord(notice)) return;
    this.hasStopped = true;
    this.alarm.toldStopped = notice.chime === true;
    const rings = notice.chime === true ? "♪ " : "";
    this.options.say(`${rings}notice: ${String(notice.title)} · ${String(notice.text)}`);
  }

  /** What brings the anchor watch its positions back: a phone without the right to its location need not be moved. */
  private tellNoFixAction(anchorNoFixAction: string | null): void {
    this.host.receive({ kind: "watch", op: "info", anchorNoFixAction });
  }

  /** The page has the watches again. */
  private goOn(): void {
    if (!this.hasStopped) return;
    this.hasStopped = false;
    if (this.alarm.toldStopped) this.tellNoFixAction(null);
    this.alarm.toldStopped = false;
    if (this.planAfter("restored").clear === true) this.options.say("the notice is gone");
  }

  reboot(event: "boot" | "update" | "restart"): void {
    const { programs } = this.options;
    this.onRestart();
    this.logPower("stop");
    this.host.close();
    this.requests.close();
    this.store.restart();
    this.facts.clear();
    this.last = undefined;
    this.held = NOTHING_HELD;
    this.isFront = false;
    this.wasOpened = false;
    this.guard = programs.loss();
    this.alarm = this.newAlarm();
    this.networks.close();
    this.networks = this.newNetworks();
    this.host = this.newHost();
    this.boot(event);
  }

  private hold(watch: HeldWatch): void {
    this.held = watch;
    this.alarm.hold({ ...watch });
    this.tellPower();
  }

  private power(): object {
    this.powerNumber += 1;
    const { held, isFront, gps, battery } = this;
    const { anchor, grounding, sounder, title, body } = held;
    const [tracking, crew, instruments] = [this.isTracking, this.isInCrew, this.source !== null];
    const holds = {
      anchor,
      grounding,
      sounder,
      tracking,
      crew,
      instruments,
      gps: gps !== "off",
      gpsAllowed: this.locationAllowed !== "refused",
    };
    // The core keeps it for the phone's own restart.
    const { watched } = this;
    const isAny = WATCHES.some((name) => watched[name]);
    const watch = isAny ? { ...watched, source: watched.source ?? "", sourceKey: watched.sourceKey ?? "" } : null;
    const running = this.hasStopped ? null : { watch, tracking, instruments: this.source ?? false };
    return { kind: "power", n: this.powerNumber, front: isFront, battery, title, body, ...holds, running };
  }

  private gpsFacts(): object {
    const { anchor, grounding, sounder, sourceKey } = this.held;
    const { isTracking: tracking } = this;
    const watches = { anchor, grounding, sounder, tracking, watchUsesGps: tracking || isOwnGps(sourceKey) };
    const provider = { providerOff: this.gps === "off", providerEnabled: this.gps !== "off" };
    return {
      kind: "gps-watch",
      facts: { registered: this.hasLocation, ...watches, ...provider, request: "precise, 1 s" },
    };
  }

  private tellPower(): void {
    this.logHolds();
    this.host.receive(this.power());
    this.host.receive(this.gpsFacts());
  }

  private logHolds(): void {
    const { isUp } = this;
    this.logs.holds({ screen: Number(this.isFront), cpu: Number(isUp), gps: isUp && this.gps !== "off" ? 2 : 0 });
  }

  private tellInstruments({ state, message }: JsonRecord): void {
    this.onPage("nmea.state", { state, message, source: this.source });
  }

  /** On another network the instruments, the crew and the page's search for a plotter are tried at once. */
  private tellNetwork(isThere: boolean): void {
    const facts = { network: isThere ? "the boat's Wi-Fi" : null };
    this.host.receive({ kind: "stream", op: "network", network: facts });
    this.requests.networkChanged();
    this.onPage("nmea.network", facts);
  }

  allowLocation(allowed: Allowed): void {
    this.locationAllowed = allowed;
    this.tellPower();
  }

  switchGps(gps: GpsState): void {
    const wasOff = this.gps === "off";
    this.gps = gps;
    if (wasOff !== (gps === "off")) this.tellGps();
    this.tellPower();
  }

  private tellGps(): void {
    this.tell({ kind: "gps", state: this.gps === "off" ? "off" : "on" });
  }

  press(button: "silence" | "raise"): void {
    this.alarm.cut();
    this.host.receive({ kind: "command", cmd: { type: `anchor.${button}` } });
  }

  failStep(how: "hang" | "throw"): void {
    this.host.receive({ kind: "command", cmd: { type: `phone.${how}` } });
  }

  killEngine(): void {
    this.host.killEngine();
  }

  charge(battery: Battery): void {
    if (isEmpty({ kind: "battery", ...battery }) && !isEmpty({ kind: "battery", ...this.battery }) && this.isWatching) {
      this.alarm.lastWord();
    }
    this.battery = battery;
    this.tell({ kind: "battery", ...battery });
    this.tellPower();
    this.logPower("battery");
  }

  fillStore(isFull: boolean): void {
    this.store.isFull = isFull;
  }

  switchWifi(state: Parameters<HandledPhone["switchWifi"]>[0]): void {
    this.networks.wifi(state);
    this.tellNetwork(state !== "off");
  }

  /** `isNews`: what sounds or is shown changed. */
  private output(output: CoreOutput, isNews: boolean): void {
    const before = [this.isTracking, this.isInCrew, this.coreAnchor];
    const isFirst = this.last === undefined;
    this.last = { ...output, state: { ...this.last?.state, ...output.state } };
    this.unseen = [...this.unseen, ...(output.state.drag?.events ?? [])].slice(-UNSEEN_MAX);
    const { anchorAlarmOn = true } = this.last.state;
    const end = this.alarm.output(output, this.last.state);
    if (end !== null) {
      this.options.say(end === "core-raised" ? "the anchor was raised" : "the core lost the anchor");
      // The next start rings for it as well.
      if (end === "core-lost") this.hasStopped = true;
      this.hold({ ...this.held, anchor: false, alarmOff: false });
    } else if (this.held.anchor && this.held.alarmOff === anchorAlarmOn) {
      this.held = { ...this.held, alarmOff: !anchorAlarmOn };
      this.tellPower();
    }
    if (isFirst) this.compareDepthWatches(this.last.state.armed);
    this.takeOver();
    const { record = false, attempt = 0 } = this.last.state.track ?? {};
    const now = [record, this.isInCrew, this.coreAnchor];
    if (now.some((fact, i) => fact !== before[i])) this.tellPower();
    if (record && attempt !== this.trackAttempt) {
      this.host.receive({ kind: "track-host", recording: this.hasLocation });
    }
    this.trackAttempt = attempt;
    const { instruments, drag, observationBoat, instrumentConnection: state } = this.last.state;
    // The core itself is connected to a Signal K server; the loop tells of every other source.
    if (state && state !== this.serverState && this.source?.transport === "signalk") this.tellInstruments({ state });
    this.serverState = state;
    if (output.state.instruments !== undefined && !this.isFront) {
      this.track.instruments({ ...observationBoat, t: this.options.clock.now(), instruments, drag });
    }
    // Events go by themselves, and the state when the loop says so.
    const requests = output.requests.filter(({ kind }) => kind !== "event");
    if (isNews || requests.length > 0) this.toPage({ ...output, state: {}, requests });
  }

  /** The guard tells of a lost anchor alone. */
  private compareDepthWatches({ grounding = false, sounder = false }: Partial<HeldWatch> = {}): void {
    const { held } = this;
    if ((grounding || !held.grounding) && (sounder || !held.sounder)) return;
    this.notify(this.planAfter("refused").notice);
    this.hold({ ...held, grounding: held.grounding && grounding, sounder: held.sounder && sounder });
  }

  /** The phone itself keeps the log. It sounds by itself too, but a call on the page must give way to it. */
  private toPage(output: object): void {
    this.onPage(CORE_EVENT, { type: "out", out: { ...output, log: [] } });
  }

  private row(row: JsonRecord): void {
    const { kind, ...data } = row;
    this.logs.event(kind, data);
    if (!QUIET_ROWS.test(String(row.kind))) this.options.say(`  log ${JSON.stringify(row)}`);
  }

  /** Its receiver gives a position each second while anything wants one. */
  private everySecond(): void {
    if (this.isClosed) return;
    this.options.timers.set(() => this.everySecond(), 1000);
    if (this.gps !== "on" || !this.hasLocation || !this.isUp) return;
    const { clock, place } = this.options;
    const { lat, lon } = place();
    const wallMs = clock.now();
    const taken = { takenNs: Math.max(1, Math.round(clock.mono() * FIX_NS)), ageNs: 0, wallMs, gpsTime: wallMs };
    // A living receiver never hears them equally well for long.
    const meanCn0 = 38 + Math.sin(wallMs);
    const location = { lat, lon, ...taken, acc: 4, satellites: 12, meanCn0 };
    this.host.receive({ kind: "location", ...location });
    const fix = locationFix(location);
    if (fix === undefined) return;
    if (!this.isFront) this.track.position(fix, this.last?.state.track?.tag ?? null);
    this.onPage(LOCATION_EVENT, fix);
  }

  /** A core that has fallen silent says nothing that could be waited for. */
  private everyPoll(): void {
    if (this.isClosed) return;
    this.options.timers.set(() => this.everyPoll(), GUARDS.pollMs);
    this.logPower("tick");
    this.alarm.poll();
  }

  private logPower(why: Parameters<PhoneLogs["power"]>[0]): void {
    const { battery, last, held, sounds } = this;
    // At a start the core has not spoken yet.
    const watch = { drag: last?.state.drag ?? held, sourceKey: held.sourceKey, sound: sounds || "off" };
    this.logs.power(why, { battery, pct: battery.pct, ...watch });
  }
}
