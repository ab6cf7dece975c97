// Chooses who is in a photo, among friends, crew and flotillas.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { searchWords } from "../../../src/search/searchWords.ts";
import type { TagChoices, TagWhy } from "../../../src/social/tagChoices.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { boatFace } from "../../elements/photos/boatFace.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { photoTags, type TagTarget } from "../../model/social/photoTags.ts";
import "./photoTags.css";

/**
 * Crew is not among them, as its words need the name of the boat. The literal types let whyWords
 * look up the remaining kinds without a fallback.
 */
const WHY = {
  you: "boatPage.tags.whyYou",
  friend: "boatPage.tags.whyFriend",
  flotilla: "boatPage.tags.whyFlotilla",
} as const;

const whyWords = (why: TagWhy): string =>
  why.kind === "crew" ? t("boatPage.tags.whyCrew", { boat: why.boat }) : t(WHY[why.kind]);

/** Each word of the query begins one of the name. */
function matches(name: string, query: string): boolean {
  // "An Sm" finds "Anna Smith", and so does "Sm An", as order does not count; "na" does not. A
  // query without words finds everybody, so the full list stands before anything is typed.
  const words = searchWords(name);
  return searchWords(query).every((typed) => words.some((word) => word.startsWith(typed)));
}

/** Answers whether a tag was added. */
export function pickTagTarget({ people, boats }: TagChoices, photo: string): Promise<boolean> {
  let query = "";
  // What the promise answers when the dialog closes. It stays false if the user cancels.
  let isAdded = false;
  // The dialog does not exist yet at this point. The function reads it only when the status
  // changes, and that takes a pick.
  const status = new StatusLine(() => dialog.view.draw());
  // Only a success closes the dialog. After a failure it stays open with the message, and another
  // choice can be made.
  const pick = async (target: TagTarget, name: string) => {
    // Must be set before close(), since the closing hands this value to the caller.
    isAdded = await runAction(status, { failed: t("account.failed") }, () => photoTags.add(photo, target, name));
    if (isAdded) dialog.close();
  };
  // The query is set before the redraw because list() reads it then.
  const typed = ({ target }: Event) => {
    if (target instanceof HTMLInputElement) query = target.value;
    dialog.view.draw();
  };
  // Filters anew at every draw. One line stands for no match at all; if only one of the two groups
  // is empty, just that group is left out with its heading.
  const list = () => {
    const foundPeople = people.filter(({ name }) => matches(name, query));
    const foundBoats = boats.filter(({ name }) => matches(name, query));
    if (foundPeople.length + foundBoats.length === 0) return html`<p class="qm-line">${t("boatPage.tags.noMatch")}</p>`;
    // Rows of either kind need an id, by which repeat keeps each element with its person or boat
    // while the list shrinks and grows.
    const group = <Row extends { readonly id: string }>(
      title: string,
      rows: readonly Row[],
      row: (one: Row) => unknown,
    ) =>
      rows.length === 0
        ? nothing
        : html`<h3>${title}</h3>
            <ul class="qm-rows">
              ${repeat(
                rows,
                ({ id }) => id,
                (one) => html`<li>${row(one)}</li>`,
              )}
            </ul>`;
    // The two groups differ in the target they tag, person or boat. People also get a line that
    // tells why they are offered, and boats a picture of their own kind.
    return html`${group(t("boatPage.tags.people"), foundPeople, ({ id, name, photo: face, why }) =>
      personRow({ name, photo: face, sub: whyWords(why), open: () => void pick({ person: id }, name) }),
    )}
    ${group(t("boatPage.tags.boats"), foundBoats, ({ id, name, photo: face }) =>
      personRow({ name, photo: face, picture: boatFace(face), open: () => void pick({ boat: id }, name) }),
    )}`;
  };
  // With nobody to choose there is no search field, only a sentence. The field's text is not set
  // from the query, so a redraw leaves what was typed as it is.
  const content = () => html`
    ${
      people.length + boats.length === 0
        ? html`<p>${t("boatPage.tags.none")}</p>`
        : html`<input
              class="qm-input"
              type="search"
              data-focus
              autocomplete="off"
              autocapitalize="off"
              spellcheck="false"
              placeholder=${t("boatPage.tags.search")}
              aria-label=${t("boatPage.tags.search")}
              @input=${typed}
            />
            <div class="qm-tag-choices">${list()}</div>`
    }
    ${status.line()}
    <div class="qm-actions">
      <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("chrome.cancel")}</button>
    </div>
  `;
  // Declared ahead because the functions above refer to it; it is given its value as soon as the
  // promise is made.
  let dialog: ReturnType<typeof openDialog>;
  // Settled by the closing and not by the pick, so a caller that waits goes on only when the
  // dialog is gone, however it was closed.
  return new Promise((resolve) => {
    dialog = openDialog({
      title: () => t("boatPage.tags.title"),
      content,
      closed: () => resolve(isAdded),
      className: "qm-tag-picker",
    });
  });
}
