// Two people in two browsers, who have nothing between them but the relay: one goes aboard her boat and invites the
// other, both watch one anchor, and he leaves.
import { type Browser, type Locator, type Page, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

/** Beside the sample boat, and a little off. */
const PLACES = [
  { latitude: 46.8301, longitude: -29.9927, accuracy: 5 },
  { latitude: 46.8304, longitude: -29.9923, accuracy: 5 },
] as const;

/** Two charts drawn without a graphics card: small ones leave the machine some time for the rest. */
const VIEWPORT = { width: 640, height: 360 } as const;

let application: LocalApplication;
let browser: Browser;
let pages: readonly [sam: Page, ben: Page];

async function open(account: { readonly email: string }, geolocation: (typeof PLACES)[number]): Promise<Page> {
  const context = await browser.newContext({ viewport: VIEWPORT, permissions: ["geolocation"], geolocation });
  context.setDefaultTimeout(4 * SLOW_MS);
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", account.email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  return page;
}

const button = (page: Page | Locator, name: string | RegExp) =>
  page.getByRole("button", { name, exact: typeof name === "string" }).first();

/** How many other devices the chart draws. */
const drawnPeers = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { getLayer(id: string): unknown; queryRenderedFeatures(o: object): unknown[] };
    };
    return map.getLayer("peer-dot") ? map.queryRenderedFeatures({ layers: ["peer-dot"] }).length : 0;
  });

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
  pages = [await open(application.account, PLACES[0]), await open(application.second, PLACES[1])];
}, 6 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

test(
  "they meet by an invite, watch one anchor, and part",
  async () => {
    const [sam, ben] = pages;
    await button(sam, "Crew").click();
    await button(sam, /Choose a boat/).click();
    await button(sam, /^Board/).click();
    await sam.getByText("On board", { exact: true }).first().waitFor();
    await button(sam, "Crew").click();
    await button(sam, "Invite").click();
    const code = await sam.getByLabel("Pairing code").last().innerText();

    // As a phone's camera opens it.
    const link = `${application.address}join.html#crew=${encodeURIComponent(code.replaceAll(/\s/g, ""))}`;
    await button(ben, "Crew").waitFor();
    await ben.goto(link);
    await ben
      .getByRole("dialog", { name: /^Join .*crew\?$/ })
      .getByRole("button", { name: "Join" })
      .click();
    await sam.getByText("Connected to Ben Bower").waitFor();
    await ben.getByText("Connected to Sam Sample").waitFor();
    for (const page of pages) {
      const drawn = async () => {
        // The browser tells a place only when it changes.
        for (const [i, { latitude, ...place }] of PLACES.entries()) {
          await pages[i]?.context().setGeolocation({ ...place, latitude: latitude + Math.random() / 1e5 });
        }
        return drawnPeers(page);
      };
      await expect.poll(drawn, { timeout: 4 * SLOW_MS }).toBeGreaterThan(0);
    }

    await button(sam, "Anchor").click();
    await sam.getByRole("menuitem", { name: /Drop, back down, set/ }).click();
    await button(sam, "Drop").click();
    await button(sam, "Set").click();
    await button(sam, "Raise").waitFor();
    // His device has her anchor with its alarm off, until he wants to be woken too.
    await button(ben, "Anchor").click();
    await button(ben, "On").click();
    application.boat.command("drag 4");
    await button(ben.getByRole("alert"), "Silence").click();
    await sam
      .getByText(/^Drag alarm silenced/)
      .first()
      .waitFor();

    await button(ben, "Crew").click();
    await button(ben, "Disembark").click();
    await ben.getByRole("dialog").getByRole("button", { name: "Disembark" }).click();
    await ben.getByText("Not aboard a boat", { exact: true }).waitFor();
    await button(sam, "Crew").click();
    await sam.getByText("Nobody else in the crew right now. Invite someone below.").waitFor();
  },
  20 * SLOW_MS,
);
