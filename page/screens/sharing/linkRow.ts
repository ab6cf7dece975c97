// A link's address, to be read, copied and handed on.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { runAction, type StatusLine } from "../../elements/statusLine.ts";
import { copyLink, hasShareSheet, type LinkToShare, shareLink } from "../../platform/linkShare.ts";

/** `label` names the field to a screen reader. */
export function linkRow(status: StatusLine, label: string, link: LinkToShare): unknown {
  // Serves for a refused copy, a refused share and an action that fails: the address stands in the
  // field, so copying by hand is the way that remains.
  const byHand = t("sharing.link.copyByHand");
  const copied = t("sharing.link.copied");
  // Focus selects the whole address, so that one copy command takes all of it.
  const select = ({ target }: Event) => target instanceof HTMLInputElement && target.select();
  // A copy that was refused still ends as `ok`: the message then tells what to do instead, and is
  // not shown as an error.
  const copy = () =>
    runAction(status, { failed: byHand }, async () => ({
      ok: true,
      message: (await copyLink(link.url)) ? copied : byHand,
    }));
  const share = () =>
    runAction(status, { failed: byHand }, async () => {
      // One entry for each answer of `shareLink`. Shared and cancelled say nothing, as the user
      // saw the share sheet; `copied` means that the link went to the clipboard instead.
      const said = { shared: "", cancelled: "", copied, refused: byHand };
      return { ok: true, message: said[await shareLink(link)] };
    });
  return html`<div class="qm-sharing-address">
    <input class="qm-input" readonly aria-label=${label} .value=${link.url} @focus=${select} />
    <button type="button" class="qm-button" @click=${copy}>${t("sharing.link.copy")}</button>
    ${
      hasShareSheet()
        ? html`<button type="button" class="qm-button" @click=${share}>${t("sharing.link.share")}</button>`
        : nothing
    }
  </div>`;
}
