// An echo sounder that watches for shoals, runs over some, and falls silent now and then.
import { t } from "../../../src/i18n/index.ts";
import { busSentences } from "../../made/madeBoat.ts";
import type { Invariant, Scenario, SimulatedStep, World } from "../world.ts";

const DEEP_M = 40;
const SHOAL_M = 1;
/** It says nothing. */
const SILENT = 0;
/** After faults the boat's speed must be known again by then, and the alarm armed on deep water. */
const BACK_MS = 45_000;
const TOLD_MS = 5000;
/** When a silence is told by a line, with a step's delay. */
const QUIET_MS = 51_000;
/** A fault may hold a depth back for so long. */
const LATE_MS = 40_000;

export const soundings: Scenario = {
  name: "soundings",
  start(world) {
    const { clock, random } = world;
    const sounder = new MadeSounder(world);
    const settings = { hullM: 12, draft: 2, alarmUkc: 1, groundAlarmMode: "sounder" };
    const configure = () => {
      world.command({ type: "anchor.settings", ...settings });
      clock.set(configure, 30_000);
    };
    configure();
    clock.set(() => sounder.change(), random.whole(15_000, 150_000));
    return { invariants: [sounder.toldOfAShoal(), sounder.toldOfASilence(), sounder.warnedOnce()] };
  },
};

const armed = ({ state }: SimulatedStep) => state.armed?.sounder === true;

class MadeSounder {
  private depthM = DEEP_M;
  private readonly world: World;
  private sinceM: number;
  /** The shoal that the crew must be told of: in deep water and without a fault for long enough before it. */
  private expected = false;
  /** When a Silence last held. */
  private mutedM = Number.NEGATIVE_INFINITY;

  constructor(world: World) {
    this.world = world;
    this.sinceM = world.clock.m;
    const second = () => {
      if (this.depthM !== SILENT) world.hear({ kind: "nmea", sentence: busSentences.dpt(this.depthM), source: "tcp" });
      world.clock.set(second, 1000);
    };
    second();
  }

  change(): void {
    const { clock, random, calmMs } = this.world;
    const next = this.depthM === DEEP_M ? random.pick([SHOAL_M, SILENT]) : DEEP_M;
    this.expected = next === SHOAL_M && Math.min(calmMs(), clock.m - this.sinceM) > BACK_MS;
    this.depthM = next;
    this.sinceM = clock.m;
    // A silence is warned of after three minutes.
    clock.set(() => this.change(), next === SILENT ? 240_000 : random.whole(10_000, 120_000));
  }

  private get lastedMs(): number {
    return this.world.clock.m - this.sinceM;
  }

  toldOfAShoal(): Invariant {
    return {
      name: "a shoal under the boat is told",
      afterStep: (step) => {
        const sounder = step.state.depth?.sounder;
        if (sounder?.muted) this.mutedM = this.world.clock.m;
        if (step.input.cmd?.type === "anchor.raise") this.expected = false;
        if (!this.expected || this.lastedMs < TOLD_MS) return;
        this.expected = false;
        if (!armed(step) || this.world.calmMs() < this.lastedMs) return;
        const isSounding = sounder?.alarm && step.out.sound?.tone === "depth";
        if (!isSounding && this.world.clock.m - this.mutedM > TOLD_MS)
          throw new Error(`the alarm is ${JSON.stringify(sounder)}`);
      },
    };
  }

  toldOfASilence(): Invariant {
    return {
      name: "a silent sounder is told",
      afterStep: (step) => {
        const silentMs = Math.min(this.lastedMs, this.world.calmMs() - LATE_MS);
        if (this.depthM !== SILENT || silentMs < QUIET_MS || !armed(step)) return;
        const { watchLine } = step.out;
        if (!watchLine.includes(t("core.sounderSilent", { since: "" }))) throw new Error(`the line is "${watchLine}"`);
      },
    };
  }

  warnedOnce(): Invariant {
    let warnings = 0;
    return {
      name: "a silence is warned of once",
      released: ({ input, out }) => {
        // A device that slept may find several silences within one of the sounder's.
        if (JSON.stringify(input).includes("DPT,")) warnings = 0;
        if (out.sound && out.alarm?.kind === "sounder-stall") warnings += 1;
        if (warnings > 1) throw new Error(`the chime has rung ${warnings} times`);
      },
    };
  }
}
