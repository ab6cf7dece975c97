// When this device's anchor alarm was armed, and on which source.
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { isSourceKey } from "./anchorSource.ts";

/** Spans never overlap, and only the last of a list may be open. */
export interface WatchSpan {
  /** Wall ms. */
  readonly from: number;
  /** Null while the span is open. */
  readonly to: number | null;
  /** "boat", or "device:" and a member's id. */
  readonly src: string;
}

/** A span with the crew member on whose device the watch ran. */
export interface BoatWatchSpan extends WatchSpan {
  readonly by: string;
}

const WATCH_SPANS_KEPT = 32;

/** One bad span refuses the list. */
export function parseWatchSpans(value: unknown): WatchSpan[] | undefined {
  if (!Array.isArray(value) || value.length > WATCH_SPANS_KEPT) return undefined;
  const spans: WatchSpan[] = [];
  let free: number | null = Number.NEGATIVE_INFINITY;
  for (const entry of value) {
    if (!isRecord(entry)) return undefined;
    const { from, to, src } = entry;
    if (!isFiniteNumber(from) || !isSourceKey(src) || free === null || from < free) return undefined;
    if (to !== null && !(isFiniteNumber(to) && to >= from)) return undefined;
    spans.push({ from, to, src });
    free = to;
  }
  return spans;
}

/** The list with what is judged now, or nothing when it says so already. `src`: null while nothing is armed. */
export function noteWatch(spans: readonly WatchSpan[], t: number, src: string | null): WatchSpan[] | undefined {
  const past = untilNow(spans, t);
  const last = past.at(-1);
  const open = last?.to === null ? last : undefined;
  if ((open?.src ?? null) === src) return past === spans ? undefined : [...past];
  const next = open ? [...past.slice(0, -1), { ...open, to: t }] : [...past];
  if (src !== null) next.push({ from: t, to: null, src });
  return next.slice(-WATCH_SPANS_KEPT);
}

/** Without what lies ahead: the clock has run ahead and was set back, and would not come there for years. */
function untilNow(spans: readonly WatchSpan[], t: number): readonly WatchSpan[] {
  const last = spans.at(-1);
  if (!last || (last.to ?? last.from) <= t) return spans;
  return spans
    .filter(({ from }) => from <= t)
    .map((span) => (span.to !== null && span.to > t ? { ...span, to: t } : span));
}

/** The list with its open span closed, or nothing when none is open. */
export function closeWatch(spans: readonly WatchSpan[], t: number): WatchSpan[] | undefined {
  return noteWatch(spans, t, null);
}
