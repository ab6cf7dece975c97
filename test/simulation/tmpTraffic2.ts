/*
 * Simulates a run of consecutive seeds with three chosen scenarios laid over the plan, printing
 * failures as they come and a tally last.
 */
import { PLAN } from "./plan.ts";
import { anchorWatch } from "./scenarios/anchorWatch.ts";
import { gpsAboard } from "./scenarios/gpsAboard.ts";
import { traffic } from "./scenarios/trafficX.ts";
import { simulate } from "./simulation.ts";

/**
 * Arguments 5 and 20 run seeds 5 to 24; without any, 1 to 100.
 */
const [from = 1, count = 100] = process.argv.slice(2).map(Number);
let bad = 0;
for (let seed = from; seed < from + count; seed++) {
  const r = simulate(seed, { ...PLAN, scenarios: [gpsAboard, anchorWatch, traffic] });
  if (r.failure) {
    bad++;
    console.log(seed, r.failure.message.slice(0, 200));
  }
}
console.log((globalThis as any).chk, "bad", bad, "of", count);
