// Writes a problem report: what happened, a picture of the screen where one can be had, and files.
import { html, nothing } from "lit-html";
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import { buildId } from "../../backend/buildSettings.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { platformName } from "../../model/reports/crashDiary.ts";
import { reportOutcomeText } from "../../model/reports/problemReport.ts";
import { type ContextFacts, reportContextText } from "../../model/reports/reportContext.ts";
import { saveProblemReport } from "../../model/reports/reportSaving.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { screenPicture } from "../../platform/screenPicture.ts";
import { FileRow } from "./fileRow.ts";
import "./reports.css";

/** Where the chart is, if there is one. */
export type ChartFacts = Pick<ContextFacts, "centre" | "regionId">;

const NOTE_MAX = 10_000;
/** What was typed and not sent, while the page lives. */
let draft = "";

/**
 * Resolves once the dialog is open, not when it closes. `chartFacts` is a function so that the
 * chart is asked when the report is sent, not when the dialog opens.
 */
export async function openReportDialog(chartFacts: () => ChartFacts): Promise<void> {
  // Before the dialog covers what it is about.
  const picture = await screenPicture();
  // Both callbacks name `dialog` before it is declared further down. That works as long as they
  // are called only after `openDialog` has returned; an earlier call would throw.
  const files = new FileRow(() => dialog.view.draw());
  const status = new StatusLine(() => dialog.view.draw());
  // Without a picture this starts false and stays so, as `pictureRow` then draws no box to tick.
  let withPicture = picture !== null;
  let isSaved = false;

  async function send(): Promise<void> {
    const note = draft.trim();
    // The disabled button shows the same rule, but a second click could come before the redraw.
    if (status.busy || note === "") return;
    status.busy = true;
    status.say(t("account.bug.saving"));
    // Taken before the first wait, so the region and the context describe the chart as it was when
    // send was pressed, even if it moves during the saving.
    const facts = chartFacts();
    try {
      // Waits only until the report is saved. `delivery` comes inside an object because `await`
      // would otherwise wait for the sending too.
      const { delivery } = await saveProblemReport({
        draft: {
          ...{ note, context: "", appBuild: buildId, regionId: facts.regionId, sentAt: Date.now() },
          ...(withPicture && picture !== null && { screenshotB64: picture }),
        },
        context: () => reportContextText({ about: "Problem report", platform: platformName(), ...facts }),
        files: files.files,
      });
      // Emptied only after the saving succeeded. After a failure the text stays in the box, and it
      // outlasts closing the dialog.
      draft = "";
      isSaved = true;
      status.say(t("account.bug.saved"));
      // Not awaited, so the dialog is free again while the report is on its way. A failure here
      // has its own handler and never reaches the `catch` below: the report is saved by then, and
      // "not saved" would be wrong.
      delivery.then(
        (report) => status.say(reportOutcomeText(report)),
        (error) => status.fail(t("account.bug.willRetry", { why: errorMessage(error) })),
      );
    } catch (error) {
      status.fail(`${t("account.bug.notSaved")} ${errorMessage(error)}`);
    }
    // Reached after success and failure alike, since the `catch` throws nothing on.
    status.busy = false;
    dialog.view.draw();
  }

  const typed = ({ target }: Event) => {
    if (target instanceof HTMLTextAreaElement) draft = target.value;
    // The send button is enabled by the text, so each input needs a redraw.
    dialog.view.draw();
  };
  const pictureRow = () => {
    if (picture === null) return html`<p class="qm-hint">${t("account.bug.noShot")}</p>`;
    const choose = ({ target }: Event) => {
      // No redraw is needed: the box keeps its own tick, and the value is read only by `send`.
      withPicture = target instanceof HTMLInputElement && target.checked;
    };
    return html`<label class="qm-check">
      <input type="checkbox" checked @change=${choose} />
      ${t("account.bug.include")}
      <img class="qm-report-picture" alt=${t("account.bug.screenshot")} src=${`data:image/jpeg;base64,${picture}`} />
    </label>`;
  };

  const dialog = openDialog({
    title: () => t("account.bug.title"),
    className: "qm-report",
    // `.defaultValue` gives the box its first text, and no longer touches it once someone has
    // typed, so the redraw at each input does not disturb the cursor. After saving, the parts for
    // writing are hidden while the status line and the close button stay.
    content: () => html`
      <textarea
        class="qm-input"
        data-focus
        rows="3"
        maxlength=${NOTE_MAX}
        aria-label=${t("account.bug.placeholder")}
        placeholder=${t("account.bug.placeholder")}
        ?hidden=${isSaved}
        .defaultValue=${draft}
        @input=${typed}
      ></textarea>
      ${status.line()}
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("account.bug.close")}</button>
        <button
          type="button"
          class="qm-button primary"
          ?hidden=${isSaved}
          ?disabled=${status.busy || draft.trim() === ""}
          @click=${send}
        >
          ${t("account.bug.send")}
        </button>
      </div>
      <div class="qm-report-more" ?hidden=${isSaved}>
        ${pictureRow()} ${files.template(status.busy)}
        <p class="qm-hint">
          ${t(picture === null ? "account.bug.sendsNoShot" : "account.bug.sends")}
          ${nativeHost ? t("account.bug.closes") : nothing}
        </p>
      </div>
    `,
  });
}
