// What is charted stands on the chart, and a tap on a mark names it.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { SLOW_MS } from "./builtPage.ts";
import { servedApplication } from "./servedApplication.ts";

const served = servedApplication();

interface MapInside {
  project(at: readonly number[]): { x: number; y: number };
  queryRenderedFeatures(at: readonly number[], options: object): { properties: { id?: unknown } }[];
}

/** Where it lies on the screen, and which marks are drawn there. */
const markAt = (page: Page, { lon, lat }: { lon: number; lat: number }) =>
  page.evaluate(
    (at) => {
      const { map } = Reflect.get(window, "__quillomarn") as { map: MapInside };
      const { x, y } = map.project(at);
      const drawn = map.queryRenderedFeatures([x, y], { layers: ["feat-pt", "feat-osm-pt"] });
      return { x, y, ids: drawn.map(({ properties }) => properties.id) };
    },
    [lon, lat],
  );

test(
  "a buoy that both charts have stands there once, and a tap names it in the card of the spot",
  async () => {
    const context = await served.browser.newContext({ viewport: { width: 1280, height: 800 } });
    context.setDefaultTimeout(2 * SLOW_MS);
    // Where the chart was left, it opens: it follows the boat only on its first day.
    const view = JSON.stringify({ lon: OBJECTS.portMark.lon, lat: OBJECTS.portMark.lat, zoom: 14 });
    await context.addInitScript((text) => localStorage.setItem("quillomarn:view", text), view);
    const page = await context.newPage();
    await page.goto(served.application.signedInAddress);
    await page.waitForFunction(() => Reflect.get(window, "__quillomarn")?.chart?.ready);
    const drawn = async () => (await markAt(page, OBJECTS.portMark)).ids;
    await expect.poll(drawn, { timeout: 2 * SLOW_MS }).toEqual(["port-1"]);

    const card = page.locator(".qm-readout-mark");
    const tap = async () => {
      const { x, y } = await markAt(page, OBJECTS.portMark);
      await page.mouse.click(x, y);
      await card.waitFor({ timeout: SLOW_MS / 4 }).catch(() => {});
      return card.allInnerTexts();
    };
    // On a busy machine the finger seems to stay down, and that opens a menu instead.
    await expect.poll(tap, { timeout: 3 * SLOW_MS }).toHaveLength(1);
    expect(await card.innerText()).toContain("West Bay Port");
    await page.locator(".qm-readout summary").click();
    expect(await page.locator(".qm-feat").innerText()).toContain("Buoy · port-hand");

    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: /^Chart / }).click();
    await page.getByLabel("Buoys, beacons and lights").uncheck();
    await expect.poll(drawn, { timeout: 2 * SLOW_MS }).toEqual([]);
  },
  8 * SLOW_MS,
);
