// What a time-line card shows: the curve of a tide or of a tidal current at one place, or why there is none.
import type { LatLon } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { TideTurn } from "../../../src/tide/tideExtremes.ts";

/** A level in metres, or a current's speed in knots, at a time in ms since 1970. */
export interface TimelinePoint {
  readonly t: number;
  readonly h: number;
}

export interface TimelineCurve extends LatLon {
  readonly kind: "curve";
  /** Where the curve comes from, in the words and units of the moment. */
  readonly source: () => string;
  /** The age of its constants, and the one from which that is worth a word. */
  readonly staleDays: number;
  readonly staleLimitDays: number;
  /** In time order, at equal steps. */
  readonly points: readonly TimelinePoint[];
  readonly extremes: readonly TideTurn[];
  /** When a current stands still. */
  readonly slacks?: readonly number[];
}

export type TimelineData = TimelineCurve | { readonly kind: "loading" | "envelope" | "none" | "failed" };

export interface TimeRange {
  readonly from: number;
  readonly to: number;
}

/** Between the points of a card's curve. */
export const CARD_STEP_MS = 600_000;
const LOOK_BACK_MS = 3 * 3_600_000;
const LOOK_AHEAD_MS = 48 * 3_600_000;

/** What a card shows at a time: it stays the same for ten minutes. */
export function cardWindow(now: number): TimeRange {
  const from = Math.floor((now - LOOK_BACK_MS) / CARD_STEP_MS) * CARD_STEP_MS;
  return { from, to: from + LOOK_BACK_MS + LOOK_AHEAD_MS };
}

/** The times of the points of a card's curve. */
export function timesOf({ from, to }: TimeRange): readonly number[] {
  return Array.from({ length: Math.floor((to - from) / CARD_STEP_MS) + 1 }, (_, i) => from + i * CARD_STEP_MS);
}

/** Null where there is no time to choose from. */
export function rangeOf(data: TimelineData): TimeRange | null {
  if (data.kind !== "curve") return null;
  const [first, last] = [data.points[0], data.points.at(-1)];
  return first && last && last.t > first.t ? { from: first.t, to: last.t } : null;
}

/** Beyond its ends the curve stays as it was there. */
export function levelAt(data: TimelineData, t: number): number | null {
  if (data.kind !== "curve") return null;
  const { points } = data;
  const [first, second] = points;
  if (!first || !second) return null;
  const steps = (t - first.t) / (second.t - first.t);
  const i = clamp(Math.floor(steps), 0, points.length - 2);
  const [before = first, after = second] = [points[i], points[i + 1]];
  return before.h + clamp(steps - i, 0, 1) * (after.h - before.h);
}
