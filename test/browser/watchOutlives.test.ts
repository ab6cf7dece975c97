// What a watch in the browser's page goes through, and must outlive or tell of: the whole application over the sample boat.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { rememberSignIn } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawNoChart, KEEPS_PAGE, setCharted, testedBrowser } from "./servedApplication.ts";

/** Beside the sample boat. */
const AT_THE_BOAT = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

const folder = madeFolder();
let application: LocalApplication;
let browser: Browser;
/** With an anchor down and its watch on: the tests go on with it one after the other. */
let page: Page;

beforeAll(async () => {
  application = await LocalApplication.start({ folder });
  setCharted(application, false);
  browser = await testedBrowser();
  const context = await browser.newContext({ permissions: ["geolocation"], geolocation: AT_THE_BOAT, ...KEEPS_PAGE });
  context.setDefaultTimeout(2 * SLOW_MS);
  await drawNoChart(context);
  page = await context.newPage();
  await page.goto(application.signedInAddress);
  await press("Anchor");
  await watchLine().waitFor();
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();

async function raise(): Promise<void> {
  const raised = async () => {
    // The question ends after four seconds, which a busy machine may need for a press: then it is asked again.
    for (const name of ["Raise", "Tap again to raise the anchor and end the watch"]) {
      await page
        .getByRole("button", { name, exact: true })
        .click({ timeout: 5000 })
        .catch(() => {});
    }
    return watchLine().count();
  };
  await expect.poll(raised, { timeout: SLOW_MS, interval: 500 }).toBe(0);
}

const watchLine = () => page.locator(".qm-plain-watch").filter({ hasText: "Anchor watch on" });

const isWaiting = () => page.evaluate(async () => Boolean((await navigator.serviceWorker.getRegistration())?.waiting));

test("a tab that watches asks before it closes", async () => {
  const asked = page.waitForEvent("dialog");
  await page.close({ runBeforeUnload: true });
  await (await asked).dismiss();
});

test(
  "its watch is there after a reload, also when the sign-in was lost; a newer build waits until a start without one",
  async () => {
    const file = join(application.pageFolder, "serviceWorker.js");
    const worker = readFileSync(file, "utf8");
    const [, build = ""] = /build: ?["`](\w{10})["`]/.exec(worker) ?? [];
    // The first worker comes with the first chart.
    await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
    writeFileSync(file, worker.replaceAll(build, "0123456789"));
    await page.evaluate(async () => void (await navigator.serviceWorker.ready).update());
    await expect.poll(isWaiting, { timeout: SLOW_MS }).toBe(true);
    await page.context().clearCookies();
    await page.reload();
    await watchLine().waitFor();
    expect(await page.getByLabel("Password").isVisible()).toBe(false);
    expect(await isWaiting()).toBe(true);

    await raise();
    await page.getByLabel("Password").waitFor();
    // The core raises with its next step; a page that is loaded anew before it takes the watch up again.
    await page.waitForFunction(() => localStorage.getItem("quillomarn:watching") === null);
    await rememberSignIn(page.context(), application, application.account.email);
    await page.reload();
    await expect.poll(isWaiting, { timeout: SLOW_MS }).toBe(false);
    await page.getByRole("button", { name: "Anchor", exact: true }).first().waitFor();
  },
  4 * SLOW_MS,
);
