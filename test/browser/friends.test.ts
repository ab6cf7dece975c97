// Two sailors become friends by a link: each sees the other's boat wherever she is, until one of them ends it.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { goAboard, knownBoat, signedInPage } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import { servedApplication } from "./servedApplication.ts";

const BOAT = "Wild Duck";

const served = servedApplication({ isCharted: false });

/**
 * `hasText` finds part of a text and ignores case, so a label may say more than the name. The
 * count taken for Ben below is therefore 0 or 1, because of `first`.
 */
const label = (page: Page, name: string) => page.locator(".qm-social-label", { hasText: name }).first();
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).first().click();

test(
  "a friend link opens the question, its yes brings the boat onto the chart, and the end of the friendship takes her off",
  async () => {
    const { application, browser } = served;
    // Ann's page is opened without a chart; the labels are looked for on Ben's page, which belongs
    // to the second account.
    const ann = await signedInPage(browser, application, application.account.email, { hasChart: false });
    await goAboard(ann, BOAT);
    await knownBoat(application, "boat_live", BOAT.toLowerCase());
    await press(ann, "Menu");
    await press(ann, /^Sharing/);
    await ann.getByRole("radio", { name: "Friends", exact: true }).click();
    await ann.getByText(`You have no friends on Quillomarn yet, so only you see ${BOAT}.`).waitFor();
    await press(ann, "Close");
    await press(ann, "Menu");
    await press(ann, /^Account/);
    await press(ann, "Your profile");
    await press(ann, /^Friends/);
    await press(ann, "Send a friend link");
    // On this low screen it would stand below the page's edge.
    await ann.waitForFunction(() =>
      [...document.querySelectorAll(".qm-status:not(:empty)")].some((line) => {
        // The point lies one pixel inside the left edge at half height. `elementFromPoint` gives
        // null outside the window and the upper element where something covers the line, so both
        // cases keep the wait going.
        const { x, y, height } = line.getBoundingClientRect();
        return line.textContent?.trim() && document.elementFromPoint(x + 1, y + height / 2) === line;
      }),
    );
    const address = await ann.locator(".qm-friend-code code").innerText();

    const ben = await signedInPage(browser, application, application.second.email);
    // Waiting for another boat first shows that labels are being drawn; otherwise the count of 0
    // below could just mean an empty chart.
    await label(ben, "Solveig").waitFor({ state: "attached" });
    expect(await label(ben, BOAT).count()).toBe(0);
    await ben.goto(address);
    await press(ben, "Accept");
    await ben.getByText(/are friends now/).waitFor();
    await press(ben, /^(Done|OK)$/);
    await label(ben, BOAT).waitFor({ state: "attached" });

    // The friendship ends in the database, with no click on either page, so Ben's chart has to
    // drop the label without his doing anything.
    application.backend.perform(({ db }) => db.run("DELETE FROM friendships"));
    await label(ben, BOAT).waitFor({ state: "detached" });
  },
  20 * SLOW_MS,
);
