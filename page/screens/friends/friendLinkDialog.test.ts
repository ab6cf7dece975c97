/*
 * Runs `openFriendLink` against dialogs that are replaced: the question is answered with yes, and
 * the waiting dialog can close itself at once as if the user had left. The first test goes through
 * pairs of answers, for the check and for the accepting, and looks at whether the link counts as
 * settled. The second opens the body of the question and reads the note about the boat.
 * `isImpatient` and `asked` are shared by the tests, so each sets or clears what it relies on.
 */
import "../../../test/made/pageGlobals.ts";
import type { TemplateResult } from "lit-html";
import { expect, test, vi } from "vitest";
import { said } from "../../../test/made/said.ts";
import type { Question } from "../../elements/dialogs.ts";
import type { FriendLinkStatus } from "../../model/friends/friendLinks.ts";
import { openFriendLink } from "./friendLinkDialog.ts";

/** Who closes what says that the link is being looked at. */
let isImpatient = false;
/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be made in `vi.hoisted`.
 */
const asked = vi.hoisted(() => vi.fn(async (_: Question) => true));
vi.mock("../../elements/dialogs.ts", () => ({
  confirmDialog: asked,
  openDialog: ({ closed }: { closed: () => void }) => {
    // Closes before any answer can arrive, so the code under test is sure to see that the user
    // left.
    if (isImpatient) closed();
    return { close() {} };
  },
}));

/**
 * "valid" then "network" is unsettled since the accepting failed; "expired" is settled by the
 * check, and its "accepted" is never asked for.
 */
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
  const host = { friends, boat: () => null, followBoat: () => () => {}, openSharing() {} };
  isImpatient = false;
  expect(await openFriendLink("t", host)).toBe(isSettled);
  isImpatient = true;
  // A valid link is passed as checked already, so that the user leaves during the accepting. For
  // the others the leaving falls in the check itself.
  expect(await openFriendLink("t", host, checked === "valid" ? { status: "valid", name: "Ben" } : undefined)).toBe(
    isSettled,
  );
});

test("who shows the boat to her crew alone reads before the yes that the new friend will not see her", async () => {
  // The first test called `asked` too; without clearing, `calls[0]` would be one of its questions.
  asked.mockClear();
  // `links` may be empty because the check is passed in and none is asked for.
  const friends = { links: {}, acceptLink: async () => ({ status: "accepted", name: "Ben" }) } as never;
  const boat = () => ({ name: "Gannet", isCrewOnly: true });
  const host = { friends, boat, followBoat: () => () => {}, openSharing() {} };
  await openFriendLink("t", host, { status: "valid", name: "Ben" });
  const body = asked.mock.calls[0]?.[0].body?.() as TemplateResult;
  // Relies on the followed note being the last value in the body: its second argument is the
  // function that draws it.
  const { values } = body.values.at(-1) as { readonly values: readonly [unknown, () => unknown] };
  expect(said(values[1]())).toContain("Gannet is shown only to its crew now, so Ben will not see it.");
});
