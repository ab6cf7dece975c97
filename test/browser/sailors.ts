// The whole application open before two sailors, for tests that go on with their pages one after the other.
import type { Page } from "playwright-core";
import { beforeAll, expect } from "vitest";
import type { LocalApplication } from "../../scripts/localApplication.ts";
import { rememberSignIn } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawPlainly, KEEPS_PAGE, openAnewAfterFailure, servedApplication, setCharted } from "./servedApplication.ts";

/** Once the tests run. Each test takes both `backToBoat` at its end. */
export interface Sailors {
  readonly application: LocalApplication;
  /** The sample account's, who may leave the network. */
  readonly ann: Page;
  /** Opens when he is first asked for. From then on nothing is charted: he looks at what others told. */
  readonly ben: () => Promise<Page>;
  /** Ann is asked as before her first word to others. */
  readonly forgetAnnPublished: () => Promise<void>;
}

export function servedSailors(): Sailors {
  const served = servedApplication();
  const pages = new Map<"account" | "second", Page>();

  /** On a phone held sideways, signed in. */
  const open = async (who: "account" | "second", options = {}) => {
    const { application, browser } = served;
    const context = await browser.newContext({ viewport: { width: 844, height: 390 }, ...options });
    context.setDefaultTimeout(2 * SLOW_MS);
    await drawPlainly(context);
    const page = await context.newPage();
    await page.goto(application.signedInAddressOf(application[who]));
    pages.set(who, page);
    // The chart has come to the bay where the boat lies.
    await page.locator(".qm-social-label", { hasText: "Solveig" }).waitFor();
    return page;
  };

  beforeAll(async () => void (await open("account", KEEPS_PAGE)), 4 * SLOW_MS);

  openAnewAfterFailure(served, () => pages.values());

  const annsPage = () => {
    const page = pages.get("account");
    if (!page) throw new Error("Her page has not opened");
    return page;
  };

  return {
    get application() {
      return served.application;
    },
    get ann() {
      return annsPage();
    },
    ben: async () => {
      setCharted(served.application, false);
      return pages.get("second") ?? open("second");
    },
    forgetAnnPublished: async () => {
      const { application } = served;
      const { email } = application.account;
      const hers = "id = (SELECT id FROM accounts WHERE email = :email)";
      application.backend.perform(({ db }) =>
        db.run(`UPDATE profiles SET contributor_since = NULL WHERE ${hers}`, { email }),
      );
      // A page reads its account anew when another tab has signed in.
      await rememberSignIn(annsPage().context(), application, email);
      const read = annsPage().waitForResponse(/contributor_since/);
      await annsPage().evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
      await read;
    },
  };
}

export const press = (page: Page, name: string | RegExp): Promise<void> =>
  page.getByRole("button", { name }).first().click();

/** Closes what is open beside the chart, which comes back to where the boat lies. */
export async function backToBoat(page: Page): Promise<void> {
  await press(page, "Close");
  const follow = page.getByRole("button", { name: /middle of the chart/ });
  if ((await follow.getAttribute("aria-pressed")) === "false") await follow.click();
}

export type Spot = readonly [x: number, y: number];

/** Taps one spot after the other until something shows: the map takes taps once its style has loaded, and moves with the boat. */
export async function tapUntil(
  page: Page,
  spots: () => Promise<readonly Spot[]>,
  isDone: () => Promise<boolean>,
): Promise<void> {
  let next = 0;
  const tap = async () => {
    const found = await spots();
    const spot = found[next++ % found.length];
    if (spot) await page.mouse.click(...spot);
    return isDone();
  };
  await expect.poll(tap, { timeout: 2 * SLOW_MS, interval: 1000 }).toBe(true);
}

/** On open water beside the boat. */
const FREE: readonly Spot[] = [
  [260, 170],
  [230, 150],
  [200, 170],
];

/** Begins to tell something at a free spot of the chart. */
export async function postHere(page: Page): Promise<void> {
  const button = page.getByRole("button", { name: "Post here" });
  await tapUntil(
    page,
    async () => FREE,
    () => button.isVisible(),
  );
  await button.click();
}
