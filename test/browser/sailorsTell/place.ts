// A place on its way from one sailor to another: told at a tapped spot, approved, found by name.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SLOW_MS } from "../builtPage.ts";
import { backToBoat, postHere, press, type Sailors } from "../sailors.ts";

/**
 * Takes places through the whole round of telling, checking and finding. Ann suggests one, the
 * backend's command approves it, and Ben finds it by search; then he suggests one of the same
 * name, renames it twice and puts it in a list. Both pages and the backend are shared state, so
 * each part begins where the one before it ended, and the numbers given to the approve command
 * follow the order of what was handed in.
 */
const NAME = "Otter Cove";

/** Once all has left: the menu's row of what waits goes then, and those under it come up. */
async function openOwnPlaces(page: Page): Promise<void> {
  await press(page, "Menu");
  // This also passes at once if the row was never there, so it serves after any step, whether or
  // not something was waiting.
  await page.getByRole("button", { name: /^Not sent yet/ }).waitFor({ state: "hidden" });
  await press(page, /^Your places/);
}

export function testPlace(sailors: Sailors): void {
  test(
    "a place told at a tapped spot is its sailor's alone until it is approved; then others find it",
    async () => {
      const { application, ann } = sailors;
      await sailors.forgetAnnPublished();
      await postHere(ann);
      await ann.getByRole("radio", { name: "Place" }).click();
      await ann.getByRole("radio", { name: "Mooring" }).click();
      await ann.getByRole("textbox", { name: "Name" }).fill(NAME);
      await ann.getByRole("button", { name: "Suggest place" }).click();
      await ann.getByRole("dialog").getByRole("button", { name: "OK" }).click();
      await ann.getByText("Mooring · Waiting for a check").waitFor();
      // Ann's page shows her place before the backend need have it, so the approval has to wait
      // until the backend lists it.
      await expect.poll(() => application.backend.command("places"), { timeout: SLOW_MS }).toContain(NAME);
      // The numbers run through the test: 1 is Ann's place, 2 is Ben's, 3 and 4 are his changes of
      // name. A suggestion put in between would shift those after it.
      expect(application.backend.command("approve 1")).toBe(`Approved: ${NAME}.`);

      await backToBoat(ann);
      const ben = await sailors.ben();
      await ben.getByRole("button", { name: "Search" }).click();
      // One letter short of the name, so the search has to bear a slip.
      await ben.getByRole("searchbox", { name: "Search" }).fill("oter cove");
      await ben.getByRole("button", { name: new RegExp(NAME) }).click();
      await ben.getByText("Added by Sam Sample").waitFor();
      expect(await ben.getByRole("heading", { name: NAME }).isVisible()).toBe(true);
      // More than one button can bear this name by now, and the last of them is meant. With its
      // field then emptied, the search offers what was looked at recently in place of results.
      await ben.getByRole("button", { name: "Search", exact: true }).last().click();
      await ben.getByRole("searchbox", { name: "Search" }).fill("");
      await ben.getByRole("heading", { name: "Recent" }).waitFor();
      await ben.getByRole("button", { name: new RegExp(NAME) }).click();
      await ben.getByText("Added by Sam Sample").waitFor();

      // A like one beside it waits for the sailor's word; a photo taken out meanwhile stays behind.
      await openOwnPlaces(ben);
      await ben.getByRole("button", { name: "Suggest a place" }).click();
      await ben.getByRole("radio", { name: "Mooring" }).click();
      await ben.getByRole("textbox", { name: "Name" }).fill(NAME);
      // A picture of the page itself serves as the photo, so no file is needed; the same one is
      // added twice.
      const picture = { name: "cove.jpg", mimeType: "image/jpeg", buffer: await ben.screenshot({ type: "jpeg" }) };
      for (const count of [1, 2]) {
        const chooser = ben.waitForEvent("filechooser");
        await ben.getByRole("button", { name: /^Add photo/ }).click();
        await (await chooser).setFiles(picture);
        // The button counts the photos taken in. Waiting for "(1 of" keeps the second choice from
        // starting while the first photo is still being worked on.
        await ben.getByRole("button", { name: `Add photo (${count} of` }).waitFor();
      }
      await ben.getByRole("button", { name: "Suggest place" }).click();
      await ben.getByRole("dialog").getByRole("button", { name: "OK" }).click();
      await ben.getByText(`${NAME} may already be on the chart here.`).waitFor();
      // Two photos were added and one goes while the question is open, so the card must end with
      // exactly one: the answer has to send the photos as they are now, not as they were when the
      // question came.
      await ben.getByRole("button", { name: "Remove photo" }).first().click();
      await ben.getByRole("button", { name: "It is a different place" }).click();
      await ben.getByText("Mooring · Waiting for a check").waitFor();
      expect(await ben.locator(".qm-places-card .qm-photo").count()).toBe(1);

      // The open card follows a new name once that is checked.
      expect(application.backend.command("approve 2")).toBe(`Approved: ${NAME}.`);
      await ben.getByRole("button", { name: "Change", exact: true }).click();
      await ben.getByRole("textbox", { name: "Name" }).fill("Heron Cove");
      await ben.getByRole("button", { name: "Save" }).click();
      await ben.getByText("Your change is waiting for a check.").waitFor();
      // The answer gives the name that stood before the change: Otter Cove here, though the card
      // then turns to Heron Cove. Approval 4 likewise answers Heron Cove and brings Egret Cove.
      expect(application.backend.command("approve 3")).toBe(`Approved: ${NAME}.`);
      await ben.getByRole("heading", { name: "Heron Cove" }).waitFor();

      // The page of the own places hears of a decision while somebody looks at it.
      await ben.getByRole("button", { name: "Change", exact: true }).click();
      await ben.getByRole("textbox", { name: "Name" }).fill("Egret Cove");
      await ben.getByRole("button", { name: "Save" }).click();
      await ben.getByText("Your change is waiting for a check.").waitFor();
      await openOwnPlaces(ben);
      // The old name must be seen before the approval. Otherwise the page might simply open with
      // the new one, and would not show that it hears of a decision while open.
      await ben.getByRole("button", { name: /^Heron Cove/ }).waitFor();
      expect(application.backend.command("approve 4")).toBe("Approved: Heron Cove.");
      await ben.getByRole("button", { name: /^Egret Cove/ }).click();

      // What is wrong with a list is read on its page.
      await ben.getByRole("button", { name: "More for this place" }).click();
      await ben.getByRole("button", { name: "Save to a list" }).click();
      await ben.getByRole("textbox", { name: "New list" }).fill("Summer");
      await ben.getByRole("button", { name: "Make the list" }).click();
      await ben.getByRole("button", { name: "Done" }).click();
      await openOwnPlaces(ben);
      await ben.getByRole("button", { name: /^Summer/ }).click();
      await ben.getByRole("textbox", { name: "List name" }).fill("");
      // The empty name is judged when the field is left, so without this step the message would
      // not be awaited rightly.
      await ben.getByRole("textbox", { name: "List name" }).blur();
      await ben.getByText("Give the list a name.").waitFor();
      await backToBoat(ben);
    },
    10 * SLOW_MS,
  );
}
