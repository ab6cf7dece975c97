// The menu's page of the account's problem reports, with the switch of the crash diary.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import { segments } from "../../elements/segments.ts";
import { crashDiarySwitch } from "../../model/reports/crashDiary.ts";
import type { LogSending } from "../../model/reports/logSending.ts";
import { isFixed, LISTED_MAX, type OwnReport, statusWords } from "../../model/reports/ownReports.ts";
import type { OwnReportsRead } from "../../model/reports/ownReportsRead.ts";
import { dateHere } from "../../model/timeHere.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import "./reports.css";

/**
 * These values serve both as the choices of the segments and as the test in `template`.
 */
type Filter = "open" | "fixed" | "all";

export interface IssuesHost {
  readonly reports: OwnReportsRead;
  readonly isDeveloper: () => boolean;
  /** On a phone alone: others keep no logs to send. */
  readonly sending: LogSending | null;
  readonly write: () => void;
  readonly open: (id: string) => void;
}

/**
 * Draws the list from the host's reports and keeps only the filter itself. The menu gets at it
 * through `menuPage`, whose callbacks all work on this one instance, so the chosen filter outlasts
 * a redraw.
 */
export class IssuesPage {
  private readonly host: IssuesHost;
  private filter: Filter = "open";
  /**
   * Does nothing until the menu follows the page; then it holds the menu's redraw.
   */
  private changed = () => {};

  constructor(host: IssuesHost) {
    this.host = host;
  }

  /**
   * Builds a new object at each read, but the state stays in the instance.
   */
  get menuPage(): MenuPage {
    return {
      ...{ name: "issues", icon: "report", titleKey: "ops.issues.title" },
      summary: () => "",
      template: () => this.template(),
      follows: [
        (changed) => this.host.reports.onChange(changed),
        (changed) => crashDiarySwitch.onChange(changed),
        (changed) => this.host.sending?.changed.add(changed) ?? (() => {}),
        (changed) => {
          // The filter belongs to no store that could announce it, so the menu's callback is kept
          // here for `choose` to call. A later follower replaces the earlier one, and the function
          // returned has nothing to undo.
          this.changed = changed;
          return () => {};
        },
      ],
      // Opening the page asks for the reports again, as the retry button in `notes` does.
      opened: () => this.host.reports.read(),
    };
  }

  private template(): TemplateResult {
    const { reports, write } = this.host;
    // "all" lets everything through. Otherwise the two sides must agree: under "open" the right
    // side is false, so only reports that are not fixed pass; under "fixed" it is true, so only
    // fixed ones do.
    const shown = reports.all.filter((one) => this.filter === "all" || isFixed(one) === (this.filter === "fixed"));
    // The field is set before the redraw, which reads it.
    const choose = (filter: Filter) => {
      this.filter = filter;
      this.changed();
    };
    const choices = [
      { value: "open", words: t("ops.issues.filterOpen") },
      { value: "fixed", words: t("ops.issues.filterFixed") },
      { value: "all", words: t("ops.issues.filterAll") },
    ] as const;
    return html`
      <div class="qm-actions">
        <button type="button" class="qm-button primary" @click=${write}>${t("ops.issues.newIssue")}</button>
      </div>
      ${segments<Filter>(t("ops.issues.show"), choices, this.filter, choose)} ${this.notes()}
      <ul class="qm-rows">
        ${repeat(
          shown,
          ({ id }) => id,
          (one) => this.row(one),
        )}
      </ul>
      <p class="qm-line" ?hidden=${shown.length > 0}>${this.emptyWords()}</p>
      ${this.diarySwitch()} ${this.logSwitch()}
    `;
  }

  /**
   * Tells three kinds of empty apart: still reading, no reports at all, and none under this
   * filter. With two open reports and the filter on "fixed", it is the last. The words are worked
   * out at each draw, even while their line is hidden.
   */
  private emptyWords(): string {
    const { reports } = this.host;
    if (reports.isReading) return t("ops.issues.loading");
    return t(reports.all.length === 0 ? "ops.issues.noReports" : "ops.issues.nothingHere");
  }

  /**
   * The notes are independent, so several can show at once: saved reports that could not be read,
   * a server that failed, and a list that has reached its limit. They are hidden and not removed,
   * which keeps the `role="status"` elements in place for screen readers.
   */
  private notes(): TemplateResult {
    const { reports } = this.host;
    const { savedFailure: failure } = reports;
    return html`
      <p class="qm-status" data-error role="status" ?hidden=${failure === null}>
        ${failure === null ? "" : t("ops.issues.readSavedFailed", { error: errorMessage(failure) })}
      </p>
      <p class="qm-status" data-error role="status" ?hidden=${!reports.isServerFailed}>
        ${t("ops.issues.serverFailed")}
        <button type="button" class="qm-link" @click=${() => reports.read()}>${t("ops.issues.retry")}</button>
      </p>
      <p class="qm-hint" ?hidden=${reports.toldCount < LISTED_MAX}>${t("ops.issues.onlyNewest", { n: LISTED_MAX })}</p>
    `;
  }

  private row(report: OwnReport): TemplateResult {
    const { open, isDeveloper } = this.host;
    // The last message is taken as the newest, so this leans on the order of `messages`. Without
    // any, or with nothing told, `said` is undefined and the row ends after the status.
    const newest = report.told?.messages.at(-1);
    // The account's own words are marked as such; an answer stands as it is.
    const said = newest && (newest.isOwn ? t("ops.issues.youSaid", { body: newest.body }) : newest.body);
    const status = statusWords(report, isDeveloper());
    return html`<li>
      <button type="button" class="qm-row qm-report-row" @click=${() => open(report.id)}>
        <strong>${report.note}</strong>
        <span>${dateHere(report.sentAt)} - ${status}${said ? `: ${said}` : ""}</span>
      </button>
    </li>`;
  }

  private logSwitch(): unknown {
    const { sending, isDeveloper } = this.host;
    // Both are needed: a device that has logs to send, and a developer's account.
    if (sending === null || !isDeveloper()) return nothing;
    const choose = ({ target }: Event) => {
      // The check narrows the event's target, which is typed too loosely to have `checked`.
      if (target instanceof HTMLInputElement) sending.set(target.checked);
    };
    // `.checked` sets the property and not the attribute, as the attribute no longer moves a box
    // once it has been clicked.
    return html`
      <label class="qm-check">
        <input type="checkbox" .checked=${sending.isOn} @change=${choose} />
        ${t("ops.issues.sendLogs")}
      </label>
      <p class="qm-hint">${t("ops.issues.sendLogsHint")}</p>
    `;
  }

  /**
   * Shown to everyone, unlike the switch for the logs. `get` is read at each draw, and the page
   * follows the switch, so a change made elsewhere shows here too.
   */
  private diarySwitch(): TemplateResult {
    const choose = ({ target }: Event) => {
      if (target instanceof HTMLInputElement) crashDiarySwitch.set(target.checked);
    };
    return html`
      <label class="qm-check">
        <input type="checkbox" .checked=${crashDiarySwitch.get()} @change=${choose} />
        ${t("ops.issues.crashDiary")}
      </label>
      <p class="qm-hint">${t("ops.issues.crashDiaryHint")}</p>
    `;
  }
}
