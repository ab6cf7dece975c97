// What a watch in the browser's page goes through, and must outlive or tell of: the whole application over the sample boat.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawNoChart, KEEPS_PAGE, setCharted, testedBrowser } from "./servedApplication.ts";

/** Beside the sample boat. */
const AT_THE_BOAT = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

const folder = madeFolder();
let application: LocalApplication;
let browser: Browser;
let context: BrowserContext;

beforeAll(async () => {
  application = await LocalApplication.start({ folder });
  setCharted(application, false);
  browser = await testedBrowser();
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

beforeEach(async () => {
  context = await browser.newContext({ permissions: ["geolocation"], geolocation: AT_THE_BOAT, ...KEEPS_PAGE });
  context.setDefaultTimeout(2 * SLOW_MS);
  await drawNoChart(context);
});
afterEach(() => context.close());

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();

/** Signed in, with an anchor down and its watch on. */
async function anchored(): Promise<Page> {
  const page = await context.newPage();
  await page.goto(application.signedInAddress);
  await press(page, "Anchor");
  await watchLine(page).waitFor();
  return page;
}

async function raise(page: Page): Promise<void> {
  const raised = async () => {
    // The question ends after four seconds, which a busy machine may need for a press: then it is asked again.
    for (const name of ["Raise", "Tap again to raise the anchor and end the watch"]) {
      await page
        .getByRole("button", { name, exact: true })
        .click({ timeout: 5000 })
        .catch(() => {});
    }
    return watchLine(page).count();
  };
  await expect.poll(raised, { timeout: SLOW_MS, interval: 500 }).toBe(0);
}

const watchLine = (page: Page) => page.locator(".qm-plain-watch").filter({ hasText: "Anchor watch on" });

test(
  "a tab that watches asks before it closes; its watch comes back after a reload also when the sign-in was lost",
  async () => {
    const page = await anchored();
    const asked = page.waitForEvent("dialog");
    await page.close({ runBeforeUnload: true });
    await (await asked).dismiss();
    await context.clearCookies();
    await page.reload();
    await watchLine(page).waitFor();
    expect(await page.getByLabel("Password").isVisible()).toBe(false);
    await raise(page);
    await page.getByLabel("Password").waitFor();
  },
  4 * SLOW_MS,
);

test(
  "a newer build waits through reloads while a watch is set, and is taken at the next start without one",
  async () => {
    const page = await anchored();
    const file = join(application.pageFolder, "serviceWorker.js");
    const worker = readFileSync(file, "utf8");
    const [, build = ""] = /build: ?["`](\w{10})["`]/.exec(worker) ?? [];
    // The first worker comes with the first chart.
    await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
    writeFileSync(file, worker.replaceAll(build, "0123456789"));
    const isWaiting = () =>
      page.evaluate(async () => Boolean((await navigator.serviceWorker.getRegistration())?.waiting));
    await page.evaluate(async () => void (await navigator.serviceWorker.ready).update());
    await expect.poll(isWaiting, { timeout: SLOW_MS }).toBe(true);
    await page.reload();
    await watchLine(page).waitFor();
    expect(await isWaiting()).toBe(true);
    await raise(page);
    // The core raises with its next step; a page that is loaded anew before it takes the watch up again.
    await page.waitForFunction(() => localStorage.getItem("quillomarn:watching") === null);
    await page.reload();
    await expect.poll(isWaiting, { timeout: SLOW_MS }).toBe(false);
    await page.getByRole("button", { name: "Anchor", exact: true }).first().waitFor();
    writeFileSync(file, worker);
  },
  4 * SLOW_MS,
);
