// What went wrong in the page, kept for whoever looks into it later: the newest rows, also told to the console.
import { Listeners, type Release } from "../../storage/listeners.ts";

export type DiaryLevel = "error" | "warning" | "info";

export interface DiaryRow {
  /** Wall-clock milliseconds. */
  readonly t: number;
  readonly level: DiaryLevel;
  readonly kind: string;
  readonly source: string;
  readonly [field: string]: unknown;
}

const KEPT_MAX = 200;

const kept: DiaryRow[] = [];
const hearers = new Listeners<DiaryRow>();

/** Fields hold no secret: the rows leave the device with a problem report. */
export function diaryRow(kind: string, source: string, fields: object = {}, level: DiaryLevel = "info"): void {
  const row = { ...fields, t: Date.now(), level, kind, source };
  kept.push(row);
  if (kept.length > KEPT_MAX) kept.shift();
  hearers.tell(row);
}

/** A row about the page's own working. */
export function diagnosticsLog(level: DiaryLevel, fields: object): void {
  console[level === "warning" ? "warn" : level](fields);
  diaryRow("diagnostics", "web-ui", fields, level);
}

export const pageLog = {
  /** The newest rows, the oldest first. */
  rows: (): readonly DiaryRow[] => [...kept],
  onRow: (hear: (row: DiaryRow) => void): Release => hearers.add(hear),
} as const;
