// The rows of a device's diary: what of them leaves the device, and which of them tell of a crash.
import { isRecord, type JsonRecord } from "../../../src/json.ts";
import { isDiaryKind } from "../../../src/watch/host/log/diaryKind.ts";
import { withoutAddressKeys } from "../../../src/watch/host/log/sanitize.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";

const TEXT_MAX = 500;
const DEPTH_MAX = 4;
const ITEMS_MAX = 50;
/** Keys of positions, of what people wrote, and of whom they are. */
const PRIVATE_KEYS = [
  /^(?:lat|lon|lng|long)(?:itude)?$|position|coord|centre|center|bounds|bbox|anchor$|^at$|fix$|geom|track$/i,
  /text|body|note|comment|caption|spoken|words|title/i,
  /name|label|mail|phone|contact|account|user|mmsi|token|secret|password|address|url/i,
];

const isPrivate = (key: string): boolean => PRIVATE_KEYS.some((pattern) => pattern.test(key));

/** Undefined for what is dropped. */
export function sanitiseDiaryValue(value: unknown, depth = 0): unknown {
  if (typeof value === "string") {
    const text = withoutAddressKeys(value);
    return text.length > TEXT_MAX ? `${text.slice(0, TEXT_MAX)}…` : text;
  }
  if (typeof value === "number") return Number.isFinite(value) ? value : null;
  if (value === null || typeof value === "boolean") return value;
  if (typeof value !== "object" || depth >= DEPTH_MAX) return undefined;
  if (Array.isArray(value)) {
    return value.slice(0, ITEMS_MAX).map((item: unknown) => sanitiseDiaryValue(item, depth + 1) ?? null);
  }
  const kept: [string, unknown][] = [];
  for (const [key, field] of Object.entries(value)) {
    const clean = isPrivate(key) ? undefined : sanitiseDiaryValue(field, depth + 1);
    if (clean !== undefined) kept.push([key, clean]);
  }
  return Object.fromEntries(kept);
}

/** The oldest first. */
export const diaryRowsOf = (events: readonly AlarmLogEvent[]): readonly AlarmLogEvent[] =>
  events.filter(({ kind }) => isDiaryKind(kind)).sort((a, b) => a.t - b.t);

/** Later systems say themselves why they ended a process. */
const TOLD_FROM_SDK = 30;
/** The system's levels for a running process end below it; above it the process is in the background. */
const RUNNING_LOW = 20;

/** The indexes of process starts after which the end of the process before remains unexplained. */
export function unexplainedRestarts(rows: readonly Pick<AlarmLogEvent, "kind" | "data">[]): readonly number[] {
  const found: number[] = [];
  let lastPid: unknown;
  let isStarted = false;
  let isWatching = false;
  let isMemoryLow = false;
  for (const [at, { kind, data }] of rows.entries()) {
    const { pid, sdk, action, level } = data;
    if (kind === "process-start") {
      const isOther = isStarted && pid !== lastPid && (isWatching || isMemoryLow);
      if (isOther && typeof sdk === "number" && sdk < TOLD_FROM_SDK) found.push(at);
      [lastPid, isStarted, isWatching, isMemoryLow] = [pid, true, false, false];
      continue;
    }
    const trimLevel = kind === "trim-memory" && typeof level === "number" ? level : null;
    isMemoryLow = kind === "low-memory" || (trimLevel !== null && trimLevel < RUNNING_LOW);
    if (kind === "watch-gap" && action === "watchResumed") isWatching = true;
    if (kind === "watch-gap" && action === "watchPaused") isWatching = false;
    if (trimLevel !== null && trimLevel >= RUNNING_LOW) isWatching = false;
  }
  return found;
}

const CRASH_KINDS = new Set(["page-lost", "renderer-gone", "host-exception"]);
const CRASH_EXIT = /crash|anr|not responding|low.?memory|signal|excessive/i;

/** Why the diary is worth sending; nothing when all ended in order. */
export function diaryTrigger(rows: readonly AlarmLogEvent[], exits: readonly JsonRecord[]): string | null {
  const crash = rows.findLast(({ kind }) => CRASH_KINDS.has(kind));
  if (crash) return crash.kind;
  if (exits.some((exit) => CRASH_EXIT.test(JSON.stringify(exit.reason ?? "")))) return "process-exit";
  return unexplainedRestarts(rows).length > 0 ? "restart" : null;
}

/** When a process ended, in wall-clock milliseconds; 0 when it does not say. */
export const exitTime = (exit: JsonRecord): number =>
  typeof exit.t === "number" ? exit.t : typeof exit.timestamp === "number" ? exit.timestamp : 0;

export const sanitisedRow = ({ t, kind, source, data }: AlarmLogEvent): JsonRecord => {
  const clean = sanitiseDiaryValue(data);
  return { t, kind, source, data: isRecord(clean) ? clean : {} };
};
