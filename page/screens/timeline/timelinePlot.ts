// The drawing of a time-line card: the curve with its turns, the days, now, and the time that is looked ahead to.
import { nothing, svg } from "lit-html";
import { weekdayName } from "../../../src/i18n/dateWords.ts";
import { clamp } from "../../../src/numbers.ts";
import { levelAt, rangeOf, type TimelineCurve, type TimeRange } from "../../model/tide/timelineData.ts";
import { clockHere, timeHere } from "../../model/timeHere.ts";
import type { TimelineFlavor } from "./timelineFlavor.ts";

export interface PlotSize {
  readonly widthPx: number;
  readonly heightPx: number;
}

export interface PlotFacts {
  readonly curve: TimelineCurve;
  readonly size: PlotSize;
  readonly flavor: TimelineFlavor;
  readonly now: number;
  /** Null: now. */
  readonly pick: number | null;
  /** How long the boat stays from the time shown on. */
  readonly stayH: number | null;
}

const HOUR_MS = 3_600_000;
/** Room for the two lines of a turn's label, and at the bottom for the names of the days. */
const LABEL_PX = 28;
const DAYS_PX = 14;
const DAY_PX = 28;
const LINE_PX = 12;
/** Half a label: nothing is cut at the ends. */
const HALF_LABEL_PX = 19;
/** A lower one has room for the turns alone. */
const LOW_PX = 110;
const LEAST_SPAN = 0.1;
/** Of the words at the sides, with some room around them. */
const LETTER_PX = 7;
const EDGE_PX = 2;

export function drawTimeline({ curve, size, flavor, now, pick, stayH }: PlotFacts): unknown {
  const range = rangeOf(curve);
  const { widthPx, heightPx } = size;
  if (!range || widthPx === 0) return nothing;
  const levels = curve.points.map(({ h }) => h).concat(flavor.zero ? 0 : []);
  const [lowest, highest] = [Math.min(...levels), Math.max(...levels)];
  const bottom = heightPx - DAYS_PX;
  const x = (at: number) => ((at - range.from) / (range.to - range.from)) * widthPx;
  const y = (h: number) => {
    const part = (h - lowest) / Math.max(highest - lowest, LEAST_SPAN);
    return bottom - LABEL_PX - part * (bottom - 2 * LABEL_PX);
  };
  const ground = flavor.zero ? y(0) : bottom;
  const line = curve.points.map(({ t, h }) => `${x(t).toFixed(1)} ${y(h).toFixed(1)}`).join("L");
  const upright = (at: number, kind: string) => svg`<line class=${kind} x1=${x(at)} x2=${x(at)} y1="0" y2=${bottom} />`;
  const shown = pick ?? now;
  const stayTo = stayH === null ? shown : Math.min(shown + stayH * HOUR_MS, range.to);
  const turns = labelled(curve, (at) => clamp(x(at), HALF_LABEL_PX, widthPx - HALF_LABEL_PX));
  const sideWord = (kind: "high" | "low", words: string) => {
    const labels = turns.flatMap((turn) => (turn.kind === kind ? turn.middle : []));
    const left = leftBetween(labels, words.length * LETTER_PX, widthPx);
    return left === null ? nothing : svg`<text x=${left} y=${kind === "high" ? LINE_PX : bottom - 4}>${words}</text>`;
  };
  const [above, below] = heightPx > LOW_PX ? (flavor.sideWords?.() ?? []) : [];
  return svg`
    <rect class="qm-tl-stay" x=${x(shown)} y="0" width=${Math.max(0, x(stayTo) - x(shown))} height=${bottom} />
    ${midnights(range).map(
      (at) => svg`${upright(at, "qm-tl-midnight")}
        ${x(at) + DAY_PX > widthPx ? nothing : svg`<text x=${x(at) + 4} y=${heightPx - 3}>${weekdayName(timeHere(at))}</text>`}`,
    )}
    <path class="qm-tl-under" d=${`M0 ${ground}L${line}L${widthPx} ${ground}Z`} />
    ${flavor.zero ? svg`<line class="qm-tl-zero" x1="0" x2=${widthPx} y1=${y(0)} y2=${y(0)} />` : nothing}
    <path class="qm-tl-curve" d=${`M${line}`} />
    ${curve.slacks?.map((at) => svg`<circle class="qm-tl-slack" cx=${x(at)} cy=${y(0)} r="3" />`)}
    ${upright(now, "qm-tl-now")}
    ${pick === null ? nothing : upright(pick, "qm-tl-pick")}
    ${turns.map(({ t, h, kind, middle }) => {
      const top = kind === "high" ? y(h) - LINE_PX - 6 : y(h) + LINE_PX + 2;
      return svg`<text class="qm-tl-turn" x=${middle} y=${top}>${clockHere(t)}</text>
        <text class="qm-tl-turn" x=${middle} y=${top + LINE_PX}>${flavor.value(h, curve)}</text>`;
    })}
    ${above && below ? [sideWord("high", above), sideWord("low", below)] : nothing}
    <circle class=${pick === null ? "qm-tl-now" : "qm-tl-pick"} cx=${x(shown)} cy=${y(levelAt(curve, shown) ?? 0)} r="4" />
  `;
}

/** Where words of that width begin that cover no label; null where there is no room. `labels`: the middle of each. */
export function leftBetween(labels: readonly number[], widePx: number, widthPx: number): number | null {
  const starts = [EDGE_PX, ...labels.map((middle) => middle + HALF_LABEL_PX + EDGE_PX).sort((a, b) => a - b)];
  const isFree = (left: number) =>
    left + widePx <= widthPx &&
    labels.every((middle) => left + widePx <= middle - HALF_LABEL_PX || left >= middle + HALF_LABEL_PX);
  return starts.find(isFree) ?? null;
}

/** The device's own: a day may have 23 or 25 hours. */
function midnights({ from, to }: TimeRange): number[] {
  const found: number[] = [];
  const day = new Date(from);
  day.setHours(24, 0, 0, 0);
  for (; day.getTime() < to; day.setDate(day.getDate() + 1)) found.push(day.getTime());
  return found;
}

type LabelledTurn = TimelineCurve["extremes"][number] & { readonly middle: number };

/** Of turns whose labels would lie on each other, the first. `middleOf`: where a label stands, which is never cut. */
export function labelled(
  { extremes }: Pick<TimelineCurve, "extremes">,
  middleOf: (at: number) => number,
): LabelledTurn[] {
  const last = { high: Number.NEGATIVE_INFINITY, low: Number.NEGATIVE_INFINITY };
  return extremes.flatMap((turn) => {
    const middle = middleOf(turn.t);
    if (middle - last[turn.kind] < 2 * HALF_LABEL_PX) return [];
    last[turn.kind] = middle;
    return [{ ...turn, middle }];
  });
}
