/*
 * Follows a link that asks to follow "tom" while follows.set answers with a failure, and expects
 * the toaster to get that failure's own message.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { PageParts } from "../pageParts.ts";
import { joinPersonLinks } from "./joinPeople.ts";

test("whoever asked by a link to follow a sailor hears that it failed", async () => {
  const set = vi.fn(async () => ({ ok: false, message: "No connection." }));
  const toaster = { show: vi.fn() };
  const follows = { following: () => false, set };
  const parts = { openPerson: vi.fn(), linkOpeners: {}, follows, toaster } as unknown as PageParts;
  joinPersonLinks(parts);
  parts.linkOpeners.person?.("tom", { kind: "person", code: "tom", follow: true });
  // The toast is shown only once the promise of set has resolved, hence the wait.
  await vi.waitFor(() => expect(toaster.show).toHaveBeenCalledWith("No connection.", expect.anything()));
});
