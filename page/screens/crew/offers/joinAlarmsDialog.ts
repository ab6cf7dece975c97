// Asks whether this device's alarms go off, since the captain's device watches.
import { html } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { openDialog } from "../../../elements/dialogs.ts";
import { icon } from "../../../elements/icon.ts";
import "../crew.css";

/** Left without an answer, the alarms stay on. Answers how to take the question back. */
export function joinAlarmsDialog(names: readonly string[], answer: (off: boolean) => void): () => void {
  let off: boolean | null = false;
  const end = (chosen: boolean | null) => () => {
    off = chosen;
    dialog.close();
  };
  const dialog = openDialog({
    title: () => t("crew.joinAlarms.title"),
    content: () => html`
      <p class="qm-crew-eyebrow">${icon("boat")} ${t("crew.joinAlarms.eyebrow")}</p>
      <ul class="qm-rows qm-crew-alarms">${names.map((name) => html`<li class="qm-row">${name}</li>`)}</ul>
      <p>${t("crew.joinAlarms.lead")}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button" data-focus @click=${end(false)}>${t("crew.joinAlarms.keep")}</button>
        <button type="button" class="qm-button primary" @click=${end(true)}>${t("crew.joinAlarms.off")}</button>
      </div>
    `,
    closed: () => off !== null && answer(off),
  });
  return end(null);
}
