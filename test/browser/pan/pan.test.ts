// The whole application on a full chart: a pan must stay smooth.
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Map as MapRenderer } from "maplibre-gl";
import type { Browser, Page } from "playwright-core";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { LocalApplication } from "../../../scripts/localApplication.ts";
import { readyBrowser } from "../../../scripts/readyBrowser.ts";
import { madeFolder } from "../../made/madeFolder.ts";
import { SLOW_MS } from "../builtPage.ts";
import { scriptTimes } from "./scriptTimes.ts";

/**
 * One application, browser and page serve both tests. Before them, a script built from fleet.ts is
 * put into the running page and fills its chart with 512 vessels. The first test traces a pan
 * across them and judges its longest task; the second zooms in and compares a label's place with
 * its vessel's.
 */
const folder = madeFolder();
let application: LocalApplication;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  application = await LocalApplication.start({ folder });
  browser = await readyBrowser([], { serviceWorkers: "block" });
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  context.setDefaultTimeout(2 * SLOW_MS);
  page = await context.newPage();
  await page.goto(application.signedInAddress);
  // A depth with a decimal, such as 4.2, shows that the application is running and has readings
  // before the fleet is added.
  await page
    .locator(".qm-hud-depth")
    .filter({ hasText: /\d\.\d/ })
    .waitFor();
  await addFleet();
}, 4 * SLOW_MS);

afterAll(async () => {
  // If the start failed halfway, either may still be undefined.
  await browser?.close();
  await application?.close();
});

async function addFleet(): Promise<void> {
  const outDir = join(folder, "fleet");
  const entry = fileURLToPath(new URL("fleet.ts", import.meta.url));
  const lib = { entry, formats: ["es" as const], fileName: "fleet", cssFileName: "fleet" };
  await build({ configFile: false, logLevel: "warn", build: { outDir, emptyOutDir: true, lib, target: "es2022" } });
  await page.addStyleTag({ path: join(outDir, "fleet.css") });
  await page.addScriptTag({ path: join(outDir, "fleet.js"), type: "module" });
  // nth counts from 0, so this waits for the 512th label, the last of the fleet.
  await page.locator(".qm-social-label").nth(511).waitFor({ state: "attached" });
}

const pan = (px: number, ms: number) =>
  page.evaluate(
    ([x, duration]) =>
      new Promise<void>((resolve) => {
        const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
        // So that the chart no longer follows the boat.
        map.fire("dragstart");
        // The listener is set before the pan begins, so its end cannot be missed. The even easing
        // keeps one speed: 3000 pixels in 5000 ms are about 10 in each frame of 60 a second.
        map.once("moveend", () => resolve());
        map.panBy([x, 0], { duration, easing: (part) => part });
      }),
    [px, ms] as const,
  );

// A slow frame of the page's own is there each time; one that a busy machine drew out is not.
test("five seconds over 512 vessels: no frame takes 50 ms of the page's own script", {
  timeout: 4 * SLOW_MS,
  retry: 2,
}, async () => {
  // This first pan is not traced. It goes 1500 pixels west, so that the traced one crosses the
  // middle and ends as far to the east.
  await pan(-1500, 1000);
  await browser.startTracing(page, { categories: ["toplevel", "devtools.timeline"] });
  await pan(3000, 5000);
  const [longest = 0, ...others] = scriptTimes(await browser.stopTracing());
  console.log(`own script in the longest of ${others.length} tasks: ${longest.toFixed(1)} ms`);
  // A trace without any script would give 0 and pass the upper limit unnoticed.
  expect(longest).toBeGreaterThan(0);
  expect(longest).toBeLessThan(50);
});

test("closer in, each vessel's words still stand beside her", async () => {
  await page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
    map.jumpTo({ zoom: map.getZoom() + 0.7 });
  });
  const pixelsOff = () =>
    page.evaluate(async () => {
      type Vessel = { properties: { id: string }; geometry: { coordinates: [number, number] } };
      const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
      const source = map.getSource("social-src") as unknown as { getData(): Promise<{ features: Vessel[] }> };
      const vessel = (await source.getData()).features.find(({ properties }) => properties.id === "7");
      const words = [...document.querySelectorAll(".qm-social-label")].find((label) => label.textContent === "Boat 7");
      // Far beyond the limit, so the poll goes on until both are there.
      if (!vessel || !words) return 9999;
      const { x, y } = map.project(vessel.geometry.coordinates);
      const { left, top } = words.getBoundingClientRect();
      // The words begin 12 pixels right of the vessel and level with her: for one at x 700, words
      // at 712.6 are 0.6 off. The larger of the two errors counts.
      return Math.max(Math.abs(left - x - 12), Math.abs(top - y));
    });
  await expect.poll(pixelsOff, { timeout: SLOW_MS }).toBeLessThanOrEqual(1.1);
});
