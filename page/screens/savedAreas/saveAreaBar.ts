// The bar under the chart while the user chooses an area to keep.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import "../routes/routes.css";
import "./savedAreas.css";

/**
 * Builds the bar with its two buttons and hands back its root element for the caller to place. The
 * buttons just call save and cancel; the bar does not take itself away, so that is left to the
 * caller.
 */
export function saveAreaBar(save: () => void, cancel: () => void): HTMLElement {
  const { root } = new View(
    () => html`
      <p>${t("data.offline.choose")}</p>
      <div class="qm-route-actions qm-in-sight">
        <button type="button" class="qm-button" @click=${cancel}>${t("chrome.cancel")}</button>
        <button type="button" class="qm-button primary" @click=${save}>${t("data.offline.saveThis")}</button>
      </div>
    `,
  );
  root.className = "qm-card qm-route-bar qm-save-area-bar";
  return root;
}
