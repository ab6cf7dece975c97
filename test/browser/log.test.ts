// An entry of the log on its way from one sailor to another: written without a signal, read on the boat's page.
import { expect, test } from "vitest";
import { drawnPhoto } from "../../standin/backend/samples/drawnPhoto.ts";
import { SLOW_MS } from "./builtPage.ts";
import { servedSailors } from "./sailors.ts";
import { KEEPS_PAGE, setCharted } from "./servedApplication.ts";

/**
 * Has to be the name of a boat in the backend's data: the seat, the choice in the form and the
 * caption on the map are all found by it.
 */
const BOAT = "Solveig";
const TITLE = "She held all night";

const sailors = servedSailors();

test(
  "an entry with a photo waits for a signal, and then stands on the page of the boat that another sailor taps",
  async () => {
    // Pairs the boat with the profile to give Sam Sample a seat aboard. If either name matches
    // nothing, no row is inserted and no error is raised; the boat would then be missing from the
    // choices below.
    sailors.application.backend.perform(({ db }) =>
      db.run(
        `INSERT INTO seats SELECT vessel, '5a5a5a5a5aff', profiles.id, FALSE, 0, '' FROM boats, profiles
        WHERE boats.name = :boat AND display_name = 'Sam Sample'`,
        { boat: BOAT },
      ),
    );
    const { page, context: ann } = await sailors.open("account", KEEPS_PAGE);
    // Takes the first match, as Playwright refuses to click a name that fits several buttons.
    const press = (name: string | RegExp) => page.getByRole("button", { name }).first().click();
    await press("Menu");
    await press(/^Account/);
    await press("Your profile");
    await page.getByText("Your log is empty.").waitFor();
    await press("Write in your log");
    const boats = page.getByRole("combobox", { name: "Written aboard" });
    await boats.selectOption({ label: BOAT });
    // The signal goes after the boat has been chosen, so the list of boats is loaded while there
    // is still a connection.
    await ann.setOffline(true);
    await page.getByRole("textbox", { name: "Title" }).fill(TITLE);
    const words = page.getByRole("textbox", { name: "Words" });
    await words.fill("a".repeat(3599));
    // isVisible looks once and does not wait. The same count one letter later, at nine tenths of
    // 4000, does appear.
    expect(await page.getByText("3599 / 4000").isVisible()).toBe(false);
    await words.fill("a".repeat(3600));
    await page.getByText("3600 / 4000").waitFor();
    // The entry goes out with a title and a photo but no words.
    await words.fill("");
    // The wait starts before the press, or the event could pass unheard.
    const chooser = page.waitForEvent("filechooser");
    await press(/^Add photo/);
    const buffer = Buffer.from(drawnPhoto(1).f);
    await (await chooser).setFiles({ name: "bay.jpg", mimeType: "image/jpeg", buffer });
    await page.getByRole("button", { name: "Photo 1" }).waitFor();
    await press("Add to your log");
    await page.getByRole("dialog").getByRole("button", { name: "OK" }).click();
    await page.getByText("Not posted yet. It goes when there is a connection.").waitFor();
    await ann.setOffline(false);
    // Only what the backend tells of can be changed.
    await page.getByRole("button", { name: "Edit", exact: true }).waitFor();
    await ann.close();

    setCharted(sailors.application, false);
    const { page: other, context: ben } = await sailors.open("second");
    const caption = other.locator(".qm-social-label", { hasText: BOAT });
    const profile = other.getByRole("button", { name: "Open profile" });
    // Measures the caption anew for each tap, since the map may have moved. Without a box there is
    // no tap.
    const tapHer = async () => {
      const box = await caption.boundingBox();
      if (box) await other.mouse.click(box.x + box.width / 2, box.y + box.height / 2);
    };
    // The map takes taps once its style has loaded.
    await expect
      .poll(
        async () => {
          // A tap that comes too early has no effect, so it is repeated about once a second until
          // the button shows.
          await tapHer();
          return profile.isVisible();
        },
        { timeout: 2 * SLOW_MS, interval: 1000 },
      )
      .toBe(true);
    await profile.click();
    // Her page stays open under one more tap, which takes a moment to count.
    await tapHer();
    await other.waitForTimeout(1000);
    await other.getByRole("button", { name: new RegExp(TITLE) }).click();
    await other.getByRole("heading", { name: TITLE }).waitFor();
    // An image that has not loaded, or cannot be, has a natural width of 0. A greater one shows
    // that the photo itself arrived, not just its element.
    await expect
      .poll(
        () => other.locator(".qm-log-card .qm-photo img").evaluate((image) => (image as HTMLImageElement).naturalWidth),
        {
          timeout: SLOW_MS,
        },
      )
      .toBeGreaterThan(0);
    await ben.close();
  },
  10 * SLOW_MS,
);
