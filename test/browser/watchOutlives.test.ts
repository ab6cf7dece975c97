// What a watch in the browser's page goes through, and must outlive or tell of: the whole application over the sample boat.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";
import { UNHURRIED } from "./servedApplication.ts";

/** Beside the sample boat. */
const AT_THE_BOAT = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

const folder = madeFolder();
let application: LocalApplication;
let browser: Browser;
let context: BrowserContext;

beforeAll(async () => {
  application = await LocalApplication.start({ folder });
  browser = await readyBrowser([UNHURRIED]);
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

async function raise(page: Page): Promise<void> {
  for (const name of ["Anchor", "Raise", "Confirm"])
    await page.getByRole("button", { name, exact: true }).first().click();
  await watchLine(page).waitFor({ state: "detached" });
}

const watchLine = (page: Page) => page.locator(".qm-watch-line").filter({ hasText: /from anchor · circle \d+ m/ });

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
