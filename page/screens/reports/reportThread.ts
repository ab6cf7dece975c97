// One problem report: what was written, how it stands, the team's answers and the box to reply.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { buildId } from "../../backend/buildSettings.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import { type OwnReport, type ReportMessage, statusWords } from "../../model/reports/ownReports.ts";
import type { OwnReportsRead } from "../../model/reports/ownReportsRead.ts";
import { type ProblemReport, reportOutcomeText } from "../../model/reports/problemReport.ts";
import { reportDelivery } from "../../model/reports/reportDelivery.ts";
import { readSentMedia, type SentMedia } from "../../model/reports/reportMedia.ts";
import { saveProblemReport } from "../../model/reports/reportSaving.ts";
import { dateTimeHere } from "../../model/timeHere.ts";
import { FileRow } from "./fileRow.ts";
import "./reports.css";

/**
 * The same name must go to `onClose` and `open`, or closing the panel would not close this view.
 */
const TASK = "issue";
const REPLY_MAX = 10_000;

export interface ThreadHost {
  readonly tasks: TaskPanel;
  readonly reports: OwnReportsRead;
  readonly isDeveloper: () => boolean;
  readonly back: () => void;
}

/**
 * One instance serves whichever report is open: `open` sets the id, and each draw looks the report
 * up anew. The reply, the files and the status belong to the thread and not to a report. Whatever
 * takes time goes through `run`, which lets one thing happen at a time.
 */
export class ReportThread {
  private readonly host: ThreadHost;
  private readonly view = new View(() => this.template());
  private readonly status = new StatusLine(() => this.view.draw());
  private readonly files = new FileRow(() => this.view.draw());
  private id = "";
  private reply = "";

  constructor(host: ThreadHost) {
    this.host = host;
    this.view.root.className = "qm-settings";
    // Starts closed; `open` opens the view before it hands its root to the panel.
    this.view.close();
    host.tasks.onClose(TASK, () => this.view.close());
    // A read that brings new answers, or a change in what is saved, shows at once in the open
    // thread.
    host.reports.onChange(() => this.view.draw());
  }

  open(id: string): void {
    const { tasks, back } = this.host;
    // Opening the same report again keeps a reply that was begun, with its files.
    if (id !== this.id) {
      this.reply = "";
      this.files.clear();
    }
    this.id = id;
    // What was said about the last action does not carry over to the next opening.
    this.status.clear();
    this.view.open();
    const options = { surface: "sheet", back, backFrom: () => t("ops.issues.title") } as const;
    tasks.open(TASK, () => t("ops.issues.report"), [this.view.root], options);
  }

  private template(): TemplateResult {
    // Found by id at each draw and not kept, so it is as fresh as the last read. One that is gone
    // gives a line of words instead of an error.
    const report = this.host.reports.find(this.id);
    if (!report) return html`<p class="qm-line">${t("ops.issues.savedNotFound")}</p>`;
    // Two sources meet here: `told` holds the messages that are listed first, and `saved` is a
    // report with its own sending state, picture and attempts. Either can be missing, so each use
    // below allows for that.
    const { told, saved, replies, note, sentAt } = report;
    return html`
      <p class="qm-hint">${dateTimeHere(sentAt)} - ${statusWords(report, this.host.isDeveloper())}</p>
      <p class="qm-report-words">${note}</p>
      ${this.picture(report)} ${saved && saved.state !== "sent" ? this.sendAgain(saved) : nothing}
      <ul class="qm-rows">
        ${repeat(
          told?.messages ?? [],
          ({ id }) => id,
          (message) => this.message(message),
        )}
        ${repeat(
          replies,
          ({ id }) => id,
          (one) => this.pending(one),
        )}
      </ul>
      ${this.attempts(saved)} ${this.replyBox(report)} ${this.status.line()}
    `;
  }

  private picture({ saved }: OwnReport): unknown {
    // The picture comes from the saved report alone; where none is saved, or it has no picture,
    // nothing is drawn.
    if (!saved?.screenshotB64) return nothing;
    const words = t(saved.state === "sent" ? "ops.issues.shotSent" : "ops.issues.shotKept");
    return html`<img class="qm-report-picture" alt=${words} src=${`data:image/jpeg;base64,${saved.screenshotB64}`} />`;
  }

  private message({ isOwn, body, sentAt, media }: ReportMessage): TemplateResult {
    const author = t(isOwn ? "ops.issues.authorYou" : "ops.issues.authorDeveloper");
    return html`<li class="qm-report-message">
      <span class="qm-hint">${author} - ${dateTimeHere(sentAt)}</span>
      <p class="qm-report-words">${body}</p>
      ${media.map(
        (one) => html`<button type="button" class="qm-link" @click=${() => this.show(one)}>${one.name}</button>`,
      )}
    </li>`;
  }

  private pending(reply: ProblemReport): TemplateResult {
    // Used only for a queued reply: one with files is told apart from one with words alone.
    const waiting = t(reply.media.length > 0 ? "ops.issues.replySending" : "ops.issues.replyWaiting");
    // Looks the words up by state, so a new state of a report needs an entry here.
    const state = { sent: t("ops.issues.replySent"), refused: reportOutcomeText(reply), queued: waiting }[reply.state];
    return html`<li class="qm-report-message">
      <span class="qm-hint">${t("ops.issues.authorYou")} - ${dateTimeHere(reply.sentAt)} - ${state}</span>
      <p class="qm-report-words">${reply.note}</p>
      ${reply.state === "sent" ? nothing : this.sendAgain(reply)}
    </li>`;
  }

  /**
   * Serves the report itself and each reply, as both are sent by their id. The outcome goes to the
   * thread's shared status line, and the button is off while any other work runs.
   */
  private sendAgain({ id }: ProblemReport): TemplateResult {
    return html`<button
      type="button"
      class="qm-button"
      ?disabled=${this.status.busy}
      @click=${() =>
        this.run(async () => {
          const report = await reportDelivery.send(id, true);
          this.status.say(reportOutcomeText(report));
        })}
    >
      ${t("ops.issues.retry")}
    </button>`;
  }

  private attempts(saved: ProblemReport | null): unknown {
    // No heading without attempts under it.
    if (!saved || saved.attempts.length === 0) return nothing;
    return html`<details>
      <summary>${t("ops.issues.sendAttempts")}</summary>
      <ul class="qm-report-attempts">
        ${saved.attempts.map(({ t: began, outcome, httpStatus, code, message }) => {
          const words = [outcome, httpStatus, code, message].filter((part) => part !== null && part !== "");
          return html`<li>${dateTimeHere(began)} - ${words.join(" - ")}</li>`;
        })}
      </ul>
    </details>`;
  }

  /**
   * The reply lives in a field and not in the box, so `send` and the disabled state of the button
   * read the same text.
   */
  private replyBox({ id }: OwnReport): TemplateResult {
    const typed = ({ target }: Event) => {
      if (target instanceof HTMLTextAreaElement) this.reply = target.value;
      // Redrawn at each input, because the button goes by whether the trimmed text is empty.
      this.view.draw();
    };
    const send = () =>
      this.run(async () => {
        const note = this.reply.trim();
        const draft = { note, context: "", appBuild: buildId, regionId: null, sentAt: Date.now() };
        // `replyTo` ties the new report to this one. If the saving throws, the lines after it are
        // skipped, so the text and the files stay for another try, and `run` shows the error.
        const { delivery } = await saveProblemReport({ draft, replyTo: id, files: this.files.files });
        this.reply = "";
        this.files.clear();
        // Emptying the field is not enough: `.defaultValue` no longer changes a box that has been
        // typed in, so its value is cleared by hand.
        const box = this.view.root.querySelector("textarea");
        if (box) box.value = "";
        // Once it is sent the server tells it, with whatever was answered meanwhile.
        delivery.then(
          () => this.host.reports.read(),
          () => {},
        );
      });
    return html`<div class="qm-report-reply">
      <textarea
        class="qm-input"
        rows="3"
        maxlength=${REPLY_MAX}
        aria-label=${t("ops.issues.replyPlaceholder")}
        placeholder=${t("ops.issues.replyPlaceholder")}
        .defaultValue=${this.reply}
        @input=${typed}
      ></textarea>
      ${this.files.template(this.status.busy)}
      <button
        type="button"
        class="qm-button primary"
        ?disabled=${this.status.busy || this.reply.trim() === ""}
        @click=${send}
      >
        ${t("ops.issues.send")}
      </button>
    </div>`;
  }

  /**
   * The file is read anew at each click. As it goes through `run`, a click during other work does
   * nothing.
   */
  private async show(media: SentMedia): Promise<void> {
    await this.run(async () => {
      this.status.say(t("ops.issues.loading"));
      const file = await readSentMedia(backendClient, media);
      // Takes the loading words away before the file opens; if the read fails, `run` puts the
      // error in their place.
      this.status.clear();
      // Images open in the viewer within the page, anything else in a new tab.
      if (file.type.startsWith("image/")) openPhotoViewer({ title: media.name, photos: () => [file] });
      else {
        const address = URL.createObjectURL(file);
        // This is the browser's own `open`; the method of that name would need `this.`.
        open(address, "_blank", "noopener");
        // The new tab needs the address while it loads, so it is not revoked at once. Left alone,
        // it would hold the file in memory as long as this page lives.
        setTimeout(() => URL.revokeObjectURL(address), 60_000);
      }
    });
  }

  /**
   * The one gate for sending, retrying and showing files. Work that comes while another runs is
   * dropped, not queued. Errors end here as words in the status line, so callers need no `catch`
   * of their own.
   */
  private async run(work: () => Promise<void>): Promise<void> {
    if (this.status.busy) return;
    this.status.busy = true;
    // Drawn before the work starts, so that the buttons are disabled while it runs.
    this.view.draw();
    try {
      await work();
    } catch (error) {
      this.status.fail(errorMessage(error));
    }
    // Runs after a failure too, as the `catch` throws nothing on; otherwise the thread would stay
    // locked.
    this.status.busy = false;
    this.view.draw();
  }
}
