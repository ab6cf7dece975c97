// What the Crew task tells until it is dismissed.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { icon } from "../../../elements/icon.ts";
import type { PanelActions } from "./panelState.ts";

/**
 * Draws the panel's notice, or an empty string without one. The button hands back the key of the
 * notice it was drawn with, so a click cannot take away another that has replaced it.
 */
export function noticeLine(panel: PanelActions): unknown {
  const { notice } = panel;
  if (!notice) return nothing;
  return html`<p class="qm-crew-notice" role="status">
    <span>${notice.words}</span>
    <button
      type="button"
      class="qm-button icon"
      aria-label=${t("crew.dismiss")}
      @click=${() => panel.setNotice(null, notice.key)}
    >
      ${icon("cross")}
    </button>
  </p>`;
}
