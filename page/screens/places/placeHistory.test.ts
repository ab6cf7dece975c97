/*
 * Checks that a put-back counts as done when it took effect but the call for it failed. The mocked
 * call adds version 3 and then throws, so the dialog has to read the versions again, find the new
 * one and call `changed`. The mocks and the test share `made`, which holds the versions and the
 * dialog's content.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn } from "../../../test/made/said.ts";
import { openPlaceHistory } from "./placeHistory.ts";

/**
 * Hoisted because vi.mock factories are moved to the top, before an ordinary constant would exist.
 */
const made = vi.hoisted(() => ({
  content: (): unknown => null,
  close: () => {},
  versions: [2, 1].map((rev) => ({ rev, status: "live", fields: { name: "Cove" }, revertedTo: null as number | null })),
}));
vi.mock("../../elements/dialogs.ts", () => ({
  confirmDialog: async () => true,
  openDialog: ({ content }: { content: () => unknown }) => {
    made.content = content;
    return { view: { draw() {} }, close: made.close };
  },
}));
vi.mock("../../model/places/placeCalls.ts", () => ({
  readPlaceHistory: async () => made.versions,
  // The server took it, and its answer was lost.
  putBackVersion: async (_: string, rev: number) => {
    made.versions = [{ rev: 3, status: "live", fields: { name: "Cove" }, revertedTo: rev }, ...made.versions];
    throw new Error("No connection");
  },
}));

test("a version that was put back shows, though the answer was lost", async () => {
  const changed = vi.fn();
  openPlaceHistory({ id: "p", name: "Cove" } as never, changed);
  // Two presses: putting back version 1, and closing the dialog. Version 2 is the current one and
  // offers none.
  await vi.waitFor(() => expect(pressesIn(made.content())).toHaveLength(2));
  pressesIn(made.content())[0]?.();
  await vi.waitFor(() => expect(changed).toHaveBeenCalled());
});
