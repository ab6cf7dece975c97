// The search on a phone: a name typed with a slip, the chart at the place, and the way back to the results.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { SLOW_MS } from "./builtPage.ts";
import { phonePage, servedApplication } from "./servedApplication.ts";

const served = servedApplication();

/** Where on the screen the map shows a place. */
const screenPoint = (page: Page, { lon, lat }: { lon: number; lat: number }) =>
  page.evaluate(
    (at) => {
      const { map } = Reflect.get(window, "__quillomarn") as {
        map: { project(at: number[]): { x: number; y: number } };
      };
      const { x, y } = map.project(at);
      return { x, y, isOnChart: Boolean(document.elementFromPoint(x, y)?.closest("#map")) };
    },
    [lon, lat],
  );

test(
  "a slip still finds the island; the chart goes there, and back leads to the same results",
  async () => {
    const page = await phonePage(served.browser);
    await page.goto(served.application.signedInAddress);
    await page.getByRole("button", { name: "Search" }).click();
    const field = page.getByRole("searchbox", { name: "Search" });
    const row = page.getByRole("button", { name: /Skerrow/ });
    await field.fill("skerow");
    await row.click();

    const card = page.locator(".qm-search-card");
    await card.getByText("Skerrow").waitFor();
    await expect
      .poll(() => screenPoint(page, OBJECTS.skerrow), { timeout: SLOW_MS })
      .toMatchObject({ isOnChart: true });

    await page.keyboard.press("Escape");
    await row.waitFor();
    expect([await field.inputValue(), await card.isVisible()]).toEqual(["skerow", false]);

    await field.fill("46 48.2 n 30 02.5 w");
    await field.press("Enter");
    await card.getByText("46° 48.200′ N 30° 02.500′ W").waitFor();
    const typed = { lat: 46 + 48.2 / 60, lon: -30 - 2.5 / 60 };
    await expect.poll(() => screenPoint(page, typed), { timeout: SLOW_MS }).toMatchObject({ isOnChart: true });
  },
  4 * SLOW_MS,
);
