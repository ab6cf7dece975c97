// With which friends a list of places is shared, and sharing it with another one.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { type Dialog, openDialog } from "../../elements/dialogs.ts";
import { segments } from "../../elements/segments.ts";
import type { Friend } from "../../model/friends/friend.ts";
import type { ListMember } from "../../model/places/placeLists.ts";

/**
 * The list keeps no state of its own: members, friends and isBusy come from the caller, and every
 * change goes back through share.
 */
interface ListMembers {
  readonly members: readonly ListMember[];
  readonly friends: readonly Friend[];
  readonly isBusy: boolean;
  /** `role`: null stops it. */
  readonly share: (account: string, role: ListMember["role"] | null) => void;
}

/**
 * Draws the members with a button to stop each, and below them the way to add a friend. If there
 * are no friends a hint explains sharing; if all friends are members already, neither hint nor
 * button stands there.
 */
export function listMembers({ members, friends, isBusy, share }: ListMembers): unknown {
  // Only friends who are not members yet. With friends A, B and C and member B, the dialog offers
  // A and C.
  const others = friends.filter(({ userId }) => !members.some((member) => member.userId === userId));
  // Any role but "edit" reads as "can see". Stopping goes through the same function as sharing,
  // with null as the role.
  const row = ({ userId, name, role }: ListMember) => html`<li class="qm-row">
    <span class="qm-places-row">
      <strong>${name?.trim() || t("places.aSailor")}</strong>
      <span>${t(role === "edit" ? "placeEdits.canChange" : "placeEdits.canSee")}</span>
    </span>
    <button type="button" class="qm-button" ?disabled=${isBusy} @click=${() => share(userId, null)}>
      ${t("placeEdits.stopSharing")}
    </button>
  </li>`;
  return html`<section>
    <h3>${t("placeEdits.sharedWith")}</h3>
    ${members.length > 0 ? html`<p class="qm-hint">${t("placeEdits.sharedUntil")}</p>` : nothing}
    <ul class="qm-rows">
      ${repeat(members, ({ userId }) => userId, row)}
    </ul>
    ${friends.length === 0 ? html`<p class="qm-hint">${t("placeEdits.shareHint")}</p>` : nothing}
    ${
      others.length > 0
        ? html`<button type="button" class="qm-button" ?disabled=${isBusy} @click=${() => askFriend(others, share)}>
            ${t("placeEdits.shareWithFriend")}
          </button>`
        : nothing
    }
  </section>`;
}

/**
 * Called only with at least one friend, so the select has a first option that is chosen from the
 * start.
 */
function askFriend(friends: readonly Friend[], share: ListMembers["share"]): void {
  // Starts with the lesser right, so that changing the list is allowed only if the user picks it.
  let role: ListMember["role"] = "view";
  // The role lives in this variable, so the segments show the new choice only after a redraw. The
  // chosen friend lives in the select itself, which the redraw does not set.
  const choose = (next: ListMember["role"]) => {
    role = next;
    dialog.view.draw();
  };
  const submit = (event: SubmitEvent) => {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault();
    if (!(event.target instanceof HTMLFormElement)) return;
    // Read while the form still stands, and by the name of the select. By its type the value may
    // also be null or a file, so it is checked before sharing.
    const friend = new FormData(event.target).get("friend");
    dialog.close();
    if (typeof friend === "string") share(friend, role);
  };
  // The literal types keep each value a role; as plain strings they would not fit choose().
  const roles = [
    { value: "view", words: t("placeEdits.seeIt") },
    { value: "edit", words: t("placeEdits.changeIt") },
  ] as const;
  const dialog: Dialog = openDialog({
    title: () => t("placeEdits.shareWithFriend"),
    // The button without a type submits the form, and so does Enter. Cancel is typed as a plain
    // button, so it only closes.
    content: () => html`<form class="qm-list-share" @submit=${submit}>
      <label class="qm-field">
        ${t("placeEdits.shareWith")}
        <select class="qm-input" name="friend" data-focus>
          ${friends.map(({ userId, name }) => html`<option value=${userId}>${name}</option>`)}
        </select>
      </label>
      <div class="qm-field">${t("placeEdits.theyCan")} ${segments(t("placeEdits.theyCan"), roles, role, choose)}</div>
      <p class="qm-hint">${t("placeEdits.sharedUntil")}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("chrome.cancel")}</button>
        <button class="qm-button primary">${t("placeEdits.share")}</button>
      </div>
    </form>`,
  });
}
