import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { bench } from "vitest";

const script = fileURLToPath(new URL("replay.ts", import.meta.url));
const RUNS = "2";

const once = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 };

// Each in a process of its own: the heap is measured, and nothing else may run in it.
async function replay(...habits: string[]): Promise<void> {
  const args = ["--expose-gc", "--import", "tsx", script, RUNS, ...habits];
  console.log((await promisify(execFile)(process.execPath, args)).stdout);
}

// Only of an async function is it known without a first call that it takes its time.
bench("an hour of a busy boat through the whole core, after one to warm up, twice", async () => await replay(), once);
bench("the same hour at anchor, her watch set and 20 instruments speaking", async () => await replay("anchored"), once);
