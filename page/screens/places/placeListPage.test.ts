import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { said } from "../../../test/made/said.ts";
import { PlaceListPage } from "./placeListPage.ts";

const made = vi.hoisted(() => ({ page: (): unknown => null }));
vi.mock("../../elements/view.ts", () => ({
  View: class {
    readonly root = {};
    constructor(template: () => unknown) {
      made.page = template;
    }
    open() {}
    close() {}
    draw() {}
  },
}));
vi.mock("../../model/places/placeLists.ts", () => ({ readPlaceList: async () => null }));

test("a list that was deleted on another device is gone here too", async () => {
  const lists = {
    current: [{ id: "summer", name: "Summer", role: "owner", owner: null, places: [] }],
    refresh: async () => void lists.current.splice(0),
    onChange() {},
  };
  const page = new PlaceListPage({ tasks: { open() {}, onClose() {} }, lists } as never);
  page.open("summer");
  await vi.waitFor(() => expect(said(made.page())).toContain("This list is gone."));
});
