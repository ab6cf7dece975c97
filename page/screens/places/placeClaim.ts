// The sheet in which a sailor says that a place is her business.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { claimPlace } from "../../model/places/placeCalls.ts";

/**
 * The two fields are created once and put into the template as elements, so drawing again keeps
 * what was typed.
 */
export function openPlaceClaim({ id, name }: ShownPlace): void {
  const how = document.createElement("input");
  const note = document.createElement("textarea");
  for (const field of [how, note]) field.className = "qm-input";
  how.maxLength = PLACE_LIMITS.claimLength;
  note.maxLength = PLACE_LIMITS.whyLength;
  note.rows = 2;
  // Switches the dialog from the form to the thanks. Nothing sets it back, so a claim is sent once
  // per dialog.
  let isSent = false;
  // `dialog` is declared further down. The callback fires from send() at the earliest, when the
  // const has its value.
  const status = new StatusLine(() => dialog.view.draw());
  const send = async () => {
    // How to check the claim is required, and blanks don't count. The note may stay empty but must
    // keep the text rule.
    if (how.value.trim() === "") return status.fail(t("placeEdits.sayHow"));
    if (breaksTextRule(note.value)) return status.fail(t("places.textRule"));
    // Set before the request, so the button is off for as long as it runs.
    status.busy = true;
    status.clear();
    try {
      await claimPlace(id, how.value.trim(), note.value.trim());
      // Set before the draw in `finally`, which then shows the thanks. After an error it stays
      // false, and the fields are still there for another try.
      isSent = true;
      status.clear();
    } catch (error) {
      status.fail(t("places.notSentWhy", { why: error instanceof Error ? error.message : "" }));
    } finally {
      status.busy = false;
      dialog.view.draw();
    }
  };
  const close = () => dialog.close();
  const dialog = openDialog({
    title: () => t("placeEdits.claimTitle"),
    className: "qm-question",
    // Evaluated at each draw, so `isSent` and the status are read as they are then.
    content: () =>
      isSent
        ? html`<p role="status">${t("placeEdits.claimSent")}</p>
            <div class="qm-actions">
              <button type="button" class="qm-button primary" @click=${close}>${t("placeEdits.done")}</button>
            </div>`
        : html`<h3>${t("placeEdits.isYourBusiness", { name })}</h3>
            <p>${t("placeEdits.claimLead")}</p>
            <label class="qm-field">${t("placeEdits.howCheck")}${how}</label>
            <label class="qm-field">${t("placeEdits.anythingToAdd")}${note}</label>
            ${status.line()}
            <div class="qm-actions">
              <button type="button" class="qm-button" @click=${close}>${t("placeEdits.cancel")}</button>
              <button type="button" class="qm-button primary" ?disabled=${status.busy} @click=${send}>
                ${t("placeEdits.send")}
              </button>
            </div>`,
  });
}
