// An area saved on the chart, and the chart there without a network.
import { expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { SLOW_MS } from "./builtPage.ts";
import { servedApplication } from "./servedApplication.ts";

/**
 * Saves an area through the menu, shuts the data service down and reloads the page, which must
 * then still give a depth with the tide. Only the data service is closed: the application goes on
 * serving the page itself.
 */
const served = servedApplication();

test(
  "a saved area has its depths and tide after a reload without the data service",
  async () => {
    const { lon: longitude, lat: latitude } = OBJECTS.westBay;
    const context = await served.browser.newContext({
      viewport: { width: 844, height: 390 },
      permissions: ["geolocation"],
      geolocation: { longitude, latitude },
    });
    context.setDefaultTimeout(2 * SLOW_MS);
    const page = await context.newPage();
    await page.goto(served.application.signedInAddress);
    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: "Charts offline" }).click();
    await page.getByRole("button", { name: "Save an area" }).click();
    await page.getByRole("button", { name: "Save", exact: true }).click();
    // The service may close only after this, or part of the area would still be on its way.
    await page.getByText("all on this device").waitFor();

    await served.application.data.close();
    await page.reload();
    const depth = page.getByText("derived from chart + current tide");
    await expect
      .poll(
        async () => {
          // The card that opens lies there, with its buttons.
          if (!(await page.locator(".qm-readout").isVisible())) await page.mouse.click(300, 200);
          return depth.isVisible();
        },
        { timeout: 2 * SLOW_MS, interval: 2000 },
      )
      .toBe(true);
    await context.close();
  },
  10 * SLOW_MS,
);
