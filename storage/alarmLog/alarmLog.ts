// The alarm and event log of the last seven days: what happened, for the crew and for whoever helps them.
import { errorMessage } from "../../src/errorMessage.ts";
import type { JsonRecord } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { sanitizeRecord } from "../../src/watch/host/log/sanitize.ts";
import type { AlarmLogEvent, AlarmLogRows, LogPage, LogWindow } from "./alarmLogPages.ts";
import { continuedInMemory, databaseRows, memoryRows } from "./alarmLogRows.ts";
import { HostAlarmLog, type ReadLog } from "./hostAlarmLog.ts";

const HOUR_MS = 3_600_000;
const RETENTION_HOURS = 168;
const RETENTION_MS = RETENTION_HOURS * HOUR_MS;
const PRUNE_MS = 60_000;
/** A report is being sent: its row must stand before, but must not hold it up. */
const REPORT_KIND = "bug-report-send";
const REPORT_MS = 3000;

/** What is known of an event; without a time it happened now. */
export type AlarmLogInput = Pick<AlarmLogEvent, "kind" | "source"> & {
  readonly t?: number;
  readonly data?: JsonRecord;
};

/** A host that keeps the log itself, also while the page is closed. */
export interface LoggingHost {
  logEvent(event: AlarmLogEvent & { readonly flush?: true }): Promise<unknown>;
  readonly readLog: ReadLog;
}

export interface AlarmLogFile {
  readonly name: string;
  readonly text: string;
}

export class AlarmLog {
  private readonly host: LoggingHost | undefined;
  private rows: AlarmLogRows;
  private writes: Promise<void> = Promise.resolve();
  private prunedAt = Number.NEGATIVE_INFINITY;
  private warned = false;

  constructor(host?: LoggingHost, rows: AlarmLogRows = "indexedDB" in globalThis ? databaseRows() : memoryRows()) {
    this.host = host;
    this.rows = host ? new HostAlarmLog(host.readLog) : rows;
  }

  /** Never throws. Resolves when the row stands, or cannot. */
  async record({ t, kind, source, data = {} }: AlarmLogInput): Promise<void> {
    const event: AlarmLogEvent = {
      t: isFiniteNumber(t) ? t : Date.now(),
      kind,
      source,
      data: sanitizeRecord(kind, data),
    };
    try {
      await (this.host ? this.tellHost(this.host, event) : this.write(event));
    } catch (error) {
      this.warn(error);
    }
  }

  private async tellHost(host: LoggingHost, event: AlarmLogEvent): Promise<void> {
    if (event.kind === REPORT_KIND) await inTime(REPORT_KIND, REPORT_MS, host.logEvent({ ...event, flush: true }));
    else await host.logEvent(event);
  }

  private write(event: AlarmLogEvent): Promise<void> {
    this.writes = this.writes.then(async () => {
      try {
        await this.rows.add(event);
      } catch (error) {
        // The database takes nothing more from this page: what follows is kept for as long as the page lives.
        this.warn(error);
        this.rows = continuedInMemory(this.rows);
        await this.rows.add(event);
      }
      const now = Date.now();
      if (now - this.prunedAt >= PRUNE_MS || now < this.prunedAt) await this.prune(now);
    });
    return this.writes;
  }

  private async prune(now: number): Promise<void> {
    this.prunedAt = now;
    await this.rows.prune(now - RETENTION_MS).catch((error: unknown) => this.warn(error));
  }

  private warn(error: unknown): void {
    if (this.warned) return;
    this.warned = true;
    console.warn(this.host ? "native alarm log unavailable" : "alarm log unavailable", error);
  }

  /** The newest first. */
  async entries(now = Date.now()): Promise<readonly AlarmLogEvent[]> {
    return (await this.entriesPage({}, now)).entries;
  }

  async entriesPage(window: LogWindow, now = Date.now()): Promise<LogPage> {
    await this.writes;
    await this.prune(now);
    const oldest = now - RETENTION_MS;
    // The mark in a host's file holds for one window: its beginning must not move from page to page.
    const limit = this.host ? Math.floor(oldest / HOUR_MS) * HOUR_MS : oldest;
    return this.rows.page({ ...window, sinceTime: Math.max(window.sinceTime ?? limit, limit) });
  }

  async exportJson(now = Date.now()): Promise<AlarmLogFile> {
    const { entries: events, hasMore: truncated } = await this.entriesPage({}, now);
    const exportedAt = new Date(now).toISOString();
    return {
      name: `quillomarn-alarm-log-${exportedAt.replace(/[:.]/g, "-")}.json`,
      text: JSON.stringify({ exportedAt, retentionHours: RETENTION_HOURS, truncated, events }, null, 2),
    };
  }
}

// The page's own log

let pageLog: AlarmLog | undefined;

/** One for the page. Where a host keeps the log, the page's start gives it before anything is logged. */
function pageAlarmLog(): AlarmLog {
  pageLog ??= new AlarmLog();
  return pageLog;
}

export function usePageAlarmLog(log: AlarmLog): void {
  pageLog = log;
}

/** Never throws. */
export function logAlarmRow(kind: string, source: string, data: JsonRecord = {}, t = Date.now()): void {
  void pageAlarmLog().record({ kind, source, data, t });
}

/** Of the page's own log, the newest first. */
export const readAlarmRows = (window: LogWindow): Promise<LogPage> => pageAlarmLog().entriesPage(window);

// Steps that may hang

async function inTime<Result>(label: string, limitMs: number, step: Promise<Result>): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${label} timed out after ${limitMs / 1000} s`)), limitMs);
  });
  try {
    return await Promise.race([step, late]);
  } finally {
    clearTimeout(timer);
  }
}

/** Runs a step that its host may never answer. A failure is logged under the row kind, and thrown on. */
export async function runStepWithDeadline<Result>(
  label: string,
  fields: JsonRecord,
  step: () => Promise<Result>,
  timeoutMs: number,
  kind = "track-observations",
): Promise<Result> {
  const began = performance.now();
  try {
    return await inTime(label, timeoutMs, step());
  } catch (error) {
    console.warn(`${label} failed`, fields, error);
    const elapsedMs = Math.round(performance.now() - began);
    const outcome = { operation: label, result: "error", timeoutMs, elapsedMs, message: errorMessage(error) };
    logAlarmRow(kind, "web-ui", { ...fields, ...outcome });
    throw error;
  }
}
