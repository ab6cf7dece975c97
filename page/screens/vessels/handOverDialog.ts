// Asks to which account a vessel goes.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { type Dialog, openDialog } from "../../elements/dialogs.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { Outcome } from "../../model/outcome.ts";

const ACCOUNT_MAX = 200;

/**
 * Resolves nothing to the caller: whoever opens the dialog learns of the account through handOver,
 * whose outcome decides whether the dialog closes or stays open with the failure in its own status
 * line.
 */
export function handOverDialog(name: string, handOver: (to: string) => Promise<Outcome>): void {
  // `dialog` is declared further down. That works because the arrow runs at the first change of
  // status, after openDialog has returned.
  const status = new StatusLine(() => dialog.view.draw());
  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    if (!(event.target instanceof HTMLFormElement)) return;
    const to = String(new FormData(event.target).get("to") ?? "").trim();
    // Spaces alone count as nothing typed: "  " becomes "" and handOver isn't called.
    if (to === "") return status.fail(t("social.vessel.typeAccount"));
    const words = { doing: t("account.login.sending"), failed: t("social.vessel.transferFailed") };
    // Closes on success alone. After a failure the form stays with the typed account, to be
    // corrected or sent again.
    if (await runAction(status, words, () => handOver(to))) dialog.close();
  };
  const dialog: Dialog = openDialog({
    title: () => t("menu.vessel.transferTitle", { name }),
    className: "qm-hand-over",
    content: () => html`<p>${t("menu.vessel.transferLead")}</p>
      <form class="qm-vessel-form" @submit=${submit}>
        <label class="qm-field">
          ${t("social.vessel.typeAccount")}
          <input
            class="qm-input"
            name="to"
            data-focus
            maxlength=${ACCOUNT_MAX}
            autocomplete="off"
            autocapitalize="none"
            spellcheck="false"
            placeholder=${t("account.emailExample")}
          />
        </label>
        ${status.line()}
        <div class="qm-actions">
          <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("chrome.cancel")}</button>
          <button class="qm-button danger" ?disabled=${status.busy}>${t("menu.vessel.transfer")}</button>
        </div>
      </form>`,
  });
}
