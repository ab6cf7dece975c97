// When the anchor watch was paused, out of the rows of an alarm log, and in words.
import { clockText, dateText, durationText, type LocalTime, localTime } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText } from "../../../src/json.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";

/** Wall ms. */
export interface WatchGap {
  readonly from: number;
  readonly to: number;
}

/** What a row says of the watch's liveness. */
export type LivenessEdge = { readonly to: number } | { readonly from: number; readonly seenAt: number };

/** Stalls told again within this time are one pause. */
export const JOIN_MS = 120_000;
/** A shorter pause hides nothing. */
export const LEAST_MS = 30_000;
/** Rows that only a watch that judges writes. */
const ALIVE_KINDS: ReadonlySet<string> = new Set(["anchor-watch", "fix"]);

const hereAt = (time: number): LocalTime => localTime(time, -new Date(time).getTimezoneOffset());

export const clockAt = (time: number): string => clockText(hereAt(time));

function dateClock(time: number, now: number): string {
  return t("format.dateTime", { date: dateText(hereAt(time), hereAt(now)), time: clockAt(time) });
}

const isOneDay = (a: number, b: number): boolean => hereAt(a).dayNumber === hereAt(b).dayNumber;

/** Empty without any. */
export function watchGapText(gaps: readonly WatchGap[], now: number): string {
  const [first, ...others] = [...gaps].sort((a, b) => a.from - b.from);
  if (!first) return "";
  const { from, to } = first;
  if (others.length === 0) {
    const at = (time: number) => (isOneDay(from, to) ? clockAt(time) : dateClock(time, now));
    return t("anchorConsole.gapOne", { from: at(from), to: at(to), duration: durationText((to - from) / 1000) });
  }
  const totalMs = gaps.reduce((sum, gap) => sum + Math.max(0, gap.to - gap.from), 0);
  const since = isOneDay(from, now) ? clockAt(from) : dateClock(from, now);
  return t("anchorConsole.gapMany", { n: gaps.length, total: durationText(totalMs / 1000), since });
}

/** "anchor:NO_GPS beatAgeMs=61000 …" */
function livenessEdge({ t: at, kind, data }: AlarmLogEvent): LivenessEdge | null {
  const reason = asText(data.reason) ?? "";
  const isHosts = kind === "native-service" && data.kind === "native-liveness";
  if (kind !== "liveness" && !isHosts) return null;
  if (isHosts ? reason === "ok" : data.verdict === "ok") return { to: at };
  if (!reason.startsWith("anchor:")) return null;
  const unjudgedMs = Number(/\bbeatAgeMs=(\d+)/.exec(reason)?.[1] ?? 0);
  return { from: at - unjudgedMs, seenAt: at };
}

const factOf = (reason: string, name: string): number => Number(new RegExp(`\\b${name}=(\\d+)`).exec(reason)?.[1]);

/** A pause that one row tells from end to end. */
function wholeGap({ kind, data }: AlarmLogEvent): WatchGap | null {
  if (kind === "native-service" && data.kind === "native-gps-gap-end") {
    const reason = asText(data.reason) ?? "";
    return { from: factOf(reason, "startTimeMs"), to: factOf(reason, "endTimeMs") };
  }
  const isTold = kind === "anchor-watch" && data.type === "gap" && data.action === "resume";
  return isTold ? { from: Number(data.from), to: Number(data.to) } : null;
}

export const isGap = ({ from, to }: WatchGap): boolean => Number.isFinite(from) && Number.isFinite(to) && to > from;

export function gapsFromLogRows(log: readonly AlarmLogEvent[], now: number): WatchGap[] {
  const rows = [...log].sort((a, b) => a.t - b.t);
  const isAlive = (row: AlarmLogEvent) => ALIVE_KINDS.has(row.kind) && wholeGap(row) === null;
  const aliveAt = rows.filter(isAlive).map((row) => row.t);
  const gaps: WatchGap[] = [];
  /** The pause that has not ended, with when it was last told. */
  const open: { from: number; lastSeen: number }[] = [];
  const close = (to: number) => {
    for (const { from } of open.splice(0)) gaps.push({ from, to });
  };
  for (const row of rows) {
    const whole = wholeGap(row);
    const edge = livenessEdge(row);
    if (whole) gaps.push(...(row.kind === "native-service" ? cut(whole, aliveAt) : [whole]));
    else if (edge && "seenAt" in edge) {
      const [before] = open;
      if (before && edge.from > before.lastSeen + JOIN_MS) close(before.lastSeen);
      const [pause] = open;
      open[0] = { from: Math.min(edge.from, pause?.from ?? edge.from), lastSeen: edge.seenAt };
    } else if (edge) close(edge.to);
    else if (isAlive(row)) close(row.t);
  }
  close(now);
  return merged(gaps.filter(isGap)).filter(({ from, to }) => to - from >= LEAST_MS);
}

/** The host's GPS may have been silent while other positions were judged. */
function cut({ from, to }: WatchGap, aliveAt: readonly number[]): WatchGap[] {
  const edges = [from, ...aliveAt.filter((time) => time > from && time < to), to];
  return edges.slice(1).map((end, i) => ({ from: edges[i] ?? from, to: end }));
}

function merged(gaps: readonly WatchGap[]): WatchGap[] {
  const all: WatchGap[] = [];
  for (const gap of [...gaps].sort((a, b) => a.from - b.from)) {
    const last = all.at(-1);
    if (last && gap.from <= last.to) all[all.length - 1] = { from: last.from, to: Math.max(last.to, gap.to) };
    else all.push(gap);
  }
  return all;
}
