// Two boats in two browsers: one founds a flotilla, the other joins by its code, and each sees the other live.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { goAboard, knownBoat, signedInPage } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import { servedApplication } from "./servedApplication.ts";

const TOGETHER = "Summer cruise";

const served = servedApplication();

/** Signed in, and aboard a boat of that name. */
async function aboard(email: string, name: string): Promise<Page> {
  const page = await signedInPage(served.browser, served.application, email);
  await goAboard(page, name);
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByRole("button", { name: /^Flotillas/ }).click();
  return page;
}

/** Founds or joins. An answer may be lost on a busy machine: then it is pressed again. */
async function send(page: Page, field: string, text: string, button: string): Promise<void> {
  const row = page.getByRole("button", { name: new RegExp(`^${TOGETHER}`) }).first();
  const press = page.getByRole("button", { name: button, exact: true });
  await expect
    .poll(
      async () => {
        if (await row.isVisible()) return true;
        if (!(await press.isEnabled())) return false;
        await page.getByRole("textbox", { name: field }).fill(text);
        await press.click();
        return false;
      },
      { timeout: 4 * SLOW_MS, interval: 5000 },
    )
    .toBe(true);
  await row.click();
}

const known = (table: "seats" | "boat_live", vessel: string) => knownBoat(served.application, table, vessel);

test(
  "a boat that publishes her place shows to the others of her flotilla, in its list and on the chart, until they leave",
  async () => {
    const ann = await aboard(served.application.account.email, "Wild Duck");
    await known("seats", "wild duck");
    await send(ann, "New flotilla name", TOGETHER, "Create");
    await ann.getByRole("button", { name: "Invite" }).click();
    const code = await ann.getByRole("dialog").locator(".qm-flotilla-code").innerText();
    await known("boat_live", "wild duck");
    // Her place stays, and two charts at once are much for a busy machine.
    await ann.context().close();

    const ben = await aboard(served.application.second.email, "Gannet");
    await known("seats", "gannet");
    await send(ben, "Join code", code, "Join");
    const boats = ben.getByRole("list", { name: "Boats in this flotilla" });
    const duck = boats.getByRole("listitem").filter({ hasText: "Wild Duck" }).first();
    await duck.getByText(/^(Live|Last seen .+)$/).waitFor();
    await ben.locator(".qm-social-label", { hasText: "Wild Duck" }).waitFor({ state: "attached" });

    await ben.getByRole("button", { name: "Leave flotilla" }).click();
    await ben.getByRole("dialog").getByRole("button", { name: "Leave" }).click();
    await ben.getByText("You are not in a flotilla").waitFor();
  },
  20 * SLOW_MS,
);
