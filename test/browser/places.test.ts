// A place on its way from one sailor to another: told at a tapped spot, approved, found by name.
import { expect, test } from "vitest";
import { SLOW_MS } from "./builtPage.ts";
import { servedSailors } from "./sailors.ts";
import { setCharted } from "./servedApplication.ts";

/**
 * Both sailors suggest a place of this name, which is what brings up the question about a like one
 * further down.
 */
const NAME = "Otter Cove";

const sailors = servedSailors();

test(
  "a place told at a tapped spot is its sailor's alone until it is approved; then others find it",
  async () => {
    const { application } = sailors;
    const { page, context: ann } = await sailors.open("account");
    const postHere = page.getByRole("button", { name: "Post here" });
    // The map takes taps once its style has loaded; a tap on another place opens that one.
    let x = 300;
    await expect
      .poll(
        async () => {
          // The taps go left in steps of 20: 300, 280 and so on to 140, then from 300 again. A
          // second between them gives the card time to open before the next tap.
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
    // The approval below works on what the backend holds, so the place must have arrived there
    // first, whatever the card already says.
    await expect.poll(() => application.backend.command("places"), { timeout: SLOW_MS }).toContain(NAME);
    await ann.close();
    // The numbers count the suggestions of this test in their order: 1 and 2 are the two new
    // places, 3 and 4 the two changes of name. One more suggestion in between would shift those
    // after it.
    expect(application.backend.command("approve 1")).toBe(`Approved: ${NAME}.`);

    // Who looks for a place taps no free spot.
    setCharted(application, false);
    const { page: other, context: ben } = await sailors.open("second");
    await other.getByRole("button", { name: "Search" }).click();
    // One t is missing on purpose: the search has to find the place in spite of a slip.
    await other.getByRole("searchbox", { name: "Search" }).fill("oter cove");
    await other.getByRole("button", { name: new RegExp(NAME) }).click();
    await other.getByText("Added by Sam Sample").waitFor();
    expect(await other.getByRole("heading", { name: NAME }).isVisible()).toBe(true);
    await other.getByRole("button", { name: "Search", exact: true }).last().click();
    // An empty field shows the recent places instead of results, and the place opened a moment ago
    // must be among them.
    await other.getByRole("searchbox", { name: "Search" }).fill("");
    await other.getByRole("heading", { name: "Recent" }).waitFor();
    await other.getByRole("button", { name: new RegExp(NAME) }).click();
    await other.getByText("Added by Sam Sample").waitFor();

    // A like one beside it waits for the sailor's word; a photo taken out meanwhile stays behind.
    await other.getByRole("button", { name: "Menu" }).click();
    await other.getByRole("button", { name: /^Your places/ }).click();
    await other.getByRole("button", { name: "Suggest a place" }).click();
    await other.getByRole("radio", { name: "Mooring" }).click();
    await other.getByRole("textbox", { name: "Name" }).fill(NAME);
    // A screenshot of the page serves as the photo, so no image file has to be kept for this test.
    const picture = { name: "cove.jpg", mimeType: "image/jpeg", buffer: await other.screenshot({ type: "jpeg" }) };
    // The label counts the photos, from 1 to 2. Waiting for each count keeps the second choice
    // from starting before the first photo is in. The name is matched in part, so the most that
    // are allowed need not be known here.
    for (const count of [1, 2]) {
      // The wait begins before the click and is awaited after it; begun later, it could miss the
      // chooser.
      const chooser = other.waitForEvent("filechooser");
      await other.getByRole("button", { name: /^Add photo/ }).click();
      await (await chooser).setFiles(picture);
      await other.getByRole("button", { name: `Add photo (${count} of` }).waitFor();
    }
    await other.getByRole("button", { name: "Suggest place" }).click();
    await other.getByRole("dialog").getByRole("button", { name: "OK" }).click();
    await other.getByText(`${NAME} may already be on the chart here.`).waitFor();
    // One of the two photos goes while the question is open. The card must then show one, which
    // proves that the form was read again for the second sending and not repeated as it was.
    await other.getByRole("button", { name: "Remove photo" }).first().click();
    await other.getByRole("button", { name: "It is a different place" }).click();
    await other.getByText("Mooring · Waiting for a check").waitFor();
    expect(await other.locator(".qm-places-card .qm-photo").count()).toBe(1);

    // The open card follows a new name once that is checked.
    expect(application.backend.command("approve 2")).toBe(`Approved: ${NAME}.`);
    await other.getByRole("button", { name: "Change", exact: true }).click();
    await other.getByRole("textbox", { name: "Name" }).fill("Heron Cove");
    await other.getByRole("button", { name: "Save" }).click();
    await other.getByText("Your change is waiting for a check.").waitFor();
    // The answer names the place as it was before the change, so the old name is expected here,
    // and Heron Cove for number 4. The heading on the open card then shows the new one.
    expect(application.backend.command("approve 3")).toBe(`Approved: ${NAME}.`);
    await other.getByRole("heading", { name: "Heron Cove" }).waitFor();

    // The page of the own places hears of a decision while somebody looks at it.
    await other.getByRole("button", { name: "Change", exact: true }).click();
    await other.getByRole("textbox", { name: "Name" }).fill("Egret Cove");
    await other.getByRole("button", { name: "Save" }).click();
    await other.getByText("Your change is waiting for a check.").waitFor();
    await other.getByRole("button", { name: "Menu" }).click();
    await other.getByRole("button", { name: /^Your places/ }).click();
    // The row has to stand there under its old name before the approval. Otherwise the list might
    // be read only afterwards, and would show the new name without having heard of anything.
    await other.getByRole("button", { name: /^Heron Cove/ }).waitFor();
    expect(application.backend.command("approve 4")).toBe("Approved: Heron Cove.");
    // The click waits for a row with the new name, and nothing reloads the page in between.
    await other.getByRole("button", { name: /^Egret Cove/ }).click();

    // What is wrong with a list is read on its page.
    await other.getByRole("button", { name: "More for this place" }).click();
    await other.getByRole("button", { name: "Save to a list" }).click();
    await other.getByRole("textbox", { name: "New list" }).fill("Summer");
    await other.getByRole("button", { name: "Make the list" }).click();
    await other.getByRole("button", { name: "Done" }).click();
    await other.getByRole("button", { name: "Menu" }).click();
    await other.getByRole("button", { name: /^Your places/ }).click();
    await other.getByRole("button", { name: /^Summer/ }).click();
    await other.getByRole("textbox", { name: "List name" }).fill("");
    // Filling leaves the focus in the field, so it is left explicitly to end the edit.
    await other.getByRole("textbox", { name: "List name" }).blur();
    await other.getByText("Give the list a name.").waitFor();
    await ben.close();
  },
  10 * SLOW_MS,
);
