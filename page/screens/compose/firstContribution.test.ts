/*
 * Checks that a failed write to the outbox leaves the question unanswered, so that it is put
 * again, and that a kept answer ends the asking.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import * as dialogs from "../../elements/dialogs.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import { askFirstContribution } from "./firstContribution.ts";

vi.mock("../../elements/dialogs.ts", () => ({ confirmDialog: vi.fn(async () => true) }));

test("an answer that the device could not keep is asked for again", async () => {
  const profile: { contributor_since?: string } = {};
  vi.spyOn(accountStore, "snapshot", "get").mockReturnValue({ profile } as typeof accountStore.snapshot);
  // Writes into the object that the mocked snapshot returns, so the third call finds
  // `contributor_since` set.
  vi.spyOn(accountStore, "setProfile").mockImplementation((changes) => void Object.assign(profile, changes));
  const add = vi.spyOn(outbox, "add").mockRejectedValueOnce(new Error("The device could not keep it."));
  add.mockResolvedValue("1");
  await expect(askFirstContribution()).rejects.toThrow("could not keep");
  expect([await askFirstContribution(), await askFirstContribution()]).toEqual([true, true]);
  // Three calls, two questions: the first failed, the second was kept, the third needed none.
  expect(dialogs.confirmDialog).toHaveBeenCalledTimes(2);
});
