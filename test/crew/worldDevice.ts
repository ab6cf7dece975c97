// A whole device of a crew: a core in its host shell, with clocks, a store and a sleep of its own.
import { b64url, utf8 } from "../../src/bytes.ts";
import { create } from "../../src/watch/core/idleWatchCore.ts";
import { sessionAccount } from "../../src/watch/crew/account/session.ts";
import { type CrewRecord, parseCrewRecord } from "../../src/watch/crew/document/crewRecord.ts";
import { CREW_KV } from "../../src/watch/crew/storeKeys.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import { gpsSentences } from "../made/madeBoat.ts";
import type { MadeClock } from "../made/madeClock.ts";
import type { SeededRandom } from "../made/seededRandom.ts";
import { type ProcessClock, SimulatedProcess } from "../simulation/process.ts";
import { SimulatedStore } from "../simulation/store.ts";
import type { SimulatedStep } from "../simulation/world.ts";
import type { CrewNetworks, NetworkEnd } from "./crewNetworks.ts";

const RESTART_MS = { least: 100, most: 20_000 } as const;
const TIME_WRONG_MS = 1000;
const SESSION_MS = 24 * 3_600_000;

export interface DeviceOptions {
  readonly number: number;
  readonly clock: MadeClock;
  readonly random: SeededRandom;
  readonly networks: CrewNetworks;
  /** Of whose account it is; null: of its own, or of none. */
  readonly account: number | null;
  /** It hears the boat's GPS and has none of its own. */
  readonly isComputer: boolean;
  readonly stepped: (device: WorldDevice, step: SimulatedStep) => void;
  /** Its user sees what came of the step. `isKept`: a restart changes nothing of it. */
  readonly shown: (device: WorldDevice, step: SimulatedStep, isKept: boolean) => void;
}

export class WorldDevice {
  readonly name: string;
  readonly end: NetworkEnd;
  readonly store: SimulatedStore;
  /** Of the present run of its core, as of its last step. */
  state: WatchState | undefined;
  /** It sounds as for a boat that drags. */
  sirens = false;
  /** The Silences that this run of its core took, by who pressed them and when. */
  silences = new Set<string>();
  /** All keys of crews that it ever had. */
  readonly keys = new Set<string>();
  /** When something was last wrong with it, on the world's clock. */
  troubleM = 0;
  restarts = 0;
  /** A record of its crew was damaged: nobody can ask more of it than that its watch goes on. */
  isDamaged = false;
  /** How far its wall clock is ahead of the true time. */
  aheadMs: number;
  private readonly options: DeviceOptions;
  private readonly wall: ProcessClock;
  private process: SimulatedProcess | null = null;
  private asleepUntilM = 0;
  /** What its monotonic clock does not count. */
  private uncountedMs = 0;
  private diesInStep = false;
  private damages = false;
  private isScreenOn: boolean;
  hasAccount: boolean;
  /** Its positions bring it. A computer hears it from the crew; a phone that does not know it takes its own clock for it. */
  readonly knowsGpsTime: boolean;
  private record: string | null = null;
  /** The crew for which its page last asked to publish the boat. */
  private published = "";

  constructor(options: DeviceOptions) {
    const { number, clock, random, networks } = options;
    this.options = options;
    this.name = "ABCDEFGH"[number] ?? `${number}`;
    this.store = new SimulatedStore(clock, random);
    this.end = networks.join((input) => this.whenAwake(() => this.process?.receive(input)));
    this.aheadMs = random.pick([0, 0, 400, -400, 20_000, -600_000, 600_000]);
    this.isScreenOn = random.chance(0.5);
    this.hasAccount = random.chance(0.6) || options.account !== null;
    this.knowsGpsTime = random.chance(0.7);
    const now = () => clock.now() + this.aheadMs;
    const { set, clear, deadline } = clock;
    this.wall = {
      get m() {
        return clock.m;
      },
      ...{ now, set, clear, deadline },
    };
  }

  get isRunning(): boolean {
    return this.process !== null && this.asleepUntilM <= this.options.clock.m;
  }

  /** The crew as its store has it. */
  get crew(): CrewRecord | null {
    const text = this.store.get(CREW_KV.crew);
    return text === null ? null : parseCrewRecord(readJson(text));
  }

  get isComputer(): boolean {
    return this.options.isComputer;
  }

  /** It takes its own clock for GPS time, tells it to the crew, and is wrong. */
  get tellsWrongTime(): boolean {
    return !this.isComputer && !this.knowsGpsTime && Math.abs(this.aheadMs) > TIME_WRONG_MS;
  }

  /** Which one it shares with other devices; null: none. */
  get account(): number | null {
    return this.hasAccount ? this.options.account : null;
  }

  get id(): string {
    return this.state?.crew?.self.id ?? "";
  }

  start(): void {
    const { clock, random, stepped, shown } = this.options;
    this.state = undefined;
    this.sirens = false;
    this.silences = new Set();
    this.process = new SimulatedProcess({
      ...{ makeCore: create, clock: this.wall, store: this.store, random },
      mono: () => clock.m - this.uncountedMs,
      whenAwake: (run) => this.whenAwake(run),
      busyMs: () => 0,
      stepped: (step) => {
        this.state = step.state;
        const { sound } = step.out;
        this.sirens = sound?.tone === "siren" && sound.level > 0;
        this.noteKey();
        stepped(this, step);
        if (!this.diesInStep) return true;
        this.die();
        return false;
      },
      snapshot: () => {},
      released: (step, isKept) => shown(this, step, isKept),
      perform: (request) => this.end.perform(request),
    });
    this.process.start();
    this.receive({ kind: "net", online: this.end.online });
    this.setScreen(this.isScreenOn);
    this.command("crew.backend", { url: "https://backend.example", anonKey: "key" });
    if (!this.hasAccount) return;
    const sub = `account-${this.options.account ?? this.name}`;
    const accessToken = `head.${b64url(utf8(JSON.stringify({ sub })))}.seal`;
    const session = { accessToken, refreshToken: "r", expiresAt: this.wall.now() + SESSION_MS };
    this.command("crew.session", { session, signedOut: false });
    this.published = "";
  }

  /** As the page of a device whose crew shows its boat. */
  private publish(): void {
    const account = sessionAccount(this.state?.crew?.session ?? null);
    const { crewId, vessel } = this.state?.crew?.crew ?? {};
    if (!account || !crewId || !vessel || this.published === crewId) return;
    this.published = crewId;
    this.command("boat.publish", { spec: { vessel: vessel.id, account, crewId, start: null, viewed: false } });
  }

  /** Answers whether anybody was there to take it. */
  command(type: string, fields: object = {}): boolean {
    if (!this.isRunning) return false;
    this.receive({ kind: "command", cmd: { type, ...fields } });
    return true;
  }

  locate(place: { readonly lat: number; readonly lon: number }): void {
    if (!this.isRunning) return;
    this.publish();
    if (this.isComputer) {
      const boat = { ...place, headingDeg: 0, courseDeg: 0, speedMps: 0 };
      for (const sentence of [gpsSentences.gga(boat, this.options.clock.now()), gpsSentences.vtg(boat)]) {
        this.receive({ kind: "nmea", sentence, source: "tcp" });
      }
      return;
    }
    const gpsTime = this.knowsGpsTime && { gpsTime: this.options.clock.now() };
    this.receive({ kind: "fix", source: "gps", ...place, acc: 4, fixTime: this.wall.now(), ...gpsTime });
  }

  /** Somebody speaks on the network that brings the boat's instruments. */
  overhear(input: CoreInput): void {
    if (this.isRunning) this.receive(input);
  }

  sleep(ms: number, counts: boolean): void {
    const { m } = this.options.clock;
    if (this.asleepUntilM > m) return;
    this.asleepUntilM = m + ms;
    if (!counts) this.uncountedMs += ms;
    this.troubleM = this.asleepUntilM;
  }

  /** It dies in its next step, before anything is written. */
  kill(damages = false): void {
    this.diesInStep = true;
    this.damages ||= damages;
  }

  signOut(): void {
    if (!this.command("crew.session", { session: null, signedOut: true })) return;
    this.hasAccount = false;
  }

  /** It starts anew, and its store answers nothing for so long. */
  mute(ms: number): void {
    const { store } = this;
    this.kill();
    store.mute = true;
    this.options.clock.set(() => {
      store.mute = false;
      this.trouble();
    }, ms);
  }

  setScreen(isOn: boolean): void {
    this.isScreenOn = isOn;
    this.receive({ kind: "screen", on: isOn });
  }

  setStore(refusing: boolean): void {
    this.store.refusing = refusing;
    this.trouble();
  }

  trouble(): void {
    this.troubleM = Math.max(this.troubleM, this.options.clock.m);
  }

  private noteKey(): void {
    const text = this.store.get(CREW_KV.crew);
    if (text === this.record) return;
    this.record = text;
    const key = this.crew?.key;
    if (key) this.keys.add(key);
  }

  private die(): void {
    const { clock, random } = this.options;
    this.restarts += 1;
    this.process?.kill();
    this.process = null;
    this.diesInStep = false;
    this.store.lose();
    this.end.ended();
    if (this.damages) {
      const text = this.store.get(CREW_KV.crew);
      if (text !== null) this.store.put(CREW_KV.crew, text.slice(0, text.length / 2));
      this.isDamaged = true;
      this.damages = false;
    }
    const afterMs = random.whole(RESTART_MS.least, RESTART_MS.most);
    this.troubleM = Math.max(this.troubleM, clock.m + afterMs);
    clock.set(() => this.whenAwake(() => this.start()), afterMs);
  }

  private receive(input: CoreInput): void {
    this.process?.receive(input);
  }

  /** What comes for a sleeping device waits, and then comes at once. */
  private whenAwake(run: () => void): void {
    const asleepMs = this.asleepUntilM - this.options.clock.m;
    if (asleepMs > 0) this.options.clock.set(() => this.whenAwake(run), asleepMs);
    else run();
  }
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
