/*
 * Checks that the sheet draws the lists as they stand at the moment of drawing. The faked dialog
 * hands its content function to the test, which calls it once the refresh has added a list to the
 * array that was empty before.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { said } from "../../../test/made/said.ts";
import type { PlaceList } from "../../model/places/placeLists.ts";
import { openSaveToList } from "./saveToList.ts";

/**
 * Hoisted because vitest moves the mock factory above the imports, where an ordinary constant
 * would not be set yet.
 */
const made = vi.hoisted(() => ({ content: (): unknown => null }));
vi.mock("../../elements/dialogs.ts", () => ({
  openDialog: ({ content }: { content: () => unknown }) => {
    made.content = content;
    return { view: { draw() {} }, close() {} };
  },
}));

vi.stubGlobal("document", { createElement: () => ({ setAttribute() {} }) });

test("a list that another device made can be chosen", async () => {
  const current: PlaceList[] = [];
  const summer = { id: "summer", name: "Summer", role: "owner", owner: null, places: [] } as const;
  const lists = { current, onChange: () => () => {}, refresh: async () => void current.push(summer) };
  openSaveToList(lists as never, { id: "p", name: "Cove" } as never);
  expect(said(made.content())).toContain("Summer");
});
