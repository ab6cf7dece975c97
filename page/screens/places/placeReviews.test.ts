/*
 * Checks how `reviewsNow` lays a user's unsent writes over the reviews that the backend told. Each
 * row puts a single write in a made outbox, in one state, and compares the bodies and notes that
 * come out, in order.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { reviewsNow } from "./placeReviews.ts";

/**
 * The id decides the case: "mine" replaces a told review, "new" matches none and comes as an extra
 * one.
 */
const put = (id: string, body: string) => ({
  ...{ id: "put", rpc: "review_put" },
  args: { p_id: id, p_place: "cove", p_rating: 3, p_body: body, p_visited: null, p_topics: [] },
});
const deletion = { id: "delete", rpc: "review_delete", args: { p_id: "mine", p_place: "cove" } };

test.each([
  ["a change that waits", put("mine", "Better"), "waiting", ["Better, not sent yet", "Good"]],
  ["a new one that waits", put("new", "First"), "waiting", ["First, not sent yet", "Good", "Windy"]],
  ["a deletion that waits", deletion, "waiting", ["Good"]],
  ["a refused deletion", deletion, "failed", ["Good", "Windy"]],
])("the card of a place shows %s", (_, write, state, shown) => {
  // Every item has the row's state, and `items` filters by `rpc` as the code under test expects.
  const outbox = {
    items: (rpc: string) => [write].filter((item) => item.rpc === rpc),
    state: () => ({ state, message: "", refusal: null, match: null }),
  };
  const told = [
    { id: "other", body: "Good" },
    { id: "mine", body: "Windy" },
  ];
  const reviews = reviewsNow(outbox as never, "cove", told as never);
  // The note is joined to the body, so a row also shows which reviews carry none.
  expect(reviews.map(({ body, note }) => (note ? `${body}, ${note.toLowerCase()}` : body))).toEqual(shown);
});
