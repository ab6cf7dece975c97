// The screen over everything when the page could not start.
import { html, nothing } from "lit-html";
import { errorMessage } from "../../src/errorMessage.ts";
import { t } from "../../src/i18n/index.ts";
import { View } from "../elements/view.ts";
import "./gate.css";

/** Saves a problem report about the error, and answers the words for its delivery. */
export type SaveReport = (error: unknown) => Promise<string>;

/**
 * Goes from none to saving, then to saved or failed. From failed a click leads back to saving;
 * saved is the end.
 */
type ReportState = "none" | "saving" | "failed" | "saved";

/** Where nothing can save a report the screen offers to start again. */
export function showStartFailure(error: unknown, saveReport?: SaveReport): void {
  console.error("the page could not start:", error);
  let state: ReportState = "none";
  let words = "";

  async function send(save: SaveReport): Promise<void> {
    // Set before the first await, so the button is disabled while the report is being saved and a
    // second click doesn't send the same error again.
    state = "saving";
    words = t("ops.startFail.saving");
    view.draw();
    try {
      words = await save(error);
      state = "saved";
    } catch (why) {
      // The screen stays usable: the reason is shown as an error, and the button turns from
      // sending into trying again.
      words = t("ops.startFail.notSaved", { why: errorMessage(why) });
      state = "failed";
    }
    view.draw();
  }

  function button(): unknown {
    // Without saveReport the state never leaves none, and a reload is the only action offered.
    if (!saveReport) {
      return html`<button class="qm-button primary" @click=${() => location.reload()}>${t("ops.startFail.retry")}</button>`;
    }
    // With the button gone the same error can't be reported twice; the words about the delivery
    // stay.
    if (state === "saved") return nothing;
    return html`<button class="qm-button primary" ?disabled=${state === "saving"} @click=${() => send(saveReport)}>
      ${t(state === "failed" ? "ops.startFail.retry" : "ops.startFail.send")}
    </button>`;
  }

  // send uses this view although it is declared further down: it runs only on a click, when the
  // view exists.
  const view = new View(
    () => html`<div class="qm-card">
      <h1 id="qm-start-failed">${t("ops.startFail.title")}</h1>
      <p>${t(navigator.onLine ? "ops.startFail.lead" : "ops.startFail.leadOffline")}</p>
      ${saveReport ? html`<p class="qm-hint">${t("ops.startFail.diagnostics")}</p>` : nothing}
      <p class="qm-status" role="status" ?data-error=${state === "failed"}>${words}</p>
      <div class="qm-actions">${button()}</div>
    </div>`,
  );
  view.root.className = "qm-start-failed";
  view.root.setAttribute("role", "alertdialog");
  view.root.setAttribute("aria-labelledby", "qm-start-failed");
  document.body.append(view.root);
}
