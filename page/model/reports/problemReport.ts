// A problem report as the device keeps it, and what a failed delivery means for it.
import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord, type JsonRecord, recordsOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";

export interface ReportMedia {
  readonly id: string;
  readonly name: string;
  readonly size: number;
  readonly type: string;
  /** How many parts it is sent in, and how many have arrived. */
  readonly parts: number;
  readonly partsUp: number;
  readonly uploaded: boolean;
}

type AttemptEnd = "sent" | "refused" | "waiting";

export interface ReportAttempt {
  /** Wall-clock milliseconds. */
  readonly t: number;
  readonly finishedAt: number | null;
  readonly outcome: "started" | "interrupted" | AttemptEnd;
  readonly httpStatus: number | null;
  readonly code: string | null;
  readonly message: string;
}

export interface DeliveryEnd extends Pick<ReportAttempt, "httpStatus" | "code" | "message"> {
  readonly outcome: AttemptEnd;
}

/** Why the phone's process ended before, and what it logged last. */
export interface DeviceDiagnostics {
  readonly exits: readonly JsonRecord[];
  readonly log: string;
  /** Why parts are missing. */
  readonly errors: readonly string[];
}

export interface ReportDraft {
  readonly note: string;
  readonly context: string;
  readonly appBuild: string;
  readonly regionId: string | null;
  /** Wall-clock milliseconds. */
  readonly sentAt: number;
  /** A JPEG. */
  readonly screenshotB64?: string;
}

export interface ProblemReport extends ReportDraft {
  readonly id: string;
  /** The report that this one answers. */
  readonly replyTo?: string;
  /** Null until somebody is signed in. */
  readonly userId: string | null;
  readonly diagnostics?: DeviceDiagnostics;
  readonly media: readonly ReportMedia[];
  /** The message that carries the files of a new report. */
  readonly mediaMessageId?: string;
  readonly state: "queued" | "sent" | "refused";
  /** Of the last attempt. */
  readonly message: string;
  readonly attempts: readonly ReportAttempt[];
}

/** Nothing for what is no report. Whatever else stands in it is as this page wrote it. */
export function parseReport(value: unknown): ProblemReport | null {
  if (!isRecord(value) || typeof value.id !== "string" || typeof value.note !== "string") return null;
  if (!isFiniteNumber(value.sentAt)) return null;
  const { state } = value;
  return {
    ...(value as unknown as ProblemReport),
    context: asText(value.context) ?? "",
    userId: asText(value.userId),
    media: recordsOf(value.media) as unknown as readonly ReportMedia[],
    attempts: recordsOf(value.attempts) as unknown as readonly ReportAttempt[],
    message: asText(value.message) ?? "",
    state: state === "sent" || state === "refused" ? state : "queued",
  };
}

export interface DeliveryFailure {
  /** 0 when no answer came. */
  readonly status: number;
  readonly code: string;
  readonly message: string;
}

const WAITING_STATUS = new Set([0, 401, 403, 408, 429]);
const WAITING_CODE = new Set(["401", "403", "PGRST301", "PGRST302", "PGRST303", "42501"]);
const WAITING_WORDS = /jwt|token|sign.?in|session|permission denied|rate limit|try again tomorrow/i;
const REFUSED_CODE = new Set(["23502", "23503", "23514", "PGRST102"]);

/** Only what can never be taken is refused: everything else is tried again. */
function isRefused({ status, code, message }: DeliveryFailure): boolean {
  if (WAITING_STATUS.has(status) || status >= 500 || WAITING_CODE.has(code) || WAITING_WORDS.test(message))
    return false;
  if (status === 413 || status === 422 || code.startsWith("22") || REFUSED_CODE.has(code)) return true;
  return code === "P0001" && /too large|invalid|too long/i.test(message);
}

export function endOf(failure: DeliveryFailure): DeliveryEnd {
  const { status, code, message } = failure;
  return { outcome: isRefused(failure) ? "refused" : "waiting", httpStatus: status, code: code || null, message };
}

export function reportOutcomeText({ state, message }: Pick<ProblemReport, "state" | "message">): string {
  if (state === "sent") return t("ops.report.sent");
  return state === "refused" ? t("ops.report.refused", { message }) : t("ops.report.saved");
}
