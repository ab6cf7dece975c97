// What every run of the simulation has: add a scenario or an invariant here.
import { CORE_ENGLISH } from "../../src/i18n/coreEnglish.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { create } from "../../src/watch/core/idleWatchCore.ts";
import { jsonSafe, neverGrows, noErrors, saneWakes } from "./invariants/always.ts";
import { anchorWatch } from "./scenarios/anchorWatch.ts";
import { gpsAboard } from "./scenarios/gpsAboard.ts";
import { halfRelease } from "./scenarios/halfRelease.ts";
import { ownGps } from "./scenarios/ownGps.ts";
import { soundings } from "./scenarios/soundings.ts";
import { traffic } from "./scenarios/traffic.ts";
import type { SimulationPlan } from "./simulation.ts";

useEnglish(CORE_ENGLISH);

export const PLAN: SimulationPlan = {
  makeCore: create,
  scenarios: [gpsAboard, anchorWatch, soundings, traffic, ownGps],
  invariants: [noErrors, jsonSafe, saneWakes, neverGrows],
};

/** Over the sample waters, clear of their shoals. */
export const CHARTED: SimulationPlan = {
  ...PLAN,
  from: { lat: 46.79, lon: -30.05 },
  scenarios: [gpsAboard, halfRelease],
};
