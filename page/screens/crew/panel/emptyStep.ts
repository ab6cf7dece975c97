// The Crew task of a device that is aboard no boat: the two ways into a crew.
import { html } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { icon } from "../../../elements/icon.ts";
import { noticeLine } from "./noticeLine.ts";
import type { StepMaker } from "./panelState.ts";

/**
 * Builds the step of a device without a crew: a standing notice, if there is one, a short
 * explanation and two rows. One row hands over to the host's choice of a boat, the other goes to
 * the step that reads an invite. It keeps no state and has no `changed`, so the panel's redraw
 * alone brings it up to date.
 */
export const emptyStep: StepMaker = (panel) => ({
  template: () => html`
    ${noticeLine(panel)}
    <div data-least>
      <h2>${t("crew.empty.title")}</h2>
      <p class="qm-line">${t("crew.empty.lead")}</p>
    </div>
    <ul class="qm-rows">
      <li>
        <button type="button" class="qm-row qm-menu-row" @click=${panel.host.chooseBoat}>
          ${icon("boat")}<span><strong>${t("crew.chooseBoat")}</strong><span>${t("crew.chooseBoatSub")}</span></span>
          ${icon("next")}
        </button>
      </li>
      <li>
        <button type="button" class="qm-row qm-menu-row" @click=${() => panel.go("join-scan")}>
          ${icon("code")}<span><strong>${t("crew.joinByInvite")}</strong></span>${icon("next")}
        </button>
      </li>
    </ul>
    <p class="qm-hint">${t("crew.empty.note")}</p>
  `,
});
