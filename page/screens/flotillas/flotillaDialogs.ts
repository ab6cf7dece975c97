// The small cards of a flotilla: its join code to show around, and the choice of who takes it over.
import { html } from "lit-html";
import { until } from "lit-html/directives/until.js";
import { colon, t } from "../../../src/i18n/index.ts";
import { type Dialog, openDialog } from "../../elements/dialogs.ts";
import { joinLink } from "../../elements/productLinks.ts";
import { qrImage } from "../../elements/qrImage.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import type { Flotilla, FlotillaBoat } from "../../model/flotillas/flotilla.ts";

/** Whoever has it may join. */
export const joinCodeOf = ({ id }: Pick<Flotilla, "id">): string => id.replaceAll("-", "").toUpperCase();

/**
 * The image is asked for once, outside the content, so that redrawing for a status message reuses
 * it. The dialog is returned so that the caller can close it when the flotilla is left.
 */
export function showInvite(flotilla: Flotilla): Dialog {
  const code = joinCodeOf(flotilla);
  // Both outcomes become a piece of the page, so a failed drawing shows a message in the image's
  // place and the code can still be read and copied.
  const image = qrImage(joinLink("flotilla", code)).then(
    (src) => html`<img src=${src} alt=${t("social.flotilla.qrAlt")} />`,
    () => html`<p class="qm-status" data-error>${t("social.flotilla.qrFailed")}</p>`,
  );
  const drawing = html`<p class="qm-spinner">${t("social.flotilla.drawing")}</p>`;
  // The dialog is declared further down. This function may run only after openDialog() has
  // returned, otherwise reading the constant throws.
  const status = new StatusLine(() => dialog.view.draw());
  // The clipboard gets the code without gaps, unlike the one on display. A refusal by the browser
  // is told in the same status line.
  const copy = () =>
    navigator.clipboard.writeText(code).then(
      () => status.say(t("social.flotilla.codeCopied")),
      () => status.fail(t("social.flotilla.codeCopyFailed")),
    );
  const dialog: Dialog = openDialog({
    title: `${t("social.flotilla.invite")}${colon()}${flotilla.name}`,
    // until() shows the drawing note as long as the image is pending. The code is split into
    // groups of four for reading: ABCDEFGHIJ becomes ABCD EFGH IJ.
    content: () => html`
      <div class="qm-flotilla-invite">
        ${until(image, drawing)}
        <div>
          <p class="qm-hint">${t("social.flotilla.qrCaption")}</p>
          <p class="qm-flotilla-code">${code.match(/.{1,4}/g)?.join(" ")}</p>
          ${status.line()}
        </div>
      </div>
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${copy}>${t("social.flotilla.copyCode")}</button>
        <button type="button" class="qm-button primary" data-focus @click=${() => dialog.close()}>
          ${t("social.done")}
        </button>
      </div>
    `,
  });
  return dialog;
}

/** Answers the chosen boat's captain; null: nobody was chosen. */
export function chooseCaptain(flotilla: Flotilla, boats: readonly FlotillaBoat[]): Promise<string | null> {
  // The promise is settled in the closed callback alone. Cancel and submit both just close the
  // dialog; what differs is whether a captain was noted before.
  return new Promise((resolve) => {
    let chosen: string | null = null;
    const title = t("social.flotilla.passOwnership");
    const take = (event: SubmitEvent) => {
      // Without this the browser would send the form itself and load a page.
      event.preventDefault();
      if (!(event.target instanceof HTMLFormElement)) return;
      const captain = new FormData(event.target).get("captain");
      // A form field may be absent or a file as far as the types know, and a boat may lack a
      // captain's id. In these cases the answer stays null, as after a cancel.
      chosen = typeof captain === "string" && captain !== "" ? captain : null;
      dialog.close();
    };
    // The boat is what people read, but the value sent is its captain's id. Without a captain's
    // name the boat's name stands alone.
    const option = ({ captainId, captainName, name }: FlotillaBoat) => {
      const words = captainName ? t("social.flotilla.boatCaptain", { boat: name, captain: captainName }) : name;
      return html`<option value=${captainId}>${words}</option>`;
    };
    const dialog = openDialog({
      title,
      closed: () => resolve(chosen),
      content: () => html`<form class="qm-flotilla-form" @submit=${take}>
        <p>${t("social.flotilla.passLead", { flotilla: flotilla.name })}</p>
        <select class="qm-input" name="captain" aria-label=${title} data-focus>
          ${boats.map(option)}
        </select>
        <div class="qm-actions">
          <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("chrome.cancel")}</button>
          <button type="submit" class="qm-button primary">${title}</button>
        </div>
      </form>`,
    });
  });
}
