// Runs the simulation: `simulate 10000` tries that many seeds on all cores, `simulate --seed 7` replays one and tells it.
// `--processes 2` leaves the other cores to others: each process runs slowly until its code is compiled for speed.
// With `--phone` the seeds are of nights of a phone whose script engines die.
// With `--sailors` the seeds are of people who share what they have, and stop sharing it.
// With `--crew` the seeds are of whole crews; one that fails is replayed with as few things done as still break it.
// `simulate --anchor 5` tries every order of five things that a crew does with its anchor, on devices whose clocks are
// `--ahead 0,0` ms ahead; `--way` replays one.
import { type ChildProcess, fork } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { crewWorld, shortest } from "../crew/crewWorld.ts";
import { phoneNight } from "../phone/phoneNight.ts";
import { sailorsLife } from "../sharing/sailorsLife.ts";
import { replayAnchorOrder, searchAnchorOrders } from "./anchorOrders/anchorOrders.ts";
import { PLAN } from "./plan.ts";
import { type SimulationResult, simulate } from "./simulation.ts";

/** Most runs take a second, some of eight devices minutes, and more on a busy machine: one that is silent for so long hangs. */
const HANG_MS = 3_600_000;
const FAILURES_SHOWN = 5;
const NIGHT_HOURS = 1;
const LIFE_STEPS = 60;

interface Outcome {
  readonly seed: number;
  readonly result: SimulationResult;
}

/** The whole story is for who replays a seed. */
const SHORT = { steps: 5, width: 300 };

function tell({ seed, result }: Outcome, whole = false): void {
  const { failure, steps, madeUpMs, restarts } = result;
  const run = `seed ${seed}: ${steps} steps in ${(madeUpMs / 60_000).toFixed(1)} minutes, ${restarts} restarts`;
  if (failure === undefined) {
    console.log(`${run}, nothing broke`);
    return;
  }
  const story = whole ? failure.steps : failure.steps.slice(-SHORT.steps).map((step) => step.slice(0, SHORT.width));
  const again = `npm run simulate -- ${[...OF_WHOM, "--seed", seed].join(" ")}`;
  console.error(`\n${run}\n${story.join("\n")}\n${failure.message}\nAgain: ${again}`);
}

/** A crew's run, told like that of one device. */
function simulateCrew(seed: number, run: typeof crewWorld = crewWorld): SimulationResult {
  const { failure: message, story, steps, madeUpMs, restarts } = run(seed);
  return { steps, madeUpMs, restarts, ...(message !== null && { failure: { message, steps: story } }) };
}

/** A phone's night, told likewise: each of its engines but the first is a restart. */
function simulatePhone(seed: number): SimulationResult {
  const folder = mkdtempSync(join(tmpdir(), "quillomarn-"));
  const said: string[] = [];
  const { failure: message, steps, engines } = phoneNight(seed, NIGHT_HOURS, folder, said);
  rmSync(folder, { recursive: true, force: true });
  const failure = message && { failure: { message, steps: said } };
  return { steps, madeUpMs: NIGHT_HOURS * 3_600_000, restarts: engines - 1, ...failure };
}

function simulateOne(seed: number): SimulationResult | Promise<SimulationResult> {
  if (values.sailors) return sailorsLife(seed, LIFE_STEPS);
  if (values.phone) return simulatePhone(seed);
  return values.crew ? simulateCrew(seed) : simulate(seed, PLAN);
}

/** Tells the shortest way to a fault, event by event. */
function tryAnchorOrders(offsMs: readonly number[], events: number, given?: string): void {
  const found = given === undefined ? searchAnchorOrders({ offsMs, events, told: console.log }) : null;
  const way = given?.split(".").map(Number) ?? found?.way;
  if (way) console.log(replayAnchorOrder(offsMs, way).join("\n"));
  if (!found) return;
  console.error(`Again: npm run simulate -- --anchor --ahead=${offsMs.join(",")} --way ${found.way.join(".")}`);
  process.exitCode = 1;
}

/** A child gets one seed after the other and answers with what came of each. */
function serve(): void {
  process.on("message", async (seed: number) => process.send?.({ seed, result: await simulateOne(seed) }));
  // A made-up phone may leave something open that would keep it alive.
  process.on("disconnect", () => process.exit());
}

function runAll(first: number, count: number, processes: number): void {
  const end = first + count;
  let next = first;
  let done = 0;
  let steps = 0;
  let restarts = 0;
  let failures = 0;
  let running = 0;
  const startedAt = Date.now();

  const finished = (outcome: Outcome) => {
    done += 1;
    steps += outcome.result.steps;
    restarts += outcome.result.restarts;
    if (outcome.result.failure === undefined) return;
    failures += 1;
    if (failures <= FAILURES_SHOWN) tell(outcome);
  };
  const startChild = () => {
    const child: ChildProcess = fork(fileURLToPath(import.meta.url), ["--child", ...OF_WHOM]);
    let seed = next;
    let watchdog: NodeJS.Timeout | undefined;
    running += 1;
    const giveNext = () => {
      clearTimeout(watchdog);
      if (next >= end || failures >= FAILURES_SHOWN) {
        child.disconnect();
        return;
      }
      seed = next;
      next += 1;
      child.send(seed);
      watchdog = setTimeout(() => child.kill("SIGKILL"), HANG_MS);
    };
    child.on("message", (outcome: Outcome) => {
      finished(outcome);
      giveNext();
    });
    child.on("exit", (code) => {
      clearTimeout(watchdog);
      running -= 1;
      if (code !== 0) {
        const message = `the process ended (${code ?? `killed after ${HANG_MS} ms`})`;
        finished({ seed, result: { steps: 0, madeUpMs: 0, restarts: 0, failure: { message, steps: [] } } });
        if (next < end && failures < FAILURES_SHOWN) startChild();
      }
      if (running > 0) return;
      const seconds = ((Date.now() - startedAt) / 1_000).toFixed(1);
      const runs = `${done} seeds from ${first} on, ${steps} steps, ${restarts} restarts in ${seconds} s`;
      console.log(`${runs}: ${failures} failed`);
      process.exitCode = failures > 0 ? 1 : 0;
    });
    giveNext();
  };
  for (let i = 0; i < Math.min(processes, count); i += 1) startChild();
}

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    seed: { type: "string" },
    from: { type: "string" },
    processes: { type: "string", default: `${availableParallelism()}` },
    child: { type: "boolean" },
    crew: { type: "boolean" },
    phone: { type: "boolean" },
    anchor: { type: "boolean" },
    ahead: { type: "string", default: "0,0" },
    way: { type: "string" },
    sailors: { type: "boolean" },
  },
});
const OF_WHOM = (["crew", "phone", "sailors"] as const).flatMap((whom) => (values[whom] ? [`--${whom}`] : []));
if (values.child) {
  serve();
} else if (values.anchor) {
  tryAnchorOrders(values.ahead.split(",").map(Number), Number(positionals[0] ?? 5), values.way);
} else if (values.seed !== undefined) {
  const seed = Number(values.seed);
  const result = values.crew ? simulateCrew(seed, shortest) : await simulateOne(seed);
  tell({ seed, result }, true);
  process.exitCode = result.failure === undefined ? 0 : 1;
} else {
  // Each call tries other seeds, unless it is told where to begin.
  const first = values.from === undefined ? Math.floor(Math.random() * 2 ** 31) : Number(values.from);
  runAll(first, Number(positionals[0] ?? 1_000), Number(values.processes));
}
