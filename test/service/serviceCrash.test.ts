// Crashes the built background service while it writes. QM_KILLS says how often.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { RunningService, until } from "./runningService.ts";

const KILLS = Number(process.env.QM_KILLS ?? 4);
/** From the start of the new process to the watch on the page, in the quickest case. */
const BACK_MS = 2000;
const ANCHOR = { lat: 50.1512, lon: -5.0584 };
const FIRST_RADIUS_M = 30;

let script = "";
beforeAll(async () => {
  script = await builtScript("service");
}, 60_000);

const radiusOf = ({ state }: RunningService) => state?.drag?.radius ?? 0;
const draftOf = ({ state }: RunningService) => state?.observationBoat?.draft ?? 0;
const isArmed = ({ state }: RunningService) => state?.armed?.anchor === true;

/** How long the newest process of this one has waited for a processor that others had. Linux alone tells. */
function heldUpMs(): number {
  try {
    const pid = readFileSync(`/proc/self/task/${process.pid}/children`, "utf8").trim().split(" ").at(-1);
    return Number(readFileSync(`/proc/${pid}/schedstat`, "utf8").split(" ")[1]) / 1e6;
  } catch {
    return 0;
  }
}

test(`everything the page was shown outlives ${KILLS} crashes, and the watch is back at once`, {
  timeout: 60_000 + KILLS * 20_000,
}, async () => {
  const random = new SeededRandom(KILLS);
  const dir = join(madeFolder(), "watch-core");
  let service = new RunningService(script, dir);
  await until(() => service.state !== undefined, "the first start");
  service.command("anchor.drop", { ...ANCHOR, radius: FIRST_RADIUS_M });
  let quickestMs = Number.POSITIVE_INFINITY;
  for (let kill = 0; kill < KILLS; kill += 1) {
    // One value goes into the core's snapshot, the other into a record of its own.
    service.command("anchor.radius", { radius: FIRST_RADIUS_M });
    service.command("speech.configure", { draftM: FIRST_RADIUS_M });
    await until(() => radiusOf(service) === FIRST_RADIUS_M && draftOf(service) === FIRST_RADIUS_M, "the first values");
    const killAt = performance.now() + random.between(20, 700);
    for (let value = FIRST_RADIUS_M + 1; performance.now() < killAt; value += 1) {
      service.command("speech.configure", { draftM: value });
      service.command("anchor.radius", { radius: value });
      await new Promise((resolve) => setTimeout(resolve, random.between(0, 6)));
    }
    await service.crash();
    const shown = { radius: radiusOf(service), draft: draftOf(service) };
    const began = performance.now();
    service = new RunningService(script, dir);
    await until(() => isArmed(service), `the watch after crash ${kill}: ${service.output}`);
    quickestMs = Math.min(quickestMs, performance.now() - began - heldUpMs());
    expect(radiusOf(service), `radius after crash ${kill}`).toBeGreaterThanOrEqual(shown.radius);
    expect(draftOf(service), `draft after crash ${kill}`).toBeGreaterThanOrEqual(shown.draft);
  }
  expect(quickestMs).toBeLessThan(BACK_MS);
  expect(await service.quit()).toBe(0);
  expect(service.output).toBe("");
});
