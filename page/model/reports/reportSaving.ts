// Saves a problem report on the device, then makes it ready and sends it in the background.
import { errorMessage } from "../../../src/errorMessage.ts";
import { logAlarmRow, runStepWithDeadline } from "../../../storage/alarmLog/alarmLog.ts";
import { deviceDiagnostics } from "../../platform/deviceDiagnostics.ts";
import { timeId } from "../../run/timeId.ts";
import { accountStore } from "../account/accountStore.ts";
import type { ProblemReport, ReportDraft } from "./problemReport.ts";
import { type ReportDelivery, reportDelivery, SEND_KIND } from "./reportDelivery.ts";
import { fileRefusal, mediaOf } from "./reportMedia.ts";
import { type ReportStore, reportStore } from "./reportStore.ts";

export const STEP_MS = 8000;

export interface NewReport {
  readonly draft: ReportDraft;
  /** What the application knows of its own state: it is gathered once the report is safe. */
  readonly context?: () => Promise<string>;
  readonly replyTo?: string;
  readonly files?: readonly File[];
}

export interface SavingParts {
  readonly store: ReportStore;
  readonly delivery: ReportDelivery;
  readonly account: () => string | null;
  readonly diagnostics: typeof deviceDiagnostics;
}

const OWN: SavingParts = {
  ...{ store: reportStore, delivery: reportDelivery, diagnostics: deviceDiagnostics },
  account: () => accountStore.snapshot.user?.id ?? null,
};

/**
 * Fails with the words for a file that is refused, or that say why nothing could be saved. `delivery` is the report after
 * the first attempt to send it.
 */
export async function saveProblemReport(
  { draft, context, replyTo, files = [] }: NewReport,
  parts = OWN,
): Promise<{ readonly delivery: Promise<ProblemReport> }> {
  const { store, delivery, account } = parts;
  const refusal = files.map(fileRefusal).find((words) => words !== null);
  if (refusal) throw new Error(refusal);
  const media = files.map((file) => mediaOf(timeId(), file));
  const report: ProblemReport = {
    ...draft,
    ...{ id: timeId(), userId: account(), media, state: "queued", message: "", attempts: [] },
    ...(replyTo !== undefined && { replyTo }),
    ...(replyTo === undefined && media.length > 0 && { mediaMessageId: timeId() }),
  };
  const { id } = report;
  return new Promise((resolve, reject) => {
    const sent = delivery.preparing(id, async () => {
      try {
        for (const [at, { id: one }] of media.entries()) await store.keepFile(id, one, files[at] as File);
        await store.save(report);
      } catch (error) {
        await store.dropFiles(report).catch(() => {});
        const message = errorMessage(error);
        const end = { outcome: "save-failed", httpStatus: null, code: null, message, t: Date.now() };
        logAlarmRow(SEND_KIND, "web", { report: id, id, ...end });
        throw new Error(`Could not save: ${message}`, { cause: error });
      }
      resolve({ delivery: sent });
      // A browser may ask the user first, who may never answer.
      void navigator.storage?.persist?.().catch(() => false);
      await completed(report, context, parts);
      return delivery.send(id);
    });
    // Before it was saved the caller hears of it; after that it is tried again.
    sent.catch((error) => {
      reject(error);
      void store.read(id).then(
        (kept) => kept && delivery.retryLater(),
        () => {},
      );
    });
  });
}

/** Adds what the device tells. A part that can't be had is named in its place, and holds nothing up. */
async function completed(
  report: ProblemReport,
  context: (() => Promise<string>) | undefined,
  { store, diagnostics }: SavingParts,
): Promise<void> {
  let now = report;
  const step = <Result>(label: string, run: () => Promise<Result>) =>
    runStepWithDeadline(label, { report: report.id }, run, STEP_MS, SEND_KIND);
  const lead = (line: string) => ({ context: now.context === "" ? line : `${line}\n${now.context}` });
  const tail = (line: string) => ({ context: now.context === "" ? line : `${now.context}\n${line}` });
  if (report.replyTo === undefined) {
    try {
      const told = await step("gather-device-diagnostics", diagnostics);
      if (told) now = { ...now, diagnostics: told };
      if (told && told.errors.length > 0) {
        now = { ...now, ...tail(`Device diagnostics unavailable: ${told.errors.join("; ")}`) };
      }
    } catch (error) {
      now = { ...now, ...tail(`Device diagnostics unavailable: ${errorMessage(error)}`) };
    }
    await store.save(now);
  }
  if (!context) return;
  try {
    const text = await step("gather-report-context", context);
    now = { ...now, ...lead(text) };
  } catch (error) {
    now = { ...now, ...lead(`Context log not read in time or unavailable: ${errorMessage(error)}`) };
  }
  await store.save(now);
}
