import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { PLAN } from "./plan.ts";
import { simulate } from "./simulation.ts";

test("some hundred seeds break nothing", { timeout: 1_200_000 }, async () => {
  const args = ["--import", "tsx", "test/simulation/simulate.ts", "200", "--from", "1", "--processes", "2"];
  const { stdout } = await promisify(execFile)(process.execPath, args).catch((failure) => {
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
    const { steps, restarts } = simulate(6, { ...PLAN, invariants: [record] });
    return { steps, restarts, outputs };
  };
  expect(run()).toEqual(run());
});
