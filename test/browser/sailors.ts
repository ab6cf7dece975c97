// The whole application for a test file, with a browser for each of its sailors.
import type { BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import type { LocalApplication } from "../../scripts/localApplication.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawPlainly, type ServedOptions, servedApplication } from "./servedApplication.ts";

export interface Sailor {
  readonly page: Page;
  readonly context: BrowserContext;
}

export interface Sailors {
  /** Once the tests run. */
  readonly application: LocalApplication;
  /** On a phone held sideways, signed in. */
  readonly open: (who: "account" | "second", options?: BrowserContextOptions) => Promise<Sailor>;
}

export function servedSailors(options?: ServedOptions): Sailors {
  const served = servedApplication(options);
  return {
    get application() {
      return served.application;
    },
    open: async (who, options) => {
      const { application, browser } = served;
      const context = await browser.newContext({ viewport: { width: 844, height: 390 }, ...options });
      context.setDefaultTimeout(2 * SLOW_MS);
      await drawPlainly(context);
      const mail = application.backend.accounts.writeMail("sign-in", application[who].email, application.address);
      const page = await context.newPage();
      await page.goto(`${application.address}#sign-in=${mail?.token}`);
      return { page, context };
    },
  };
}
