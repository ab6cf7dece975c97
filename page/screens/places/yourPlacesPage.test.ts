/*
 * Plays an answer that reaches the server while the reply to it is lost. The faked sender marks
 * the suggestion as accepted and then throws, so the page can learn the truth only from the
 * reading that follows, and must then show that in place of the failure.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn, said } from "../../../test/made/said.ts";
import { YourPlacesPage } from "./yourPlacesPage.ts";

/**
 * Shared by two of the fakes: the sender changes it and the next reading returns it.
 */
const made = vi.hoisted(() => ({ status: "open" }));
vi.mock("../../model/places/placeCalls.ts", () => ({
  ...Object.fromEntries(["readOwnPlaces", "readClaims", "readOwnReviews"].map((name) => [name, async () => []])),
  readContributions: async (received: boolean) =>
    received ? [{ ...{ id: "s", placeId: "p", placeName: "Cove", fields: { name: "Bay" } }, status: made.status }] : [],
  // The server took it, and its answer was lost.
  sendSuggestionAnswer: async () => {
    made.status = "accepted";
    throw new Error("No connection");
  },
}));

test("an answer to a suggestion that arrived is not called unsent", async () => {
  const follow = { onChange() {} };
  const lists = { ...follow, current: [], refresh: async () => {} };
  const page = new YourPlacesPage({ places: { ...follow, visible: [] }, lists, changed() {} } as never);
  page.setAccount("ann");
  const words = () => said(page.menuPage.template({} as never));
  await vi.waitFor(() => expect(words()).toContain("Bay"));
  // There are no lists, so the accept button of the single open suggestion is the last thing to
  // press.
  const accept = pressesIn(page.menuPage.template({} as never)).at(-1);
  accept?.();
  await vi.waitFor(() => expect(words()).toContain("Accepted"));
  expect(words()).not.toContain("Not sent");
});
