/*
 * Checks that paging goes on from the last review read, even when that one was reported and taken
 * off the list. The view, the backend call, the report dialog and the photos are replaced by made
 * ones. The test then presses the buttons found in the drawn page and looks at which id each read
 * began after.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { pressesIn } from "../../../test/made/said.ts";
import { ReviewsPage } from "./reviewsPage.ts";

/**
 * Hoisted, because `vi.mock` calls are moved above the imports and their factories use it.
 */
const made = vi.hoisted(() => ({ page: (): unknown => null, after: [] as (string | null)[] }));
vi.mock("../../elements/view.ts", async () => (await import("../../../test/made/shownView.ts")).viewInto(made));
// Answers that the report was sent, which makes the page drop the review.
vi.mock("../social/reportContent.ts", () => ({ reportContent: async () => true }));
vi.mock("./placePhotos.ts", () => ({ placePhotos: () => null }));
vi.mock("../../model/places/placeCalls.ts", () => ({
  readReviews: async (_place: string, after: string | null) => {
    made.after.push(after);
    // The ids count on from `after`: the first page has "0" to "19", the one after "19" has "190"
    // and so on.
    return Array.from({ length: 20 }, (_, i) => ({
      id: `${after ?? ""}${i}`,
      topics: [],
      photos: [],
      rating: 3,
      authorId: null,
    }));
  },
}));

test("the next page begins after the last review read, though that one was reported and went", async () => {
  const tasks = { open() {}, onClose() {} } as never;
  const page = new ReviewsPage({ tasks, account: () => "ann", openPerson() {} });
  page.open({ id: "cove" } as ShownPlace, { avg: null, n: 0 }, () => {});
  // A report button for each of the 20 reviews, and the one for more.
  await vi.waitFor(() => expect(pressesIn(made.page())).toHaveLength(21));
  // The report button of the last review, whose id is "19".
  pressesIn(made.page())[19]?.();
  // One review less: 19 report buttons and the one for more.
  await vi.waitFor(() => expect(pressesIn(made.page())).toHaveLength(20));
  pressesIn(made.page()).at(-1)?.();
  // Null for the first page, then "19", though the last review still shown is "18".
  await vi.waitFor(() => expect(made.after).toEqual([null, "19"]));
});
