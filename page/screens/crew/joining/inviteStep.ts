// Shows the one-time code with which another device comes aboard, as an image, as text and as a link.
import { html } from "lit-html";
import { until } from "lit-html/directives/until.js";
import { t } from "../../../../src/i18n/index.ts";
import { joinLink } from "../../../elements/productLinks.ts";
import { qrImage } from "../../../elements/qrImage.ts";
import { StatusLine } from "../../../elements/statusLine.ts";
import type { StepMaker } from "../panel/panelState.ts";
import { pairingNotes } from "./pairingNotes.ts";
import "./joining.css";

/** Groups of letters are read aloud and typed with fewer slips. */
const GROUP = /.{1,5}/g;

/**
 * The new code is asked for once, when the step is made. The template only reads what the view
 * holds at that draw, so the spinner, the image, the text and the link follow from the pairing as
 * it changes.
 */
export const inviteStep: StepMaker = (panel, left) => {
  const status = new StatusLine(() => panel.draw());
  // Taken before the call of `pair` below, so it holds the code that an earlier invite left in the
  // view, or null. While the view still shows that one, the template treats it as no code and
  // keeps the spinner.
  const stale = panel.view.pairing.code;
  let drawn: { readonly code: string; readonly image: Promise<unknown> } | null = null;
  // Gives the same promise for the same code, however often the step is drawn. `until` starts over
  // when it gets another promise, so without this a redraw would put the spinner back and make the
  // image again.
  const imageOf = (code: string) => {
    if (drawn?.code === code) return drawn.image;
    // Both outcomes become a template, so this promise does not reject: a failed image leaves a
    // warning in its place, and the code as text and the link stay usable.
    const image = qrImage(code).then(
      (src) => html`<img class="qm-crew-code" src=${src} alt=${t("crew.pairingCode")} />`,
      () => html`<p class="qm-crew-warn">${t("crew.qrFailed")}</p>`,
    );
    drawn = { code, image };
    return image;
  };
  const copyLink = async (code: string) => {
    // A refused write to the clipboard becomes false and is told in the status line, where it
    // would else be an unhandled rejection.
    const copied = await navigator.clipboard.writeText(joinLink("crew", code)).then(
      () => true,
      () => false,
    );
    if (copied) status.say(t("crew.copied"));
    else status.fail(t("crew.copyFailed"));
  };
  const making = html`<p class="qm-spinner">${t("crew.makingCode")}</p>`;
  // Must come after `stale` is read, or the new code could be taken for the old one.
  panel.pair({ type: "crew.invite" }, { isHost: true, hostName: "" });
  return {
    // The text is cut in groups of five for the eye only: ABCDEFGHIJKL reads ABCDE FGHIJ KL, while
    // the link gets the code uncut.
    template: () => {
      const { pairing, crew } = panel.view;
      // The code of an earlier invite is good no more.
      const code = pairing.code === stale ? null : pairing.code;
      const boat = crew?.vessel?.name.trim() || t("sharing.boat.unnamed");
      return html`
        <div class="qm-crew-invite" data-least>
          ${code === null ? making : until(imageOf(code), making)}
          <div class="qm-crew-invite-side">
            <p>${t("crew.inviteLead")}</p>
            ${
              pairing.with === null
                ? html`<p role="status">${t("crew.waitingForScan")}</p>`
                : html`<p class="qm-spinner" role="status">${t("crew.connecting")}</p>`
            }
            ${
              code === null
                ? ""
                : html`<p class="qm-crew-code-text" aria-label=${t("crew.pairingCode")}>
                      ${(code.match(GROUP) ?? []).join(" ")}
                    </p>
                    <button type="button" class="qm-button" @click=${() => void copyLink(code)}>
                      ${t("crew.copyInviteLink")}
                    </button>`
            }
            ${status.line()}
          </div>
        </div>
        ${pairingNotes(panel, left)}
        <p class="qm-hint">${t("crew.inviteNote")} ${t("crew.inviteFriends", { boat })}</p>
      `;
    },
  };
};
