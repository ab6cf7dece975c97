// Sends saved problem reports, and tries again until the server has them or refuses them for good.
import { backoffMs } from "../../../src/backoff.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import type { JsonRecord } from "../../../src/json.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import { notTaken } from "../../backend/backendCall.ts";
import { type BackendAnswer, type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { type Alone, aloneAs } from "../../run/oneTab.ts";
import { type AccountStore, accountStore } from "../account/accountStore.ts";
import { type DeliveryEnd, endOf, type ProblemReport, type ReportAttempt, type ReportMedia } from "./problemReport.ts";
import { sentMedia, uploadReportMedia } from "./reportMedia.ts";
import { type ReportStore, reportStore } from "./reportStore.ts";

/**
 * Marks the rows that attempts write to the alarm log; reportContext.ts passes the same kind with
 * its timed reads.
 */
export const SEND_KIND = "bug-report-send";
const ATTEMPTS_KEPT = 20;
const RETRY_MS = 60_000;
/**
 * Six hours, 21,600,000 ms. Both spans go to backoffMs together with the count of failures.
 */
const RETRY_MAX_MS = 6 * 3_600_000;

export interface DeliveryParts {
  readonly store: ReportStore;
  readonly client: Pick<BackendClient, "insert" | "upload">;
  readonly account: Pick<AccountStore, "snapshot">;
  /** Two tabs never send the same report at once. */
  readonly aloneWith: (report: string) => Alone;
}

/**
 * Lacks the HTTP status, which each place that returns it adds from its own answer.
 */
const SENT = { outcome: "sent", code: null, message: "Sent" } as const;
/**
 * For attempts that end before anything is sent: the status is null because no request was made.
 */
const waiting = (code: string, message: string): DeliveryEnd => ({
  ...{ outcome: "waiting", httpStatus: null, code, message },
});

/** Why the backend does not have the row; it may have it from an earlier attempt. */
const problemOf = (answer: BackendAnswer): BackendError | null =>
  answer.error?.code === "23505" ? null : (answer.error ?? notTaken(answer));

const logAttempt = ({ id }: ProblemReport, attempt: ReportAttempt): void =>
  logAlarmRow(SEND_KIND, "web", { report: id, ...attempt } satisfies JsonRecord);

/**
 * Every sending goes through send, which takes the lock of the report and makes one attempt. The
 * attempt writes its state to the store before and after deliver talks to the server, so another
 * page can go on from there. What still waits sets one common timer, which runs sendAll.
 */
export class ReportDelivery {
  private readonly parts: DeliveryParts;
  /** They are being made ready or sent: the retries leave them alone. */
  private readonly busy = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Grows with every call of retryLater, and returns to 0 when an attempt ends as sent or refused.
   */
  private failures = 0;

  constructor(parts: DeliveryParts) {
    this.parts = parts;
  }

  /** Runs the work on a report that nobody else may send meanwhile. */
  async preparing<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    this.busy.add(id);
    try {
      // The await is needed: without it the finally block would free the id while the work is
      // still running.
      return await work();
    } finally {
      this.busy.delete(id);
    }
  }

  /** One attempt. A report that was refused is sent again only with `force`. */
  send(id: string, force = false): Promise<ProblemReport> {
    // The report is read only once the lock is held, so whoever waited for it sees what the one
    // before has saved.
    return this.parts.aloneWith(id)(() => this.attempt(id, force));
  }

  /** Everything that waits, now. */
  async sendAll(): Promise<void> {
    clearTimeout(this.timer);
    const reports = await this.parts.store.list().catch(() => []);
    // The oldest first: an answer needs the report that it answers.
    const queued = reports.toReversed().filter(({ id, state }) => state === "queued" && !this.busy.has(id));
    // One after another, so that a report is there before the replies to it are sent.
    for (const { id } of queued) {
      // Caught for each report: one that cannot be read or saved does not keep the rest from being
      // sent.
      await this.preparing(id, () => this.send(id)).catch((error) => {
        console.warn("problem report:", error);
        this.retryLater();
      });
    }
  }

  retryLater(): void {
    this.failures += 1;
    // One timer serves all reports: a new failure replaces the wait that was set before.
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.sendAll(), backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
  }

  private async attempt(id: string, force: boolean): Promise<ProblemReport> {
    const { store, account } = this.parts;
    const kept = await store.read(id);
    if (!kept) throw new Error("The saved report could not be read.");
    // Makes a repeated call harmless: a sent report comes back as it is, even with force.
    if (kept.state === "sent" || (kept.state === "refused" && !force)) return kept;

    // Saved as started before anything is sent. If the page closes now, the next attempt finds
    // this entry and marks it as interrupted.
    const attempt: ReportAttempt = {
      ...{ t: Date.now(), finishedAt: null, outcome: "started", httpStatus: null, code: null },
      message: "No response recorded yet",
    };
    const before = kept.attempts.map((one) => (one.outcome === "started" ? interrupted(kept, one) : one));
    // The new attempt is always the last entry, which the replacement after the delivery relies
    // on. With 20 kept already, the oldest goes.
    const attempts = [...before, attempt].slice(-ATTEMPTS_KEPT);
    // A report written while signed out takes the account of its first attempt with a session, and
    // keeps it from then on.
    const userId = kept.userId ?? account.snapshot.user?.id ?? null;
    let report: ProblemReport = { ...kept, userId, state: "queued", attempts };
    await store.save(report);

    // Changes the variable outside, so the last save below still holds which parts have arrived. A
    // save that started from the kept report would lose them.
    const keepMedia = async (media: ReportMedia) => {
      report = { ...report, media: report.media.map((one) => (one.id === media.id ? media : one)) };
      await store.save(report);
    };
    // What is thrown, unlike what the server answers, always leaves the report waiting, whatever
    // its code.
    const end = await this.deliver(report, keepMedia).catch((error) => {
      const { status, code, message } = BackendError.of(error);
      return { outcome: "waiting", httpStatus: status, code: code || null, message } as const;
    });
    // The end overrides outcome, status, code and message of the started entry; its starting time
    // stays.
    const ended = { ...attempt, ...end, finishedAt: Date.now() };
    const state = end.outcome === "waiting" ? "queued" : end.outcome;
    report = { ...report, state, message: end.message, attempts: [...attempts.slice(0, -1), ended] };
    logAttempt(report, ended);
    // If this fails, the device still shows the attempt as started. The report is then sent again,
    // and the server's answer that it has the row already counts as success.
    await store.save(report).catch((error) => {
      const lead = "The report is saved on this device, but its latest result could not be saved: ";
      throw new Error(lead + errorMessage(error), { cause: error });
    });
    if (state === "queued") this.retryLater();
    else this.failures = 0;
    if (state === "sent") {
      // Only after the sent state is saved, since an unsent report still needs its files. Failures
      // here are passed over: the report has arrived.
      await store.dropFiles(report).catch(() => {});
      await store.tidy().catch(() => {});
    }
    return report;
  }

  private async deliver(report: ProblemReport, keepMedia: (media: ReportMedia) => Promise<void>): Promise<DeliveryEnd> {
    const { account, client, store } = this.parts;
    const user = account.snapshot.user?.id;
    if (user === undefined) return waiting("NO_SESSION", "No signed-in session");
    // The account may have changed while the report was being saved, so it is compared again right
    // before sending.
    if (user !== report.userId) return waiting("ACCOUNT_CHANGED", "Waiting for the account that wrote this report");

    const { id, replyTo, note, media, mediaMessageId } = report;
    // The report's row goes first, because the message below refers to it. A reply has no such row
    // and goes straight to its files and message.
    if (replyTo === undefined) {
      const answer = await client.insert("problem_reports", reportRow(report, user));
      const problem = problemOf(answer);
      if (problem) return endOf(problem);
      // A new report without files needs no message and is done here. A reply without files goes
      // on, as its note is the message.
      if (media.length === 0) return { ...SENT, httpStatus: answer.status || 200 };
    }
    // The same path at every attempt, so a file that was half sent is continued in its own folder.
    const folderOf = (one: ReportMedia) => `${user}/${id}/${one.id}`;
    for (const one of media) {
      if (one.uploaded) continue;
      const file = await store.file(id, one.id);
      const unreadable = t("ops.report.fileUnreadable", { name: one.name });
      // Waiting would not bring the file back, so the report is refused and its message names the
      // file.
      if (!file) return { outcome: "refused", httpStatus: null, code: null, message: unreadable };
      try {
        await uploadReportMedia(one, file, { client, folder: folderOf(one), save: keepMedia });
      } catch (error) {
        // The files before this one stay marked as uploaded, and the next attempt passes over
        // them.
        return endOf(BackendError.of(error));
      }
    }
    const answer = await client.insert("problem_report_messages", {
      id: replyTo === undefined ? mediaMessageId : id,
      report_id: replyTo ?? id,
      author: "reporter",
      body: replyTo === undefined ? "Attachments" : note,
      media: media.map((one) => sentMedia(one, folderOf(one))),
    });
    const problem = problemOf(answer);
    if (problem) return endOf(problem);
    return { ...SENT, httpStatus: answer.status || 200 };
  }
}

/** The page was closed before it knew what became of the attempt. */
function interrupted(report: ProblemReport, attempt: ReportAttempt): ReportAttempt {
  const message = "The app stopped before a response was recorded; retrying the same report.";
  // The finishing time is when the loss was noticed, not when the page closed.
  const ended = { ...attempt, outcome: "interrupted", finishedAt: Date.now(), message } as const;
  logAttempt(report, ended);
  return ended;
}

function reportRow(report: ProblemReport, user: string): JsonRecord {
  const { id, note, context, appBuild, regionId, sentAt, screenshotB64, diagnostics } = report;
  // Columns without a value are left out, not sent as null: spreading false or undefined adds
  // nothing.
  return {
    ...{ id, user_id: user, note, context, app_build: appBuild, region_id: regionId },
    sent_at: new Date(sentAt).toISOString(),
    ...(screenshotB64 !== undefined && { screenshot_jpeg_b64: screenshotB64 }),
    ...(diagnostics && { process_exits: diagnostics.exits, process_log: diagnostics.log }),
  };
}

export const reportDelivery = new ReportDelivery({
  ...{ store: reportStore, client: backendClient, account: accountStore },
  // The name holds the report's id, so different reports do not wait for each other.
  aloneWith: (report) => aloneAs(`quillomarn-report-${report}`),
});
