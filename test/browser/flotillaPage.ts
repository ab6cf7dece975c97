// The page of flotillas, for tests with two boats of one.
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { goAboard, type PageOptions, signedInPage } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import type { Served } from "./servedApplication.ts";

export const TOGETHER = "Summer cruise";

/** Signed in, aboard a boat of that name, and on the page of flotillas. */
export async function inFlotillas(
  { browser, application }: Served,
  who: "account" | "second",
  name: string,
  options?: PageOptions,
): Promise<Page> {
  const page = await signedInPage(browser, application, application[who].email, options);
  await goAboard(page, name);
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByRole("button", { name: /^Flotillas/ }).click();
  return page;
}

/** Founds or joins. An answer may be lost on a busy machine: then it is pressed again. */
export async function sendFlotilla(page: Page, field: string, text: string, button: string): Promise<void> {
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
