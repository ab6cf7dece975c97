// Whole devices as one crew afloat: they are killed, sleep, lose each other and their clocks, and still watch one anchor.
import { stableStringify } from "../../src/canonicalText.ts";
import { distanceM, type LatLon, localDestination } from "../../src/geo.ts";
import { CORE_ENGLISH } from "../../src/i18n/coreEnglish.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { isRecord } from "../../src/json.ts";
import { standingAnchors } from "../../src/watch/crew/document/crewAnchors.ts";
import type { CrewDoc } from "../../src/watch/crew/document/crewDoc.ts";
import { crewCaptainId, memberOf } from "../../src/watch/crew/document/crewRoles.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreLogRow } from "../../src/watch/request.ts";
import { MadeClock } from "../made/madeClock.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { startNeighbours } from "../simulation/neighbours.ts";
import { startStillReceiver } from "../simulation/stillReceiver.ts";
import { StutteringLink } from "../simulation/stutteringLink.ts";
import type { SimulatedStep } from "../simulation/world.ts";
import { CrewDuties } from "./crewDuties.ts";
import { CrewNetworks } from "./crewNetworks.ts";
import { type CrewPlan, crewPlan, FORMED_M, type Happening } from "./crewPlan.ts";
import { WorldDevice } from "./worldDevice.ts";

export interface CrewRun {
  /** What broke; null when nothing did. */
  readonly failure: string | null;
  /** All that was done. */
  readonly story: readonly string[];
  readonly steps: number;
  readonly madeUpMs: number;
  readonly restarts: number;
  /** How many things were planned. */
  readonly planned: number;
}

const ANCHOR = { lat: 43.5, lon: 16.25 };
const SECOND = 1000;
/** From one position of each device to the next. */
const LOCATED_MS = 2000;
/** A core that wakes itself without end lets no made-up time pass. */
const STEPS_AT_ONCE_MAX = 1000;
const SETTLING = 12;
const INSIDE_M = 10;
const OUTSIDE_M = 150;
/** So many positions in a row bring her back: one may be a jump. */
const SEEN_BACK = 3;
/** At the edge of her circle: the GPS alone takes her in and out. */
const EDGE = { distanceM: 30, swingM: 3, perMs: 20_000 } as const;
/** By then a drag is heard on every device, and a press has reached all that it can. */
const TOLD_MS = 12_000;
const REACHED_MS = 12_000;
const LISTENED_MS = 10_000;
const JOINED_MS = 10_000;
/** A sleep that is shorter goes unnoticed. */
const GPS_TIME_WRONG_MS = 2500;
/** Who is there stays as it is. */
const LASTING: ReadonlySet<Happening["does"]> = new Set([
  ...(["drop", "move", "raise", "watch", "drag", "silence", "name", "call"] as const),
]);
/** After a fault a device is given so long. */
const CALM_MS = 60_000;

useEnglish(CORE_ENGLISH);

export interface CrewRunOptions {
  /** Absent: the seed's own. */
  readonly plan?: CrewPlan;
  /** The numbers of the planned things that are left out. */
  readonly dropped?: ReadonlySet<number>;
}

/** The same seed gives the same run. */
export function crewWorld(seed: number, { plan: given, dropped = new Set() }: CrewRunOptions = {}): CrewRun {
  const world = new CrewWorld(seed, given);
  let failure: string | null = null;
  try {
    world.run(dropped);
  } catch (error) {
    failure = error instanceof BrokenRule ? error.message : error instanceof Error ? `${error.stack}` : String(error);
  }
  const { story, steps, plan, madeUpMs, restarts } = world;
  return { failure, story, steps, madeUpMs, restarts, planned: plan.happenings.length };
}

/** Leaves out what the run also fails without: first half of all things at once, then ever fewer. */
export function shortest(seed: number): CrewRun {
  let dropped: ReadonlySet<number> = new Set();
  let shortRun = crewWorld(seed);
  const { planned } = shortRun;
  for (let size = planned >> 1; size > 0 && shortRun.failure !== null; size >>= 1) {
    for (let from = 0; from < planned; from += size) {
      const tried = new Set([...dropped, ...Array.from({ length: size }, (_, i) => from + i)]);
      const run = tried.size > dropped.size ? crewWorld(seed, { dropped: tried }) : shortRun;
      if (run.failure === null) continue;
      dropped = tried;
      shortRun = run;
    }
  }
  return shortRun;
}

class BrokenRule extends Error {}

/** On one network, or both signed in and with internet. */
const canHear = (a: WorldDevice, b: WorldDevice): boolean =>
  a.end.place === b.end.place || [a, b].every(({ end, hasAccount }) => end.online && hasAccount);

/** Where two records differ, and how. */
function differences(one: unknown, two: unknown, path = ""): string[] {
  if (stableStringify(one) === stableStringify(two)) return [];
  if (!isRecord(one) || !isRecord(two)) return [`${path} ${stableStringify(one)} and ${stableStringify(two)}`];
  const names = new Set([...Object.keys(one), ...Object.keys(two)]);
  return [...names].flatMap((name) => differences(one[name], two[name], `${path}.${name}`));
}

/** What a device watches, as its user sees it. */
interface Watch {
  readonly radiusM: number;
  /** In which run of its core it was set. */
  readonly start: number;
  /** Set in no crew: it ends where the one that its device gets into has raised her anchor. */
  isCrewless: boolean;
  /** It was written, and only then shown as on. */
  isKept: boolean;
}

interface EndedCrew {
  readonly keys: ReadonlySet<string>;
  readonly isServerTold: boolean;
  readonly by: WorldDevice;
}

class CrewWorld {
  readonly story: string[] = [];
  readonly plan: CrewPlan;
  steps = 0;
  private stepsAtOnce = 0;
  private readonly random: SeededRandom;
  private readonly clock = new MadeClock(0);
  private readonly networks: CrewNetworks;
  private readonly devices: readonly WorldDevice[];
  private readonly duties: CrewDuties;
  private readonly watches = new Map<WorldDevice, Watch>();
  /** The anchors that somebody raised, or replaced, who knew of them, by their radii: each has another one. */
  private readonly endedM = new Set<number>();
  private readonly ownEnds = new Set<WorldDevice>();
  /** Another device of their account left the crew, and they with it. */
  private readonly leftWith = new Set<WorldDevice>();
  /** Crews that were ended: under which keys, and whether the server was told. */
  private readonly ended = new Map<string, EndedCrew>();
  /** When each device pressed Silence. */
  private readonly silencedM = new Map<string, readonly number[]>();
  /** When somebody last removed each device, by its id. Who did it may have left before that one hears of it. */
  private readonly removedM = new Map<unknown, number>();
  private dragM: number | null = null;
  /** When somebody last pressed or changed something that a siren depends on. */
  private touchedM = 0;
  private partedM = 0;
  private broken: BrokenRule | null = null;
  private isAtEdge = false;
  /** The GPS that stands still, and what it tells. */
  private still: { readonly device: WorldDevice; readonly place: LatLon } | null = null;
  /** How many positions in a row have told each device that she lies at her anchor. */
  private readonly seenBack = new Map<WorldDevice, number>();

  constructor(seed: number, plan?: CrewPlan) {
    this.random = new SeededRandom(seed);
    this.plan = plan ?? crewPlan(this.random);
    this.networks = new CrewNetworks(this.clock, new SeededRandom(seed + 1));
    this.devices = Array.from({ length: this.plan.devices }, (_, number) => {
      const random = new SeededRandom(seed * 31 + number);
      return new WorldDevice({
        ...{ number, clock: this.clock, random, networks: this.networks },
        stepped: (device, step) => this.stepped(device, step),
        shown: (device, { state }, isKept) => this.shown(device, state.drag, isKept),
        account: this.plan.accounts?.[number] ?? null,
        isComputer: this.plan.computer === number,
      });
    });
    const fail = (what: string) => this.fail(what);
    this.duties = new CrewDuties({
      clock: this.clock,
      random: new SeededRandom(seed + 2),
      devices: this.devices,
      fail,
    });
    if (plan === undefined) this.startWeather(new SeededRandom(seed + 3));
  }

  /** The GPS receivers aboard and around do as in the nights of one device. */
  private startWeather(random: SeededRandom): void {
    const { clock, devices } = this;
    this.isAtEdge = random.chance(0.2);
    const device = devices[random.whole(0, devices.length - 1)];
    if (device && random.chance(0.3)) {
      const stand = () => {
        this.still = { device, place: this.place };
        clock.set(
          () => {
            this.still = null;
          },
          random.whole(60_000, 300_000),
        );
      };
      clock.set(stand, random.whole(FORMED_M, this.plan.endM - CALM_MS));
    }
    const computer = devices.find(({ isComputer }) => isComputer);
    if (!computer || random.chance(0.5)) return;
    const at = () => ({ ...this.place, headingDeg: 0, courseDeg: 0, speedMps: 0 });
    const hear = (input: CoreInput) => computer.overhear(input);
    const air = {
      clock,
      random,
      boat: { at },
      reception: { seen: at, newAddress: null },
      gpsTime: clock.now,
      hear,
      disturb: () => {},
    };
    const link = new StutteringLink(air);
    startNeighbours(air, link);
    if (random.chance(0.5)) startStillReceiver(air, link, "nmea-udp://10.0.0.9:4000");
  }

  get madeUpMs(): number {
    return this.clock.m;
  }

  get restarts(): number {
    return this.devices.reduce((sum, { restarts }) => sum + restarts, 0);
  }

  run(dropped: ReadonlySet<number>): void {
    const { clock, devices, networks, plan } = this;
    networks.isBad = false;
    for (const device of devices) device.start();
    this.locate();
    const [first, ...others] = devices;
    first?.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
    for (const other of others) {
      if (first) this.join(other, first);
      clock.pass(5 * SECOND);
    }
    networks.isBad = plan.isBad;
    for (const [i, happening] of plan.happenings.entries()) {
      clock.runTo(happening.atM);
      if (!dropped.has(i)) this.happen(happening);
    }
    clock.runTo(plan.endM);
    this.tell("all is well again");
    this.duties.changed();
    networks.isBad = false;
    for (const device of devices) {
      device.setStore(false);
      Object.assign(device.end, { place: 0, online: true });
      device.setScreen(false);
    }
    clock.pass(plan.healedMs);
    if (this.ended.size > 0) this.reconnect();
    // Whoever publishes the boat tells the server of it.
    devices.find(({ crew }) => crew)?.command("crew.person-name", { name: "Last" });
    // What somebody has just written may still be on its way.
    for (let i = 0; i < SETTLING && this.unlike() !== null; i += 1) clock.pass(10 * SECOND);
    this.checkEnd();
  }

  /** Who was away when a crew ended hears it from the server, asked whenever the internet comes back. */
  private reconnect(): void {
    for (const { end } of this.devices) end.online = false;
    this.clock.pass(10 * SECOND);
    for (const { end } of this.devices) end.online = true;
    this.duties.changed();
    this.clock.pass(10 * SECOND);
  }

  private tell(what: string): void {
    this.story.push(`${(this.clock.m / SECOND).toFixed(1)} s: ${what}`);
  }

  private get place(): LatLon {
    const { m } = this.clock;
    const insideM = this.isAtEdge ? EDGE.distanceM + EDGE.swingM * Math.sin(m / EDGE.perMs) : INSIDE_M;
    const distance = this.dragM === null ? insideM : OUTSIDE_M;
    return localDestination(ANCHOR.lat, ANCHOR.lon, distance, 90 + 3 * Math.sin(m / 7000));
  }

  /** Everybody aboard has a GPS. */
  private locate(): void {
    const { clock, devices } = this;
    if (this.broken) throw this.broken;
    this.stepsAtOnce = 0;
    const { place, still } = this;
    for (const device of devices) {
      const told = still?.device === device ? still.place : place;
      const isBack = distanceM(ANCHOR, told) < OUTSIDE_M / 2;
      if (device.isRunning) this.seenBack.set(device, isBack ? (this.seenBack.get(device) ?? 0) + 1 : 0);
      device.locate(told);
    }
    // It sees no drag, and no end of one.
    still?.device.trouble();
    this.duties.check();
    clock.set(() => this.locate(), LOCATED_MS);
  }

  private join(joiner: WorldDevice, by: WorldDevice): void {
    if (joiner === by || joiner.crew || !by.crew || !joiner.isRunning || !by.command("crew.invite")) return;
    const code = by.state?.crew?.pairing.code;
    if (!code) return;
    this.tell(`${joiner.name} joins by ${by.name}`);
    // Its own watch ends where the crew has no anchor.
    this.ownEnds.add(joiner);
    this.leftWith.delete(joiner);
    this.removedM.delete(joiner.id);
    joiner.command("crew.join", { code });
    const askedM = this.clock.m;
    const crewId = by.crew.doc.crewId;
    this.clock.set(() => {
      const isCalm = ({ troubleM, end }: WorldDevice) => Math.max(troubleM, end.stalledUntilM) < askedM - CALM_MS;
      if (this.networks.isBad || this.partedM > askedM - CALM_MS || !isCalm(joiner) || !isCalm(by)) return;
      if (!canHear(joiner, by) || by.crew?.doc.crewId !== crewId || joiner.crew) return;
      // Somebody took it out again, or the server did.
      if ((this.removedM.get(joiner.id) ?? 0) >= askedM || this.ended.get(crewId)?.isServerTold) return;
      this.fail(`${joiner.name} does not get into the crew`);
    }, JOINED_MS);
  }

  private happen(happening: Happening): void {
    const { clock, devices, networks } = this;
    const device = devices[happening.by];
    if (!device) return;
    const { atM: _, by: __, does, ...how } = happening;
    const whom = "whom" in happening ? devices[happening.whom] : undefined;
    if (!LASTING.has(does)) this.duties.changed();
    if (does !== "join") this.tell(`${device.name} ${does} ${whom?.name ?? JSON.stringify(how)}`);
    switch (happening.does) {
      case "drop":
        this.anchor(device);
        device.command("anchor.drop", {
          ...{ ...ANCHOR, radius: happening.radiusM },
          ...(device.isComputer && { source: { kind: "boat" } }),
        });
        break;
      case "raise":
        this.anchor(device);
        device.command("anchor.raise");
        break;
      case "move":
        // A few metres: she stays inside.
        if (device.isRunning) this.touchedM = clock.m;
        device.command("anchor.re-set", localDestination(ANCHOR.lat, ANCHOR.lon, 3, this.random.whole(0, 359)));
        break;
      case "watch":
        if (device.isRunning && !happening.on) this.ownEnds.add(device);
        if (device.isComputer) device.command("anchor.source", { source: { kind: "boat" } });
        device.command("anchor.alarm", { on: happening.on });
        // Its alarm begins anew.
        device.trouble();
        break;
      case "silence":
        this.silence(device);
        break;
      case "leave":
        this.leave(device);
        break;
      case "sign out":
        if (device.isRunning) this.ownEnds.add(device);
        device.signOut();
        break;
      case "disband":
        this.disband(device);
        break;
      case "join":
        if (whom) this.join(device, whom);
        break;
      case "remove":
        if (whom && whom !== device) device.command("crew.remove", { id: whom.id });
        break;
      case "call":
        if (whom && whom !== device) this.duties.call(device, whom);
        break;
      case "make captain":
        if (whom) device.command("crew.make-captain", { id: whom.id });
        break;
      case "name":
        device.command("crew.person-name", { name: happening.name });
        break;
      case "settings":
        device.command("crew.captain-settings", { values: happening.values });
        break;
      case "track":
        device.command("crew.track", { on: happening.on });
        break;
      case "drag":
        this.drag(happening.ms);
        break;
      case "kill":
        device.kill();
        break;
      case "damage":
        device.kill(true);
        break;
      case "sleep":
        device.sleep(happening.ms, happening.counts);
        break;
      case "full store":
        device.setStore(true);
        clock.set(() => device.setStore(false), happening.ms);
        break;
      case "mute store":
        device.mute(happening.ms);
        break;
      case "stall":
        device.end.stalledUntilM = clock.m + happening.ms;
        break;
      case "clock":
        device.aheadMs += happening.jumpMs;
        device.trouble();
        break;
      case "part":
        this.partedM = clock.m;
        for (const [i, { end }] of devices.entries()) {
          Object.assign(end, { place: happening.places[i], online: happening.online[i] });
        }
        break;
      case "meet":
        this.partedM = clock.m;
        for (const { end } of devices) Object.assign(end, { place: 0, online: true });
        break;
      case "repeat":
        networks.repeat(happening.frames);
        break;
    }
  }

  /** Who drops or raises ends what it knows. */
  private anchor(device: WorldDevice): void {
    if (!device.isRunning) return;
    this.touchedM = this.clock.m;
    const { anchor, swingRadius } = device.state?.drag ?? {};
    if (anchor && swingRadius !== undefined) this.endedM.add(swingRadius);
    for (const { v } of standingAnchors(device.crew?.doc ?? {})) this.endedM.add(v.radiusM);
  }

  /** The other devices of its account leave with it, and nobody else does. Who stays has none of them in the crew any more. */
  private leave(device: WorldDevice): void {
    const { clock } = this;
    const { account } = device;
    const crewId = device.crew?.doc.crewId;
    if (device.isRunning) this.ownEnds.add(device);
    if (!device.command("crew.leave") || crewId === undefined) return;
    const leftM = clock.m;
    const others = this.devices.filter((other) => other !== device);
    const together = others.filter((other) => account !== null && other.account === account);
    for (const other of together) this.leftWith.add(other);
    const gone = [device, ...together.filter(({ crew }) => crew?.doc.crewId === crewId)];
    clock.set(() => {
      const isCalm = ({ troubleM, end }: WorldDevice) => Math.max(troubleM, end.stalledUntilM) < leftM - CALM_MS;
      if (this.networks.isBad || this.partedM > leftM - CALM_MS || !isCalm(device)) return;
      for (const other of others) {
        const { crew } = other;
        if (crew?.doc.crewId !== crewId || !isCalm(other) || !canHear(device, other)) continue;
        if (gone.includes(other)) this.fail(`${other.name} stays aboard when ${device.name} leaves, of one account`);
        const listed = gone.find((one) => one.crew === null && this.isOf(crew.doc, one));
        if (listed) this.fail(`${other.name} still has ${listed.name} in the crew, who left`);
      }
    }, REACHED_MS);
  }

  private disband(device: WorldDevice): void {
    const crewId = device.crew?.doc.crewId;
    if (!crewId || !device.isRunning || !device.state?.crew?.crew?.mayDisband) return;
    const before = this.ended.get(crewId);
    this.ended.set(crewId, { keys: new Set(device.keys), isServerTold: device.hasAccount, by: device });
    device.command("crew.disband");
    // Killed in that step, it has written and sent nothing of it.
    if (device.isRunning) return;
    if (before) this.ended.set(crewId, before);
    else this.ended.delete(crewId);
  }

  /** A boat outside her circle is heard on every device that watches, until somebody presses Silence. */
  private drag(ms: number): void {
    const { clock } = this;
    const beganM = clock.m;
    this.dragM = beganM;
    const unaware = this.devices.filter((device) => (this.seenBack.get(device) ?? 0) < SEEN_BACK);
    let quiet: readonly WorldDevice[] = [];
    const listen = () => {
      if (this.touchedM >= beganM - TOLD_MS || this.dragM !== beganM) return;
      const wasQuiet = quiet;
      quiet = this.devices.filter(({ sirens }) => !sirens);
      for (const device of quiet) {
        const drag = device.state?.drag;
        if (!device.isRunning || device.troubleM > clock.m - CALM_MS || !drag?.anchor || drag.alarmOff) continue;
        // Nobody else hears the Silence of who was removed, but it is quiet itself.
        if ((this.silencedM.get(device.id)?.at(-1) ?? 0) >= beganM) continue;
        // Its GPS stood still, or it slept, while she was back: for it the drag that was silenced goes on.
        if (drag.silenced && unaware.includes(device)) continue;
        // At the edge the siren may have begun a minute before she drags, and stands down two minutes after that.
        if (this.isAtEdge && drag.silenced?.stoodDown) continue;
        // Where the circle has just moved, the siren begins anew with the next position.
        if (!wasQuiet.includes(device)) continue;
        this.fail(`${device.name} is quiet while the boat drags: ${JSON.stringify(drag)}`);
      }
      clock.set(listen, LISTENED_MS);
    };
    clock.set(listen, TOLD_MS);
    clock.set(() => {
      this.dragM = null;
    }, ms);
  }

  /** Every device that it can reach is quiet soon. */
  private silence(device: WorldDevice): void {
    const { clock } = this;
    const pressedM = clock.m;
    if (!device.sirens || !device.isRunning) return;
    this.silencedM.set(device.id, [...(this.silencedM.get(device.id) ?? []), pressedM]);
    const isHeard = this.devices.some(({ crew, id }) => crew && id !== device.id && this.isOf(crew.doc, device));
    // Nobody listens to who was removed.
    if (isHeard || !this.isRemoved(device)) this.touchedM = pressedM;
    const reached = this.devices.filter(
      (other) => other.sirens && other.crew && other.crew.doc.crewId === device.crew?.doc.crewId,
    );
    device.command("anchor.silence");
    clock.set(() => {
      const isCalm = ({ troubleM, end }: WorldDevice) => Math.max(troubleM, end.stalledUntilM) < pressedM - CALM_MS;
      if (this.partedM > pressedM - CALM_MS || this.touchedM !== pressedM || !isCalm(device)) return;
      for (const other of reached) {
        const isStillOf = other.crew && this.isOf(other.crew.doc, device);
        if (other.end.place !== device.end.place || !isCalm(other) || !isStillOf) continue;
        if (other.sirens) this.fail(`${other.name} goes on after the Silence on ${device.name}`);
      }
    }, REACHED_MS);
  }

  private isOf = (doc: CrewDoc, { id }: WorldDevice): boolean => memberOf(doc, id)?.status.v === "active";

  private isRemoved = ({ id }: WorldDevice): boolean =>
    this.devices.some(({ crew }) => crew && memberOf(crew.doc, id)?.status.v === "removed");

  private stepped(device: WorldDevice, { out, state, input }: SimulatedStep): void {
    this.steps += 1;
    this.stepsAtOnce += 1;
    if (this.stepsAtOnce > STEPS_AT_ONCE_MAX * this.devices.length) {
      this.fail(`they never stop: ${device.name} takes ${JSON.stringify(input).slice(0, 300)}`);
    }
    const isFault = (kind: string) => kind.endsWith("-error") && !(device.store.mute && kind === "crew-error");
    const row = out.log.find(({ kind }) => isFault(kind) || kind === "ignored-input");
    if (row) this.fail(`${device.name} logs ${JSON.stringify(row)} at ${JSON.stringify(input).slice(0, 300)}`);
    for (const { kind, action, id } of out.log) {
      if (kind === "crew-doc" && action === "removed") this.removedM.set(id, this.clock.m);
    }
    this.checkSilences(device, out.log);
    this.checkGpsTime(device, out.state.observationClock);
    this.checkWatch(device, state.drag);
    this.duties.stepped(device, { out, state, input });
  }

  /** A press acts once, by whichever ways it comes; so does its record, for who comes late. */
  private checkSilences(device: WorldDevice, log: readonly CoreLogRow[]): void {
    for (const { kind, from, sent, taken, late = false } of log) {
      if (kind !== "crew-silence" || sent || taken === false) continue;
      const presses = this.silencedM.get(`${from}`) ?? [];
      // Who was away may be told of several at once.
      const press = (late ? presses : presses.slice(-1))
        .map((pressedM) => `${from} ${pressedM} ${late}`)
        .find((one) => !device.silences.has(one));
      if (press === undefined) this.fail(`${device.name} takes a Silence twice`);
      device.silences.add(press);
    }
  }

  /** By it everybody tells how old a position is. */
  private checkGpsTime(device: WorldDevice, told: SimulatedStep["state"]["observationClock"]): void {
    const { clock, devices } = this;
    if (!told || !devices.every(({ isComputer, knowsGpsTime }) => isComputer || knowsGpsTime)) return;
    const wrongMs = told.gpsTime + (clock.now() + device.aheadMs - told.at) - clock.now();
    if (Math.abs(wrongMs) <= told.uncertaintyMs + GPS_TIME_WRONG_MS) return;
    this.fail(`GPS time of ${device.name} is ${Math.round(wrongMs)} ms wrong`);
  }

  private shown(device: WorldDevice, drag: SimulatedStep["state"]["drag"], isKept: boolean): void {
    const watch = this.watches.get(device);
    if (isKept && watch && drag?.anchor && !drag.alarmOff && drag.swingRadius === watch.radiusM) watch.isKept = true;
  }

  /** An armed watch ends by what people do, and by nothing else. */
  private checkWatch(device: WorldDevice, drag: SimulatedStep["state"]["drag"]): void {
    if (!drag) return;
    const before = this.watches.get(device);
    if (drag.anchor && !drag.alarmOff) {
      // What its user did before ended another watch, or none.
      if (!before) this.ownEnds.delete(device);
      if (before?.radiusM !== drag.swingRadius) {
        const of = { start: device.restarts, isCrewless: device.crew === null };
        this.watches.set(device, { radiusM: drag.swingRadius, ...of, isKept: false });
      } else if (before.isCrewless && device.crew) before.isCrewless = false;
      return;
    }
    if (!before) return;
    this.watches.delete(device);
    if ((!before.isKept && before.start !== device.restarts) || (before.isCrewless && device.crew)) return;
    if (this.ownEnds.delete(device) || this.endedM.has(before.radiusM)) return;
    if (this.removedM.has(device.id) || this.leftWith.has(device) || this.ended.size > 0) return;
    this.fail(`the watch of ${device.name} ends by itself: ${JSON.stringify({ ...drag, track: undefined })}`);
  }

  private checkEnd(): void {
    const unlike = this.unlike();
    if (unlike !== null) this.fail(unlike);
  }

  /** What the members of a crew do not agree on; null when they do. */
  private unlike(): string | null {
    const members = this.devices.filter((device) => device.crew && !device.isDamaged);
    for (const a of members) {
      const crew = a.crew;
      if (!crew) continue;
      const end = this.ended.get(crew.doc.crewId);
      // Who was away hears it from the server alone. One that has removed somebody since is asked as another crew.
      // Whoever signs out before the internet is back cannot tell the server any more.
      if (end?.isServerTold && end.by.hasAccount && end.keys.has(crew.key))
        return `${a.name} stays in a crew that was ended`;
      if (end) continue;
      if (memberOf(crew.doc, a.id)?.status.v !== "active") return `${a.name} stays in a crew that it is not of`;
      const intruder = this.devices.find(
        (b) => memberOf(crew.doc, b.id)?.status.v === "removed" && b.keys.has(crew.key),
      );
      if (intruder) return `${intruder.name} was removed, and has the key of ${a.name}`;
      for (const b of members) {
        const other = b.crew;
        if (!other || other.doc.crewId !== crew.doc.crewId) continue;
        const knows =
          memberOf(crew.doc, b.id)?.status.v === "active" || memberOf(other.doc, a.id)?.status.v === "active";
        // Two that removed each other are two crews.
        if (!knows) continue;
        const same: readonly [string, unknown, unknown][] = [
          ["keys", crew.key, other.key],
          ["captains", crewCaptainId(crew.doc), crewCaptainId(other.doc)],
          ["anchors", a.state?.drag?.anchor && crew.doc.anchor, b.state?.drag?.anchor && other.doc.anchor],
          ["documents", crew.doc, other.doc],
        ];
        for (const [what, one, two] of same) {
          if (stableStringify(one) === stableStringify(two)) continue;
          return [`${a.name} and ${b.name} have different ${what}:`, ...differences(one, two)].join("\n");
        }
      }
    }
    return null;
  }

  /** Who carries a step's outputs may catch what is thrown there: the next position tells it again. */
  private fail(what: string): never {
    const hears = (device: WorldDevice) => {
      const heard = (device.state?.crew?.members ?? []).map(({ id, path, quietMs }) => {
        const name = this.devices.find((other) => other.id === id)?.name ?? id;
        return `${name} ${quietMs === null ? "never" : `${Math.round(quietMs / SECOND)} s ago by ${path}`}`;
      });
      return `${device.name}${device.isRunning ? "" : " (off)"} heard ${heard.join(", ") || "nobody"}`;
    };
    const lines = [`${(this.clock.m / SECOND).toFixed(1)} s: ${what}`, ...this.devices.map(hears)];
    this.broken ??= new BrokenRule(lines.join("\n"));
    throw this.broken;
  }
}
