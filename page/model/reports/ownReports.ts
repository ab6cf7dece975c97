// The account's problem reports, as the server and this device know them.
import { t } from "../../../src/i18n/index.ts";
import { asText, recordsOf } from "../../../src/json.ts";
import { type BackendAnswer, type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { buildId } from "../../backend/buildSettings.ts";
import { type ProblemReport, reportOutcomeText } from "./problemReport.ts";
import { parseSentMedia, type SentMedia } from "./reportMedia.ts";

/**
 * Reports are asked for newest first, so past 200 the oldest drop out of the told list. One that
 * this device still holds is then listed from its saved copy alone.
 */
export const LISTED_MAX = 200;
/**
 * Counted over all reports together, not for each: one long thread can push the oldest messages of
 * the others out.
 */
const MESSAGES_MAX = 1000;

export interface ReportMessage {
  /**
   * For a reply written here this is the id of its saved report, by which mergedReports sees that
   * it has arrived.
   */
  readonly id: string;
  readonly isOwn: boolean;
  readonly body: string;
  readonly sentAt: number;
  readonly media: readonly SentMedia[];
}

export interface ToldReport {
  readonly id: string;
  readonly note: string;
  readonly sentAt: number;
  readonly status: string;
  /** The build that holds the fix. */
  readonly fixedIn: string | null;
  /** The oldest first. */
  readonly messages: readonly ReportMessage[];
}

/** What is listed: known to the server, to this device, or to both. */
export interface OwnReport {
  readonly id: string;
  readonly note: string;
  readonly sentAt: number;
  /**
   * Null while the server has told of no such report. In what mergedReports builds, told and saved
   * are not both null.
   */
  readonly told: ToldReport | null;
  readonly saved: ProblemReport | null;
  /** Answers that are on their way, the oldest first. */
  readonly replies: readonly ProblemReport[];
}

/**
 * An answer with an error is thrown on, so one failed table fails the whole read instead of giving
 * reports without their messages.
 */
const rowsOf = ({ data, error }: BackendAnswer) => {
  if (error) throw error;
  return recordsOf(data);
};
/**
 * A missing or unreadable time gives NaN and so becomes 0, which sorts as the oldest instead of
 * upsetting the comparison.
 */
const timeOf = (value: unknown): number => Date.parse(asText(value) ?? "") || 0;

/** The newest first. */
export async function readToldReports(
  client: Pick<BackendClient, "select"> = backendClient,
): Promise<readonly ToldReport[]> {
  const [reports, messages] = await Promise.all([
    client.select("problem_reports", {
      columns: ["id", "note", "sent_at", "status", "fixed_in"],
      order: [["sent_at", "desc"]],
      limit: LISTED_MAX,
    }),
    client.select("problem_report_messages", {
      columns: ["id", "report_id", "author", "body", "media", "sent_at"],
      order: [["sent_at", "desc"]],
      limit: MESSAGES_MAX,
    }),
  ]);
  // The newest came first so that the limit cuts old messages; turned round, each thread runs from
  // the oldest on.
  const told = rowsOf(messages).toReversed();
  return rowsOf(reports).flatMap(({ id, note, sent_at: sentAt, status, fixed_in: fixedIn }): ToldReport[] => {
    // A row without a text id or note is left out, and the others are still listed.
    if (typeof id !== "string" || typeof note !== "string") return [];
    const thread = told
      .filter((row) => row.report_id === id)
      .map((row) => ({
        ...{ id: asText(row.id) ?? "", isOwn: row.author === "reporter", body: asText(row.body) ?? "" },
        ...{ sentAt: timeOf(row.sent_at), media: parseSentMedia(row.media) },
      }));
    return [
      { id, note, sentAt: timeOf(sentAt), status: asText(status) ?? "new", fixedIn: asText(fixedIn), messages: thread },
    ];
  });
}

/** The newest first. What nobody was signed in for when it was written is nobody's: it will be the next one's to send. */
export function mergedReports(
  told: readonly ToldReport[],
  saved: readonly ProblemReport[],
  account: string | null,
): readonly OwnReport[] {
  // With account "a" and reports of null, "a" and "b", the first two stay. Signed out, only those
  // of null do.
  const own = saved.filter(({ userId }) => userId === null || userId === account);
  const known = new Set(told.map(({ id }) => id));
  // A reply is on its way until its id appears among the told messages, since delivery gives the
  // message row the id of the reply. The saved list comes newest first and is turned round.
  const repliesTo = (id: string) =>
    own
      .filter(
        (one) => one.replyTo === id && !told.some(({ messages }) => messages.some((message) => message.id === one.id)),
      )
      .toReversed();
  // A report known to both sides gives one entry, with the server's words and the saved copy
  // beside them. A saved reply gets no entry of its own: it shows only under the report that it
  // answers.
  const all = [
    ...told.map((one) => ({ ...one, told: one, saved: own.find(({ id }) => id === one.id) ?? null })),
    ...own
      .filter(({ id, replyTo }) => replyTo === undefined && !known.has(id))
      .map((one) => ({ ...one, told: null, saved: one })),
  ];
  return all
    .map(({ id, note, sentAt, told: row, saved: kept }) => ({
      ...{ id, note, sentAt, told: row, saved: kept, replies: repliesTo(id) },
    }))
    .sort((a, b) => b.sentAt - a.sentAt);
}

/**
 * A report that will not be fixed counts as well: both are closed. One that the server has not
 * told of is never fixed.
 */
export const isFixed = ({ told }: OwnReport): boolean => told?.status === "fixed" || told?.status === "wontfix";

const STATUS = {
  new: "ops.issues.statusNew",
  seen: "ops.issues.statusSeen",
  fixing: "ops.issues.statusFixing",
  wontfix: "ops.issues.statusWontFix",
  fixed: "ops.issues.statusFixed",
} as const;

/** Builds begin with their number. */
const holds = (build: string): boolean => Number.parseInt(buildId, 10) >= Number.parseInt(build, 10);

/** How the report stands. The builds of fixes are named to developers alone. */
export function statusWords({ told, saved }: Pick<OwnReport, "told" | "saved">, isDeveloper: boolean): string {
  // Without the server's word, the outcome of the last delivery speaks.
  if (!told) return saved ? reportOutcomeText(saved) : "";
  const { status, fixedIn: build } = told;
  // Build numbers are compared as numbers: build 10-a holds a fix of 9-b, and so does 9-a, because
  // the letters are not looked at. A fix without a build falls through to the plain status below.
  if (status === "fixed" && build !== null) {
    if (isDeveloper) return t(holds(build) ? "ops.issues.fixedInHave" : "ops.issues.fixedIn", { build });
    return t(holds(build) ? "ops.issues.fixedHave" : "ops.issues.fixedUpdate");
  }
  return t(status in STATUS ? STATUS[status as keyof typeof STATUS] : "ops.issues.statusNew");
}
