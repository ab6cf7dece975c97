// An entry of the log on its way from one sailor to another: written without a signal, read on the boat's page.
import { expect, test } from "vitest";
import { drawnPhoto } from "../../../standin/backend/samples/drawnPhoto.ts";
import { SLOW_MS } from "../builtPage.ts";
import { backToBoat, press, type Sailors } from "../sailors.ts";

/**
 * Follows one log entry through both pages: Ann writes it offline, it leaves once she is connected
 * again, and Ben reaches it by tapping the boat on his chart. The backend first gets a seat that
 * ties her profile to the boat. The steps lean on each other, as Ben can find only what Ann's page
 * has already handed over.
 */
const BOAT = "Solveig";
const TITLE = "She held all night";

export function testLogEntry(sailors: Sailors): void {
  test(
    "an entry with a photo waits for a signal, and then stands on the page of the boat that another sailor taps",
    async () => {
      // The two tables are joined without a condition between them, and the two names narrow that
      // to the wanted pair. If either name were absent, the statement would insert nothing and
      // raise no error.
      sailors.application.backend.perform(({ db }) =>
        db.run(
          `INSERT INTO seats SELECT vessel, '5a5a5a5a5aff', profiles.id, FALSE, 0, '' FROM boats, profiles
          WHERE boats.name = :boat AND display_name = 'Sam Sample'`,
          { boat: BOAT },
        ),
      );
      const { ann } = sailors;
      await sailors.forgetAnnPublished();
      await press(ann, "Menu");
      await press(ann, /^Account/);
      await press(ann, "Your profile");
      await ann.getByText("Your log is empty.").waitFor();
      await press(ann, "Write in your log");
      const boats = ann.getByRole("combobox", { name: "Written aboard" });
      await boats.selectOption({ label: BOAT });
      // The boat is chosen while there is still a signal; title, words and photo are then all
      // given without one.
      await ann.context().setOffline(true);
      await ann.getByRole("textbox", { name: "Title" }).fill(TITLE);
      const words = ann.getByRole("textbox", { name: "Words" });
      // The counter is to appear at nine tenths of the limit: 3599 of 4000 shows nothing, 3600
      // shows it. The words are emptied afterwards, so the entry goes out with its title and photo
      // alone.
      await words.fill("a".repeat(3599));
      expect(await ann.getByText("3599 / 4000").isVisible()).toBe(false);
      await words.fill("a".repeat(3600));
      await ann.getByText("3600 / 4000").waitFor();
      await words.fill("");
      // Waiting begins before the press, since a chooser that opened earlier than the listener
      // would be missed.
      const chooser = ann.waitForEvent("filechooser");
      await press(ann, /^Add photo/);
      const buffer = Buffer.from(drawnPhoto(1).f);
      await (await chooser).setFiles({ name: "bay.jpg", mimeType: "image/jpeg", buffer });
      await ann.getByRole("button", { name: "Photo 1" }).waitFor();
      await press(ann, "Add to your log");
      await ann.getByRole("dialog").getByRole("button", { name: "OK" }).click();
      await ann.getByText("Not posted yet. It goes when there is a connection.").waitFor();
      await ann.context().setOffline(false);
      // Only what the backend tells of can be changed.
      await ann.getByRole("button", { name: "Edit", exact: true }).waitFor();
      await backToBoat(ann);

      const ben = await sailors.ben();
      const caption = ben.locator(".qm-social-label", { hasText: BOAT });
      const profile = ben.getByRole("button", { name: "Open profile" });
      const tapHer = async () => {
        // Measured anew for each tap because the label moves with the boat. While it is not drawn
        // there is no box, and that round passes without a tap.
        const box = await caption.boundingBox();
        if (box) await ben.mouse.click(box.x + box.width / 2, box.y + box.height / 2);
      };
      // The map takes taps once its style has loaded.
      await expect
        .poll(
          async () => {
            await tapHer();
            return profile.isVisible();
          },
          { timeout: 2 * SLOW_MS, interval: 1000 },
        )
        .toBe(true);
      await profile.click();
      // Her page stays open under one more tap, which takes a moment to count.
      await tapHer();
      // A fixed wait, because a tap that rightly changes nothing gives no sign to wait for.
      await ben.waitForTimeout(1000);
      await ben.getByRole("button", { name: new RegExp(TITLE) }).click();
      await ben.getByRole("heading", { name: TITLE }).waitFor();
      // The width stays 0 until the picture has loaded, and also if it cannot be read, so this
      // checks more than the presence of the element.
      await expect
        .poll(
          () => ben.locator(".qm-log-card .qm-photo img").evaluate((image) => (image as HTMLImageElement).naturalWidth),
          {
            timeout: SLOW_MS,
          },
        )
        .toBeGreaterThan(0);
      await backToBoat(ben);
    },
    10 * SLOW_MS,
  );
}
