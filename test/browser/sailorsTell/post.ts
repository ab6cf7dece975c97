// A post on its way from one sailor to another: written at a tapped spot, found in the list and on the chart, answered.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { drawnPhoto } from "../../../standin/backend/samples/drawnPhoto.ts";
import { SLOW_MS } from "../builtPage.ts";
import { backToBoat, postHere, press, type Sailors, type Spot, tapUntil } from "../sailors.ts";

/**
 * Sends a warning with a photo from Ann to Ben and his answers back to her. Ben opens it first by
 * its pin and then from the list, likes it and comments; Ann then finds the like and the comment
 * on her own page. The title is also used as a pattern for finding rows, so it must hold no signs
 * that mean something in a regular expression.
 */
const TITLE = "Adrift: a black dinghy";
const COMMENT = "She is tied up at our stern.";

/** Where the chart draws the pins of posts, in the middle of each. */
const pinPlaces = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
    // Asking for a layer that the style does not have yet would be an error. An empty list instead
    // makes `tapUntil` skip the tap and ask again.
    const pins = map.getLayer("posts") ? map.queryRenderedFeatures({ layers: ["posts"] }) : [];
    return pins.map(({ geometry }): Spot => {
      const [lon = 0, lat = 0] = geometry.type === "Point" ? geometry.coordinates : [];
      const { x, y } = map.project([lon, lat]);
      // The pin stands above its place, so the tap goes 20 pixels higher: a post projected to
      // (300, 200) is tapped at (300, 180).
      return [x, y - 20];
    });
  });

export function testPost(sailors: Sailors): void {
  test(
    "a warning with a photo reaches another sailor's list and chart, and its author reads what came back",
    async () => {
      const { ann } = sailors;
      await postHere(ann);
      await ann.getByRole("radio", { name: "Warning" }).click();
      await ann.getByRole("textbox", { name: "Title" }).fill(TITLE);
      const chooser = ann.waitForEvent("filechooser");
      await press(ann, /^Add photo/);
      const buffer = Buffer.from(drawnPhoto(1).f);
      await (await chooser).setFiles({ name: "dinghy.jpg", mimeType: "image/jpeg", buffer });
      await ann.getByRole("button", { name: "Photo 1" }).waitFor();
      // Without `exact` the name would match any button that merely contains it, such as "Post
      // here".
      await ann.getByRole("button", { name: "Post", exact: true }).click();
      // The first thing that she publishes.
      await ann.getByRole("dialog").getByRole("button", { name: "OK" }).click();
      // The photo goes first, and the post follows it.
      await ann.getByRole("button", { name: "Remove post" }).waitFor();

      const ben = await sailors.ben();
      const heading = ben.getByRole("heading", { name: TITLE });
      // The pins are looked up again for each tap, as the chart may have moved since the last one.
      await tapUntil(
        ben,
        () => pinPlaces(ben),
        () => heading.isVisible(),
      );
      await press(ben, "Close");
      await press(ben, "Social");
      await press(ben, new RegExp(TITLE));
      await heading.waitFor();
      const photo = ben.locator(".qm-post-card .qm-photo img");
      await expect
        .poll(() => photo.evaluate((image) => (image as HTMLImageElement).naturalWidth), { timeout: SLOW_MS })
        .toBeGreaterThan(0);
      await press(ben, "Like");
      await ben.getByRole("button", { name: "Unlike ♥ 1" }).waitFor();
      await press(ben, /^Comments/);
      await ben.getByPlaceholder("Add a comment").fill(COMMENT);
      await press(ben, "Send");
      await ben.getByText(COMMENT).waitFor();
      await backToBoat(ben);

      await press(ann, "Close");
      await press(ann, "Social");
      await press(ann, new RegExp(`${TITLE}.*Warning`));
      // Ben's own button said "Unlike" with the same count. Here the 1 has arrived, but the like
      // is not Ann's, so she is still offered "Like".
      await ann.getByRole("button", { name: "Like ♥ 1" }).waitFor();
      await press(ann, "Comments (1)");
      await ann.getByText(COMMENT).waitFor();
      await backToBoat(ann);
    },
    12 * SLOW_MS,
  );
}
