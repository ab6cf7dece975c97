// What a watch in the browser's page goes through, and must outlive or tell of: the whole application over the sample boat.
import { type Browser, type BrowserContext, type Page, chromium as playwright } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

/** Beside the sample boat. */
const AT_THE_BOAT = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

const folder = madeFolder();
let application: LocalApplication;
let browser: Browser;
let context: BrowserContext;

beforeAll(async () => {
  application = await LocalApplication.start({ folder });
  browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

beforeEach(async () => {
  context = await browser.newContext({ permissions: ["geolocation"], geolocation: AT_THE_BOAT });
  context.setDefaultTimeout(2 * SLOW_MS);
});
afterEach(() => context.close());

/** Signed in, with an anchor down and its watch on. */
async function anchored(): Promise<Page> {
  const page = await context.newPage();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  await page.goto(application.signedInAddress);
  await press("Anchor");
  await page.getByRole("menuitem", { name: /Drop, back down, set/ }).click();
  await context.setGeolocation({ ...AT_THE_BOAT, longitude: -29.99271 });
  await press("Drop");
  await press("Set");
  await press("Close");
  await watchLine(page).waitFor();
  return page;
}

const watchLine = (page: Page) => page.locator(".qm-watch-line").filter({ hasText: /from anchor · circle \d+ m/ });

test(
  "the watch comes back after a reload when the sign-in was lost, and only then",
  async () => {
    const page = await anchored();
    await context.clearCookies();
    await page.reload();
    await watchLine(page).waitFor();
    expect(await page.getByLabel("Password").isVisible()).toBe(false);
    await page.getByRole("button", { name: "Anchor", exact: true }).first().click();
    await page.getByRole("button", { name: "Raise", exact: true }).click();
    await page.getByRole("button", { name: "Confirm", exact: true }).click();
    await page.getByLabel("Password").waitFor();
  },
  4 * SLOW_MS,
);
