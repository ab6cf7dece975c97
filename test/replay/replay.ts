// Replays a generated hour of a busy boat through the host shell and the whole core, as fast as it drains, and tells
// how long the steps took and whether the memory stayed flat. Runs with `node --expose-gc`; a number says how often,
// and "anchored" lays her at anchor with her watch set, 20 instruments speaking.
import { create } from "../../src/watch/core/idleWatchCore.ts";
import { HostShell } from "../../src/watch/host/shell/hostShell.ts";
import { MadeClock } from "../made/madeClock.ts";
import { type BoatHabits, BUSY_HOME, busyBoat } from "./busyBoat.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const GPS_START = Date.UTC(2026, 6, 1, 8);
const COUNTED_RUNS = Number(process.argv[2] ?? 5);
const IS_ANCHORED = process.argv[3] === "anchored";
const HABITS: BoatHabits = IS_ANCHORED ? { isAnchored: true, sets: 5 } : {};
const RADIUS_M = 40;
/** The heap may be that much larger after the sixtieth minute than after the tenth. */
const GROWTH_MAX = 2 ** 20;

/** Step times of one kind, in microseconds, without an allocation for each. */
class Times {
  count = 0;
  private readonly values = new Float64Array(400_000);

  add(value: number): void {
    this.values[this.count % this.values.length] = value;
    this.count += 1;
  }

  /** The value that the given part of them do not exceed. */
  quantile(part: number): number {
    const sorted = this.values.slice(0, Math.min(this.count, this.values.length)).sort();
    return sorted[Math.floor((sorted.length - 1) * part)] ?? 0;
  }
}

/** What one run learned: the time of each step by kind, and the heap in use after so many minutes. */
class Replay {
  readonly heap = new Map<number, number>();
  private readonly times: Map<string, Times>;
  private draining = false;
  private judged = 0;
  private readonly clock = new MadeClock(0, GPS_START);
  private readonly store = new Map<string, string>();
  private readonly core = create({ version: "replay" }, null, {
    kvGet: (key) => this.store.get(key) ?? null,
    kvPut: (key, value) => {
      if (typeof value === "string") this.store.set(key, value);
      else this.store.delete(key);
      return true;
    },
    random: (count) => new Uint8Array(count),
  });
  private readonly shell = new HostShell({
    core: this.core,
    clock: this.clock,
    timers: this.clock,
    queued: () => this.drain(),
  });

  constructor(times: Map<string, Times>) {
    this.times = times;
  }

  run(): void {
    this.shell.start();
    this.shell.settle(0);
    if (IS_ANCHORED) {
      const cmd = { type: "anchor.drop", ...BUSY_HOME, radius: RADIUS_M, source: { kind: "boat" } };
      this.shell.receive({ kind: "command", cmd });
    }
    const measured = [10 * MINUTE_MS, HOUR_MS];
    for (const { atMs, input } of busyBoat(1, HOUR_MS, GPS_START, HABITS)) {
      if (atMs >= (measured[0] ?? HOUR_MS)) this.measureHeap(measured.shift() ?? 0);
      this.clock.runTo(atMs);
      this.shell.receive(input);
    }
    this.measureHeap(HOUR_MS);
    if (IS_ANCHORED && this.judged < HOUR_MS / 1_000) throw new Error(`the watch judged ${this.judged} positions only`);
  }

  private measureHeap(atMs: number): void {
    globalThis.gc?.();
    globalThis.gc?.();
    this.heap.set(atMs / MINUTE_MS, process.memoryUsage().heapUsed);
  }

  private drain(): void {
    if (this.draining) return;
    this.draining = true;
    for (;;) {
      const startedAt = performance.now();
      const step = this.shell.next();
      if (step === undefined) break;
      this.note(step.kind, startedAt);
      if (step.out.state.drag?.judged !== undefined) this.judged += 1;
      if (step.out.persist !== false) {
        const keptFrom = performance.now();
        this.store.set("snapshot", JSON.stringify(this.core.snapshot()));
        this.note("(snapshot)", keptFrom);
      }
      this.shell.settle(0);
    }
    this.draining = false;
  }

  private note(kind: string, startedAt: number): void {
    let times = this.times.get(kind);
    if (times === undefined) {
      times = new Times();
      this.times.set(kind, times);
    }
    times.add((performance.now() - startedAt) * 1_000);
  }
}

const column = (value: string | number) => String(value).padStart(12);
const megabytes = (bytes: number) => `${(bytes / 2 ** 20).toFixed(2)} MB`;

if (globalThis.gc === undefined) throw new Error("run it with --expose-gc, or the heap says nothing");
// The first run only warms the engine up.
new Replay(new Map()).run();
const times = new Map<string, Times>();
let growth = Number.NEGATIVE_INFINITY;
for (let run = 1; run <= COUNTED_RUNS; run += 1) {
  const replay = new Replay(times);
  const startedAt = performance.now();
  replay.run();
  const seconds = (performance.now() - startedAt) / 1_000;
  const [before = 0, after = 0] = [replay.heap.get(10), replay.heap.get(60)];
  growth = Math.max(growth, after - before);
  const heap = `heap ${megabytes(before)} after 10 minutes, ${megabytes(after)} after 60`;
  console.log(`run ${run}: an hour in ${seconds.toFixed(1)} s, ${heap}`);
}
console.log(`\n${"step".padEnd(14)}${["count", "median µs", "99 % µs"].map(column).join("")}`);
for (const [kind, taken] of times) {
  const figures = [taken.count, taken.quantile(0.5).toFixed(0), taken.quantile(0.99).toFixed(0)];
  console.log(`${kind.padEnd(14)}${figures.map(column).join("")}`);
}
if (growth > GROWTH_MAX) throw new Error(`the heap grew by ${megabytes(growth)} between the 10th and the 60th minute`);
