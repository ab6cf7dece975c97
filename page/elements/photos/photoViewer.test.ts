import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { openPhotoViewer } from "./photoViewer.ts";

const account = vi.hoisted(() => ({ changed: () => {} }));
vi.mock("../../model/account/otherAccount.ts", () => ({
  onAccountLeft() {},
  onOtherAccount: (hear: () => void) => {
    account.changed = hear;
  },
}));
vi.mock("../dialogs.ts", () => ({
  openDialog: ({ closed }: { closed: () => void }) => ({ close: closed, view: { root: { addEventListener() {} } } }),
}));

test("an open photo goes with the account that could see it", () => {
  const closed = vi.fn();
  openPhotoViewer({ title: "", photos: () => ["a"], closed });
  account.changed();
  account.changed();
  expect(closed).toHaveBeenCalledTimes(1);
});
