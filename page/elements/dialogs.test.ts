/*
 * Opens a plain dialog and a question without a browser, then closes both through `closeDialogs`;
 * the mocks do only what opening and closing touch.
 */
import { expect, test, vi } from "vitest";
import { closeDialogs, confirmDialog, openDialog } from "./dialogs.ts";

vi.mock("./view.ts", () => ({
  View: class {
    root = { setAttribute() {}, addEventListener() {}, querySelector: () => null, focus() {}, remove() {} };
    drawNow() {}
    close() {}
  },
}));
vi.mock("../run/backStack.ts", () => ({ pushBack: () => () => {} }));
// `close` tests the earlier focus with `instanceof HTMLElement`, which would throw if the name did
// not exist.
vi.stubGlobal("HTMLElement", class {});
vi.stubGlobal("document", { body: { addEventListener() {}, removeEventListener() {}, append() {} } });

test("all that is open closes at once, and a question stays unanswered", async () => {
  const closed = vi.fn();
  openDialog({ title: "A photo", content: () => "", closed });
  const answer = confirmDialog({ title: "Block Mara?", yes: "Block" });
  closeDialogs();
  // Finds nothing open, so `closed` must not run again.
  closeDialogs();
  expect(await answer).toBeNull();
  expect(closed).toHaveBeenCalledTimes(1);
});
