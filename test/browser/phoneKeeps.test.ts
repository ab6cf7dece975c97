// What a sailor keeps: a track, a plan and an area of the chart, on the same phones.
import { beforeAll } from "vitest";
import { SLOW_MS } from "./builtPage.ts";
import { openPhones, type Phones } from "./phoneKeeps/phones.ts";
import { testPlan } from "./phoneKeeps/plan.ts";
import { testSavedArea } from "./phoneKeeps/savedArea.ts";
import { testTrack } from "./phoneKeeps/track.ts";
import { openAnewAfterFailure, servedApplication } from "./servedApplication.ts";

const served = servedApplication({ isCharted: false });

let phones: Phones;
beforeAll(async () => {
  phones = await openPhones(served);
}, 4 * SLOW_MS);
openAnewAfterFailure(served, () => Object.values(phones));

testTrack(served, () => phones);
testPlan(served, () => phones);
testSavedArea(served, () => phones);
