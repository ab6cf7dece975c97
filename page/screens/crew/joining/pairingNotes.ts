// What there is to say under a pairing that is under way.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import type { PanelActions } from "../panel/panelState.ts";
import { clockGap } from "../sheets/clockGap.ts";

/**
 * The offer to replace stands only on the inviting side, and its button carries the id that was
 * refused at that draw.
 */
export function pairingNotes(panel: PanelActions, left: AbortSignal): unknown {
  const { refused, with: other } = panel.view.pairing;
  // The clocks are compared only once the other device is known; an empty text means there is
  // nothing to tell.
  const gap = other === null ? "" : clockGap(panel, other, panel.pairing.hostName);
  return html`
    ${
      panel.pairing.isHost && refused !== null
        ? html`<p class="qm-crew-warn" role="alert">
            ⚠ ${t("crew.alreadyInCrew")}
            <button type="button" class="qm-link" @click=${() => void replace(panel, refused, left)}>
              ${t("crew.replaceIt")}
            </button>
          </p>`
        : nothing
    }
    ${gap === "" ? nothing : html`<p class="qm-crew-warn">${gap}</p>`}
  `;
}

/**
 * Asks first and sends the request only on a yes; a dialog that is left changes nothing. The name
 * is looked up before the question, and where there is none the words do without it.
 */
async function replace(panel: PanelActions, id: string, signal: AbortSignal): Promise<void> {
  const name = panel.roster.named(id);
  const agreed = await confirmDialog({
    title: name === "" ? t("crew.replaceTitleUnnamed") : t("crew.replaceTitle", { name }),
    lead: name === "" ? t("crew.replaceLeadUnnamed") : t("crew.replaceLead", { name }),
    ...{ yes: t("crew.replace"), danger: true, signal },
  });
  if (agreed) panel.send({ type: "crew.replace-refused", id });
}
