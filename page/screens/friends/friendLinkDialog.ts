// What a friend link opens: it is checked, the user is asked, and told how it ended.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { boatWords } from "../../../src/social/sharingWords.ts";
import { confirmDialog, openDialog } from "../../elements/dialogs.ts";
import { richText } from "../../elements/richText.ts";
import { type Follow, followed } from "../../elements/view.ts";
import type { FriendLinkCheck, FriendLinkStatus } from "../../model/friends/friendLinks.ts";
import type { FriendsService } from "../../model/friends/friendsService.ts";

/**
 * The callers' side of the matter: the service for checking and accepting, and what is known of
 * the user's own boat, which decides the notes.
 */
export interface FriendLinkHost {
  readonly friends: Pick<FriendsService, "acceptLink" | "links">;
  /** Friends see the boat that this device is aboard, unless her crew alone does. Null: it is aboard none. */
  readonly boat: () => { readonly name: string; readonly isCrewOnly: boolean } | null;
  /** Hears when it is known, or changes, who sees her. */
  readonly followBoat: Follow;
  /**
   * Run from the extra button of the last dialog, which is there just when the boat is shown to
   * her crew alone.
   */
  readonly openSharing: () => void;
}

/**
 * Answers false when nobody knows yet what becomes of the link: the same one is to be tried again. `known`: it was
 * checked already.
 */
export async function openFriendLink(token: string, host: FriendLinkHost, known?: FriendLinkCheck): Promise<boolean> {
  const { friends } = host;
  // A check made earlier spares the waiting dialog and goes straight to the question or the end.
  const { check, isLeft } = known
    ? { check: known, isLeft: false }
    : await whileWaiting(() => friends.links.check(token));
  // The user closed the dialog, so nothing more is asked or told. "network" gives false and the
  // link is kept; "expired" gives true.
  if (isLeft) return !mayDoLater(check);
  // Only a valid link is worth a question; every other status is told at once.
  if (check.status !== "valid") return tellEnd(check, host);
  const { name } = check;
  const isSure = await confirmDialog({
    title: t("social.prompt.requestTitle"),
    // A function, with the note inside `followed`, so that the note can change while the question
    // is open, for instance when it becomes known that her crew alone sees the boat.
    body: () => html`
      <p>${name ? richText("social.prompt.become", { name }) : richText("social.prompt.becomeSender", {})}</p>
      <p class="qm-hint">${t("social.prompt.becomeNote")}</p>
      ${followed(host.followBoat, () => noteOf(crewOnlyWords(host.boat(), name)))}
    `,
    yes: t("social.prompt.accept"),
    no: t("social.prompt.decline"),
  });
  // A no settles the link too, so it is not brought up again.
  if (!isSure) return true;
  const end = await whileWaiting(() => friends.acceptLink(token));
  // The accepting may answer without a name; the one from the check then stands in. After leaving,
  // the end is not told, but its status still decides whether the link is kept.
  return end.isLeft ? !mayDoLater(end.check) : tellEnd({ ...end.check, name: end.check.name ?? name }, host);
}

/** `isLeft`: the user did not wait for it. */
async function whileWaiting(
  ask: () => Promise<FriendLinkCheck>,
): Promise<{ readonly check: FriendLinkCheck; readonly isLeft: boolean }> {
  // Set by the dialog's `closed`, which can run at any time until the answer is there.
  let isLeft = false;
  const dialog = openDialog({
    title: () => t("social.prompt.requestTitle"),
    content: () => html`<p class="qm-spinner" role="status">${t("social.prompt.checking")}</p>`,
    closed: () => {
      isLeft = true;
    },
  });
  // Awaited even when the user has left: closing the dialog does not call the request back, and
  // its status is still needed.
  const check = await ask();
  if (isLeft) return { check, isLeft };
  dialog.close();
  // A plain false and not the variable, which `closed` may have set during the `close` just above.
  return { check, isLeft: false };
}

/**
 * Shows how it ended and, once that dialog is done, answers whether the link is settled.
 */
async function tellEnd(check: FriendLinkCheck, { boat, openSharing }: FriendLinkHost): Promise<boolean> {
  const { title, line } = linkEnd(check);
  // Three cases: undefined when the link was not accepted now, which gives no note; null when this
  // device is aboard no boat, which has its own words; else the boat, with a note if her crew
  // alone sees her.
  const own = check.status === "accepted" ? boat() : undefined;
  const note = own === null ? t("social.prompt.notAboard") : crewOnlyWords(own, check.name);
  // With `no` as null there is nothing to decline. Spreading undefined or false adds nothing, so
  // `also` is there just for a boat shown to her crew alone.
  await confirmDialog({
    title,
    body: () => html`
      <p>${line}</p>
      ${noteOf(note)}
    `,
    ...{ yes: t("social.done"), no: null },
    ...(own?.isCrewOnly && { also: { label: t("social.prompt.openSharing"), run: openSharing } }),
  });
  return !mayDoLater(check);
}

/**
 * Empty words leave out the whole paragraph, so no blank line is drawn.
 */
const noteOf = (words: string): unknown => (words === "" ? nothing : html`<p class="qm-hint">${words}</p>`);

/** Why a friend does not see the user's boat; nothing when they do. */
function crewOnlyWords(boat: ReturnType<FriendLinkHost["boat"]> | undefined, name: string | null): string {
  // Covers null and undefined as well, so callers need not test for a boat first.
  if (!boat?.isCrewOnly) return "";
  const { first } = boatWords(boat.name);
  return name
    ? t("social.prompt.crewOnly", { boat: first, name })
    : t("social.prompt.crewOnlyUnnamed", { boat: first });
}

/**
 * With these the question is still open, and a later try may end otherwise. All other statuses
 * count as settled; one added to the type is settled too unless it is listed here.
 */
const LATER: ReadonlySet<FriendLinkStatus> = new Set(["network", "auth", "error"]);

/** Whether the link is good is not known yet. */
export const mayDoLater = ({ status }: FriendLinkCheck): boolean => LATER.has(status);

/**
 * Chooses the words for the dialog at the end. A name is used where it is known, with a second
 * wording for when it is null or empty. `line` is unknown because it can be rich text as well as a
 * string.
 */
export function linkEnd({ status, name }: FriendLinkCheck): { readonly title: string; readonly line: unknown } {
  const title = t("social.link.title");
  switch (status) {
    case "accepted":
      return {
        title: t("social.prompt.friendsTitle"),
        line: name ? richText("social.prompt.nowFriends", { name }) : richText("social.prompt.nowFriendsUnnamed", {}),
      };
    case "friends":
      return {
        title: t("social.prompt.friendsTitle"),
        line: name ? t("social.prompt.alreadyFriends", { name }) : t("social.prompt.alreadyFriendsUnnamed"),
      };
    case "own":
      return { title: t("social.prompt.ownTitle"), line: t("social.prompt.own") };
    case "expired":
      return {
        title: t("social.prompt.expiredTitle"),
        line: name ? t("social.prompt.expired", { name }) : t("social.prompt.expiredUnnamed"),
      };
    case "used":
      return { title: t("social.prompt.usedTitle"), line: t("social.prompt.used") };
    case "revoked":
      return { title: t("social.prompt.revokedTitle"), line: t("social.prompt.revoked") };
    case "unavailable":
      return { title, line: t("social.prompt.unavailable") };
    case "invalid":
      return { title, line: t("social.prompt.invalid") };
    case "network":
      return { title, line: t("social.prompt.offline") };
    case "auth":
      return { title, line: t("social.prompt.auth") };
    // Takes "error" and whatever has no case above, so there is always something to show.
    default:
      return { title, line: t("social.prompt.error") };
  }
}
