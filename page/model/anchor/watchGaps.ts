// When the anchor watch was paused, out of the rows of an alarm log, and in words.
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText } from "../../../src/json.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";
import { clockHere, dateTimeHere, timeHere } from "../timeHere.ts";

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
/** Two pauses that touch, timed by two clocks, may lie this far apart. */
const CLOCKS_MS = 1000;
/** Only a watch that judges tells on which side of her circle the boat is. That a position was taken says nothing. */
const isJudgement = ({ kind, data }: AlarmLogEvent): boolean => kind === "anchor-watch" && data.type === "judge";

const isOneDay = (a: number, b: number): boolean => timeHere(a).dayNumber === timeHere(b).dayNumber;

/** Empty without any. */
export function watchGapText(gaps: readonly WatchGap[], now: number): string {
  const [first, ...others] = [...gaps].sort((a, b) => a.from - b.from);
  if (!first) return "";
  const { from, to } = first;
  if (others.length === 0) {
    const at = (time: number) => (isOneDay(from, to) ? clockHere(time) : dateTimeHere(time, now));
    return t("anchorConsole.gapOne", { from: at(from), to: at(to), duration: durationText((to - from) / 1000) });
  }
  const totalMs = gaps.reduce((sum, gap) => sum + Math.max(0, gap.to - gap.from), 0);
  const since = isOneDay(from, now) ? clockHere(from) : dateTimeHere(from, now);
  return t("anchorConsole.gapMany", { n: gaps.length, total: durationText(totalMs / 1000), since });
}

const factOf = (reason: string, name: string): number => Number(new RegExp(`\\b${name}=(\\d+)`).exec(reason)?.[1]);

/** "anchor:NO_GPS beatAgeMs=61000 …", or "grounding:NO_GPS … anchorBeatAgeMs=61000" where both watches stopped. */
function livenessEdge({ t: at, kind, data }: AlarmLogEvent): LivenessEdge | null {
  const reason = asText(data.reason) ?? "";
  const isHosts = kind === "native-service" && data.kind === "native-liveness";
  if (kind !== "liveness" && !isHosts) return null;
  if (isHosts ? reason === "ok" : data.verdict === "ok") return { to: at };
  const unjudgedMs = factOf(reason, reason.startsWith("anchor:") ? "beatAgeMs" : "anchorBeatAgeMs");
  // The grounding watch alone has stopped.
  if (Number.isNaN(unjudgedMs)) return { to: at };
  return { from: at - unjudgedMs, seenAt: at };
}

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

/** A pause that has not ended is not among them. */
export function gapsFromLogRows(log: readonly AlarmLogEvent[]): WatchGap[] {
  const rows = [...log].sort((a, b) => a.t - b.t);
  const judgedAt = rows.filter(isJudgement).map((row) => row.t);
  const gaps: WatchGap[] = [];
  /** The pause that has not ended, with when it was last told. */
  const open: { from: number; lastSeen: number }[] = [];
  const close = (to: number) => {
    for (const { from } of open.splice(0)) gaps.push({ from, to });
  };
  for (const row of rows) {
    const whole = wholeGap(row);
    const edge = livenessEdge(row);
    if (whole) gaps.push(...(row.kind === "native-service" ? cut(whole, judgedAt) : [whole]));
    else if (edge && "seenAt" in edge) {
      const [before] = open;
      if (before && edge.from > before.lastSeen + JOIN_MS) close(before.lastSeen);
      const [pause] = open;
      open[0] = { from: Math.min(edge.from, pause?.from ?? edge.from), lastSeen: edge.seenAt };
    } else if (edge) close(edge.to);
    else if (isJudgement(row)) close(row.t);
  }
  return mergedGaps(gaps.filter(isGap)).filter(({ from, to }) => to - from >= LEAST_MS);
}

/** The host's GPS may have been silent while other positions were judged. */
function cut({ from, to }: WatchGap, judgedAt: readonly number[]): WatchGap[] {
  const edges = [from, ...judgedAt.filter((time) => time > from && time < to), to];
  return edges.slice(1).map((end, i) => ({ from: edges[i] ?? from, to: end }));
}

/** By time, and those that overlap or touch as one. */
export function mergedGaps(gaps: readonly WatchGap[]): WatchGap[] {
  const all: WatchGap[] = [];
  for (const gap of [...gaps].sort((a, b) => a.from - b.from)) {
    const last = all.at(-1);
    if (last && gap.from <= last.to + CLOCKS_MS)
      all[all.length - 1] = { from: last.from, to: Math.max(last.to, gap.to) };
    else all.push(gap);
  }
  return all;
}
