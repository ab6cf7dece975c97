// The alarm and event log that the page's host keeps in files, one or more for each day.

import { utf8 } from "../../src/bytes.ts";
import { crc32 } from "../../src/crc32.ts";
import { isRecord, type JsonRecord, parseJson, recordOf } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import {
  type AlarmLogEvent,
  type AlarmLogRows,
  type FullWindow,
  fullWindow,
  type LogPage,
  type LogWindow,
  PageCollector,
} from "./alarmLogPages.ts";

const DAY_MS = 86_400_000;
const MAX_LINE_BYTES = 65_536;
const SLICE_BYTES = 2 ** 20;

/** A part of one log file, or the names of all when none is asked for. */
export interface LogRead {
  readonly log: "alarm";
  readonly name?: string;
  /** The position to read from; without one the file's end when reading back, else its beginning. */
  readonly from?: number;
  readonly back?: boolean;
  readonly lines?: number;
  readonly bytes?: number;
  /** Longer lines are passed over. */
  readonly lineBytes?: number;
}

export interface LogSlice {
  readonly names?: readonly string[];
  /** In the order of the file, in either direction. */
  readonly lines?: readonly string[];
  /** The positions of the first line and after the last. */
  readonly start?: number;
  readonly end?: number;
  /** The file goes on in the direction of reading. */
  readonly more?: boolean;
}

export type ReadLog = (read: LogRead) => Promise<LogSlice>;

/** Where a full page stopped: the slice that ended at `to`, of which `seen` lines were read. */
interface Mark {
  readonly name: string;
  readonly to?: number;
  readonly seen: number;
}

export class HostAlarmLog implements AlarmLogRows {
  private readonly readLog: ReadLog;

  constructor(readLog: ReadLog) {
    this.readLog = readLog;
  }

  async add(): Promise<void> {
    throw new Error("The host writes this log");
  }

  /** The host lets go of its own files. */
  async prune(): Promise<void> {}

  private async names(): Promise<string[]> {
    const { names = [] } = await this.readLog({ log: "alarm" });
    return names.toSorted((a, b) => (orderOf(a) < orderOf(b) ? 1 : -1));
  }

  async page(window: LogWindow): Promise<LogPage> {
    const full = fullWindow(window);
    const resumed = markOf(window.nextAt, full);
    const collector = new PageCollector(full, resumed !== undefined);
    for (const name of await this.names()) {
      if (!mayHold(name, full) || (resumed && orderOf(name) > orderOf(resumed.name))) continue;
      const from = resumed?.name === name ? resumed : { name, seen: 0 };
      const stopped = await this.collect(from, full, collector);
      if (!stopped) continue;
      const page = collector.page();
      const next = { since: full.since, before: page.nextBeforeTime, skip: page.nextBeforeTimeSkip };
      return { ...page, nextAt: JSON.stringify({ ...stopped, ...next }) };
    }
    return collector.page();
  }

  /** Reads one file backwards. Answers where it stopped when the page is full. */
  private async collect(mark: Mark, window: FullWindow, page: PageCollector): Promise<Mark | undefined> {
    const { name } = mark;
    let { to, seen } = mark;
    for (;;) {
      const slice = await this.readLog({
        ...{ log: "alarm", name, back: true, lines: window.limit + 1, bytes: SLICE_BYTES, lineBytes: MAX_LINE_BYTES },
        ...(to !== undefined && { from: to }),
      });
      const lines = (slice.lines ?? []).toReversed();
      for (; seen < lines.length; seen += 1) {
        const entry = entryOf(lines[seen] ?? "", window);
        if (entry && !page.take(entry)) return { name, seen, ...(to !== undefined && { to }) };
      }
      if (!slice.more || slice.start === undefined || slice.start === to) return undefined;
      to = slice.start;
      seen = 0;
    }
  }

  /** The rows of a file from its beginning, with the words that acknowledge exactly them. */
  async exportForUpload(name: string, maxRows: number, maxBytes: number): Promise<{ rows: JsonRecord[]; ack: string }> {
    const rows: JsonRecord[] = [];
    const unread: number[] = [];
    let [offset, crc, count] = [0, 0, 0];
    while (count < maxRows && offset < maxBytes) {
      const limits = { lines: maxRows - count, bytes: maxBytes - offset, lineBytes: MAX_LINE_BYTES };
      const { lines = [], end = offset, more } = await this.readLog({ log: "alarm", name, from: offset, ...limits });
      for (const line of lines) {
        crc = crc32(utf8(`${line}\n`), crc);
        const row = parseJson(line);
        if (isRecord(row)) rows.push(row);
        else unread.push(count);
        count += 1;
      }
      if (end <= offset) break;
      offset = end;
      if (!more) break;
    }
    return { rows, ack: [`${offset}:${crc.toString(16).padStart(8, "0")}`, ...unread].join(";") };
  }
}

/** The first file of a day has no number. */
const orderOf = (name: string): string => name.replace(/^(\d{4}-\d\d-\d\d)\.jsonl$/, "$1-000.jsonl");

function mayHold(name: string, { since, before }: FullWindow): boolean {
  const day = Date.parse(/^\d{4}-\d\d-\d\d/.exec(name)?.[0] ?? "");
  return Number.isNaN(day) || (day + DAY_MS > since && day <= before);
}

function markOf(nextAt: string | undefined, { since, before, skip }: FullWindow): Mark | undefined {
  const mark = parseJson(nextAt);
  if (!isRecord(mark) || typeof mark.name !== "string" || !isFiniteNumber(mark.seen)) return undefined;
  // An open beginning is null in JSON.
  const isSame = (mark.since ?? Number.NEGATIVE_INFINITY) === since && mark.before === before && mark.skip === skip;
  if (!isSame) return undefined;
  return { name: mark.name, seen: mark.seen, ...(isFiniteNumber(mark.to) && { to: mark.to }) };
}

/** Most lines lie outside a short window: their time is found without parsing them. */
function entryOf(line: string, { since, before }: FullWindow): AlarmLogEvent | undefined {
  const at = line.lastIndexOf('"t":');
  const t = at < 0 ? Number.NaN : Number.parseFloat(line.slice(at + 4));
  if (!(t >= since && t <= before)) return undefined;
  const row = parseJson(line);
  if (!isRecord(row) || typeof row.kind !== "string") return undefined;
  const source = typeof row.source === "string" ? row.source : "";
  return { t, kind: row.kind, source, data: recordOf(row.data) };
}
