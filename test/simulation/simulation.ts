// One run: the real core behind the real host shell, in a made-up world that one seed decides.
import type { LatLon } from "../../src/geo.ts";
import type { MakeCore } from "../../src/watch/core/idleWatchCore.ts";
import type { CoreCommand, CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { MadeBoat } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { SimulatedFaults } from "./faults.ts";
import { SimulatedProcess } from "./process.ts";
import { Reception } from "./reception.ts";
import { SimulatedStore } from "./store.ts";
import type { Invariant, MakeInvariant, Scenario, ScenarioLife, SimulatedStep, World } from "./world.ts";

export interface SimulationPlan {
  readonly makeCore: MakeCore;
  readonly scenarios: readonly Scenario[];
  /**
   * Makers, not finished invariants: each run calls them with its own world, so what they remember
   * doesn't pass from one seed to the next.
   */
  readonly invariants: readonly MakeInvariant[];
  /** Where the boat lies at first; anywhere without it. */
  readonly from?: LatLon;
}

export interface SimulationResult {
  readonly steps: number;
  /**
   * The made-up time that was reached; after a failure it is shorter than the planned duration.
   */
  readonly madeUpMs: number;
  readonly restarts: number;
  /** What broke, and the last steps before it. */
  readonly failure?: { readonly message: string; readonly steps: readonly string[] };
}

/** How many steps before a failure are told. */
const TOLD_STEPS = 25;
/** By then a core judges again whatever the faults left. */
const RECOVERED_MS = 80_000;
/** Longer than any watch may keep quiet about it. */
const GPS_LOST_MS = 400_000;
/** Seconds to minutes: an update, or somebody who looks why there is no position. */
const DOWN_MS = { least: 1000, most: 180_000 } as const;
/** Before the GPS is lost a core may be gone already; by then it has got to know the neighbours. */
const GOOD_MS = 15_000;
/** After that a core has heard again for long enough. */
const AFTER_RESTART_MS = 150_000;
const LOST_BY_ALL = ["none", "stuck"] as const;
/** This device's own GPS alone sees her drag. */
const LOST_BY_BOAT = ["none", "none", "stuck", "leapt"] as const;
/** A siren that is slept through has sounded its time again by then. */
const NAPS_MS = 300_000;
/** A core that wakes itself without end lets no made-up time pass. */
const STEPS_MAX = 200_000;

/** The same seed gives the same run. */
export function simulate(seed: number, plan: SimulationPlan): SimulationResult {
  // Made outside the `try`: an error while the world is set up goes to the caller and doesn't
  // become a failure in the result.
  const simulation = new Simulation(seed, plan);
  const { clock } = simulation.world;
  try {
    simulation.run();
    return { steps: simulation.steps, madeUpMs: clock.m, restarts: simulation.restarts };
  } catch (error) {
    const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
    // A broken invariant explains itself by its name and message. Anything else that was thrown is
    // told with its stack, which shows where it came from.
    const message = error instanceof BrokenInvariant ? error.message : text;
    const failure = { message, steps: simulation.lastSteps.map(stepText) };
    return { steps: simulation.steps, madeUpMs: clock.m, restarts: simulation.restarts, failure };
  }
}

/**
 * Tells what an invariant threw from an error of the code under test.
 */
class BrokenInvariant extends Error {}

function stepText({ input, out }: SimulatedStep): string {
  // The host's part and `z` are left out, and the two times go to the front. Requests and log
  // entries are told by kind alone, to keep a step on one readable line.
  const { host: _host, t, m, z: _z, ...said } = input;
  const asked = out.requests.map(({ kind }) => kind);
  const logged = out.log.map(({ kind }) => kind);
  return `m ${m} t ${t} ${JSON.stringify({ ...said, wakeAt: out.wakeAt, persist: out.persist, asked, logged })}`;
}

class Simulation {
  steps = 0;
  restarts = 0;
  readonly lastSteps: SimulatedStep[] = [];
  readonly world: World;
  private readonly plan: SimulationPlan;
  private readonly random: SeededRandom;
  private readonly clock: MadeClock;
  private readonly store: SimulatedStore;
  private readonly faults: SimulatedFaults;
  private readonly lives: ScenarioLife[];
  private readonly invariants: readonly Invariant[];
  private readonly durationMs: number;
  /**
   * Undefined before the first start and while a restart is pending. Inputs, answers and commands
   * that come then are dropped.
   */
  private process: SimulatedProcess | undefined;
  /**
   * What the monotonic clock had counted up to the last reboot; `mono` subtracts it.
   */
  private bootM = 0;

  constructor(seed: number, plan: SimulationPlan) {
    this.plan = plan;
    const random = new SeededRandom(seed);
    this.random = random;
    // All draws come from one generator, so their order is part of what a seed means: a draw
    // added, removed or moved here gives the seeds other runs. Days stop at 28 because each month
    // has them.
    const gpsStart = Date.UTC(2026, random.whole(0, 11), random.whole(1, 28), random.whole(0, 23));
    // The device's clock may be wrong by up to 90 s, while `gpsTime` leaves this offset out. Three
    // of the six picks are zero.
    this.clock = new MadeClock(0, gpsStart + random.pick([0, 0, 0, 300, -300, 4_000, -90_000]));
    this.store = new SimulatedStore(this.clock, random);
    this.faults = new SimulatedFaults(this.clock, random, this.store);
    const calmMs = random.whole(0, 60_000);
    const burstMs = random.whole(10_000, 60_000);
    this.faults.schedule(calmMs, burstMs);
    const faultyMs = calmMs + burstMs;
    const losesGps = random.chance(0.25);
    const naps = !losesGps && random.chance(0.2);
    if (naps) this.clock.set(() => this.faults.nap(), random.whole(20_000, 200_000));
    const downMs = losesGps && random.chance(0.7) ? random.whole(DOWN_MS.least, DOWN_MS.most) : 0;
    // Time down lengthens the run by itself and by the time to hear again. With 60,000 ms down it
    // is 400,000 + 60,000 + 150,000 = 610,000; with none, the `&&` gives 0 and 400,000 remain.
    const lostMs = GPS_LOST_MS + (downMs && downMs + AFTER_RESTART_MS);
    const calmAfterMs = losesGps ? RECOVERED_MS + lostMs : random.whole(60_000, 150_000);
    this.durationMs = faultyMs + calmAfterMs + (naps ? NAPS_MS : 0);
    const anywhere = { lat: random.between(-70, 70), lon: random.between(-179, 179) };
    const boat = new MadeBoat(plan.from ?? anywhere, random.pick([0, 10, 30, 60]));
    const reception = new Reception(this.clock, boat);
    if (losesGps) {
      // The GPS goes only after the faults have ended and the core has had time to recover, so
      // that the loss is judged by itself.
      const lostAtM = faultyMs + RECOVERED_MS;
      // The device's own GPS is lost too only where no time down is planned. Then no drag is set
      // either, as nothing could tell of it.
      const isOwnToo = downMs === 0 && random.chance(0.5);
      const kind = random.pick(isOwnToo ? LOST_BY_ALL : LOST_BY_BOAT);
      this.clock.set(() => reception.become(kind, isOwnToo), lostAtM);
      const dragM = lostAtM + random.whole(0, GPS_LOST_MS);
      const drag = () => boat.sail(this.clock.m, random.between(0.5, 3), random.between(0, 360));
      if (!isOwnToo) this.clock.set(drag, dragM);
      // She drags while nobody watches, or some time later.
      const endM = Math.max(lostAtM - GOOD_MS, dragM - random.pick([0, 0, 2]) * downMs + random.whole(0, 20_000));
      // Example: the GPS is lost at 150 s, the drag begins at 170 s and the core is down for 60 s.
      // With the pick 2 the end would fall near 50 s, so the floor of 135 s holds: the core is
      // back at 195 s, and she began to drag meanwhile. With the pick 0 it ends within 20 s after
      // the drag begins.
      if (downMs > 0) this.clock.set(() => this.restart(false, downMs), endM);
    }
    this.world = {
      clock: this.clock,
      random,
      boat,
      reception,
      gpsTime: () => gpsStart + this.clock.m,
      hear: (input) => this.hear(input),
      answer: (input, afterMs) => this.answer(input, afterMs),
      command: (cmd) => this.command(cmd),
      disturb: () => this.faults.note(),
      // Without a good GPS there is no calm at all, so invariants that wait for some calm time
      // demand nothing then.
      calmMs: () => (reception.kind === "good" ? this.faults.calmMs() : 0),
    };
    // The world must be complete here, since scenarios use it in `start`. No process runs yet:
    // what they command or let the core hear at once reaches nobody, so they have to repeat it.
    this.lives = plan.scenarios.map((scenario) => scenario.start(this.world));
    this.invariants = [
      ...plan.invariants.map((make) => make(this.world)),
      ...this.lives.flatMap((life) => life.invariants ?? []),
    ];
  }

  run(): void {
    this.startProcess();
    this.clock.runTo(this.durationMs);
    // Comes only when the whole time has passed without an error; a failed run skips it.
    this.look((invariant) => invariant.atEnd?.());
  }

  private startProcess(carry?: ReturnType<SimulatedProcess["carryOver"]>): void {
    const { clock, store, random, faults } = this;
    const around = {
      makeCore: this.plan.makeCore,
      clock,
      store,
      random,
      mono: () => this.mono(),
      whenAwake: (run: () => void) => faults.whenAwake(run),
      // Asked anew each time, so a busy host delays single moments and not the whole life of a
      // process.
      busyMs: () => (faults.strikes("busyHost") ? random.whole(50, 4_000) : 0),
      stepped: (step: SimulatedStep) => this.stepped(step),
      snapshot: (snapshot: object) => this.look((invariant) => invariant.snapshot?.(snapshot)),
      released: (step: SimulatedStep, isKept: boolean) => this.look((invariant) => invariant.released?.(step, isKept)),
      perform: (request: CoreRequest) => this.perform(request),
    };
    // The field is set before `start`, because a step may lead to `restart`, which finds there the
    // process that it has to kill.
    this.process = new SimulatedProcess(around, carry);
    faults.note();
    this.process.start();
  }

  /**
   * Returns whether the process still lives after the step. The step is kept before the invariants
   * look at it, so the one that breaks something is the last in the story. The faults strike
   * afterwards: a process that dies has its last step judged too.
   */
  private stepped(step: SimulatedStep): boolean {
    this.steps += 1;
    if (this.steps > STEPS_MAX) throw new Error("the core asks for steps without end");
    this.lastSteps.push(step);
    if (this.lastSteps.length > TOLD_STEPS) this.lastSteps.shift();
    this.look((invariant) => invariant.afterStep?.(step));
    if (this.faults.strikes("deadProcess")) return this.restart(false);
    if (this.faults.strikes("deadEngine")) return this.restart(true);
    return true;
  }

  /**
   * A dead engine keeps the store and the monotonic clock and hands its carry-over to the next
   * one. A dead process has none, and the store loses what it may lose. The result is false so
   * that `stepped` can pass it on.
   */
  private restart(engineOnly: boolean, downMs?: number): false {
    const { clock, random, store, faults, process } = this;
    this.restarts += 1;
    this.process = undefined;
    // Taken before the kill, while the old process still has it to give.
    const carry = engineOnly ? process?.carryOver() : undefined;
    process?.kill();
    if (!engineOnly) {
      store.lose();
      // Half of the dead processes are a reboot: the clock begins at zero again. If it read
      // 80,000, `bootM` grows by 80,000 and `mono` gives 0.
      if (random.chance(0.5)) this.bootM += this.mono();
    }
    clock.set(
      () => {
        // If the device sleeps when the time is up, the start waits until it wakes. The invariants
        // hear of the restart first, so they can reset what they measure before the new core
        // steps.
        faults.whenAwake(() => {
          this.look((invariant) => invariant.restarted?.());
          this.startProcess(carry);
        });
      },
      downMs ?? (engineOnly ? 20 : random.whole(100, 20_000)),
    );
    return false;
  }

  /** The device's monotonic clock. */
  private mono(): number {
    return this.clock.m - this.faults.uncountedMs - this.bootM;
  }

  /**
   * Input from outside, which faults may lose, double or delay. If it is doubled and late, one
   * copy arrives now and the other later.
   */
  private hear(input: CoreInput): void {
    const { clock, faults, random } = this;
    if (faults.isAsleep || faults.strikes("lostInput")) return;
    if (faults.strikes("doubledInput")) this.process?.receive(input);
    if (!faults.strikes("lateInput")) {
      this.process?.receive(input);
      return;
    }
    const arrive = () => {
      faults.note();
      this.process?.receive(input);
    };
    // Later inputs may overtake this one by up to 15 s, and it goes to whichever process runs by
    // then. Its arrival is noted as a fault, since the trouble lasts until then.
    clock.set(() => faults.whenAwake(arrive), random.whole(10, 15_000));
  }

  /**
   * Tells whether a running process got the command. It is false while the device sleeps, between
   * two processes, and also if the process ends while taking it.
   */
  private command(cmd: CoreCommand): boolean {
    if (this.faults.isAsleep) return false;
    this.process?.receive({ kind: "command", cmd });
    return this.process !== undefined;
  }

  private perform(request: CoreRequest): void {
    // The first scenario that returns true has taken the request, and those after it aren't asked.
    // It must answer by itself, or leave the core waiting.
    if (this.lives.some((life) => life.perform?.(request))) return;
    const answer = withoutNetwork(request);
    if (answer === undefined) return;
    this.answer(answer, this.random.whole(1, 2_000));
  }

  /**
   * Answers are neither lost nor doubled, only held until the device is awake. One may reach a
   * later process than the one that asked.
   */
  private answer(input: CoreInput, afterMs: number): void {
    const hear = () => this.process?.receive(input);
    this.clock.set(() => this.faults.whenAwake(hear), afterMs);
  }

  private look(at: (invariant: Invariant) => void): void {
    for (const invariant of this.invariants) {
      try {
        at(invariant);
      } catch (error) {
        // Puts the invariant's name before the message and ends the look: those after it in the
        // list aren't asked any more.
        throw new BrokenInvariant(`${invariant.name}: ${error instanceof Error ? error.message : error}`);
      }
    }
  }
}

/** What a device without a network and without a barometer answers. */
function withoutNetwork(request: CoreRequest): CoreInput | undefined {
  // Undefined leaves a request without an answer. Of the socket requests only `open` gets one, and
  // that says that the socket is closed.
  const { kind, id } = request;
  if (kind === "http") return { kind: "fetched", id, ok: false, error: "offline" };
  if (kind === "socket" && request.op === "open") return { kind: "socket", id, event: "closed" };
  return kind === "barometer" ? { kind: "barometer", none: true } : undefined;
}
