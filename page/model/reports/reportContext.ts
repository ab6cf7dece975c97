// What a problem report tells of the application's own state.
import { errorMessage } from "../../../src/errorMessage.ts";
import { withoutAddressKeys } from "../../../src/watch/host/log/sanitize.ts";
import { readAlarmRows, runStepWithDeadline } from "../../../storage/alarmLog/alarmLog.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";
import { type PageError, pageErrors } from "../../diagnostics/pageErrors.ts";
import { diaryLines } from "./crashDiary.ts";
import { SEND_KIND } from "./reportDelivery.ts";
import { STEP_MS } from "./reportSaving.ts";

const LOG_ROWS = 200;
/**
 * Characters of a log line, without the ellipsis. Page errors and diary lines are not cut.
 */
const LINE_MAX = 400;

export interface ContextFacts {
  /** What the report is about, in a line. */
  readonly about: string;
  readonly platform: string;
  /**
   * Null where there is no map; the text then says so.
   */
  readonly centre: { readonly lat: number; readonly lng: number; readonly zoom: number } | null;
  readonly regionId: string | null;
}

/**
 * The three sources as functions, so that a test can put its own in their place.
 */
export interface ContextReads {
  readonly log: (now: number) => Promise<readonly AlarmLogEvent[]>;
  readonly diary: (now: number) => Promise<readonly string[]>;
  readonly errors: () => readonly PageError[];
}

const OWN: ContextReads = {
  log: async (now) => {
    const { entries } = await readAlarmRows({ limit: LOG_ROWS, beforeTime: now });
    return entries;
  },
  diary: diaryLines,
  errors: pageErrors.recent,
};

/**
 * A log or diary that cannot be read does not fail the text: its place is taken by a line that
 * says why.
 */
export async function reportContextText(facts: ContextFacts, now = Date.now(), reads = OWN): Promise<string> {
  const { about, platform, centre, regionId } = facts;
  // Four decimals of a degree are about eleven metres: 38.70001 becomes 38.7000, and zoom 12.34
  // becomes 12.3.
  const at = centre && `${centre.lat.toFixed(4)}, ${centre.lng.toFixed(4)} at zoom ${centre.zoom.toFixed(1)}`;
  // Taken before the waiting below, so errors that arise during the reads are not in it.
  const errors = reads.errors();
  // Read side by side, so two slow sources share one span of waiting instead of adding up theirs.
  const [log, diary] = await Promise.all([
    readPart("read-report-log", () => reads.log(now)),
    readPart("read-report-diary", () => reads.diary(now)),
  ]);
  return [
    about,
    `Platform: ${platform}`,
    `Map centre: ${at ?? "no map"}`,
    `Chart region under the centre: ${regionId ?? "none"}`,
    "",
    `Recent page errors (${errors.length}):`,
    ...errors.map(errorLines),
    "",
    ...logLines(log),
    "",
    ...diaryPart(diary),
  ].join("\n");
}

/** A text is why it could not be read. */
async function readPart<Row>(label: string, read: () => Promise<readonly Row[]>): Promise<readonly Row[] | string> {
  try {
    // The deadline turns a read that hangs into an error, which the catch makes a text like any
    // other failure.
    return await runStepWithDeadline(label, {}, read, STEP_MS, SEND_KIND);
  } catch (error) {
    return errorMessage(error);
  }
}

const isoTime = (t: number): string => new Date(t).toISOString();

/**
 * The stack goes on the lines below the message, and the address keys are taken out of both
 * together.
 */
const errorLines = ({ t, kind, message, stack }: PageError): string =>
  withoutAddressKeys(`${isoTime(t)} ${kind} ${message}${stack === undefined ? "" : `\n${stack}`}`);

/**
 * Three cases are kept apart for the reader: the log could not be read, it was read and is empty,
 * or it has rows.
 */
function logLines(rows: readonly AlarmLogEvent[] | string): readonly string[] {
  if (typeof rows === "string") return [`Alarm/event log not read in time or unavailable: ${rows}`];
  if (rows.length === 0) return ["Alarm/event log: no rows in the last 7 days"];
  return [`Last ${rows.length} alarm/event log lines:`, ...rows.map(logLine)];
}

function logLine({ t, kind, source, data }: AlarmLogEvent): string {
  // Rows of an earlier build may still hold whole addresses.
  const line = withoutAddressKeys(`${isoTime(t)} ${kind} ${source} ${JSON.stringify(data)}`).trim();
  // Measured after the address keys are gone, so what they took up does not count. Rows of the
  // kind "power-ledger" stay whole, however long.
  return line.length > LINE_MAX && kind !== "power-ledger" ? `${line.slice(0, LINE_MAX)}…` : line;
}

/**
 * Here too a text means failure and an empty list means that there was nothing to tell.
 */
function diaryPart(lines: readonly string[] | string): readonly string[] {
  if (typeof lines === "string") return [`Crash diary not read in time or unavailable: ${lines}`];
  if (lines.length === 0) return ["Crash diary: empty"];
  return [`Crash diary, ${lines.length} lines (starts, crashes, alarms, delays, errors; no positions):`, ...lines];
}
