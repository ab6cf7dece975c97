// The boat sails a little: her track is listed, named, shown, shared with somebody who has no account, and deleted.
import { type Browser, type BrowserContext, type Page, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

/**
 * Drives the whole application as two phones would: one is signed in, records a track and shares
 * it, and the other has nothing but the link. The application and the browser are started once for
 * both, while cookies and position belong to each context. The steps build on each other: the link
 * is read before the deletion, and the guest must have seen the track before it may be expected to
 * vanish.
 */
let application: LocalApplication;
let browser: Browser;

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
}, 4 * SLOW_MS);

afterAll(async () => {
  // Either may be unset when the start failed halfway, and the clean-up must not add an error of
  // its own to that one.
  await browser?.close();
  await application?.close();
});

const HERE = { latitude: 18.3155, longitude: -64.6177, accuracy: 5 };

async function openDevice(): Promise<{ context: BrowserContext; page: Page }> {
  const context = await browser.newContext({
    ...{ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true },
    ...{ permissions: ["geolocation"], geolocation: HERE },
  });
  context.setDefaultTimeout(3 * SLOW_MS);
  return { context, page: await context.newPage() };
}

/** How many of the track's lines the map draws. */
const drawnLines = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { queryRenderedFeatures(o: object): readonly unknown[] };
    };
    return map.queryRenderedFeatures({ layers: ["viewed-track"] }).length;
  });

test(
  "a track is recorded, named, shown, shared and deleted",
  async () => {
    const { context, page } = await openDevice();
    await page.goto(application.signedInAddress);
    await page.getByRole("button", { name: "Menu" }).first().click();
    await page.getByRole("button", { name: /^Saved tracks/ }).click();
    await page.getByRole("button", { name: "Start a track" }).click();
    await page.getByText(/^Recording since/).waitFor();
    // She sails until the list tells of her way, which is measured once a minute.
    const row = page.locator("li", { hasText: "Recording" }).getByRole("button");
    let step = 0;
    const sail = async () => {
      step += 1;
      // Each step goes 0.0004 degrees north, about 44 m. The poll below ends when the ninth step
      // returns 9, some 400 m from the start.
      await context.setGeolocation({ ...HERE, latitude: HERE.latitude + step * 4e-4 });
      return step;
    };
    await expect.poll(sail, { interval: 1500, timeout: SLOW_MS }).toBeGreaterThan(8);
    await page.getByRole("button", { name: "End the track" }).click();
    await page.getByRole("button", { name: "Start a track" }).waitFor();
    // The locator looks anew at each count, so zero means that no row of the list says Recording
    // any more.
    await expect.poll(() => row.count(), { timeout: SLOW_MS }).toBe(0);

    await page.locator(".qm-track .qm-menu-row").click();
    await expect.poll(() => drawnLines(page), { timeout: 2 * SLOW_MS }).toBeGreaterThan(0);
    await page.getByLabel("Track name").fill("To the bay");
    await page.getByLabel("Track name").press("Enter");
    await page.getByRole("button", { name: "Share a link" }).click();
    const address = await page.getByLabel("Track links").inputValue();

    // A new context has none of the first one's cookies, so nobody is signed in here.
    const { page: guest } = await openDevice();
    await guest.goto(address);
    await guest.getByRole("heading", { name: "To the bay" }).waitFor();
    await guest.locator("canvas").first().waitFor();

    await page.getByRole("button", { name: "Delete" }).click();
    await page.getByText("To the bay deleted").waitFor();
    await page.getByText(/^No tracks yet/).waitFor();
    // Each try loads the page anew. The pattern also matches the old heading, so a track that is
    // still shown gives a text to poll again, not a wait that runs out.
    const isGone = async () => {
      await guest.reload();
      return guest.getByText(/no longer shared|^To the bay/).first().innerText();
    };
    await expect.poll(isGone, { timeout: SLOW_MS }).toMatch(/no longer shared/);
  },
  8 * SLOW_MS,
);
