// Pages of people who are signed in to the whole application, for tests with several of them.
import type { Browser, BrowserContext, Page } from "playwright-core";
import { CookieSessionStorage } from "../../page/backend/sessionCookies.ts";
import type { LocalApplication } from "../../scripts/localApplication.ts";
import { SLOW_MS } from "./builtPage.ts";
import { command, hearCore, signedIn } from "./coreOfPage.ts";
import { drawNoChart } from "./servedApplication.ts";

const PLACE = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

export interface PageOptions {
  /** Off where no test looks at it. */
  readonly hasChart?: boolean;
  /** What somebody opens who had signed in before. */
  readonly link?: string;
}

export async function signedInPage(
  browser: Browser,
  application: LocalApplication,
  email: string,
  { hasChart = true, link }: PageOptions = {},
): Promise<Page> {
  const context = await browser.newContext({
    ...{ viewport: { width: 844, height: 390 }, permissions: ["geolocation"], geolocation: PLACE },
  });
  context.setDefaultTimeout(2 * SLOW_MS);
  await hearCore(context);
  if (!hasChart) await drawNoChart(context);
  if (link) await rememberSignIn(context, application, email);
  const page = await context.newPage();
  await page.goto(link ?? application.signedInAddressOf({ email }));
  await signedIn(page);
  return page;
}

/** As if they had signed in there before: whoever opens a link needs no page of the application for that first. */
export async function rememberSignIn(
  context: BrowserContext,
  application: LocalApplication,
  email: string,
): Promise<void> {
  const { accounts } = application.backend;
  const mail = accounts.writeMail("sign-in", email, application.address);
  const session = accounts.signInWithLink(mail?.token ?? "");
  const written: string[] = [];
  const jar = {
    get cookie() {
      return "";
    },
    set cookie(text) {
      written.push(text);
    },
  };
  new CookieSessionStorage({ jar, secure: false }).setItem("quillomarn:session", JSON.stringify(session));
  const url = application.address;
  await context.addCookies(
    written.map((text) => {
      const [, name = "", value = ""] = /^([^=]+)=([^;]*)/.exec(text) ?? [];
      return { name, value, url };
    }),
  );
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
