/*
 * Tries the whole simulation in two ways. The first test bundles the command-line runner into a
 * folder of its own, runs it as a separate Node process over 200 fixed seeds and reads only its
 * summary line. The second calls `simulate` in this process twice with one seed and compares the
 * runs, since a seed can only be replayed if nothing but the seed decides a run.
 */
import { execFile } from "node:child_process";
import { resolve } from "node:path";
import { promisify } from "node:util";
import { build } from "vite";
import { expect, test } from "vitest";
import { madeFolder } from "../made/madeFolder.ts";
import { PLAN } from "./plan.ts";
import { simulate } from "./simulation.ts";

/** As one script: read module by module, each function is named anew whenever it is made, a fifth of a night's time. */
async function builtSimulation(): Promise<string> {
  const outDir = madeFolder();
  await build({
    ...{ configFile: false, publicDir: false, logLevel: "error" },
    ssr: { noExternal: true },
    build: {
      ...{ outDir, target: "node20", ssr: "test/simulation/simulate.ts" },
      rolldownOptions: { output: { entryFileNames: "simulate.mjs", codeSplitting: false } },
    },
  });
  return resolve(outDir, "simulate.mjs");
}

test("some hundred seeds break nothing", { timeout: 1_200_000 }, async () => {
  const args = [await builtSimulation(), "200", "--from", "1", "--processes", "2"];
  // Packages that are asked for by name at run time.
  const env = { ...process.env, NODE_PATH: resolve("node_modules") };
  // The runner exits with 1 once a seed fails, which makes this promise reject. The stories of
  // failed seeds are on stderr and the summary on stdout, so the error carries both.
  const { stdout } = await promisify(execFile)(process.execPath, args, { env }).catch((failure) => {
    throw new Error(failure.stderr + failure.stdout);
  });
  expect(stdout).toMatch(/^200 seeds .* 0 failed$/m);
});

test("a seed gives the same run each time", () => {
  const run = () => {
    const outputs: string[] = [];
    const record = () => ({
      name: "record",
      afterStep: ({ out }: { out: object }) => outputs.push(JSON.stringify(out)),
    });
    // The recorder takes the place of the plan's own invariants; those that the scenarios bring
    // still run.
    const { steps, restarts } = simulate(6, { ...PLAN, invariants: [record] });
    return { steps, restarts, outputs };
  };
  expect(run()).toEqual(run());
});
