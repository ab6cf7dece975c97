// The card that plots the wind of the last hours, or all that was recorded along a track or aboard a shared boat.
import { html, nothing, type TemplateResult } from "lit-html";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { courseText } from "../../../src/route/legWords.ts";
import { type HistoryChart, type WindBucket, windStats } from "../../../src/track/historyCharts.ts";
import { compassPoint, LABEL, onUnits, units } from "../../../src/units.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { icon } from "../../elements/icon.ts";
import { segments } from "../../elements/segments.ts";
import { View } from "../../elements/view.ts";
import { clockHere, dateTimeHere } from "../../model/timeHere.ts";
import { type PlotHistory, RECENT_RANGES_H, type RecentRangeH } from "../../model/tracks/plotHistory.ts";
import {
  chartUnit,
  directionPlot,
  PLOT_LEFT_PX,
  PLOT_RIGHT_PX,
  type PlotBox,
  type PlotTime,
  seriesPlot,
  speedPlot,
  speedText,
} from "./plotDrawing.ts";
import { bindPlotGestures, PlotSpan } from "./plotSpan.ts";
import "./plotHistory.css";

const HOUR_S = 3600;
const MINUTE_MS = 60_000;
const NO_FIGURE = "--";
/** A reading this far from the finger is not meant. */
const NEAR_PX = 12;
/**
 * `first` is the lowest height of the wind plot, `least` that of the others, and `wide` the
 * highest for both.
 */
const HEIGHT_PX = { least: 78, wide: 170, first: 112 } as const;
/** A card that is lower than that, and wide, has its ranges and figures in one row. */
const SHORT = { heightPx: 560, widthPx: 520 } as const;
/** What stands above the plots. */
const HEAD_PX = 150;

/** One plot with its heading; `draw` draws it at any size, for any time. */
interface Pane {
  /**
   * Finds the pane again after the list has been rebuilt, so it must be unique within a card.
   * "wind" also brings a greater least height and the tip.
   */
  readonly id: string;
  readonly title: string;
  readonly unit: string;
  readonly draw: (box: PlotBox, time: PlotTime) => unknown;
}

/**
 * Two views share the work: the outer one draws ranges, figures and messages, the inner one the
 * plots. A moving finger or a changed span thus redraws the plots alone.
 */
export class PlotHistoryCard {
  private readonly history: PlotHistory;
  private readonly view: View;
  readonly root: HTMLElement;
  /**
   * One lasting element that the outer template puts in place at each draw, so the gestures and
   * the size observer bound to it keep working.
   */
  private readonly charts = document.createElement("div");
  private readonly plots: View;
  private readonly span: PlotSpan;
  private readonly forgetFingers: () => void;
  private readonly resizes = new ResizeObserver(() => this.fit());
  /**
   * The width is a stand-by until `fit` has measured. With a height of 0 the plots get their least
   * heights.
   */
  private room: PlotBox = { widthPx: 320, heightPx: 0 };
  /** The time whose readings are shown. */
  private at: number | null = null;

  constructor(history: PlotHistory) {
    this.history = history;
    // `plots` is made further down, so the second function must not run before the constructor has
    // reached it.
    this.span = new PlotSpan(
      () => history.full,
      () => this.plots.draw(),
    );
    // Each entry takes a redraw function and registers it. Units are among them, as figures,
    // headings and axes all depend on them.
    const follows = [(changed: () => void) => history.changed.add(changed), onUnits];
    this.charts.className = "qm-wh-charts";
    this.plots = new View(() => this.panes().map((pane, _, { length }) => this.pane(pane, length)), {
      root: this.charts,
      follows,
    });
    this.view = new View(() => this.template(), { follows });
    this.root = this.view.root;
    this.root.className = "qm-wh";
    this.root.setAttribute("role", "region");
    this.forgetFingers = bindPlotGestures(this.charts, this.span, {
      read: (x) => this.readAt(x),
      clear: () => this.showAt(null),
      inner: () => innerOf(this.charts),
      needsCtrl: true,
    });
    // New data can change the full range that the span was given, so it has to look again.
    history.changed.add(() => this.span.refresh());
    this.resizes.observe(this.charts);
    // The card starts closed; `open` starts both views.
    this.view.close();
    this.plots.close();
  }

  get title(): string {
    const { target } = this.history;
    if (target.kind === "recent") return t("cards.wind.history");
    return target.kind === "track" ? t("cards.wind.trackHistory") : t("cards.wind.boatHistory", { boat: target.title });
  }

  /** The panel shows less than the first plot. */
  get isCut(): boolean {
    const [plot, room] = [this.charts.firstElementChild, this.root.parentElement];
    if (!plot || !room || this.charts.hidden) return false;
    return plot.getBoundingClientRect().bottom > room.getBoundingClientRect().bottom;
  }

  open(): void {
    // The span and the reading are reset before the views open, so the first draw shows nothing
    // left from last time.
    this.span.start();
    this.at = null;
    // A panel that fills the screen has room for higher plots.
    if (this.root.parentElement) this.resizes.observe(this.root.parentElement);
    this.view.open();
    this.plots.open();
  }

  close(): void {
    this.forgetFingers();
    this.view.close();
    this.plots.close();
  }

  private fit(): void {
    const { clientWidth: widthPx } = this.charts;
    const heightPx = this.root.parentElement?.clientHeight ?? 0;
    // Hidden plots have no width, and the last known size is kept for them. The comparison also
    // stops a loop: drawing changes the height of the observed element, which calls this method
    // again.
    if (widthPx === 0 || (widthPx === this.room.widthPx && heightPx === this.room.heightPx)) return;
    this.room = { widthPx, heightPx };
    // The limits grow with the reader's font size: at 20 px the factor is 1.25, so a card counts
    // as short below 700 px of height, if it is at least 650 px wide.
    const scale = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16;
    const isShort = heightPx < SHORT.heightPx * scale && widthPx >= SHORT.widthPx * scale;
    this.root.classList.toggle("short", isShort);
    this.plots.draw();
  }

  private template(): TemplateResult {
    const { history, charts } = this;
    // The root lies outside the template, so its label is set by hand and follows the target and
    // the language at each draw.
    this.root.setAttribute("aria-label", this.title);
    const { target, rangeH, state, buckets } = history;
    const isEmpty = buckets.length === 0 && history.charts.length === 0;
    const note = isEmpty ? this.emptyWords() : "";
    // Hidden rather than left out, so the element stays in the page. `isCut` and `fit` both allow
    // for this state.
    charts.hidden = isEmpty;
    charts.toggleAttribute("data-least", target.kind === "recent");
    const ranges = RECENT_RANGES_H.map((value) => ({ value, words: rangeWords(value) }));
    // The old stretch and reading belong to the old range, so both go before the new one is asked
    // for. The result isn't awaited; the views redraw when the history reports a change.
    const choose = (hours: RecentRangeH) => {
      this.span.start();
      this.at = null;
      void history.setRange(hours);
    };
    const more =
      state.kind === "earlier"
        ? t("cards.wind.readingEarlier", { have: state.have, n: state.of })
        : state.kind === "cut"
          ? t("cards.wind.slowEarlier", { time: dateTimeHere(state.from) })
          : "";
    // A track has no choice of ranges, as it is shown whole. Figures need wind buckets, so a
    // history with other instruments alone shows just its plots.
    return html`
      ${target.kind === "track" ? nothing : segments(t("cards.wind.range"), ranges, rangeH, choose)}
      ${buckets.length > 0 ? this.stats() : nothing}
      <p class="qm-line" role="status" ?hidden=${note === ""}>${note}</p>
      <p class="qm-hint" role="status" ?hidden=${more === ""}>${more}</p>
      ${charts}
    `;
  }

  private emptyWords(): string {
    const { state, target, rangeH } = this.history;
    // Earlier parts still being read count as reading, so the card doesn't claim too soon that
    // there is nothing.
    if (state.kind === "reading" || state.kind === "earlier") return t("cards.wind.reading");
    if (state.kind === "failed") return t("cards.wind.readFailed");
    return target.kind === "track"
      ? t("cards.wind.noHistoryTrack")
      : t("cards.wind.noHistoryLast", { range: rangeWords(rangeH) });
  }

  private stats(): TemplateResult {
    const { buckets } = this.history;
    const now = Date.now();
    const { minute, peak } = windStats(buckets, now);
    const last = buckets.at(-1);
    // Without a current minute, the time of the last reading stands under the dashes. It is the
    // end of that bucket: one that starts at 14:05 is told as 14:06.
    const lastRead = minute || !last ? "" : t("cards.wind.lastReading", { time: clockHere(last.t + MINUTE_MS) });
    // Compared with null further down, not by truth, as 0 degrees is a proper direction. The same
    // holds for a speed of 0.
    const dir = minute?.dir ?? null;
    const figure = (label: string, value: string, sub = "") =>
      html`<div><dt>${label}</dt><dd>${value}<small>${sub}</small></dd></div>`;
    const speed = (kt: number | null | undefined) => (kt === null || kt === undefined ? NO_FIGURE : speedText(kt));
    return html`<dl class="qm-wh-stats">
      ${figure(t("cards.wind.mean1min"), speed(minute?.mean), lastRead)}
      ${figure(t("cards.wind.gust"), speed(minute?.max))}
      ${figure(t("cards.wind.dir1min"), dir === null ? NO_FIGURE : courseText(dir, null), dir === null ? "" : compassPoint(dir))}
      ${figure(t("cards.wind.peakGust"), speed(peak?.kt), peak ? t("cards.wind.at", { time: clockHere(peak.at) }) : "")}
    </dl>`;
  }

  /**
   * Built anew for each draw, and each `draw` keeps the buckets and peak of that moment. A pane
   * held for longer would go on showing old data.
   */
  private panes(): readonly Pane[] {
    const { buckets, charts, target, rangeH } = this.history;
    const span = target.kind === "track" ? target.title : rangeWords(rangeH);
    const { peak } = windStats(buckets, Date.now());
    const wind: readonly Pane[] = [
      {
        ...{ id: "wind", title: t("cards.wind.trueSpeed"), unit: LABEL[units().speed] },
        draw: (box, time) => speedPlot(box, time, buckets, peak, span),
      },
      {
        ...{ id: "direction", title: t("cards.wind.trueDir"), unit: t("cards.wind.dirUnit") },
        draw: (box, time) => directionPlot(box, time, buckets, span),
      },
    ];
    // Wind comes first, so `isCut` measures the speed plot whenever there is wind.
    return [...(buckets.length > 0 ? wind : []), ...charts.map(paneOf)];
  }

  /** `count`: of all that are drawn. */
  private pane(pane: Pane, count: number): TemplateResult {
    const { widthPx, heightPx } = this.room;
    // Shares the room between at most two plots; further ones are reached by scrolling. A height
    // of 350 px gives 100 px each, raised to 112 for the wind; 650 px give 250, cut to 170.
    const wanted = (heightPx - HEAD_PX) / Math.max(1, Math.min(count, 2));
    const height = Math.min(HEIGHT_PX.wide, Math.max(pane.id === "wind" ? HEIGHT_PX.first : HEIGHT_PX.least, wanted));
    return html`<figure class="qm-wh-pane">
      <figcaption>
        <p><strong>${pane.title}</strong> <small>${pane.unit}</small></p>
        <button
          type="button"
          class="qm-button icon"
          aria-label=${`${t("chrome.plot.full")}: ${pane.title}`}
          title=${t("chrome.plot.full")}
          @click=${() => this.openZoom(pane.id)}
        >${icon("grow")}</button>
      </figcaption>
      ${pane.draw({ widthPx, heightPx: Math.round(height) }, this.timeOf(this.span))}
      ${pane.id === "wind" && this.at !== null ? this.tip(this.at) : nothing}
    </figure>`;
  }

  private timeOf(span: PlotSpan): PlotTime {
    // The reading is shared by the card and the large plot, while each has a span of its own.
    return { view: span.view, gaps: this.history.gaps, at: this.at };
  }

  private bucketAt(at: number): WindBucket | undefined {
    // The start belongs to the minute and the end to the next, so a time on the border finds one
    // bucket, not two.
    return this.history.buckets.find(({ t: start }) => at >= start && at < start + MINUTE_MS);
  }

  private tip(at: number): unknown {
    const bucket = this.bucketAt(at);
    if (!bucket) return nothing;
    const { from, to } = this.span.view;
    // The place as a share of the view, 0 at its left edge and 1 at its right. The style sheet
    // gets it as `--at`, and past the middle the tip is marked to stand before the line.
    const place = (at - from) / (to - from);
    return html`<output class="qm-wh-tip" ?data-before=${place > 0.5} style=${`--at: ${place}`}>
      ${tipLines(bucket).map((line) => html`<span>${line}</span>`)}
    </output>`;
  }

  private readAt(clientX: number, span = this.span, inner = innerOf(this.charts)): void {
    const { from, to } = span.view;
    const perPx = (to - from) / Math.max(1, inner.width);
    // `clientX` and `inner.left` both count from the window's edge, so their difference is the
    // distance into the plot.
    const wanted = from + (clientX - inner.left) * perPx;
    // With six hours on 278 px a pixel is about 1.3 minutes, so a reading may lie 15.5 minutes
    // away. Zoomed in far, 12 px would be less than a bucket, hence at least one minute.
    const near = Math.max(MINUTE_MS, NEAR_PX * perPx);
    let best: WindBucket | null = null;
    for (const bucket of this.history.buckets) {
      const away = Math.abs(bucket.t + MINUTE_MS / 2 - wanted);
      // The first find is compared with an infinite distance, so it wins. Of two equally near
      // buckets the earlier in the list stays.
      if (away <= near && away < Math.abs((best?.t ?? Number.NEGATIVE_INFINITY) + MINUTE_MS / 2 - wanted))
        best = bucket;
    }
    // Snaps to the middle of the minute, where the plots draw the bucket, so the line meets its
    // point.
    this.showAt(best ? best.t + MINUTE_MS / 2 : null);
  }

  private showAt(at: number | null): void {
    // A finger moving within the same minute causes no redraw.
    if (at === this.at) return;
    this.at = at;
    this.plots.draw();
  }

  /** One plot as large as the screen, from where the card is. */
  private openZoom(id: string): void {
    const room = document.createElement("div");
    room.className = "qm-wh-charts";
    // `dialog` gets its value further down, and using it earlier throws. The second function must
    // therefore not run during `start` below.
    const span = new PlotSpan(
      () => this.history.full,
      () => dialog.view.draw(),
    );
    // A card that shows everything passes null instead of fixed times; otherwise the large plot
    // begins with the same stretch.
    span.start(this.span.isWhole ? null : this.span.view);
    const redraw = () => dialog.view.draw();
    const ends = [this.history.changed.add(redraw)];
    const one = () => this.panes().find((pane) => pane.id === id);
    const drawn = new View(
      () => {
        // Looked up at each draw, so new data and units arrive. If the pane has gone, or the room
        // has no width yet, nothing is drawn.
        const pane = one();
        const { clientWidth: widthPx, clientHeight: heightPx } = room;
        return pane && widthPx > 0 ? pane.draw({ widthPx, heightPx }, this.timeOf(span)) : nothing;
      },
      { root: room },
    );
    const dialog = openDialog({
      title: () => `${one()?.title ?? ""} · ${one()?.unit ?? ""}`,
      className: "qm-wh-zoom",
      content: () => {
        // Drawn into `room` before the template places it. At first `room` isn't in the page and
        // has no width; the observer's first call then brings the real drawing.
        drawn.draw();
        return html`${room}
          <p class="qm-hint">${this.at === null ? t("chrome.plot.hint") : this.readingWords(this.at)}</p>
          <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("chrome.close")}</button>`;
      },
      // Ends what the dialog started, and clears the reading, which the card would otherwise go on
      // showing.
      closed: () => {
        for (const end of ends) end();
        observer.disconnect();
        drawn.close();
        this.showAt(null);
      },
    });
    const observer = new ResizeObserver(redraw);
    observer.observe(room);
    // Unlike in the card, `needsCtrl` isn't set here. `readAt` and `showAt` redraw the card's
    // plots, so the dialog needs its own redraw after each.
    bindPlotGestures(room, span, {
      read: (x) => {
        this.readAt(x, span, innerOf(room));
        redraw();
      },
      clear: () => {
        this.showAt(null);
        redraw();
      },
      inner: () => innerOf(room),
    });
  }

  private readingWords(at: number): string {
    // A time without a bucket falls back to the hint, so the line under the plot isn't left empty.
    const bucket = this.bucketAt(at);
    return bucket ? tipLines(bucket).join(" · ") : t("chrome.plot.hint");
  }
}

const paneOf = (chart: HistoryChart): Pane => ({
  ...{ id: chart.id, title: chart.title, unit: chartUnit(chart) },
  draw: (box, time) => seriesPlot(box, time, chart),
});

const rangeWords = (hours: RecentRangeH): string => durationText(hours * HOUR_S);

/**
 * Whatever is null is left out with its words, so a bucket with nothing but a direction gives two
 * lines: its time and the direction.
 */
function tipLines({ t: start, mean, max, dir }: WindBucket): readonly string[] {
  return [
    dateTimeHere(start),
    ...(mean === null ? [] : [t("cards.wind.tipMean", { speed: speedText(mean) })]),
    ...(max === null ? [] : [t("cards.wind.tipGust", { speed: speedText(max) })]),
    ...(dir === null ? [] : [`${courseText(dir, null)} ${compassPoint(dir)}`]),
  ];
}

function innerOf(element: HTMLElement): { readonly left: number; readonly width: number } {
  // Must mirror the margins in `scaleOf`, or the finger and the reading drift apart. The width can
  // fall to zero or below in a very narrow element; `readAt` guards against that.
  const { left, width } = element.getBoundingClientRect();
  return { left: left + PLOT_LEFT_PX, width: width - PLOT_LEFT_PX - PLOT_RIGHT_PX };
}
