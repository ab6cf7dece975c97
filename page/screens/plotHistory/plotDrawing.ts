// The drawings of the plots: the wind with its gusts, its direction, and a line for each other instrument.
import { nothing, svg } from "lit-html";
import { fixed, t } from "../../../src/i18n/index.ts";
import type { ChartPoint, HistoryChart, WindBucket, WindStats } from "../../../src/track/historyCharts.ts";
import { compassPoint, KNOT_MPS, LABEL, lengthUnit, MPS_PER, toDisplay, units } from "../../../src/units.ts";
import type { TimeRange } from "../../model/tide/timelineData.ts";
import { clockHere } from "../../model/timeHere.ts";
import { type Axis, type AxisOptions, axisTicks, labelEvery, timeTicks } from "./plotAxis.ts";
import { firstFrom, type Series, thinnedRuns } from "./thinnedRuns.ts";

export interface PlotBox {
  readonly widthPx: number;
  readonly heightPx: number;
}

/**
 * Scale and drawing keep these side margins, and the card subtracts them again to turn a finger's
 * place into a time. All must use the same values.
 */
export const PLOT_LEFT_PX = 34;
export const PLOT_RIGHT_PX = 8;
const TOP_PX = 8;
const BOTTOM_PX = 16;

const MINUTE_MS = 60_000;
const LABEL_PX = 13;
/** Without a point for so long a line ends. */
const GAP_MS = 5 * MINUTE_MS;
/**
 * A narrower gap is shaded but gets no words.
 */
const GAP_WORDS_PX = 96;
const COMPASS: readonly [number, number] = [0, 360];

/**
 * Goes from knots over metres per second to the chosen unit, read anew at each call.
 */
export const speedHere = (kt: number): number => (kt * KNOT_MPS) / MPS_PER[units().speed];
export const speedText = (kt: number): string => `${Math.round(speedHere(kt))} ${LABEL[units().speed]}`;

/** What all plots of a card share. */
export interface PlotTime {
  readonly view: TimeRange;
  readonly gaps: readonly (readonly [from: number, to: number])[];
  /** The time whose readings are shown. */
  readonly at: number | null;
}

interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * One decimal is enough on screen and keeps the path short. No points give an empty string, and a
 * single one gives a bare move, which paints nothing.
 */
const pathOf = (points: readonly Point[]): string =>
  points.map(({ x, y }, i) => `${i === 0 ? "M" : "L"}${x.toFixed(1)} ${y.toFixed(1)}`).join("");

interface Scale {
  readonly x: (at: number) => number;
  readonly y: (value: number) => number;
  readonly axis: Axis;
  readonly innerPx: PlotBox;
}

/**
 * Both mappings are linear and don't clamp, so a time outside the view lands outside the plot. The
 * view must have some length, and `axis.max` must lie above `axis.min`, which `axisTicks` sees to
 * by widening equal values.
 */
function scaleOf({ widthPx, heightPx }: PlotBox, { from, to }: TimeRange, axis: Axis): Scale {
  // At least 1 px each way, so that a box smaller than its margins gives no negative sizes.
  const innerPx = {
    widthPx: Math.max(1, widthPx - PLOT_LEFT_PX - PLOT_RIGHT_PX),
    heightPx: Math.max(1, heightPx - TOP_PX - BOTTOM_PX),
  };
  return {
    axis,
    innerPx,
    x: (at) => PLOT_LEFT_PX + ((at - from) / (to - from)) * innerPx.widthPx,
    // SVG counts downwards, so the share is turned round: in a box 170 px high with an axis from 0
    // to 20, the value 5 lies at 8 + 0.75 * 146 = 117.5.
    y: (value) => TOP_PX + (1 - (value - axis.min) / (axis.max - axis.min)) * innerPx.heightPx,
  };
}

interface Frame {
  readonly label: string;
  readonly box: PlotBox;
  readonly time: PlotTime;
  readonly scale: Scale;
  readonly tickWords: (value: number, i: number) => string;
  /** Says in a gap why there is nothing. */
  readonly namesGaps?: boolean;
}

/** The grid, the times, and what is drawn between them. */
function framed({ label, box, time, scale, tickWords, namesGaps = false }: Frame, drawing: unknown): unknown {
  const { widthPx, heightPx } = box;
  const { view, gaps, at } = time;
  const { x, y, axis, innerPx } = scale;
  const bottom = heightPx - BOTTOM_PX;
  const right = widthPx - PLOT_RIGHT_PX;
  // A box of 78 px leaves 54 px inside; five ticks then stand 13.5 px apart and each keeps its
  // label. Six would stand 10.8 px apart, and every second label would go.
  const every = labelEvery(innerPx.heightPx / Math.max(1, axis.ticks.length - 1), LABEL_PX);
  // Gaps may reach beyond the view, so they are cut to the plot's edges. Those wholly outside end
  // up with no width or a negative one and are dropped.
  const shown = gaps
    .map(([from, to]) => [Math.max(PLOT_LEFT_PX, x(from)), Math.min(right, x(to))] as const)
    .filter(([from, to]) => to > from);
  // What comes later is painted on top: gaps, time lines, value lines, the drawing, and last the
  // line of the shown reading. Time labels too close to either edge are left out while their lines
  // stay.
  return svg`<svg
    class="qm-plot"
    role="img"
    aria-label=${label}
    width=${widthPx}
    height=${heightPx}
    viewBox=${`0 0 ${widthPx} ${heightPx}`}
  >
    ${shown.map(
      ([from, to]) => svg`<rect class="gap" x=${from} y=${TOP_PX} width=${to - from} height=${bottom - TOP_PX} />
        ${
          namesGaps && to - from > GAP_WORDS_PX
            ? svg`<text class="gap" x=${(from + to) / 2} y=${(TOP_PX + bottom) / 2}>${t("cards.wind.noData")}</text>`
            : nothing
        }`,
    )}
    ${timeTicks(view, innerPx.widthPx).map(({ at: tick, words, isDay }) => {
      const place = x(tick);
      const hasRoom = place > PLOT_LEFT_PX + 10 && place < right - 14;
      return svg`<line class=${isDay ? "day" : "grid"} x1=${place} x2=${place} y1=${TOP_PX} y2=${bottom} />
        ${hasRoom ? svg`<text class="time" x=${place} y=${heightPx - 4}>${words}</text>` : nothing}`;
    })}
    ${axis.ticks.map(
      (value, i) => svg`<line class="grid" x1=${PLOT_LEFT_PX} x2=${right} y1=${y(value)} y2=${y(value)} />
        ${i % every === 0 ? svg`<text class="value" x=${PLOT_LEFT_PX - 5} y=${y(value) + 4}>${tickWords(value, i)}</text>` : nothing}`,
    )}
    ${drawing}
    ${at !== null && at >= view.from && at <= view.to ? svg`<line class="at" x1=${x(at)} x2=${x(at)} y1=${TOP_PX} y2=${bottom} />` : nothing}
  </svg>`;
}

/** A bucket stands at the middle of its minute. */
const middleOf = ({ t: start }: WindBucket): number => start + MINUTE_MS / 2;
/**
 * The gap equals the spacing of the buckets, so that a minute without a value can end the line
 * instead of being bridged.
 */
const windSeries = (
  items: readonly WindBucket[],
  value: (bucket: WindBucket) => number | null,
): Series<WindBucket> => ({
  ...{ items, value, at: middleOf, gapMs: MINUTE_MS },
});

/**
 * The means and gusts stay in knots until they are drawn; `drawnAt` and the axis convert them to
 * the chosen unit. Both series are thinned separately, so their points need not share times and
 * are matched by time, not by index.
 */
export function speedPlot(
  box: PlotBox,
  time: PlotTime,
  buckets: readonly WindBucket[],
  peak: WindStats["peak"],
  span: string,
): unknown {
  const { view } = time;
  const means = thinnedRuns(
    windSeries(buckets, ({ mean }) => mean),
    view,
    box.widthPx,
  );
  const gusts = thinnedRuns(
    windSeries(buckets, ({ max }) => max),
    view,
    box.widthPx,
  );
  // Gusts count as well, or they would rise above the axis. With nothing in view the highest is 0.
  const highest = [...means, ...gusts].flat().reduce((most, { v }) => Math.max(most, v), 0);
  const scale = scaleOf(box, view, axisTicks([speedHere(highest)], { zero: true }));
  const { x, y } = scale;
  const drawnAt = ({ t: at, v }: ChartPoint): Point => ({ x: x(at), y: y(speedHere(v)) });
  const runs = means.map((run) => {
    const [first, last] = [run[0], run.at(-1)];
    if (!first || !last) return nothing;
    // Where a minute has no gust, what the wind did above its mean is not known.
    const above = gusts.find((gust) => (gust[0]?.t ?? Infinity) <= first.t && (gust.at(-1)?.t ?? 0) >= last.t);
    const within = (above ?? []).filter(({ t: at }) => at >= first.t && at <= last.t).map(drawnAt);
    // Both are the same object when the run has one point. A path of one point would be invisible,
    // so a dot stands for the mean, with an upright line to its gust.
    if (first === last) {
      const mean = drawnAt(first);
      const [gust] = within;
      return svg`${gust ? svg`<line class="gusts" x1=${mean.x} x2=${mean.x} y1=${gust.y} y2=${mean.y} />` : nothing}
        <circle class="dot" cx=${mean.x} cy=${mean.y} r="1.8" />`;
    }
    const line = run.map(drawnAt);
    // Out along the gusts, back along the means, then closed: the second half must run backwards,
    // or the outline would cross itself.
    const band = `${pathOf([...within, ...line.toReversed()])}Z`;
    return svg`${within.length > 1 ? svg`<path class="band" d=${band} /><path class="gusts" d=${pathOf(within)} />` : nothing}
      <path class="line" d=${pathOf(line)} />`;
  });
  // Stays null without a peak, which picks the label that doesn't mention one.
  const words = peak && { speed: speedText(peak.kt), time: clockHere(peak.at) };
  const label = words ? t("cards.wind.speedPlotPeak", { span, ...words }) : t("cards.wind.speedPlot", { span });
  const tickWords = (value: number) => String(Math.round(value));
  // The mark comes after the runs, so it lies on top of them.
  return framed({ box, time, scale, label, tickWords, namesGaps: true }, [runs, peakMark(box, time, scale, peak)]);
}

function peakMark({ widthPx }: PlotBox, { view }: PlotTime, { x, y }: Scale, peak: WindStats["peak"]): unknown {
  // The peak belongs to all buckets handed in, not to the view, so it can lie outside after
  // zooming.
  if (!peak || peak.at < view.from || peak.at > view.to) return nothing;
  const [px, py] = [x(peak.at), y(speedHere(peak.kt))];
  // Near the right edge the words go to the left of the mark, or they would be cut off. In a box
  // of 320 px that begins beyond x = 222.
  const isRight = px > widthPx - PLOT_RIGHT_PX - 90;
  // The words never stand higher than y = 17: a peak at the very top, y = 8, would otherwise put
  // them at 12 and partly outside.
  return svg`<circle class="peak" cx=${px} cy=${py} r="4" />
    <text class=${isRight ? "peak before" : "peak"} x=${px + (isRight ? -8 : 8)} y=${Math.max(TOP_PX + 9, py + 4)}>${speedText(peak.kt)} ${clockHere(peak.at)}</text>`;
}

/**
 * Dots, not a line, as a turn from 359 to 1 degrees would draw a stroke across the whole height.
 */
export function directionPlot(box: PlotBox, time: PlotTime, buckets: readonly WindBucket[], span: string): unknown {
  const scale = scaleOf(box, time.view, axisTicks([], { fixed: COMPASS }));
  const { x, y } = scale;
  const dots: Point[] = [];
  // Dots that would cover each other stand once.
  const seen = new Set<number>();
  // Starts at the view's beginning and stops at the first bucket past its end, so the buckets must
  // be in order of time.
  for (let i = firstFrom(buckets, middleOf, time.view.from); i < buckets.length; i++) {
    const bucket = buckets[i];
    if (!bucket || middleOf(bucket) > time.view.to) break;
    if (bucket.dir === null) continue;
    const at = { x: Math.round(x(middleOf(bucket))), y: Math.round(y(bucket.dir)) };
    // One number for both whole-pixel coordinates, unique while y stays from 0 to 65,535: x = 100
    // and y = 20 give 6,553,620. A Set would compare point objects by identity and find no
    // duplicates.
    const key = at.x * 65_536 + at.y;
    if (seen.has(key)) continue;
    seen.add(key);
    dots.push(at);
  }
  // One path: a month has thousands of them.
  const drawn = svg`<path class="dots" d=${dots.map((dot) => `M${dot.x} ${dot.y}h0`).join("")} />`;
  const label = t("cards.wind.dirPlot", { span });
  return framed({ box, time, scale, label, tickWords: compassWords }, drawn);
}

/**
 * The fixed axis has its ticks at 0, 90, 180, 270 and 360, whole quarters of the circle.
 */
const compassWords = (degrees: number): string => compassPoint(degrees, 4);

/**
 * An empty entry lets the range follow the data, so small changes of pressure stay visible instead
 * of being flattened by a zero far below.
 */
const AXES: Readonly<Record<HistoryChart["kind"], AxisOptions>> = {
  speed: { zero: true },
  depth: { zero: true },
  angle: { fixed: COMPASS },
  signed: {},
  temperature: {},
  pressure: {},
};

/**
 * Kinds without an entry are shown as recorded. A kind converted here needs its matching unit in
 * `chartUnit`, or figures and heading disagree.
 */
const SHOWN: Partial<Record<HistoryChart["kind"], (value: number) => number>> = {
  speed: speedHere,
  depth: (metres) => toDisplay(metres),
};

export function chartUnit({ kind, unit }: HistoryChart): string {
  return kind === "speed" ? LABEL[units().speed] : kind === "depth" ? lengthUnit() : unit;
}

/**
 * Values are converted before thinning, so the points, the axis and `y` all use the shown unit and
 * nothing is converted again when drawn.
 */
export function seriesPlot(box: PlotBox, time: PlotTime, chart: HistoryChart): unknown {
  const { kind, lines, title } = chart;
  const toShown = SHOWN[kind] ?? ((value: number) => value);
  const seen = lines.map(({ points }) =>
    thinnedRuns(
      { items: points, at: ({ t: at }) => at, value: ({ v }) => toShown(v), gapMs: GAP_MS },
      time.view,
      box.widthPx,
    ),
  );
  // All lines share one axis, made from the points in view; `flat(2)` undoes the nesting of lines,
  // runs and points.
  const scale = scaleOf(
    box,
    time.view,
    axisTicks(
      seen.flat(2).map(({ v }) => v),
      AXES[kind],
    ),
  );
  const { x, y } = scale;
  const isAngle = kind === "angle";
  const drawn = seen.map((runs, i) => {
    // Each line after the first gets the same second style.
    const style = i === 0 ? "line" : "line second";
    return runs.map((run) => {
      const path = run.map(({ t: at, v }) => ({ x: x(at), y: y(v) }));
      const [only] = path;
      if (path.length === 1 && only) {
        // A lone point becomes a dot in its line's style: "line second" turns into "dot second".
        return svg`<circle class=${style.replace("line", "dot")} cx=${only.x} cy=${only.y} r="1.8" />`;
      }
      return svg`<path class=${style} d=${pathOf(path)} />`;
    });
  });
  const legend =
    lines.length > 1
      ? lines.map(
          ({ label }, i) =>
            svg`<text class=${i === 0 ? "legend" : "legend second"} x=${PLOT_LEFT_PX + 4 + 48 * i} y=${TOP_PX + 9}>${label}</text>`,
        )
      : nothing;
  const tickWords = isAngle ? compassWords : (value: number) => fixed(value, 1);
  const label = [title, ...lines.map((line) => line.label)].join(", ");
  return framed({ box, time, scale, label, tickWords }, [drawn, legend]);
}
