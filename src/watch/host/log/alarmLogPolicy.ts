// What a phone's alarm log holds of each event: a row without secrets, and few of a kind that comes in masses.
import { isRecord, type JsonRecord, recordOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { batteryCharging } from "../../power/battery.ts";
import { locationFix } from "../gps/locationFix.ts";
import { isDiaryKind } from "./diaryKind.ts";
import { LOG_LIMITS } from "./logLimits.ts";
import { cleanText, sanitizeRecord } from "./sanitize.ts";

const SAFETY = /alarm|raise|silence|stand-down|watch-gap|service-arm/i;

export const SAFETY_FLAG = 1;
export const FLUSH_FLAG = 2;
export const DIARY_FLAG = LOG_LIMITS.diaryFlag;

const WINDOW_MS = 60_000;
/** Rows of one kind in a window, and dropped rows between two that count them. */
const WINDOW_ROWS = 120;
const KINDS_MAX = 128;

export interface AlarmLogEntry {
  /** A JSON text. */
  readonly line: string;
  readonly flags: number;
}

export interface LoggedEvent {
  /** Wall-clock milliseconds. */
  readonly t: number;
  /** The phone's own count of elapsed milliseconds; null in rows about the log itself. */
  readonly elapsedMs: number | null;
  readonly kind: string;
  readonly source: string;
  readonly data?: JsonRecord;
}

export function alarmLogRow({ t, elapsedMs, kind: said, source, data = {} }: LoggedEvent): string {
  const kind = cleanText(said, "event");
  return sortedJson({
    t,
    elapsedMs,
    kind,
    iso: new Date(t).toISOString(),
    source: cleanText(source, "native"),
    data: sanitizeRecord(kind, data),
  });
}

/** With the keys of every record in order, so that a row always reads the same. */
function sortedJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(sortedJson).join()}]`;
  if (!isRecord(value)) return JSON.stringify(value ?? null);
  const fields = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${sortedJson(value[key])}`);
  return `{${fields.join()}}`;
}

interface Rate {
  start: number;
  written: number;
  suppressed: number;
}

export class AlarmLogPolicy {
  /** By kind, the least recently used first. */
  private readonly rates = new Map<string, Rate>();
  /** A position without a time was logged, and none with one since. */
  untimedSaid = false;

  /** `summaryElapsedMs`: the elapsed time of a row that counts dropped ones. */
  event(event: LoggedEvent, flush = false, summaryElapsedMs = event.elapsedMs): AlarmLogEntry[] {
    const { t } = event;
    const kind = cleanText(event.kind, "event");
    const isSafety = SAFETY.test(kind) || kind === "gps-watchdog";
    const flags = (isSafety ? SAFETY_FLAG : 0) | (flush ? FLUSH_FLAG : 0) | (isDiaryKind(kind) ? DIARY_FLAG : 0);
    if (isSafety) return [{ line: alarmLogRow(event), flags }];

    const rate = this.rateOf(kind, t);
    const sampled = (): AlarmLogEntry => {
      const data = { kind, count: rate.suppressed, windowMs: WINDOW_MS };
      const row = { t, elapsedMs: summaryElapsedMs, kind: "sampled", source: "native-log", data };
      return { line: alarmLogRow(row), flags: SAFETY_FLAG | FLUSH_FLAG };
    };
    const entries: AlarmLogEntry[] = [];
    if (t - rate.start >= WINDOW_MS || t < rate.start) {
      if (rate.suppressed > 0) entries.push(sampled());
      Object.assign(rate, { start: t, written: 0, suppressed: 0 });
    }
    if (rate.written < WINDOW_ROWS) {
      rate.written += 1;
      return [...entries, { line: alarmLogRow(event), flags }];
    }
    rate.suppressed += 1;
    return rate.suppressed % WINDOW_ROWS === 0 ? [...entries, sampled()] : entries;
  }

  private rateOf(kind: string, t: number): Rate {
    const rate = this.rates.get(kind) ?? { start: t, written: 0, suppressed: 0 };
    this.rates.delete(kind);
    this.rates.set(kind, rate);
    const [oldest] = this.rates.keys();
    if (this.rates.size > KINDS_MAX && oldest !== undefined) this.rates.delete(oldest);
    return rate;
  }
}

/** An event as the phone hands it over: `m` and `summaryM` are elapsed milliseconds. */
export function serviceEvent(policy: AlarmLogPolicy, request: JsonRecord): AlarmLogEntry[] {
  const { t, m, kind: saidKind, source: saidSource, flush, summaryM } = request;
  if (!isFiniteNumber(t)) throw new Error("a log event without a time");
  const kind = typeof saidKind === "string" ? saidKind : "";
  const data = recordOf(request.data);
  const elapsedMs = isFiniteNumber(m) ? m : null;
  const write = (as: string, written: JsonRecord) => {
    const event = { t, elapsedMs, kind: as, source: typeof saidSource === "string" ? saidSource : "", data: written };
    return policy.event(event, flush === true, isFiniteNumber(summaryM) ? summaryM : elapsedMs);
  };

  if (kind === "battery" && "status" in data) return write(kind, { ...data, charging: batteryCharging(data) });
  if (kind !== "fix" || !isRecord(data.fix)) return write(kind, data);

  const { fix: _location, ...more } = data;
  const fix = locationFix(data.fix);
  if (!fix) {
    if (policy.untimedSaid) return [];
    policy.untimedSaid = true;
    return write("gps-fix-untimed", { gpsTime: data.fix.gpsTime, elapsedNanos: data.fix.takenNs });
  }
  policy.untimedSaid = false;
  return write(kind, {
    fixTime: fix.gpsTime,
    receiveTime: t,
    elapsedRealtimeAgeMs: t - Number(fix.fixTime),
    lat: fix.lat,
    lon: fix.lon,
    accuracy: fix.acc ?? null,
    speed: fix.sog ?? null,
    bearing: fix.cog ?? null,
    ...more,
  });
}
