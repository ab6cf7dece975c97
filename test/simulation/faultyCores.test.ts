/*
 * Checks the simulation itself: cores that are broken on purpose must be reported, each with the
 * message that names its fault. The broken cores wrap the real one and spoil its outputs, the
 * record it restarts from, or the inputs it gets. Faults that show in any run are tried with the
 * full plan and one seed. Those that need a drag or a close vessel at a quiet moment are tried
 * over up to a hundred seeds, with only the scenarios concerned.
 */
import { describe, expect, test } from "vitest";
import { isRecord, type JsonRecord } from "../../src/json.ts";
import type { MakeCore } from "../../src/watch/core/idleWatchCore.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { PLAN } from "./plan.ts";
import { anchorWatch } from "./scenarios/anchorWatch.ts";
import { gpsAboard } from "./scenarios/gpsAboard.ts";
import { ownGps } from "./scenarios/ownGps.ts";
import { traffic } from "./scenarios/traffic.ts";
import { simulate } from "./simulation.ts";
import type { Scenario } from "./world.ts";

describe("a faulty core is found out", () => {
  /** The real core, its outputs spoilt. */
  const spoilt =
    (spoil: (out: CoreOutput) => CoreOutput): MakeCore =>
    (...made) => {
      // The real core keeps its own state and snapshot intact; only what `step` hands out is
      // spoilt.
      const core = PLAN.makeCore(...made);
      return { step: (input) => spoil(core.step(input)), snapshot: () => core.snapshot() };
    };
  /** One that goes on from a spoilt record of its anchor watch. */
  const spoiltRecord =
    (spoil: (anchor: JsonRecord) => JsonRecord): MakeCore =>
    (config, saved, host) => {
      // Without a saved anchor record, as at a first start, the real core gets `saved` unchanged.
      // The fault can therefore appear only after a restart from a record.
      const anchor = isRecord(saved) && isRecord(saved.anchor) ? spoil(saved.anchor) : null;
      return PLAN.makeCore(config, anchor ? { ...(saved as object), anchor } : saved, host);
    };
  // Spoils only the drag part and leaves the rest of the anchor record alone; a drag that is no
  // record passes through.
  const forgetful = (spoil: (drag: JsonRecord) => JsonRecord): MakeCore =>
    spoiltRecord(({ drag, ...anchor }) => ({ ...anchor, drag: isRecord(drag) ? spoil(drag) : drag }));
  /** One whose siren ends by itself too soon. */
  const impatient: MakeCore = (...made) => {
    const core = PLAN.makeCore(...made);
    // Counts siren steps in a row, and one step without the siren starts again at 0. From the 21st
    // on, the core is stepped a second time with a Silence command that borrows the other fields
    // of the input, and that second output replaces the first.
    let sounds = 0;
    const step = (input: CoreInput) => {
      const out = core.step(input);
      sounds = out.sound?.tone === "siren" ? sounds + 1 : 0;
      return sounds > 20 ? core.step({ ...input, kind: "command", cmd: { type: "anchor.silence" } }) : out;
    };
    return { step, snapshot: () => core.snapshot() };
  };
  /** One that hears nothing of this device's own GPS. */
  const deaf: MakeCore = (...made) => {
    const core = PLAN.makeCore(...made);
    // The fix still reaches the core and causes a step, but under a source name that is not this
    // device's.
    const step = (input: CoreInput) => core.step(input.kind === "fix" ? { ...input, source: "none" } : input);
    return { step, snapshot: () => core.snapshot() };
  };
  // True from step 51 on, so that the core has worked normally before it breaks.
  const late = (out: CoreOutput) => out.state.stepCount > 50;

  // For "grows", the log alone reaches 50 × 20,000 = 1,000,000 characters at step count 50, which
  // with the rest around it is over the limit for an output; `neverGrows` measures at every
  // hundredth step.
  test.each<[string, (out: CoreOutput) => CoreOutput, RegExp]>([
    [
      "gives what is no JSON",
      (out) => ({ ...out, state: { ...out.state, lastMonotonicMs: Number.NaN } }),
      /output\.state\.lastMonotonicMs is NaN/,
    ],
    ["wakes without end", (out) => ({ ...out, wakeAt: 0 }), /wakes in/],
    ["logs a part that threw", (out) => ({ ...out, log: [{ kind: "tide-error" }] }), /tide-error/],
    [
      "grows",
      (out) => ({ ...out, log: [{ kind: "x", text: "x".repeat(out.state.stepCount * 20_000) }] }),
      /characters/,
    ],
    [
      "forgets where the boat is",
      (out) => (late(out) ? { ...out, state: { ...out.state, instruments: {} } } : out),
      /the boat's position comes back: none/,
    ],
    [
      "throws",
      (out) => {
        if (late(out)) throw new Error("broken core");
        return out;
      },
      /broken core/,
    ],
  ])("one that %s", (_, spoil, message) => {
    // A run without a failure gives undefined here, which does not match and fails the test.
    expect(simulate(2, { ...PLAN, makeCore: spoilt(spoil) }).failure?.message).toMatch(message);
  });

  // Not in every run does the boat drag, or a vessel come too close, while nothing else is wrong. The last: from which seed
  // on such a run is near.
  test.each<[string, readonly Scenario[], MakeCore, RegExp, number?]>([
    [
      "shows a drag and makes no sound",
      [anchorWatch],
      spoilt((out) => ({ ...out, sound: null })),
      /been outside for .* there is no siren/,
    ],
    [
      "judges a drag, and neither shows nor sounds it",
      [anchorWatch],
      spoilt((out) => (out.alarm?.kind === "drag" ? { ...out, alarm: null, sound: null } : out)),
      /been outside for .* there is no alarm to read/,
    ],
    ["lets the siren stand down at once", [anchorWatch], impatient, /it fell silent after/],
    [
      "switches the alarm off at a restart",
      [anchorWatch],
      forgetful((drag) => ({ ...drag, alarmOff: true })),
      /"alarmOff":false} and is .*"alarmOff":true}/,
    ],
    [
      "doubles the circle at a restart",
      [anchorWatch],
      forgetful((drag) => ({ ...drag, radius: 2 * Number(drag.radius) })),
      /it was .*"radius":15.* and is .*"radius":30/,
    ],
    ["hides that no position comes", [anchorWatch], spoilt((out) => ({ ...out, watchLine: "" })), /the line is ""/],
    [
      "warns of nothing",
      [anchorWatch],
      spoilt((out) => (out.alarm?.kind === "anchor-stall" ? { ...out, alarm: null, sound: null } : out)),
      /no warning after/,
    ],
    [
      "does not look at this device's own GPS while the boat's tells nothing",
      [anchorWatch, ownGps],
      deaf,
      /this device's own GPS alone sees is told: she is/,
      50,
    ],
    [
      "forgets at a restart what the GPS sources told",
      [anchorWatch, ownGps],
      spoiltRecord(({ sources: _, ...anchor }) => anchor),
      /this device's own GPS alone sees is told: she is/,
      2309,
    ],
    [
      "marks no vessel",
      [traffic],
      spoilt(({ state: { collision, ...state }, ...out }) => ({
        ...out,
        state: { ...state, ...(collision && { collision: { ...collision, reds: [] } }) },
      })),
      /was not red/,
    ],
  ])("one that %s", { timeout: 120_000 }, (_, scenarios, makeCore, message, from = 0) => {
    // The general invariants are left out, so none of them can end a run before the scenario
    // notices the fault.
    const plan = { makeCore, scenarios: [gpsAboard, ...scenarios], invariants: [] };
    // Without a start in the table these are seeds 0 to 99; with 2309 they are 2309 to 2408.
    const seeds = Array.from({ length: 100 }, (_, i) => from + i);
    // Stops at the first seed with the expected message. A run that fails for another reason, or
    // not at all, does not count.
    expect(seeds.some((seed) => message.test(simulate(seed, plan).failure?.message ?? ""))).toBe(true);
  });
});
