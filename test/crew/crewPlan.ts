// What happens to a crew in one run, from its seed: what people do, and what goes wrong.
import type { JsonRecord } from "../../src/json.ts";
import type { SeededRandom } from "../made/seededRandom.ts";

/** `by` and `whom` are numbers of devices. */
export type Happening = { readonly atM: number; readonly by: number } & (
  | { readonly does: "drop"; readonly radiusM: number }
  | { readonly does: "raise" | "move" | "silence" | "leave" | "sign out" | "disband" | "kill" | "damage" | "meet" }
  | { readonly does: "watch"; readonly on: boolean }
  | { readonly does: "track"; readonly on: boolean }
  | { readonly does: "name"; readonly name: string }
  | { readonly does: "settings"; readonly values: JsonRecord }
  | { readonly does: "join" | "remove" | "make captain" | "call"; readonly whom: number }
  /** So long the boat lies outside of every circle, the device sleeps, its networks stand still, and so on. */
  | {
      readonly does: "drag" | "sleep" | "stall" | "full store" | "mute store";
      readonly ms: number;
      readonly counts: boolean;
    }
  | { readonly does: "clock"; readonly jumpMs: number }
  | { readonly does: "part"; readonly places: readonly number[]; readonly online: readonly boolean[] }
  /** Recorded frames are delivered again. */
  | { readonly does: "repeat"; readonly frames: number }
);

export interface CrewPlan {
  readonly devices: number;
  /** Of each device. Those of one number are signed in to one account; null: its own account, or none. */
  readonly accounts?: readonly (number | null)[];
  /** A computer: it has no GPS but the boat's, which tells no time that it may trust. */
  readonly computer?: number | null;
  /** The networks lose, delay and double what they carry. */
  readonly isBad: boolean;
  /** From then on all is well, and after so long again everybody agrees. */
  readonly endM: number;
  readonly healedMs: number;
  readonly happenings: readonly Happening[];
}

/** The crew has come together by then. */
export const FORMED_M = 60_000;
const FAULTS_END_M = 660_000;
const HEALED_MS = 600_000;
/** Sender and time name each press. */
const PRESSES_APART_MS = 120_000;
const DRAG_MS = 100_000;

export function crewPlan(random: SeededRandom): CrewPlan {
  const devices = random.pick([3, 3, 3, 4, 4, 5, 8]);
  const happenings: Happening[] = [];
  const device = () => random.whole(0, devices - 1);
  const anytime = () => random.whole(FORMED_M, FAULTS_END_M);
  const add = (happening: Happening) => happenings.push(happening);
  add({ atM: FORMED_M - 5000, by: 0, does: "drop", radiusM: 30 });
  for (let by = 0; by < devices; by += 1) add({ atM: FORMED_M, by, does: "watch", on: true });
  for (let atM = FORMED_M + random.whole(0, PRESSES_APART_MS); atM < FAULTS_END_M - DRAG_MS; ) {
    add({ atM, by: 0, does: "drag", ms: DRAG_MS, counts: true });
    if (random.chance(0.7)) add({ atM: atM + random.whole(15_000, DRAG_MS), by: device(), does: "silence" });
    atM += DRAG_MS + random.whole(PRESSES_APART_MS, 2 * PRESSES_APART_MS);
  }
  const does = random.whole(2, 10);
  for (let i = 0; i < does; i += 1) {
    const happening = person(random, anytime(), device(), device(), i);
    add(happening);
    if (happening.does !== "drop") continue;
    // With a new anchor everybody switches the own alarm on again.
    for (let by = 0; by < devices; by += 1) {
      add({ atM: happening.atM + random.whole(5000, 40_000), by, does: "watch", on: true });
    }
  }
  const faults = random.whole(0, 8);
  for (let i = 0; i < faults; i += 1) add(fault(random, anytime(), device(), devices));
  const isBad = random.chance(0.7);
  const accounts = Array.from({ length: devices }, () => (random.chance(0.4) ? random.whole(0, 1) : null));
  const computer = random.chance(0.5) ? device() : null;
  const calls = random.whole(0, 4);
  for (let i = 0; i < calls; i += 1) add({ atM: anytime(), by: device(), does: "call", whom: device() });
  const inTurn = happenings.toSorted((a, b) => a.atM - b.atM);
  return {
    ...{ devices, accounts, computer, isBad },
    ...{ endM: FAULTS_END_M, healedMs: HEALED_MS, happenings: inTurn },
  };
}

function person(random: SeededRandom, atM: number, by: number, whom: number, i: number): Happening {
  const at = { atM, by };
  const chance = random.next();
  if (chance < 0.17) return { ...at, does: "drop", radiusM: 31 + i };
  if (chance < 0.22) return { ...at, does: "move" };
  if (chance < 0.3) return { ...at, does: "raise" };
  if (chance < 0.4) return { ...at, does: "watch", on: random.chance(0.7) };
  if (chance < 0.47) return { ...at, does: "leave" };
  if (chance < 0.5) return { ...at, does: "sign out" };
  if (chance < 0.65) return { ...at, does: "remove", whom };
  if (chance < 0.82) return { ...at, does: "join", whom };
  if (chance < 0.87) return { ...at, does: "make captain", whom };
  if (chance < 0.9) return { ...at, does: "name", name: `Mate ${i}` };
  if (chance < 0.93) return { ...at, does: "settings", values: { note: `${i}` } };
  return chance < 0.98 ? { ...at, does: "track", on: random.chance(0.7) } : { ...at, does: "disband" };
}

function fault(random: SeededRandom, atM: number, by: number, devices: number): Happening {
  const at = { atM, by };
  const chance = random.next();
  const ms = random.pick([1000, 10_000, 60_000, 300_000]);
  const each = <T>(make: () => T) => Array.from({ length: devices }, make);
  if (chance < 0.25) {
    return { ...at, does: "part", places: each(() => random.whole(0, 2)), online: each(() => random.chance(0.3)) };
  }
  if (chance < 0.35) return { ...at, does: "meet" };
  if (chance < 0.55) return { ...at, does: "kill" };
  if (chance < 0.65) return { ...at, does: "sleep", ms, counts: random.chance(0.5) };
  if (chance < 0.7) return { ...at, does: "stall", ms, counts: true };
  if (chance < 0.8) return { ...at, does: "clock", jumpMs: random.pick([-600_000, -5000, 5000, 600_000]) };
  if (chance < 0.85) return { ...at, does: "full store", ms: random.pick([1000, 60_000]), counts: true };
  if (chance < 0.88) return { ...at, does: "mute store", ms: random.pick([1000, 30_000]), counts: true };
  return chance < 0.98 ? { ...at, does: "repeat", frames: 50 } : { ...at, does: "damage" };
}
