// A place on its way from one sailor to another: told at a tapped spot, approved, found by name.
import { type Browser, type BrowserContext, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

const NAME = "Otter Cove";

let application: LocalApplication;
let browser: Browser;

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

async function opened(email: string): Promise<BrowserContext> {
  const context = await browser.newContext({ viewport: { width: 844, height: 390 } });
  context.setDefaultTimeout(2 * SLOW_MS);
  const mail = application.backend.accounts.writeMail("sign-in", email, application.address);
  await (await context.newPage()).goto(`${application.address}#sign-in=${mail?.token}`);
  return context;
}

test(
  "a place told at a tapped spot is its sailor's alone until it is approved; then others find it",
  async () => {
    const ann = await opened(application.account.email);
    const [page] = ann.pages();
    if (!page) throw new Error("no page");
    const postHere = page.getByRole("button", { name: "Post here" });
    // The map takes taps once its style has loaded; a tap on another place opens that one.
    let x = 300;
    await expect
      .poll(
        async () => {
          await page.mouse.click(x, 170);
          x = x > 150 ? x - 20 : 300;
          return postHere.isVisible();
        },
        { timeout: 2 * SLOW_MS, interval: 1000 },
      )
      .toBe(true);
    await postHere.click();
    await page.getByRole("radio", { name: "Place" }).click();
    await page.getByRole("radio", { name: "Mooring" }).click();
    await page.getByRole("textbox", { name: "Name" }).fill(NAME);
    await page.getByRole("button", { name: "Suggest place" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "OK" }).click();
    await page.getByText("Mooring · Waiting for a check").waitFor();
    await expect.poll(() => application.backend.command("places"), { timeout: SLOW_MS }).toContain(NAME);
    await ann.close();
    expect(application.backend.command("approve 1")).toBe(`Approved: ${NAME}.`);

    const ben = await opened(application.second.email);
    const [other] = ben.pages();
    if (!other) throw new Error("no page");
    await other.getByRole("button", { name: "Search" }).click();
    await other.getByRole("searchbox", { name: "Search" }).fill("oter cove");
    await other.getByRole("button", { name: new RegExp(NAME) }).click();
    await other.getByText("Added by Sam Sample").waitFor();
    expect(await other.getByRole("heading", { name: NAME }).isVisible()).toBe(true);
    await ben.close();
  },
  10 * SLOW_MS,
);
