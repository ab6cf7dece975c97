// The words and numbers that tell the card of a tide from that of a current.
import { t } from "../../../src/i18n/index.ts";
import { fmtLen, lengthUnit } from "../../../src/units.ts";
import { levelAt, type TimelineCurve } from "../../model/tide/timelineData.ts";

export interface TimelineFlavor {
  /** `isPreview`: a time is looked ahead to. */
  readonly caption: (isPreview: boolean) => string;
  readonly value: (level: number, curve: TimelineCurve) => string;
  /** What the curve says at a time. */
  readonly reading: (curve: TimelineCurve, t: number) => string;
  /** The same for a screen reader, with the time in words. */
  readonly spoken: (time: string, reading: string) => string;
  /** The value axis holds zero: which side of it the curve lies on means something. */
  readonly zero: boolean;
  /** What lies above and below zero. */
  readonly sideWords?: () => readonly [above: string, below: string];
}

const TREND_MS = 600_000;
const HOUR_MS = 3_600_000;
/** Metres an hour. */
const SLACK_RATE = 0.01;
/** Metres: a tide that rises and falls by less is told more finely. */
const SMALL_RANGE_M = 1;

function tideValue(level: number, { points }: TimelineCurve): string {
  const levels = points.map(({ h }) => h);
  const isSmall = Math.max(...levels) - Math.min(...levels) < SMALL_RANGE_M;
  return fmtLen(level, isSmall && lengthUnit() === "m" ? 2 : 1);
}

export function trendWord(curve: TimelineCurve, at: number): string {
  const [before, after] = [levelAt(curve, at - TREND_MS), levelAt(curve, at + TREND_MS)];
  if (before === null || after === null) return "";
  const rate = ((after - before) / (2 * TREND_MS)) * HOUR_MS;
  if (Math.abs(rate) < SLACK_RATE) return t("cards.tide.slack");
  return t(rate > 0 ? "cards.tide.rising" : "cards.tide.falling");
}

export const TIDE_FLAVOR: TimelineFlavor = {
  caption: (isPreview) => t(isPreview ? "cards.tide.preview" : "cards.tide.tideNow"),
  value: tideValue,
  reading: (curve, at) => `${tideValue(levelAt(curve, at) ?? Number.NaN, curve)} ${trendWord(curve, at)}`.trimEnd(),
  spoken: (time, tide) => t("cards.tide.value", { time, tide }),
  zero: false,
};
