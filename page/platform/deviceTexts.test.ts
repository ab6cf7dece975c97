/*
 * Checks that a text the storage refuses is still read back for an account, and that clearing
 * leaves nothing pending.
 */
import "../../test/made/pageGlobals.ts";
import { afterEach, expect, test, vi } from "vitest";
import { deviceTexts } from "./deviceTexts.ts";
import { localStash } from "./localStash.ts";

afterEach(() => void vi.restoreAllMocks());

test("a link that waits for the sign-in is not lost where the device has no room", () => {
  // The refused write leaves this one in storage, so the newer text has to win when read.
  localStorage.setItem("link", "an older one");
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("QuotaExceededError");
  });
  const link = localStash("link", 1000, deviceTexts);
  link.stash("#friend=1", null);
  expect(link.pending("ann")).toBe("#friend=1");
  link.clear();
  expect(link.pending()).toBeNull();
});
