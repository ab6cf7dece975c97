// What goes wrong in one run of the simulation: some kinds of faults, in bursts, with calm in between.
import type { MadeClock } from "../made/madeClock.ts";
import type { SeededRandom } from "../made/seededRandom.ts";
import type { SimulatedStore } from "./store.ts";

/** The most that each kind happens while a burst lasts: per input, per step or per second. */
const MOST = {
  lostInput: 0.5,
  lateInput: 0.3,
  doubledInput: 0.3,
  /** The host does not come to its queue for a while. */
  busyHost: 0.2,
  deadProcess: 0.1,
  /** A phone's script engine is replaced, and the host goes on with what waited. */
  deadEngine: 0.1,
  clockJump: 0.1,
  /** The whole machine sleeps: it hears nothing, and some monotonic clocks stand still. */
  sleep: 0.05,
  storeTrouble: 0.1,
} as const;

type Fault = keyof typeof MOST;

export class SimulatedFaults {
  /** Until when the machine sleeps, and how much of its sleep its monotonic clock did not count. */
  asleepUntilM = 0;
  uncountedMs = 0;
  private burst = false;
  private lastM = 0;
  private readonly rates = new Map<Fault, number>();
  private readonly clock: MadeClock;
  private readonly random: SeededRandom;
  private readonly store: SimulatedStore;

  constructor(clock: MadeClock, random: SeededRandom, store: SimulatedStore) {
    this.clock = clock;
    this.random = random;
    this.store = store;
    // Not every run has every fault: a frequent one would hide what a rare one does.
    for (const [fault, most] of Object.entries(MOST) as [Fault, number][]) {
      if (random.chance(0.5)) this.rates.set(fault, most * random.next() ** 2);
    }
  }

  /** Lets a burst begin and end; `calmMs` passes before the next one. */
  schedule(calmMs: number, burstMs: number): void {
    this.clock.set(() => {
      this.burst = true;
      this.everySecond();
      this.clock.set(() => this.endBurst(), burstMs);
    }, calmMs);
  }

  /** Lets the machine sleep now and then, for some seconds to minutes, whatever else goes wrong. */
  nap(): void {
    const { clock, random } = this;
    if (!this.isAsleep) this.sleep(random.whole(2000, 180_000));
    clock.set(() => this.nap(), this.asleepUntilM - clock.m + random.whole(5000, 120_000));
  }

  private sleep(sleepMs: number): void {
    this.asleepUntilM = this.clock.m + sleepMs;
    this.uncountedMs += this.random.pick([sleepMs, 0]);
    this.note();
  }

  /** Whether that fault happens now. */
  strikes(fault: Fault): boolean {
    if (!this.burst || !this.random.chance(this.rates.get(fault) ?? 0)) return false;
    this.note();
    return true;
  }

  /** Something is still out of order. */
  note(): void {
    this.lastM = Math.max(this.clock.m, this.asleepUntilM);
  }

  get isAsleep(): boolean {
    return this.asleepUntilM > this.clock.m;
  }

  /** Runs it now, or as soon as the machine is awake. */
  whenAwake(run: () => void): void {
    const asleepMs = this.asleepUntilM - this.clock.m;
    if (asleepMs > 0) this.clock.set(() => this.whenAwake(run), asleepMs);
    else run();
  }

  calmMs(): number {
    return this.burst ? 0 : this.clock.m - this.lastM;
  }

  private everySecond(): void {
    if (!this.burst) return;
    const { random, store } = this;
    if (this.strikes("clockJump")) {
      const jumpMs = random.pick([900, 5_000, 60_000, 3_600_000, 86_400_000]);
      this.clock.wallAheadMs += random.pick([1, -1]) * jumpMs;
    }
    if (!this.isAsleep && this.strikes("sleep")) this.sleep(random.pick([900, 5_000, 20_000]));
    if (this.strikes("storeTrouble")) {
      store.refusing = random.chance(0.5);
      store.stuck = random.chance(0.5);
    }
    this.clock.set(() => this.everySecond(), 1_000);
  }

  private endBurst(): void {
    this.burst = false;
    this.store.refusing = false;
    this.store.stuck = false;
    this.note();
  }
}
