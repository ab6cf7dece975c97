// One boat chooses who sees her: another account and a visitor without one see just that, and no longer than it lasts.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { goAboard, knownBoat, signedInPage } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawNoChart, servedApplication } from "./servedApplication.ts";

/**
 * An owner, a second account and two browser contexts without a sign-in look at one boat on the
 * same running application. Each choice the owner makes is followed by a look at what the others
 * get, with their pages left open and never reloaded. The steps form one chain: the link's address
 * comes from the owner's switch, and the last steps take back first the link and then the sharing.
 */
const BOAT = "Wild Duck";

const served = servedApplication({ isCharted: false });

/**
 * The name matches as a part of the text, and the locator is evaluated anew at each use, so the
 * same call serves to wait for a label and for its going.
 */
const label = (page: Page, name: string) => page.locator(".qm-social-label", { hasText: name }).first();

test(
  "a boat shows to others as her owner chose, on their charts and by a link",
  async () => {
    const { browser, application } = served;
    const ann = await signedInPage(browser, application, application.account.email, { hasChart: false });
    await goAboard(ann, BOAT);
    await knownBoat(served.application, "boat_live", BOAT.toLowerCase());
    await ann.getByRole("button", { name: "Menu" }).click();
    await ann.getByRole("button", { name: /^Sharing/ }).click();
    await ann.getByRole("radio", { name: "Only its crew" }).click();
    await ann.getByText(`Only you see ${BOAT}.`).waitFor();

    const ben = await signedInPage(served.browser, served.application, served.application.second.email);
    // Whoever sees a boat of the samples has heard of all that may be seen.
    await label(ben, "Solveig").waitFor({ state: "attached" });
    // `count()` does not wait, so a zero proves something only after the other boat's label has
    // arrived.
    expect(await label(ben, BOAT).count()).toBe(0);

    await ann.getByRole("radio", { name: "All sailors" }).first().click();
    await ann.getByRole("button", { name: `Show ${BOAT}` }).click();
    await ann.getByText("Live now on other sailors’ charts.").waitFor();
    await label(ben, BOAT).waitFor({ state: "attached" });

    await ann.getByRole("switch", { name: "Share a live link" }).click();
    const address = await ann.getByRole("textbox", { name: "Live link" }).inputValue();
    // A new context shares no cookies or storage with the owner's, so this page has only the
    // address to go by.
    const visitor = await (await served.browser.newContext()).newPage();
    visitor.setDefaultTimeout(2 * SLOW_MS);
    await visitor.goto(address);
    await visitor.getByRole("heading", { name: BOAT }).waitFor();
    await label(visitor, BOAT).waitFor({ state: "attached" });
    const owner = await ann.locator('[data-sharing="you"] h3').innerText();
    // The link shows the boat but must not tell who owns her; the name is read from the owner's
    // own panel.
    expect(await visitor.locator("main").innerText()).not.toContain(owner);
    // Whose data it is can be read there too.
    const credits = await visitor.locator(".qm-attrib-text").evaluate((text: HTMLElement) => {
      // An element that is not displayed has a rectangle of zeros, and `top > 0` would fail.
      text.hidden = false;
      const { top, right } = text.getBoundingClientRect();
      return top > 0 && right <= innerWidth;
    });
    expect(credits).toBe(true);

    const old = await served.browser.newContext();
    await drawNoChart(old);
    const without = await old.newPage();
    without.setDefaultTimeout(2 * SLOW_MS);
    await without.goto(address);
    await without.getByText("This browser can’t draw the chart.").waitFor();
    // Without a chart the position must still be readable as text.
    await without.getByText(/46° 49\.\d{3}′ N/).waitFor();
    await without.getByText(/^Updated /).waitFor();
    expect(await without.locator("main").innerText()).not.toContain("No connection");

    // The second click on the same switch turns the link off, and the visitor's open page has to
    // learn of it by itself.
    await ann.getByRole("switch", { name: "Share a live link" }).click();
    await visitor.getByText("This link was cancelled.").waitFor();
    await label(visitor, BOAT).waitFor({ state: "detached" });
    await ann.getByRole("radio", { name: "Only its crew" }).click();
    await label(ben, BOAT).waitFor({ state: "detached" });
  },
  20 * SLOW_MS,
);
