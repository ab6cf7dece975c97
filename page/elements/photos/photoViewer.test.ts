/*
 * Checks when an open photo viewer draws again, closes and lets go of its listeners. The dialog,
 * the photo store and the account module are mocks that keep the callbacks handed to them, and the
 * tests call these to play an event; `blocksChanged` is the real one.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { openPhotoViewer } from "./photoViewer.ts";

/**
 * Hoisted, because the mock factories run before the rest of this module, and the viewer's module
 * registers its account listener as it loads.
 */
const account = vi.hoisted(() => ({ changed: () => {} }));
const photos = vi.hoisted(() => ({ changed: () => {}, release: vi.fn() }));
const draw = vi.hoisted(() => vi.fn());
vi.mock("../../model/photos/photoStore.ts", () => ({
  photoStore: {
    onChange: (hear: () => void) => {
      photos.changed = hear;
      return photos.release;
    },
  },
}));
vi.mock("../../model/account/otherAccount.ts", () => ({
  onAccountLeft() {},
  onOtherAccount: (hear: () => void) => {
    account.changed = hear;
  },
}));
vi.mock("../dialogs.ts", () => ({
  openDialog: ({ closed }: { closed: () => void }) => ({
    close: closed,
    view: { draw, root: { addEventListener() {} } },
  }),
}));

test("an open photo goes with the account that could see it", () => {
  const closed = vi.fn();
  openPhotoViewer({ title: "", photos: () => ["a"], closed });
  account.changed();
  account.changed();
  // The mocked `close` is `closed` itself, so a second run would be counted had the viewer not
  // left the set of open ones.
  expect(closed).toHaveBeenCalledTimes(1);
});

test("an open photo leaves the screen when it is deleted, or somebody blocks the other", () => {
  const viewer = openPhotoViewer({ title: "", photos: () => ["a"] });
  photos.changed();
  expect(draw).toHaveBeenCalledOnce();
  blocksChanged.tell();
  // `draw` is shared by both tests: a viewer of the first one still listening to `blocksChanged`
  // would make this three.
  expect(draw).toHaveBeenCalledTimes(2);
  viewer.close();
  expect(photos.release).toHaveBeenCalled();
});
