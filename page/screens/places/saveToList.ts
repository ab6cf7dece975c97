// The sheet that saves a place to one of the user's lists, or to a new one.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import type { PlaceList, PlaceLists } from "../../model/places/placeLists.ts";

export function openSaveToList(lists: PlaceLists, { id, name }: ShownPlace): void {
  // Made once and outside content, so that a redraw puts the same element back and what was typed
  // stays in it.
  const field = document.createElement("input");
  field.className = "qm-input";
  field.maxLength = PLACE_LIMITS.listNameLength;
  const status = new StatusLine(() => dialog.view.draw());
  let savedTo: string | null = null;

  // Both ways of saving go through here. The busy check stops a second press that comes before the
  // buttons are drawn as disabled. savedTo is set only after the add went through, so a failure
  // leaves the form standing with its reason, and the last step unlocks and redraws it either way.
  const save = async (list: string, add: () => Promise<void>) => {
    if (status.busy) return;
    status.busy = true;
    status.clear();
    try {
      await add();
      savedTo = list;
    } catch (error) {
      status.fail(t("placeEdits.notSaved", { why: error instanceof Error ? error.message : "" }));
    } finally {
      status.busy = false;
      dialog.view.draw();
    }
  };
  const make = () => {
    const list = field.value.trim();
    if (list === "") return status.fail(t("placeEdits.nameTheList"));
    // The list has to be made first, since addPlace needs its id. If create fails, nothing is
    // added and save shows why.
    return save(list, async () => lists.addPlace(await lists.create(list), id));
  };
  const choice = (list: PlaceList) => {
    // A list that has the place already keeps its row but can't be pressed, so the place is not
    // added to it twice.
    const isIn = list.places.includes(id);
    return html`<li>
      <button
        type="button"
        class="qm-row"
        ?disabled=${isIn || status.busy}
        @click=${() => save(list.name, () => lists.addPlace(list.id, id))}
      >
        ${list.name}${isIn ? ` · ${t("placeEdits.inIt")}` : ""}
      </button>
    </li>`;
  };
  const close = () => dialog.close();
  const content = () => {
    // One opening of the sheet saves once: after that the form gives way to the confirmation, and
    // nothing sets savedTo back.
    if (savedTo !== null) {
      return html`<p role="status">${t("placeEdits.savedTo", { list: savedTo })}</p>
        <div class="qm-actions">
          <button type="button" class="qm-button primary" @click=${close}>${t("placeEdits.done")}</button>
        </div>`;
    }
    field.placeholder = t("placeEdits.newList");
    field.setAttribute("aria-label", t("placeEdits.newList"));
    const own = lists.current.filter(({ role }) => role !== "view");
    return html`
      ${own.length > 0 ? html`<ul class="qm-rows qm-dialog-list">${own.map(choice)}</ul>` : nothing}
      <div class="qm-places-new-list">
        ${field}
        <button type="button" class="qm-button" ?disabled=${status.busy} @click=${make}>
          ${t("placeEdits.makeList")}
        </button>
      </div>
      ${status.line()}
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${close}>${t("placeEdits.cancel")}</button>
      </div>
    `;
  };
  // Subscribed before the dialog is made because the dialog takes the release as its closed
  // callback. The listener must not be called before the next statement is done, as dialog has no
  // value until then.
  const release = lists.onChange(() => dialog.view.draw());
  const dialog = openDialog({ title: () => t("placeEdits.saveNameToList", { name }), content, closed: release });
  // Another device may have made one since.
  void lists.refresh();
}
