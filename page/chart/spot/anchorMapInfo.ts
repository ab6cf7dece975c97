// What the map of anchorages tells and what it does not, for whoever wants to read it.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { openDialog } from "../../elements/dialogs.ts";

/**
 * The title and content are functions, so t looks up the words whenever the dialog calls them. The
 * close button names dialog, which has a value only after openDialog returns: the handler may read
 * it because it runs on a click, but content must not use it while it is being built.
 */
export function openAnchorMapInfo(): void {
  const dialog = openDialog({
    title: () => t("readout.infoTitle"),
    content: () => html`
      <h3>${t("readout.infoTellsHead")}</h3>
      <ul>
        <li>${t("readout.infoTells1")}</li>
        <li>${t("readout.infoTells2")}</li>
        <li>${t("readout.infoTells3")}</li>
        <li>${t("readout.infoTells4")}</li>
        <li>${t("readout.infoTells5")}</li>
      </ul>
      <h3>${t("readout.infoNotHead")}</h3>
      <ul>
        <li>${t("readout.infoNot1")}</li>
        <li>${t("readout.infoNot2")}</li>
        <li>${t("readout.infoNot3")}</li>
        <li>${t("readout.infoNot4")}</li>
        <li>${t("readout.infoNot5")}</li>
      </ul>
      <p>${t("readout.infoFoot")}</p>
      <button type="button" class="qm-button primary" @click=${() => dialog.close()}>${t("readout.close")}</button>
    `,
  });
}
