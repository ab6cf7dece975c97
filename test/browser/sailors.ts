// The whole application for a test file, with a browser for each of its sailors.
import { type Browser, type BrowserContext, type Page, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

export interface Sailor {
  readonly page: Page;
  readonly context: BrowserContext;
}

export interface Sailors {
  /** Once the tests run. */
  readonly application: LocalApplication;
  /** On a phone held sideways, signed in. */
  readonly open: (who: "account" | "second") => Promise<Sailor>;
}

export function servedSailors(): Sailors {
  let application: LocalApplication | undefined;
  let browser: Browser | undefined;
  beforeAll(async () => {
    application = await LocalApplication.start({ folder: madeFolder() });
    browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
  }, 4 * SLOW_MS);
  afterAll(async () => {
    await browser?.close();
    await application?.close();
  });
  const served = () => {
    if (!application || !browser) throw new Error("The application has not started");
    return { application, browser };
  };
  return {
    get application() {
      return served().application;
    },
    open: async (who) => {
      const { application: app, browser: own } = served();
      const context = await own.newContext({ viewport: { width: 844, height: 390 } });
      context.setDefaultTimeout(2 * SLOW_MS);
      const mail = app.backend.accounts.writeMail("sign-in", app[who].email, app.address);
      const page = await context.newPage();
      await page.goto(`${app.address}#sign-in=${mail?.token}`);
      return { page, context };
    },
  };
}
