// Pages of people who are signed in to the whole application, for tests with several of them.
import type { Browser, Page } from "playwright-core";
import type { LocalApplication } from "../../scripts/localApplication.ts";
import { SLOW_MS } from "./builtPage.ts";
import { command, hearCore, signedIn } from "./coreOfPage.ts";
import { drawNoChart } from "./servedApplication.ts";

const PLACE = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

export interface PageOptions {
  /** Off where no test looks at it. */
  readonly hasChart?: boolean;
}

export async function signedInPage(
  browser: Browser,
  application: LocalApplication,
  email: string,
  { hasChart = true }: PageOptions = {},
): Promise<Page> {
  const context = await browser.newContext({
    ...{ viewport: { width: 844, height: 390 }, permissions: ["geolocation"], geolocation: PLACE },
  });
  context.setDefaultTimeout(2 * SLOW_MS);
  await hearCore(context);
  if (!hasChart) await drawNoChart(context);
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  await signedIn(page);
  return page;
}

/** Goes aboard a new boat of that name. */
export const goAboard = (page: Page, name: string): Promise<void> =>
  command(page, "crew.start", { vesselId: name.toLowerCase(), name });

/** The boat has her seat at the backend, and where that is asked for, her place. */
export async function knownBoat(
  { backend }: LocalApplication,
  table: "seats" | "boat_live",
  vessel: string,
): Promise<void> {
  const endMs = Date.now() + 4 * SLOW_MS;
  while (!backend.db.get(`SELECT 1 FROM ${table} WHERE vessel = :vessel`, { vessel })) {
    if (Date.now() > endMs) throw new Error(`The backend knows no ${vessel} in ${table}`);
    await new Promise((resolve) => setTimeout(resolve, 250));
  }
}
