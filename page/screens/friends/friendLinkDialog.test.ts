import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { FriendLinkStatus } from "../../model/friends/friendLinks.ts";
import { openFriendLink } from "./friendLinkDialog.ts";

/** Who closes what says that the link is being looked at. */
let isImpatient = false;
vi.mock("../../elements/dialogs.ts", () => ({
  confirmDialog: async () => true,
  openDialog: ({ closed }: { closed: () => void }) => {
    if (isImpatient) closed();
    return { close() {} };
  },
}));

const IS_SETTLED: readonly (readonly [check: FriendLinkStatus, accept: FriendLinkStatus, boolean])[] = [
  ["valid", "accepted", true],
  ["valid", "network", false],
  ["network", "accepted", false],
  ["expired", "accepted", true],
];

test.each(IS_SETTLED)("a link is kept for later while nobody knows what becomes of it: %s, %s", async (...link) => {
  const [checked, accepted, isSettled] = link;
  const answer = async (status: FriendLinkStatus) => ({ status, name: "Ben" });
  const links = { check: () => answer(checked) };
  const friends = { links, acceptLink: () => answer(accepted) } as unknown as Parameters<
    typeof openFriendLink
  >[1]["friends"];
  const host = { friends, boat: () => null, openSharing() {} };
  isImpatient = false;
  expect(await openFriendLink("t", host)).toBe(isSettled);
  isImpatient = true;
  expect(await openFriendLink("t", host, checked === "valid" ? { status: "valid", name: "Ben" } : undefined)).toBe(
    isSettled,
  );
});
