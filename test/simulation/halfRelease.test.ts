/*
 * Runs the charted plan with seeds 1 to 40 and throws at the first failure, naming the seed to
 * repeat.
 */
import { test } from "vitest";
import { CHARTED } from "./plan.ts";
import { simulate } from "./simulation.ts";

test("a release of which half has come takes no depths away, whatever else goes wrong", { timeout: 240_000 }, () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const { failure } = simulate(seed, CHARTED);
    if (failure) throw new Error([`seed ${seed}: ${failure.message}`, ...failure.steps].join("\n"));
  }
});
