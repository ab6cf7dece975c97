// One night of a phone that watches over a boat, on a made-up clock: what goes wrong, and when, a seed decides.
import { distanceM, type LatLon, localDestination } from "../../src/geo.ts";
import { CORE_ENGLISH } from "../../src/i18n/coreEnglish.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { isRecord, parseJson, recordOf } from "../../src/json.ts";
import { nativeLoop } from "../../src/phone/nativeLoop.ts";
import type { NativeLoopIo } from "../../src/phone/nativeLoopIo.ts";
import type { CoreHost } from "../../src/watch/context.ts";
import { create } from "../../src/watch/core/idleWatchCore.ts";
import { createInternetPolicy } from "../../src/watch/host/internet.ts";
import { createLogPolicy } from "../../src/watch/host/log/logPolicy.ts";
import { createWatchLoss } from "../../src/watch/host/loss/watchLoss.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { Phone } from "../../standin/phone/phone.ts";
import type { PhonePrograms } from "../../standin/phone/phoneEngine.ts";
import { MadeBoat } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDisk } from "../made/madeDisk.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { startReceivers } from "../simulation/receivers.ts";
import { Reception } from "../simulation/reception.ts";
import { StutteringLink } from "../simulation/stutteringLink.ts";

export interface NightResult {
  readonly steps: number;
  readonly engines: number;
  /** What broke, and what the phone said before. */
  readonly failure?: string;
}

const RADIUS_M = 40;
const SWING_M = 20;
/** Until the next engine may start, a silent GPS is asked anew, and the judge is sure. */
const TOLD_MS = 25_000;
/** One that nobody ends stands down by itself after two minutes. */
const SIREN_MS = 110_000;
/** A pause of the siren that is no longer does not begin those anew. */
const NAP_MS = 10_000;
/** What a step that hangs is cut off after. */
const HANG_MS = 6000;
const STORY_LINES = 40;
/** How far from the circle's edge she may lie on average, and how far from it she surely is on one side. */
const EDGE_M = 3;
const CLEAR_M = 10;
/** A receiver that stands still for an engine is told by then, and one that works again is believed. */
const STILL_TOLD_MS = 90_000;
const STILL_LINE = /is stuck|has not moved|No GPS position|No position|stopped checking/;
/** A Silence lasts until she has been inside for a minute, which some positions may have missed. */
const RETURNED_MS = 40_000;
/** By then every hold of a boat that lies well inside has ended. */
const FORGOTTEN_MS = 90_000;

/** How an engine can end, in the order of the step in which it does. */
const SICKNESSES = ["hang", "throw", "kill", "slow", "kill after", "kill in release"] as const;

useEnglish(CORE_ENGLISH);

class EngineGone extends Error {}

/** `folder`: an empty one for the phone's store and logs. `said`: takes all that the phone says. */
export function phoneNight(seed: number, hours: number, folder: string, said: string[] = []): NightResult {
  const night = new Night(seed, folder, said);
  try {
    night.run(hours * 3_600_000);
    return { steps: night.steps, engines: night.engines };
  } catch (error) {
    const failure = `${error instanceof Error ? error.stack : error}\n${night.said.slice(-STORY_LINES).join("\n")}`;
    return { steps: night.steps, engines: night.engines, failure: `seed ${seed}, ${night.time}: ${failure}` };
  } finally {
    night.end();
  }
}

class Night {
  steps = 0;
  engines = 0;
  readonly said: string[];
  private readonly random: SeededRandom;
  private readonly clock = new MadeClock(5000, Date.UTC(2026, 5, 1, 20));
  private readonly anchor: LatLon;
  private readonly boat: MadeBoat;
  private readonly phone: Phone;
  /** Decides the weather of the GPS receivers alone. */
  private readonly sky: SeededRandom;
  private readonly reception: Reception;
  /** Of a step: the chance that its engine does not outlive it. */
  private sickness = 0;
  private sickAtM = 0;
  private engineAtM = 0;
  /** The inputs of a kind of their own that were handed over, by what became of them. */
  private readonly handed = new Set<number>();
  private readonly stepped = new Set<number>();
  private readonly named = new Set<number>();
  /** Since when she has lain outside. */
  private outsideSinceM: number | null = null;
  /** Since when the siren has been heard for it (a silenced one: for ever), and where she was when it last stood. */
  private sirenSinceM: number | null = null;
  private sirenAtM = 0;
  /** When the siren that sounds now began: steps that hang may delay the next look at it. */
  private sirenBeganM = 0;
  /** When a siren last fell quiet, and by which engine's word. */
  private quiet = { atM: Number.NEGATIVE_INFINITY, engine: 0 };
  /** The drag alarm that stands was silenced on the phone, which is quiet at once. */
  private isSilenced = false;
  private wellInsideSinceM: number | null = null;
  /** Where she was silenced, as the phone told it, whose core may be late; until she has been back or has gone on. */
  private silencedAt: { readonly distance: number; readonly engine: number } | null = null;
  /** How many engines ended with that Silence: with the second it is lost, and after a restart the siren sounds anew. */
  private silenceEnds = 0;
  private lastAtEdgeM = 0;

  constructor(seed: number, folder: string, said: string[]) {
    this.said = said;
    this.random = new SeededRandom(seed);
    const { random, clock } = this;
    this.anchor = { lat: random.between(-60, 60), lon: random.between(-179, 179) };
    this.sky = new SeededRandom(seed + 1);
    const { sky } = this;
    const offM = sky.chance(0.2) ? RADIUS_M - SWING_M + sky.between(-EDGE_M, EDGE_M) : 0;
    const { lat, lon } = localDestination(this.anchor.lat, this.anchor.lon, offM, 180);
    this.boat = new MadeBoat({ lat, lon }, SWING_M);
    this.reception = new Reception(clock, this.boat);
    this.phone = new Phone({
      programs: { ...POLICIES, loop: (...told) => this.engine(...told) },
      folder,
      openFiles: () => ({ files: new MadeDisk().allFiles, close: () => {} }),
      clock,
      timers: clock,
      place: () => this.reception.ownSeen() ?? this.boat.at(clock.m),
      say: (words) => this.hear(words),
    });
  }

  get time(): string {
    return new Date(this.clock.now()).toISOString().slice(11, 19);
  }

  end(): void {
    this.phone.close();
  }

  run(durationMs: number): void {
    const { phone, clock, random, anchor } = this;
    phone.front(true);
    clock.pass(3000);
    phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...anchor, radius: RADIUS_M } });
    clock.pass(3000);
    const watch = { title: "Anchor watch on", body: "", anchor: true, grounding: false, sounder: false };
    const refusal = phone.arm({ ...watch, source: null, sourceKey: null });
    if (refusal !== null) throw new Error(`the phone refuses: ${refusal}`);
    phone.command("lock");
    this.startWeather();
    clock.pass(5000);
    const endM = clock.m + durationMs;
    const dragM = clock.m + random.between(0.2, 0.9) * durationMs;
    let drags = false;
    while (clock.m < endM) {
      if (!drags && clock.m > dragM) {
        drags = true;
        this.boat.sail(clock.m, 0.5, random.whole(0, 359));
        clock.set(() => this.boat.stop(clock.m), random.whole(200_000, 300_000));
      }
      this.happen();
      for (let s = random.whole(1, 120); s > 0; s -= 1) {
        clock.pass(1000);
        this.look();
      }
    }
    this.sickness = 0;
    clock.pass(30_000);
    const lost = [...this.handed].filter((mark) => !this.stepped.has(mark) && !this.named.has(mark));
    if (lost.length > 0) throw new Error(`nothing tells what became of the inputs ${lost}`);
  }

  /** Other receivers speak on the boat's network, and the phone's own stands still for some minutes. */
  private startWeather(): void {
    const { clock, phone, boat, sky, reception } = this;
    if (sky.chance(0.3)) {
      const hear = (input: CoreInput) => phone.pageInput(input);
      const air = { clock, random: sky, boat, reception, gpsTime: clock.now, hear, disturb: () => {} };
      startReceivers(air, new StutteringLink(air));
    }
    const stand = () => {
      reception.become("stuck", true);
      clock.set(() => reception.become("good", true), sky.whole(60_000, 600_000));
    };
    if (sky.chance(0.3)) clock.set(stand, sky.whole(60_000, 3_000_000));
  }

  /** Something of what a night brings. */
  private happen(): void {
    const { phone, random } = this;
    const mark = this.handed.size;
    this.handed.add(mark);
    phone.pageInput({ kind: "command", cmd: { type: "phone.mark", mark } });
    this.hear(`input ${mark}`);
    const act = random.pick([
      () => phone.command("kill"),
      () => phone.command("gps silent"),
      () => phone.command(random.pick(["lock", "unlock"])),
      () => phone.command(random.pick(["full", "free", "free"])),
      () => phone.command(`wifi ${random.pick(["on", "offline", "off"])}`),
      () => phone.command(`battery ${random.whole(5, 100)}`),
      () => {
        this.sickness = random.pick([0, 0, 0.02, 0.2]);
      },
      () => {
        phone.command(random.pick(["reboot", "update", "end"]));
        // What waited is gone with the phone's program.
        for (const waited of this.handed) this.named.add(waited);
        this.sickAtM = this.clock.m;
      },
      () => {
        // The system lets it sleep. What sounded until then sounds anew, but for a nap.
        const sleptMs = random.whole(1, 600) * 1000;
        this.clock.m += sleptMs;
        if (phone.sounds === "siren" && sleptMs > NAP_MS) {
          this.sirenSinceM = null;
          this.sirenBeganM = this.clock.m;
        }
        this.sickAtM = this.clock.m;
      },
      () => {
        if (phone.sounds === "siren" && random.chance(0.3)) {
          phone.command("silence");
          this.sirenSinceM = Number.NEGATIVE_INFINITY;
          this.sirenAtM = this.distance;
          this.isSilenced = true;
          this.silenceEnds = 0;
          const distance = Math.min(this.distance, Number(recordOf(phone.state.drag).distance));
          this.silencedAt = { distance, engine: this.engines };
        }
      },
    ]);
    act();
  }

  /** What the crew would see and hear. */
  private look(): void {
    const { phone, clock, anchor } = this;
    if (!phone.isWatching) throw new Error("the phone watches no more");
    const { drag } = phone.state;
    const seen = recordOf(recordOf(drag).anchor);
    if (isRecord(drag) && (distanceM(anchor, seen as unknown as LatLon) > 1 || drag.radius !== RADIUS_M)) {
      throw new Error(`the watch is another: ${JSON.stringify({ anchor: drag.anchor, radius: drag.radius })}`);
    }
    const isDragging = recordOf(drag).dragging === true;
    this.isSilenced &&= isDragging;
    if (isDragging && !this.isSilenced && clock.m - this.sickAtM > TOLD_MS && phone.sounds !== "siren") {
      throw new Error(`the core's drag alarm stands, and the phone sounds "${phone.sounds}"`);
    }
    const { distance } = this;
    this.lookAtGps(distance);
    this.lookAtSiren(distance);
    if (this.isStill) return;
    if (this.isKnownBack && phone.sounds === "siren") throw new Error("the siren sounds for a boat in her circle");
    if (distance < RADIUS_M + CLEAR_M) this.outsideSinceM = null;
    else this.outsideSinceM ??= clock.m;
    const wellMs = clock.m - Math.max(this.outsideSinceM ?? clock.m, this.sickAtM);
    if (wellMs > TOLD_MS && clock.m - (this.sirenSinceM ?? clock.m) < SIREN_MS && phone.sounds !== "siren") {
      throw new Error(`she lies ${distance.toFixed(0)} m off, and the phone sounds "${phone.sounds}"`);
    }
  }

  private get distance(): number {
    return distanceM(this.anchor, this.boat.at(this.clock.m));
  }

  /** She lies well inside, and a core was told a position from there, or lived for long enough to be. */
  private get isKnownBack(): boolean {
    const { phone, clock, wellInsideSinceM, sickAtM } = this;
    if (wellInsideSinceM === null) return false;
    const { time } = recordOf(recordOf(phone.state.drag).judgedFix);
    const isTold = Number(time) >= clock.now() - (clock.m - wellInsideSinceM);
    return isTold || clock.m - Math.max(wellInsideSinceM, sickAtM) > TOLD_MS;
  }

  /** One that stood down or was silenced is held there, until she has long been well inside or goes on. */
  private lookAtSiren(distance: number): void {
    const { phone, clock } = this;
    this.wellInsideSinceM = distance < RADIUS_M - CLEAR_M ? (this.wellInsideSinceM ?? clock.m) : null;
    const isHeld = this.sirenSinceM !== null && clock.m - this.sirenSinceM >= SIREN_MS;
    const isBack = clock.m - (this.wellInsideSinceM ?? clock.m) >= FORGOTTEN_MS;
    const goesOn = distance > this.sirenAtM + RADIUS_M / 2 + CLEAR_M;
    // One that sounds on is the same, whatever she did while the phone heard no position.
    if (isHeld ? isBack || goesOn : distance < RADIUS_M && phone.sounds !== "siren") {
      this.sirenSinceM = null;
      this.outsideSinceM = null;
    }
    if (distance >= RADIUS_M && phone.sounds === "siren") this.sirenSinceM ??= this.sirenBeganM;
    if (recordOf(phone.state.drag).dragging === true) this.sirenAtM = distance;
  }

  private hear(words: string): void {
    this.said.push(`${this.time} ${words}`);
    const { clock, engines, quiet } = this;
    if (words === "♪ quiet") this.quiet = { atM: clock.m, engine: engines };
    // The next engine knows nothing of an end that its predecessor told and did not outlive: the siren goes on.
    const goesOn = engines > quiet.engine && clock.m - quiet.atM < NAP_MS;
    if (words === "♪ siren" && !goesOn) this.sirenBeganM = clock.m;
    const row = parseJson(words.replace(/^ {2}log /, ""));
    if (!isRecord(row) || row.kind !== "phone-input-lost") return;
    const { input, cmd } = recordOf(row.input);
    this.note(recordOf(input), this.named);
    // The second engine that was killed with a Silence in hand may have died of what it did before.
    const isSecond = this.silencedAt !== null && this.engines > this.silencedAt.engine;
    if (recordOf(cmd).type === "anchor.silence" && isSecond) this.silencedAt = null;
  }

  /** Nobody can tell where she is then. */
  private get isStill(): boolean {
    const { reception, clock } = this;
    return reception.kind !== "good" || clock.m - reception.sinceM < TOLD_MS;
  }

  private lookAtGps(distance: number): void {
    const { phone, clock, reception } = this;
    if (this.isStill) this.outsideSinceM = null;
    const stillMs = clock.m - Math.max(reception.sinceM, this.sickAtM, this.engineAtM);
    const line = phone.lastOutput?.watchLine ?? "";
    if (reception.kind === "stuck" && stillMs > STILL_TOLD_MS && !STILL_LINE.test(line)) {
      throw new Error(`its GPS has stood still for ${stillMs} ms, and the line is "${line}"`);
    }
    if (distance > RADIUS_M - 1) this.lastAtEdgeM = clock.m;
    const { silencedAt } = this;
    if (silencedAt === null) return;
    const hasGoneOn = distance > silencedAt.distance + RADIUS_M / 2 - CLEAR_M;
    if (hasGoneOn || this.isStill || clock.m - this.lastAtEdgeM > RETURNED_MS) this.silencedAt = null;
    else if (phone.sounds === "siren")
      throw new Error(`silenced at ${silencedAt.distance} m, it sounds at ${distance} m`);
  }

  private note(input: unknown, among: Set<number>): void {
    const { type, mark } = recordOf(recordOf(input).cmd);
    if (type === "phone.mark") among.add(Number(mark));
  }

  /** One that may die of each step, or go on without a word. */
  private engine(io: NativeLoopIo, carry: string | null, death: string | null): ReturnType<PhonePrograms["loop"]> {
    const { clock, random } = this;
    this.engines += 1;
    this.engineAtM = clock.m;
    let isGone = false;
    let timerM = Number.POSITIVE_INFINITY;
    let wakeM: number | null = null;
    const end = (): never => {
      isGone = true;
      throw new EngineGone("the engine was killed");
    };
    let sickness: string | undefined;
    const step = (core: ReturnType<typeof create>, input: CoreInput): CoreOutput => {
      this.steps += 1;
      sickness = random.chance(this.sickness) ? random.pick(SICKNESSES) : undefined;
      if (sickness !== undefined) {
        this.sickAtM = clock.m;
        if (input.cmd?.type === "anchor.silence") this.silenceEnds += 1;
        if (this.silenceEnds > 1) this.silencedAt = null;
      }
      if (sickness === "hang") {
        clock.m += HANG_MS;
        throw new Error("Script execution timed out");
      }
      if (sickness === "throw") throw new RangeError("made to fail");
      if (sickness === "kill") end();
      const out = core.step(input.cmd?.type === "phone.mark" ? { ...input, kind: "wake" } : input);
      if (sickness === "slow") clock.m += HANG_MS - 500;
      if (sickness === "kill after") end();
      wakeM = out.wakeAt;
      return out;
    };
    const heard: NativeLoopIo = {
      ...io,
      output: (...output) => {
        if (sickness === "kill in release") end();
        io.output(...output);
      },
      tape: (input, output, error) => {
        this.note(parseJson(input), output === null || error !== null ? this.named : this.stepped);
        io.tape(input, output, error);
      },
      timer: (delayMs) => {
        timerM = delayMs < 0 ? Number.POSITIVE_INFINITY : clock.m + delayMs;
        io.timer(delayMs);
      },
    };
    const alive = <Answer>(call: () => Answer): Answer => {
      if (isGone) end();
      const answer = call();
      return isGone ? end() : answer;
    };
    const loop = nativeLoop(heard, carry, death, (...made) => {
      const core = create(...made);
      return { step: (input) => step(core, input), snapshot: () => core.snapshot() };
    });
    return {
      drain: (raws, flags) => {
        const answer = alive(() => loop.drain(raws, flags));
        if (answer === 0 && wakeM !== null && timerM > Math.max(wakeM, clock.m)) {
          throw new Error(`the core wants to wake at ${wakeM}, and the phone's timer stands at ${timerM}`);
        }
        return answer;
      },
      carry: () => alive(() => loop.carry()),
      failed: () => alive(() => loop.failed()),
    };
  }
}

/** As between a phone and its scripts. */
const textsOnly =
  (ask: (request: never) => unknown): ReturnType<PhonePrograms["loss"]> =>
  (request) => {
    const answer = ask(JSON.parse(JSON.stringify(request)) as never);
    return JSON.parse(JSON.stringify(answer ?? null));
  };

/** Without engines of their own, which take their time. */
export const POLICIES = {
  internet: () => textsOnly(createInternetPolicy()),
  loss: () => textsOnly(createWatchLoss()),
  log: (store: object) => textsOnly(createLogPolicy(store as CoreHost)),
};
