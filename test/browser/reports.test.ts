// A problem report from a page that can't start, and one from the chart with its answer.
import { expect, test } from "vitest";
import { SLOW_MS } from "./builtPage.ts";
import { servedApplication } from "./servedApplication.ts";

const served = servedApplication({ isCharted: false });

test(
  "a page that can't start sends a report; the chart's button sends another, and its answer comes back",
  async () => {
    const { application, browser } = served;
    const context = await browser.newContext({ viewport: { width: 844, height: 390 } });
    context.setDefaultTimeout(2 * SLOW_MS);
    const page = await context.newPage();
    // The pattern leaves room for whatever the build adds to the script's name. It is set before
    // the first visit, so the page comes up without its main script and has to offer the report
    // all the same.
    const lost = "**/assets/mainApp*.js";
    await page.route(lost, (route) => route.abort());
    await page.goto(application.signedInAddress);
    await page.getByRole("button", { name: "Send a problem report" }).click();
    await page.getByText("Sent", { exact: true }).waitFor();
    expect(application.backend.command("problems")).toContain("could not start");
    // Lifted before the reload, or the page would fail to start again and there would be no chart
    // button to press.
    await page.unroute(lost);

    await page.reload();
    await page.getByRole("button", { name: "Report a bug with a screenshot" }).click();
    const dialog = page.getByRole("dialog");
    await dialog.getByRole("textbox").fill("No wind is shown");
    await dialog.getByRole("button", { name: "Send" }).click();
    await dialog.getByText("Sent", { exact: true }).waitFor();
    await dialog.getByRole("button", { name: "Close" }).click();
    // Number 2 is the report about the wind; the failed start was number 1. Waiting for Sent above
    // makes sure that the backend has it before it is answered.
    application.backend.command("answer 2 Is the masthead unit on?");

    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: "Issues" }).click();
    await page.getByRole("button", { name: /No wind is shown/ }).click();
    await page.getByText("Is the masthead unit on?").waitFor();
    await page.getByRole("textbox", { name: "Reply" }).fill("It is now");
    await page.getByRole("button", { name: "Send", exact: true }).click();
    // The row may be written a little after the click, so the table is asked until it is there.
    // Choosing by author leaves out the answer given above.
    await expect
      .poll(() => application.backend.db.get("SELECT body FROM problem_report_messages WHERE author = 'reporter'"), {
        timeout: SLOW_MS,
      })
      .toEqual({ body: "It is now" });
  },
  10 * SLOW_MS,
);
