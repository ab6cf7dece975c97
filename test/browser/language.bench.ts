// A first visit in English, which is part of the page, beside one in a language that comes in files of its own.
import type { Page } from "playwright-core";
import { bench, describe } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

const application = await LocalApplication.start({ folder: madeFolder() });
const browser = await readyBrowser();

async function visit(locale: string, until: (page: Page) => Promise<unknown>): Promise<void> {
  const context = await browser.newContext({ locale });
  context.setDefaultTimeout(2 * SLOW_MS);
  const page = await context.newPage();
  await page.goto(application.address, { waitUntil: "commit" });
  await until(page);
  await context.close();
}

const painted = (page: Page) =>
  page.waitForFunction(() => performance.getEntriesByName("first-contentful-paint").length > 0);
const worded = (page: Page) => page.locator("input[type=password]").waitFor();

const OFTEN = { iterations: 15, time: 0, warmupIterations: 1, warmupTime: 0 };

describe("until the first paint", () => {
  bench("in English", () => visit("en", painted), OFTEN);
  bench("in Greek", () => visit("el", painted), OFTEN);
});

describe("until one can sign in", () => {
  bench("in English", () => visit("en", worded), OFTEN);
  bench("in Greek", () => visit("el", worded), {
    ...OFTEN,
    // The last one closes all: hooks do not run here.
    async teardown(_task, mode) {
      if (mode !== "run") return;
      await browser.close();
      await application.close();
    },
  });
});
